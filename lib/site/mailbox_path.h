// Where a user's mail arrives.
#pragma once

#include <string>
#include <string_view>

// The system's mailbox of a user. MAIL names the own one, and its directory holds those of the others; without
// it they are in /usr/mail, /usr/spool/mail or /var/spool/mail, whichever exists first.
std::string find_mail_dir(std::string_view user);

// The own Inbox: the system's mailbox or, while that neither exists nor can be made, the private one.
std::string own_inbox_path();
std::string private_inbox_path();  // in the user's diary directory
