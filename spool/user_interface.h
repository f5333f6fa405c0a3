// The start of every program that talks to a user.
#pragma once

#include "display/display.h"
#include "lib/program_hooks.h"
#include "spool/screen_print.h"

// Lets the libraries show their messages on the screen, and the print keys work.
inline void install_user_interface() {
    di_install_hooks();
    hooks.print_screen = [] { print_screen(); };
    hooks.print_util = print_util;
}
