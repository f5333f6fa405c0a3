/*
 * Pipes an error report piece by piece into a mail to the administrator; when a write fails the
 * sender is dropped, and further text goes nowhere.
 */
#include "runtime/program/error_mail.h"

#include <fstream>

#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "spool/mail/mail.h"

static std::unique_ptr<piped_child> sender;

static std::string administrator() {
    constexpr std::size_t longest = 198;
    std::string address;
    std::getline(std::ifstream(nettalvenlib + "admin.usr"), address);
    if (address.size() > longest) address.resize(longest);
    return address;
}

void start_error_mail(const std::string& header) {
    if (security >= highest_level) return;
    const std::string address = administrator();
    // The part before '@', cut to 29 characters, is compared with the user's name: "ops@host" gets
    // no mail about errors of user "ops".
    if (address.empty() || address.substr(0, address.find('@')).substr(0, 29) == user_name) return;
    sender = start_mail_sender({}, address);
    mail_error_text("The following error occurred:\n\n" + header);
}

void mail_error_text(const std::string& text) {
    if (sender && !sender->write(text)) end_error_mail();
}

void end_error_mail() {
    sender.reset();
}
