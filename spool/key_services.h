// What the keys that work everywhere start, as far as programs have it in common.
#pragma once

#include "lib/program_hooks.h"
#include "spool/screen_print.h"

// Every program that talks to a user calls this at its start.
inline void install_key_services() {
    hooks.print_screen = [] { print_screen(); };
    hooks.print_util = print_util;
}
