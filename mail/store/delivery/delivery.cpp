// The three roads of a message, and the signal that follows it.
#include "mail/store/delivery/delivery.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <ctime>
#include <utility>

#include "lib/ascii.h"
#include "lib/new_file.h"
#include "lib/piped_child.h"
#include "lib/scoped_value.h"
#include "lib/site/mailbox_path.h"
#include "lib/site/paths.h"
#include "lib/site/session_notices.h"
#include "lib/site/session_table.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "mail/store/boxes/mail_format.h"
#include "mail/store/boxes/mail_lock.h"
#include "mail/store/delivery/daemon_client.h"
#include "mail/store/message/charsets.h"
#include "mail/store/message/encodings.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mail_text.h"
#include "mail/store/message/mime.h"
#include "mail/store/session.h"
#include "mail/store/store_files.h"
#include "spool/mail/recipients.h"

// Reply addresses come from strangers: none may be an option, a file or a command to the transfer program.
static bool is_safe_address(std::string_view address) {
    // Only the first character is held against these three, so "a-b" and "a/b" pass; control
    // characters are refused anywhere.
    return !address.empty() && address.find_first_of("-/|") != 0 && std::ranges::none_of(address, is_control);
}

static bool is_mailbox_name(std::string_view name) {
    // Stricter, since this name picks a mailbox file: a slash anywhere or a leading dot is
    // refused, and ".." with it. is_safe_address goes first because front() needs a name that
    // isn't empty.
    return is_safe_address(name) && name.front() != '.' && name.find('/') == name.npos &&
           !is_working_file(name);
}

static bool sending_failed(std::string recipient) {
    // A refused address may hold control characters, which would otherwise reach the terminal. The
    // result is always false, so callers can return it as their own.
    std::ranges::replace_if(recipient, is_control, '?');
    const std::string text = "Error sending mail to '" + recipient + "'";
    dialogue.acknowledged(use_curses ? text : '\n' + text);
    return false;
}

static const std::string& sender() {
    return sender_name.empty() ? user_name : sender_name;
}

static std::string date_line(std::time_t now) {
    std::tm local{};
    localtime_r(&now, &local);
    std::array<char, 128> line{};
    std::strftime(line.data(), line.size(), "Date: %a, %d %b %Y %H:%M:%S %z (%Z)\n", &local);
    return line.data();
}

static std::string from_line() {
    user_entry entry;
    const bool has_full_name = get_zor_user(sender(), entry) == 0 && !entry.comment.empty();
    std::string from = has_full_name ? entry.comment + " <" + entry.name + '>' : sender();
    // A newline in the full name would otherwise begin a header line of its own.
    std::ranges::replace_if(from, is_control, ' ');
    return "From: " + from + '\n';
}

// The recipient's sessions that may be told of new mail.
static std::vector<pid_t> sessions_of(const std::string& user) {
    user_entry registered;
    // A user whose registered comment is "pager" is reached through the zormailp programs, whoever
    // runs them; anyone else through entries under his own name whose terminal doesn't begin with
    // '<'.
    const bool is_pager = get_zor_user(user, registered) == 0 && registered.comment == "pager";
    const auto table = read_session_table();
    if (!table) screen_message("Error %d opening utab file '%szorutab'", errno, talvenlib.c_str());
    std::vector<pid_t> sessions;
    for (const utab_entry& entry : table.value_or(std::vector<utab_entry>())) {
        const bool is_his = is_pager ? entry.program.starts_with("zormailp")
                                     : !entry.tty.starts_with('<') && entry.user == user;
        // To kill(), 0 and negative numbers mean groups of processes, and 1 is the system's first
        // process, so such an entry mustn't get through. Entries of sessions that have ended are
        // passed over.
        if (is_his && entry.pid > 1 && process_exists(entry.pid)) sessions.push_back(entry.pid);
    }
    return sessions;
}

// A line of a single full stop would end the message there. And some of the mailers that stand in for a
// transfer program run what follows a tilde.
static std::string for_transfer_program(std::string_view text) {
    // Only a path that ends in "/sendmail" is taken to leave tildes alone; for another program the
    // line "~x" becomes " ~x".
    const bool may_obey = !sendmaildir.ends_with("/sendmail");
    std::string result;
    while (!text.empty()) {
        const mail_line line = take_line(text);
        if (may_obey && line.starts_with('~')) result += ' ';
        // With the added space the full stop is no longer alone on its line.
        result += line == ".\n" || line == ".\r\n" ? ". \n" : line;
    }
    return result;
}

