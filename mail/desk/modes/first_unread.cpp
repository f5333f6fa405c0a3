// zormail -f: hands a message to a program. The Inbox stays locked from reading to rewriting, so that of two
// such programs only one gets each message.
#include <algorithm>
#include <iterator>

#include "lib/new_file.h"
#include "lib/site/mailbox_path.h"
#include "mail/desk/modes/modes.h"
#include "mail/desk/panes/topics.h"
#include "mail/store/boxes/mail_lock.h"
#include "mail/store/boxes/mailbox.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/session.h"

static bool is_wanted(const mail_msg& message, const std::optional<std::string>& subject) {
    if (status_letter(message.text()) == status_read) return false;
    return !subject || (!subject_line_of(message).empty() && subject_text(message) == *subject);
}

static bool write_message(const std::string& path, const mail_msg& message) {
    std::string text(message.text());
    free_mail_field(text, get_mail_field(text, "status", arpa_status));
    if (write_named_output(path, message.separator + text)) return true;
    debug_log("Unable to open the '%s' file\n", path.c_str());
    mail_message("Unable to write the '%s' file", path.c_str());
    return false;
}

// None when the mailbox has no such message.
static std::optional<bool> file_first_unread(mailbox box, const std::string& path,
                                             const std::optional<std::string>& subject) {
    debug_log("reading mail\n");
    mail_lock lock = create_lock(box.path);
    if (!read_mail(box, lock ? &lock : nullptr) || !lock || box.messages.empty()) {
        debug_log("mailfile empty\n");
        return std::nullopt;
    }
    const auto found =
        std::ranges::find_if(box.messages, [&](const mail_msg& one) { return is_wanted(one, subject); });
    if (found == box.messages.end()) {
        debug_log("No Unread mail found\n");
        return std::nullopt;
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

bool do_file_first_unread(const std::string& path, const std::optional<std::string>& subject) {
    debug_log("Filename is %s\n", path.c_str());
    if (subject) debug_log("Subject is %s\n", subject->c_str());
    for (const std::string& inbox : inbox_paths())
        if (const std::optional<bool> filed = file_first_unread(mailbox_at(inbox), path, subject))
            return *filed;
    return false;
}
