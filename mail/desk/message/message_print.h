// Messages as a spool report.
#pragma once

#include <span>
#include <string>

#include "mail/store/message/message.h"

// One report of these messages, two empty lines between them, titled by the type; with all its messages to
// the user.
bool print_the_mail(mail_type type, std::span<const mail_msg* const> messages);
bool print_the_mail(mail_type type, const mail_msg& message);
bool print_display_lines(mail_type type, std::span<const std::string> lines);  // as they stand