// For other mail programs, which can't know in what code this site's letters are, and refuse long lines.
static std::string for_other_programs(std::string_view text) {
    std::string message;
    for (std::string_view header = header_of(text); !header.empty();) {
        const std::string_view field = whole_field(header);
        // Encoded words aren't allowed in the parameters of a Content-Type, so the Content- fields
        // pass unchanged.
        message += begins_cis(field, "content-") ? std::string(field) : encode_mail_words(field);
        header.remove_prefix(field.size());
    }
    message += text.substr(header_of(text).size());
    // A copy, since the body is cut off the message below and is still needed after that.
    const std::string body(body_of(message));
    mime_header header = plain_text_header(body);
    // A MIME message states its own encoding and a 7bit body needs none; up to here only header
    // fields have changed.
    if (is_mime_message(message) || header.encoding == encoding_7bit) return message;
    // Scripts send web pages with a type alone.
    const content_type stated =
        arpa_mime_ctype_line(get_unfolded_field(message, "content-type", arpa_mime_ctype));
    if (!stated.type.empty() && stated.type != "text") return message;
    // The stated subtype is kept, so that a body sent as text/html isn't announced as plain text.
    header.subtype_name = stated.subtype;
    // The body is the tail of the message: cutting off its length leaves what stands before it,
    // and the encoded form takes its place.
    message.resize(message.size() - body.size());
    message += encoded_content(body, header.encoding);
    header.with_version = true;
    add_in_mime_hdr(message, header);
    return message;
}

static bool pipe_delivery(const std::string& address, const std::string& user, std::string_view text) {
    piped_child program({sendmaildir, address}, piped_child::to_input);
    if (!program) {
        mail_message("Error %d starting unix mail", errno);
        return false;
    }
    const bool written = program.write(for_transfer_program(text));
    // errno is saved before wait, which may change it. The program's own status is reported first,
    // since a failed write may only follow from its early exit.
    const int reason = errno, status = program.wait();
    if (status != 0 || !written) {
        mail_message("Error %d sending unix mail", status != 0 ? status : reason);
        return false;
    }
    // Without the pause the signal could come before the mail. With no session to tell there is
    // nothing to wait for.
    if (!sessions_of(user).empty()) sleep(1);  // the program delivers in the background
    signal_user(user);
    return true;
}

// On failure errno tells deliver_here how to go on: after EACCES it tries the transfer program,
// after EINVAL it gives up.
static bool append_to_mailbox(const std::string& user, std::string_view bytes) {
    const bool is_private = user == user_name && maildir == private_inbox_path();
    if (is_private && !claim_notedir()) {
        errno = EINVAL;
        return false;
    }
    // Strangers choose the names that mail goes to, and in a home any file can lie beside the mailbox.
    if (!is_private && !is_user_or_login(user)) {
        errno = EACCES;
        return false;
    }
    const std::string path = is_private ? maildir : find_mail_dir(user);
    const mail_lock lock = create_lock(path, true);
    if (!lock) return false;
    if (lock.created() && is_private)
        give_to_user(lock.file(), 0600);
    else if (lock.created())
        set_mail_owner(lock.file(), user, directory_of(path));
    // This asks about the open file, the same one that is written below, and not about the path. A
    // mailbox made just now is removed again; errno is set after unlink, which may change it.
    if (!is_private && !is_mailbox_of(lock.file(), user)) {
        if (lock.created()) unlink(path.c_str());
        errno = EACCES;
        return false;
    }
    // A new mailbox also needs its directory entry on disk, or a crash could lose the file with
    // the mail in it.
    return append_whole(lock.file(), bytes) && (!lock.created() || sync_directory_of(path));
}

static bool refused_as_own(const std::string& recipient, const std::string& forward) {
    // The final target counts: mail to another user whose forward leads back here is refused,
    // while one's own mail that is forwarded elsewhere passes.
    if (!not_to_self || (forward.empty() ? recipient : forward) != user_name) return false;
    if (forward.empty())
        mail_message("Cannot mail to yourself while reading mail");
    else
        mail_message("Mail to '%s' is redirected to you - not sent", recipient.c_str());
    return true;
}

