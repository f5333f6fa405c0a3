// The questions for addressee and host on the bottom lines of the send screen.
#pragma once

#include <string>

#include "curses/curses.h"

struct addressee {
    std::string name;       // empty when a list or several entries of user_name_list are marked instead
    std::string host;       // empty for this machine, a host name, "@host" or an address-book entry's address
    std::string unix_user;  // the name again, when it was found as a login
};

// Set while the help key is to come back as a result, for the program's help hook.
extern bool ret_help;

// False when the user cancelled or gave no answer. The caller has loaded user_name_list.
bool get_who_to(WINDOW* window, addressee& who);
// False when the user cancelled.
bool get_host(WINDOW* window, const std::string& name, std::string& host);
