// Statements that need no file of their own: those that change the flow of a routine, CONFIRM, and two about
// the whole program.
#pragma once

void do_break();  // BREAK, CONTINUE
void do_continue_entry();
void do_pause();
void do_back_to_detail();
void do_re_enter();
void do_exit();
void do_confirm();
void do_version_number();
void do_link();
