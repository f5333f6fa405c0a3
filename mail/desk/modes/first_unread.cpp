// zormail -f and -k hand a message to a program. The Inbox stays locked from reading to rewriting, so that of
// two such programs only one gets each message.
#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <iterator>
#include <vector>

#include "lib/file_contents.h"
#include "lib/new_file.h"
#include "lib/site/mail_in_hand.h"
#include "lib/site/mailbox_path.h"
#include "mail/desk/modes/modes.h"
#include "mail/desk/panes/topics.h"
#include "mail/store/boxes/mail_lock.h"
#include "mail/store/boxes/mailbox.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/readable.h"
#include "mail/store/session.h"

// A message without any status counts as unread here. When a subject is asked for, even an empty
// one, a message without a subject line doesn't match.
static bool is_wanted(const mail_msg& message, const std::optional<std::string>& subject) {
    if (status_letter(message.text()) == status_read) return false;
    return !subject || (!subject_line_of(message).empty() && subject_text(message) == *subject);
}

// In place: the program has locked it.
static bool replace_note(const std::string& path, std::string_view text) {
    // Without O_CREAT the note must exist already, and O_NOFOLLOW refuses a symbolic link.
    // Truncating keeps the same file, and so the lock on it; a new file under that name would not
    // have it.
    const file_descriptor note(path, O_WRONLY | O_TRUNC | O_NOFOLLOW);
    return note && write_all(note.get(), text);
}

// `text` is a copy because the status field is cut out of it; the message in the mailbox keeps its
// own. The separator line goes in front, so the file has the form of a mailbox with one message.
static bool write_message(const std::string& path, const mail_msg& message, std::string text) {
    free_mail_field(text, get_mail_field(text, "status", arpa_status));
    constexpr mode_t for_user_alone = 0600;
    if (write_named_output(path, message.separator + text, for_user_alone)) return true;
    debug_log("Unable to open the '%s' file\n", path.c_str());
    mail_message("Unable to write the '%s' file", path.c_str());
    return false;
}

// Takes the message off a list of those that programs have in hand.
static bool take_off(std::vector<std::string>& in_hand, const mail_msg& message) {
    const auto found = std::ranges::find(in_hand, identity_of(message));
    if (found == in_hand.end()) return false;
    // Only one entry goes, so each entry stands for one message, even when several share an
    // identity.
    in_hand.erase(found);
    return true;
}

// The list is a copy that is used up during the search: with one entry for two messages alike, the
// first is passed over and the second can be found. A message already marked deleted uses up no
// entry, but one already read does, as take_off is asked before is_wanted.
static mail_msg* find_wanted(mailbox& box, const std::optional<std::string>& subject,
                             std::vector<std::string> in_hand) {
    const auto found = std::ranges::find_if(box.messages, [&](const mail_msg& one) {
        return !(one.flags & mail_deleted) && !take_off(in_hand, one) && is_wanted(one, subject);
    });
    if (found == box.messages.end()) {
        debug_log("No Unread mail found\n");
        return nullptr;
    }
    debug_log("Un-read mail found at %td\n", std::distance(box.messages.begin(), found));
    return &*found;
}

// True only with a lock and at least one message. Without the lock the mailbox is read all the
// same, but the answer is false.
static bool read_locked(mailbox& box, mail_lock& lock) {
    debug_log("reading mail\n");
    if (read_mail(box, lock ? &lock : nullptr) && lock && !box.messages.empty()) return true;
    debug_log("mailfile empty\n");
    return false;
}

// None when the mailbox has no such message.
static std::optional<bool> file_first_unread(mailbox box, const std::string& path,
                                             const std::optional<std::string>& subject) {
    mail_lock lock = create_lock(box.path);
    mail_msg* const found = read_locked(box, lock) ? find_wanted(box, subject, mail_in_hand()) : nullptr;
    if (!found) return std::nullopt;
    // The copy is made before the message is marked and the mailbox rewritten, and serves for the
    // file and the acknowledgment.
    const mail_msg taken = *found;
    found->flags |= mail_deleted;
    // The file comes first: if it can't be written, the mailbox is not rewritten and keeps the
    // message.
    if (!write_message(path, taken, std::string(taken.text())) || !rewrite_mail(box, &lock)) return false;
    lock.release();
    debug_log("mail re-written\n");
    acknowledge_if_registered(taken);
    return true;
}

