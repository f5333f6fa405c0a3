// What the keys that work everywhere start, as far as programs have it in common.
#pragma once

#include "display/display.h"
#include "spool/screen_print.h"

// Every program that talks to a user calls this at its start.
inline void install_key_services() {
    di_services.print_screen = [] { print_screen(); };
    di_services.print_util = print_util;
}
