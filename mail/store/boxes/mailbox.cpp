// Reading a mailbox or folder, and marking its messages.
#include "mail/store/boxes/mailbox.h"

#include <fcntl.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "mail/store/boxes/folders.h"
#include "mail/store/boxes/mail_format.h"
#include "mail/store/boxes/mail_lock.h"
#include "mail/store/delivery/daemon_client.h"
#include "mail/store/delivery/delivery.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mail_text.h"
#include "mail/store/session.h"
#include "mail/store/store_files.h"
#include "spool/mail/recipients.h"

mailbox inbox() {
    return {type_mailbox, maildir, {}, !is_user_home, {}};
}

mailbox local_inbox() {
    return mailbox_at(maildir);
}

mailbox folder_box(std::string_view name) {
    return {type_folder, make_notefile(name), folder_name(name), !is_user_home, {}};
}

mailbox mailbox_at(const std::string& path) {
    return {type_mailbox, path, {}, false, {}};
}

// A missing file and an empty one give the same false. So does a negative answer of the daemon,
// but that one is reported as a failure.
bool check_mail(const mailbox& box) {
    if (!box.with_daemon) {
        struct stat status {};
        return stat(box.path.c_str(), &status) == 0 && status.st_size > 0;
    }
    const bool is_folder = box.type == type_folder;
    const int answer = is_folder ? daemon_session.ask(request_check_folder, box.folder)
                                 : daemon_session.ask(request_check_inbox);
    if (answer < 0) mail_message("Cannot check %s over network ", is_folder ? "folder" : "mail");
    return answer > 0;
}

static bool read_from_daemon(mailbox& box) {
    const bool is_folder = box.type == type_folder;
    if (!(is_folder ? daemon_session.send(request_read_folder, box.folder)
                    : daemon_session.send(request_read_inbox))) {
        mail_message("Can not read %s over network ", is_folder ? "folder" : "mail");
        return false;
    }
    std::string bytes;
    // What came before a break is kept.
    if (daemon_session.read_short() != 0 || !daemon_session.read_lines(bytes, end_of_mailbox))
        mail_message("Can not read mail/folder over network ");
    // Also done after a reported break, so the result can be true with only the first part of the
    // mail.
    box.messages = read_the_mail(std::move(bytes), box.type, true).messages;
    return !box.messages.empty();
}

// Goes back to the start, since a caller's lock may have left the descriptor's position elsewhere.
// A lock that wasn't obtained counts as a failed read.
static bool read_locked(const mail_lock& lock, std::string& bytes) {
    return lock && lseek(lock.file(), 0, SEEK_SET) == 0 && read_rest(lock.file(), bytes);
}

static bool read_folder(const std::string& path, std::string& bytes) {
    const file_descriptor file = open_mail_file(path, O_RDONLY);
    return file && read_rest(file.get(), bytes);
}

// A folder needs no lock to be read: it is only added to, or replaced as a whole.
static bool read_file(const mailbox& box, const mail_lock* held, std::string& bytes) {
    if (held) return read_locked(*held, bytes);
    // The lock made here is a temporary that lives to the end of the whole expression, so the
    // bytes are read before it is released.
    return box.type == type_folder ? read_folder(box.path, bytes) : read_locked(create_lock(box.path), bytes);
}

// The list is emptied first, so a failed read leaves no old messages in it. A folder is requested
// from the daemon even when the check found nothing or failed; an inbox isn't.
bool read_mail(mailbox& box, mail_lock* held) {
    box.messages.clear();
    const bool has_mail = check_mail(box);
    if (box.with_daemon) return (has_mail || box.type == type_folder) && read_from_daemon(box);
    if (!has_mail) return false;
    std::string bytes;
    if (!read_file(box, held, bytes)) {
        if (errno == EACCES && box.type == type_mailbox)
            mail_message("You don't have access to %s", box.path.c_str());
        else
            mail_message("Can't open '%s'", box.path.c_str());
        return false;
    }
    box.messages = read_the_mail(std::move(bytes), box.type).messages;
    return true;
}

