// zormail -p: passes the mail of the pager users to the program zoredi, which answers each message by making
// one of two files, and tells the senders how it went.
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <optional>

#include "lib/held_signals.h"
#include "lib/piped_child.h"
#include "lib/site/mailbox_path.h"
#include "lib/site/paths.h"
#include "mail/desk/modes/modes.h"
#include "mail/store/boxes/mailbox.h"
#include "mail/store/delivery/delivery.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/services/pick_lists.h"
#include "mail/store/session.h"

constexpr int idle_seconds = 300, answer_seconds = 300;
// Ends a page on the pipe to zoredi. page_of keeps the text from holding such a line, and
// hand_over sends it last.
constexpr std::string_view end_mark = "\1\n";

static volatile std::sig_atomic_t mail_came = 0;

static std::string edi_program() {
    if (talvendir.empty()) get_talven();
    return talvenbin + "zoredi";
}

static void say_not_started(int error) {
    mail_message("Zormail - Error %d starting zoredi", error);
}

// Mail that came while the pager was at work cuts the next wait short too.
static void wait_for_mail() {
    // SIGUSR1 is held while the flag is tested, and ppoll lets it in only for the wait itself.
    // Otherwise a signal between test and wait would be lost until the time runs out. Without
    // descriptors, ppoll is just a sleep that a signal ends.
    const held_signals new_mail{SIGUSR1};
    const timespec limit{idle_seconds, 0};
    if (!mail_came) ppoll(nullptr, 0, &limit, &new_mail.usual());
    mail_came = 0;
}

// Unlike messages for a program, one without any status is not waiting.
static bool is_waiting(const mail_msg& message) {
    const char status = status_letter(message.text());
    return status != '\0' && status != status_read;
}

// A user who is no pager user gets a mailbox that was not read, so the callers find no messages
// there and need no check of their own.
static mailbox read_mailbox_of(const pick_entry& user) {
    mailbox box = mailbox_at(find_mail_dir(user.name));
    if (user.is_pager) read_mail(box);
    return box;
}

static bool is_pager_message() {
    return std::ranges::any_of(user_name_list, [](const pick_entry& user) {
        return std::ranges::any_of(read_mailbox_of(user).messages, is_waiting);
    });
}

// The page is the user's name on a line, then the message without its status and "cc" lines and
// without the label "Subject:". "Subject: Lunch" becomes " Lunch".
static std::string page_of(const std::string& user, std::string_view text) {
    constexpr std::size_t subject_label = std::string_view("Subject:").size();
    const mail_line status = get_mail_field(text, "status", arpa_status);
    const char* const header_end = get_mail_separator(text).data();
    std::string page = user + '\n';
    for (mail_line line : split_lines(text)) {
        // The lines are views into `text`, so their addresses tell where they lie. A line in the
        // body that looks like a field is left as it is.
        const bool in_header = line.data() < header_end;
        if (line.data() == status.data() || (in_header && find_mail_field(line, "cc"))) continue;
        if (in_header && find_mail_field(line, "subject")) line.remove_prefix(subject_label);
        if (line == end_mark) page += ' ';  // or the rest would go to whom its next line names
        page += line;
    }
    end_last_line(page);
    return page;
}

// The order ties the answer to this page: the text goes first, then the old answer files are
// removed, and only then does the mark complete the page. Removed after the mark, a quick answer
// could be lost.
static bool hand_over(piped_child& edi, const std::string& page) {
    const std::string worked = talvenlib + "p_worked", failed = talvenlib + "p_failed";
    if (!edi.write(page)) return false;
    unlink(worked.c_str());
    unlink(failed.c_str());
    if (!edi.write(end_mark)) return false;
    for (int waited = 0; waited < answer_seconds; waited++) {
        // sleep gives the seconds that were left when a signal cut it short. The loop sleeps those
        // too, so new mail doesn't shorten the time for the answer.
        for (unsigned left = 1; left > 0;) left = sleep(left);
        if (access(worked.c_str(), F_OK) == 0) return true;
        if (access(failed.c_str(), F_OK) == 0) return false;
    }
    // No answer in about 300 seconds counts as a failure.
    return false;
}

// True when messages were dealt with and are gone from the mailbox.
static bool serve(piped_child& edi, const pick_entry& user) {
    mailbox box = read_mailbox_of(user);
    bool any = false;
    for (mail_msg& message : box.messages) {
        if (!is_waiting(message)) continue;
        const reply_address sender = get_reply_to(message);
        const std::string outcome = hand_over(edi, page_of(user.name, message.text()))
                                        ? "Pager message sent to " + user.name
                                        : "Error sending pager message to " + user.name + " - please resend";
        if (!sender.reply_to.empty()) send_ack(sender.reply_to, sender.host, outcome);
        // Marked whether the page went out or not; after a failure the sender is asked to send it
        // again.
        message.flags |= mail_deleted;
        any = true;
    }
    // False also when the rewriting fails. Otherwise do_pager would come round at once and send
    // the same messages again.
    return any && rewrite_mail(box);
}

bool has_pager_program() {
    if (access(edi_program().c_str(), X_OK) == 0) return true;
    say_not_started(errno);
    return false;
}

void do_pager(const std::string& mailbox_name, bool ignore_new_mail_signal) {
    // Senders signal only a process that catches both.
    std::signal(SIGUSR2, [](int) {});
    // With the signal ignored, mail is found only when the idle time of 300 seconds has passed.
    // The plus turns the lambda into a function pointer, so that both choices have one type.
    std::signal(
        SIGUSR1, ignore_new_mail_signal ? SIG_IGN : +[](int) { mail_came = 1; });
    for (;;) {
        wait_for_mail();
        load_names();
        // Looks before starting zoredi, so the program isn't run when no mail is waiting.
        if (!is_pager_message()) continue;
        piped_child edi({edi_program(), "-m" + mailbox_name, "-vp"}, piped_child::to_input);
        if (!edi) say_not_started(errno);
        // Goes round until no user had anything to serve, with the names loaded anew each time,
        // and one zoredi takes all these pages. If it didn't start, the loop is not entered and
        // the mail waits for the next round.
        for (bool busy = static_cast<bool>(edi); busy; load_names()) {
            busy = false;
            for (const pick_entry& user : user_name_list) busy |= serve(edi, user);
        }
    }
}
