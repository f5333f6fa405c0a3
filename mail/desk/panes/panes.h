// The desk's two panes: the user's folders, and the subjects of the one under the cursor.
//
// A folder is open from the cursor's arrival on it to its departure. Commands only mark its messages; what
// they changed reaches the file when the folder is left. Pointers to messages last until then.
#pragma once

#include <vector>

#include "mail/desk/panes/desk_screen.h"
#include "mail/desk/panes/topics.h"
#include "mail/oldscreen/reviews.h"
#include "mail/store/boxes/folders.h"

extern mailbox mailfile;  // the open folder
extern std::vector<topic_entry> topic_list;

extern o2m_rev_pane folder_pane, topic_pane;
extern o2m_rev_ctl o2m_hdr;

void open_desk();   // on the Inbox; `folder_list` is loaded
void close_desk();  // writes the open folder back
// Only that, for an end that comes from anywhere: nothing in the panes is used or changed. True when nothing
// was lost.
bool save_open_folder();

inline folder_entry& current_folder() {
    return folder_list[folder_pane.current];
}
inline mail_msg& current_message() {  // the folder has subjects
    return *topic_list[topic_pane.current].message;
}
inline bool subjects_have_focus() {
    return o2m_hdr.focused == &topic_pane;
}

void move_cursor(o2m_rev_pane& pane, int element);  // scrolls as little as it can; opens and draws nothing
int find_folder(std::string_view name);             // in `folder_list`, or -1
void change_folder(int index);                      // leaves the open one, also for itself
// Writes the open folder back and reads it again. False when its changes could not be written, and are
// undone.
bool get_folder_topic();
void remove_current_folder();  // from the pane, once its file is gone

// Drawing reaches the terminal with the next refresh of `stdscr`, so it may happen beneath other windows.
void refresh_mail();
void focus_folder_horiz(o2m_rev_pane& pane, int on);
void focus_topic_horiz(o2m_rev_pane& pane, int on);
void show_folder_line(bool current, int element, int row, int column, di_window*);
void show_topic_line(bool current, int element, int row, int column, di_window*);
void clear_information();  // from the message line; an error stays

// New mail. `check_inbox` answers its notice: at once while `re_check_inbox` says that the desk waits in its
// menu, else `take_new_mail` does before the next one.
extern bool re_check_inbox;
void check_inbox();
void take_new_mail();
