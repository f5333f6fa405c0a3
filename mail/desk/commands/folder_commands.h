// The desk's commands that act on whole folders.
#pragma once

void do_new_folder_subject();
void do_delete_folder_subject();  // the folder or all in it; subjects when their pane has the focus
void do_goto_folder();
void find_text();  // searches folders, and lets the user read what was found
