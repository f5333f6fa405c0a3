// The mail about an error to the administrator: the address in the first line of admin.usr beside the error
// log.
#pragma once

#include <string>

// Starts the mail, unless nobody is registered or the user is the administrator or a developer himself.
void start_error_mail(const std::string& header);
void mail_error_text(const std::string& text);  // nothing without a mail
void end_error_mail();
