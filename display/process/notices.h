// Between the signal handling and what notices show.
#pragma once

void di_install_handler(int signal_number, void (*handler)(int), int flags = 0);
// Those that have come, each kind once, unless the program is in a protected section.
void di_show_notices();
