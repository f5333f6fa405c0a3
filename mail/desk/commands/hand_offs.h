// The desk's doors to other programs and screens.
#pragma once

void do_appointments();  // the diary, at the day that the current subject is about
void do_todo();
void do_write();  // to one user
void do_wall();   // to all
void do_list();   // mailing lists
void do_teledex();
void send2zorterm();  // subjects as a file to the PC of the terminal emulator
