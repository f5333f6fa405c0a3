// Where a user's mail arrives.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// The system's mailbox of a user: in the directory of MAIL if a user has given the file there its name, or
// else in /usr/mail, /usr/spool/mail or /var/spool/mail, whichever exists first. With another name, as in
// "~/mbox", MAIL is only the own one.
std::string find_mail_dir(std::string_view user);

// The own Inbox: MAIL or the system's mailbox; while that neither exists nor can be made, the private one.
std::string own_inbox_path();
std::string private_inbox_path();  // in the user's diary directory
std::vector<std::string>
inbox_paths();  // the own Inbox, and the private one, whose mail the desk moves there