// Sends a request that names a message by its position.
static bool send_about(int request, const mailbox& box, const mail_msg& message, bool verbose) {
    int position = 0;
    for (const mail_msg& other : box.messages) {
        // Compared by address: the message has to be the list's own element, not a copy. Positions
        // count from 0 and include messages marked deleted, which stay listed until a rewrite, so
        // the third is 2 even when the first is deleted.
        if (&other == &message) return daemon_session.send(request, position);
        position++;
    }
    if (verbose) mail_box_message("Unable to find subject");
    return false;
}

bool read_subject(mailbox& box, mail_msg& message, bool verbose) {
    if (!box.with_daemon) return true;
    std::string text;
    if (!send_about(request_read_message, box, message, verbose) || !daemon_session.read_lines(text)) {
        if (verbose) mail_message("Cannot read subject over network ");
        return false;
    }
    message.set_text(std::move(text));
    return true;
}

// Its header can name anybody, who would take the subject in the receipt for this user's own words.
static bool is_sent_by(const reply_address& named, const mail_msg& message) {
    const auto [user, host] = split_email_name(arpa_from_date_line(from_line_of(message)).sender);
    // Case doesn't matter. When the host in the message's from line has fewer than two characters,
    // the user name alone decides.
    return strcasecmp(user.c_str(), named.reply_to.c_str()) == 0 &&
           (host.size() < 2 || strcasecmp(host.c_str(), named.host.c_str()) == 0);
}

void acknowledge_if_registered(const mail_msg& message) {
    if (status_letter(message.text()) != status_registered) return;
    const reply_address sender = get_reply_to(message);
    if (!sender.reply_to.empty() && is_sent_by(sender, message))
        send_ack(sender.reply_to, sender.host, sender.subject_line);
}

// A text without a status letter first gets a field, so that there is one to overwrite. This has
// to come before the search, because appending can move the string's bytes, and the offsets are
// taken from views into them. A text with "Status: N" becomes "Status: R" at the same length, a
// change of one letter that `rewrite_in_place` can write without a rescue copy.
static std::string marked_read(std::string text) {
    if (status_letter(text) == '\0') append_mail_field(text, "Status: N\n");
    const std::size_t field = offset_in(text, get_mail_field(text, "status", arpa_status));
    text[offset_in(text, word_of(std::string_view(text).substr(field), 1))] = status_read;
    return text;
}

void change_status_subject(mailbox& box, mail_msg& message, bool verbose) {
    if (status_letter(message.text()) != status_read) {
        // Has to come before the new text: once that says "R", the registered status is gone. This
        // also keeps a second call from sending another receipt.
        acknowledge_if_registered(message);
        message.set_text(marked_read(std::string(message.text())));
        message.flags |= mail_was_read;
    }
    // The daemon is told even when the message was read already. When that fails, the text and
    // flag here stay changed.
    if (box.with_daemon && !send_about(request_mark_read, box, message, verbose) && verbose)
        mail_message("Cannot change status subject over network ");
}

// The message stays in the list, so the positions of those behind it still hold for the daemon.
// Registered mail that is deleted unread is acknowledged too, by the call at the end.
void delete_subject(mailbox& box, mail_msg& message, bool verbose) {
    message.flags |= mail_deleted;
    if (box.with_daemon && !send_about(request_mark_deleted, box, message, verbose) && verbose)
        mail_message("Cannot delete subject over network ");
    change_status_subject(box, message, verbose);
}

bool replace_subject(mailbox& box, mail_msg& message, std::string text) {
    message.set_text(in_one_piece(std::move(text), box.type));
    message.flags |= mail_edited;
    // The daemon gets the position first, then the text. The list has the new text by now and
    // keeps it when this fails.
    if (!box.with_daemon || (send_about(request_replace_message, box, message, true) &&
                             daemon_session.write_lines(message.text())))
        return true;
    mail_message("Cannot rewrite subject over network ");
    return false;
}

bool subject_contains(mailbox& box, const mail_msg& message, std::string_view text) {
    if (!box.with_daemon) return find_string(message.text(), text);
    // The position goes first, then the text to look for, whose answer counts. A failure of either
    // is reported, but the caller gets the same false as for a text that isn't there.
    const int answer = send_about(request_find_text, box, message, true) ? daemon_session.ask(text) : -1;
    if (answer < 0) mail_message("Cannot find subject over network ");
    return answer > 0;
}