static bool deliver_here(const std::string& recipient, const std::string& text) {
    // This has to come before check_forward, which looks for a mailbox by this name.
    if (!is_mailbox_name(recipient)) return sending_failed(recipient);
    const std::string forward = check_forward(recipient);
    // One step only: a forward of the target isn't looked up here, so two users who forward to
    // each other make no loop.
    const std::string& target = forward.empty() ? recipient : forward;
    if (refused_as_own(recipient, forward)) return false;
    if (!is_safe_address(target)) return sending_failed(recipient);

    const std::time_t now = std::time(nullptr);
    const std::string separator = separator_line(sender(), now);
    const std::string forwarded = forward.empty() ? "" : "Forwarded by " + recipient + '\n';
    // This road carries the separator and the forwarding note, but not the Date, From and To lines
    // that the mailbox form gets below.
    const auto pass_on = [&] {
        return pipe_delivery(target, target, separator + forwarded + for_other_programs(text));
    };
    if (_send_using_unix_mail || has_forward_file(recipient) || forward.find_first_of("@!") != forward.npos)
        return pass_on();
    // Checked only now, as an address for the transfer program may hold a slash and a mailbox name
    // may not.
    if (!is_mailbox_name(target)) return sending_failed(recipient);

    std::string bytes;
    append_mailbox_form(bytes, separator,
                        forwarded + date_line(now) + from_line() + "To: " + target + '\n' + text);
    if (append_to_mailbox(target, bytes)) {
        signal_user(target);
        return true;
    }
    // errno has to be read before another call changes it. Missing rights lead to a second try
    // through the transfer program; a full disk, say, goes straight to the error message.
    const bool may_not_write = errno == EACCES || errno == EPERM;
    return (may_not_write && pass_on()) || sending_failed(recipient);
}

static bool send_to_daemon(daemon_connection& daemon, const std::string& recipient, std::string_view text) {
    // The daemon answers 0 when it accepts the recipient. On a fresh connection this first answer
    // also makes read_bytes check the server, so no text goes out before that.
    if (daemon.ask(recipient, user_name) != 0) return false;
    while (!text.empty()) {
        const mail_line line = take_line(text);
        if (daemon.write_line(line)) continue;
        mail_message("write ml->mline: %s", std::string(without_newline(line)).c_str());
        return false;
    }
    // The short 0 ends the strings. An empty line of the text can't do so by accident, as it still
    // holds its newline and has length 1. Only the answer 1 counts as delivered.
    const int answer = daemon.ask(0);
    if (answer != 1) mail_message("read short: %d", answer);
    return answer == 1;
}

static bool deliver_by_daemon(const std::string& recipient, const std::string& host, std::string_view text) {
    // An open session with the same host is used again and gets request 14; otherwise a connection
    // for this message alone opens with 6969.
    const bool in_session = daemon_session.socket && equal_cis(host, nominated_host);
    daemon_connection one_shot;
    daemon_connection& daemon = in_session ? daemon_session : one_shot;
    const bool is_open =
        in_session ? daemon.send(request_deliver) : daemon.connect(host) && daemon.send(delivery_connection);
    if (!is_open || !send_to_daemon(daemon, recipient, text)) {
        // After a failure it is unknown how far the daemon has read, so even the session's
        // connection can't be used again. Clearing the flag keeps log_off_daemon from writing to
        // the closed socket.
        daemon.socket.close();
        daemon.is_logged_on = false;
        dialogue.acknowledged("Error sending mail to " + recipient + " at " + host);
        return false;
    }
    // Only the connection made for this message is ended; the session stays open for further
    // requests.
    if (!in_session) daemon.end();
    signal_user(recipient);
    return true;
}

bool write_mail(std::string_view recipient_name, std::string host, std::string_view text, bool with_copies) {
    // The address is built before check_host, which clears the host if it is this machine.
    const std::string recipient(recipient_name), address = mail_address(recipient, host);
    if (recipient.empty() || !is_safe_address(address)) return sending_failed(address);
    const bool is_elsewhere = check_host(host), is_internet = smtp_host(host);
    std::string message = is_internet ? std::string(text) : quote_header_separators(text);
    // The copy lines go at the end of the text and would run on into a last line without a
    // newline.
    end_last_line(message);
    if (with_copies) message += gen_cc(recipient, host);
    if (!is_internet) message = closed_in_itself(message);

    if (!is_elsewhere) return deliver_here(recipient, message);
    // The program gets the whole address; the bare name serves to find sessions to signal.
    if (is_internet) return pipe_delivery(address, recipient, for_other_programs(message));
    return is_mailbox_name(recipient) ? deliver_by_daemon(recipient, host, message)
                                      : sending_failed(recipient);
}

bool send_ack(std::string_view user, std::string host, std::string_view subject_line) {
    // Cleared before add_in_status, so that the acknowledgement gets Status N even while
    // registered mail is being sent; the old value returns at the end of the scope.
    const scoped_value<bool> unregistered(send_reg, false);
    std::string text = "Subject: Mail received/read\n\n>" + std::string(without_newline(subject_line)) + '\n';
    add_in_status(text);
    if (!host.empty()) get_default_host(user, host);
    return write_mail(user, std::move(host), text, false);
}

bool signal_user(const std::string& user) {
    // any_of stops at the first session that is notified: if the first of three fails, the second
    // is tried, and once that succeeds the third isn't told. With no sessions the result is false.
    return std::ranges::any_of(sessions_of(user),
                               [](pid_t session) { return notify_session(session, SIGUSR1); });
}