// A mailbox without a fitting message hands on to the next. One where the message was found but
// not filed ends the search with false, so no second message is taken instead.
bool do_file_first_unread(const std::string& path, const std::optional<std::string>& subject) {
    debug_log("Filename is %s\n", path.c_str());
    if (subject) debug_log("Subject is %s\n", subject->c_str());
    for (const std::string& inbox : inbox_paths())
        if (const std::optional<bool> filed = file_first_unread(mailbox_at(inbox), path, subject))
            return *filed;
    return false;
}

namespace {

// Keeps the lock together with the mailbox it covers, so that it lasts until its entry is taken
// off the vector.
struct locked_inbox {
    mailbox box;
    mail_lock lock;
};

}  // namespace

// The private one first: it stays locked, too, while the desk moves its mail to the other. None while
// somebody else keeps one locked: the message that the program is done with may be there.
static std::optional<std::vector<locked_inbox>> read_inboxes() {
    std::vector<locked_inbox> inboxes;
    const std::vector<std::string> paths = inbox_paths();
    for (auto path = paths.rbegin(); path != paths.rend(); ++path) {
        mailbox box = mailbox_at(*path);
        mail_lock lock = create_lock(box.path);
        // Only EAGAIN gives up the whole call. After another failure of the lock, read_locked
        // answers false and this mailbox is left out, as is one without messages.
        if (!lock && errno == EAGAIN) return std::nullopt;
        if (read_locked(box, lock)) inboxes.push_back({std::move(box), std::move(lock)});
    }
    return inboxes;
}

// Finds the message of the note, then the next one, and only then writes: the file, the mailbox,
// the note. The Inboxes stay locked throughout, and the acknowledgment is sent after the locks are
// gone.
bool do_next_for_program(const std::string& note, const std::string& path) {
    std::optional<std::vector<locked_inbox>> read = read_inboxes();
    if (!read) return false;
    std::vector<locked_inbox>& inboxes = *read;
    std::vector<std::string> in_hand = mail_in_hand();
    const std::string earlier = file_contents(note).value_or("");
    locked_inbox* with_earlier = nullptr;
    std::optional<mail_msg> finished;
    for (locked_inbox& inbox : inboxes) {
        const auto done = std::ranges::find(inbox.box.messages, earlier, identity_of);
        // An empty or unreadable note matches nothing, and after the first match the other
        // mailboxes are passed over, so at most one message is removed.
        if (earlier.empty() || finished || done == inbox.box.messages.end()) continue;
        finished = *done;
        done->flags |= mail_deleted;
        // Its entry goes too, or it would hold back another message with the same identity.
        take_off(in_hand, *done);
        with_earlier = &inbox;
    }
    const mail_msg* next = nullptr;
    // read_inboxes filled the list from the last path to the first; going backwards restores the
    // order of inbox_paths.
    for (auto inbox = inboxes.rbegin(); inbox != inboxes.rend() && !next && !path.empty(); ++inbox)
        next = find_wanted(inbox->box, std::nullopt, in_hand);
    const bool is_read = next && write_message(path, *next, readable_message(next->text()));
    // The identity is copied now because `next` points into a mailbox that the next step may
    // rewrite. It is empty when there is no next message or its file failed, and the note is then
    // emptied.
    const std::string now(is_read ? identity_of(*next) : "");
    // If this fails the note stays as it was and still names the finished message, so a later call
    // can find it again.
    if (with_earlier && !rewrite_mail(with_earlier->box, &with_earlier->lock)) return false;
    if (!replace_note(note, now)) return false;
    while (!inboxes.empty()) inboxes.pop_back();  // each lock gives back the signals that it found
    if (finished) acknowledge_if_registered(*finished);
    return is_read || path.empty();
}
