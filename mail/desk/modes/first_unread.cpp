// zormail -f: hands a message to a program. The Inbox stays locked from reading to rewriting, so that of two
// such programs only one gets each message.
#include <algorithm>
#include <iterator>

#include "lib/new_file.h"
#include "mail/desk/modes/modes.h"
#include "mail/store/boxes/mail_lock.h"
#include "mail/store/boxes/mailbox.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/session.h"

static bool is_wanted(const mail_msg& message, const std::optional<std::string>& subject) {
    constexpr std::size_t label_length = std::string_view("Subject: ").size();
    if (status_letter(message.text()) == status_read) return false;
    if (!subject) return true;
    const mail_line line = without_newline(get_mail_field(message.text(), "subject", arpa_subject));
    return !line.empty() && line.substr(std::min(label_length, line.size())) == *subject;
}

static bool write_message(const std::string& path, const mail_msg& message) {
    std::string text(message.text());
    free_mail_field(text, get_mail_field(text, "status", arpa_status));
    if (write_named_output(path, message.separator + text)) return true;
    debug_log("Unable to open the '%s' file\n", path.c_str());
    mail_message("Unable to write the '%s' file", path.c_str());
    return false;
}

bool do_file_first_unread(const std::string& path, const std::optional<std::string>& subject) {
    debug_log("Filename is %s\n", path.c_str());
    if (subject) debug_log("Subject is %s\n", subject->c_str());
    debug_log("reading mail\n");
    mailbox box = local_inbox();
    mail_lock lock = create_lock(box.path);
    if (!read_mail(box, lock ? &lock : nullptr) || !lock || box.messages.empty()) {
        debug_log("mailfile empty\n");
        return false;
    }
    const auto found =
        std::ranges::find_if(box.messages, [&](const mail_msg& one) { return is_wanted(one, subject); });
    if (found == box.messages.end()) {
        debug_log("No Unread mail found\n");
        return false;
    }
    debug_log("Un-read mail found at %td\n", std::distance(box.messages.begin(), found));
    const mail_msg taken = *found;
    found->flags |= mail_deleted;
    if (!write_message(path, taken) || !rewrite_mail(box, &lock)) return false;
    lock.release();
    debug_log("mail re-written\n");
    acknowledge_if_registered(taken);
    return true;
}
