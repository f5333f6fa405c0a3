// Between the signal handling and what notices show.
#pragma once

void di_install_handler(int signal_number, void (*handler)(int), int flags = 0);
void di_show_notices();  // those that have come, each kind once
