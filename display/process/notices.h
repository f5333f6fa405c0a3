// Between the signal handling and what notices show.
#pragma once

void di_install_handler(int signal_number, void (*handler)(int), int flags = 0);
// Those that have come, each kind once, when the user has paused and the program isn't in a protected
// section.
void di_show_notices();
// A question would take the rest of an entry: one is begun, or may be at the workstation, which keeps it to
// itself.
extern bool di_in_entry;
