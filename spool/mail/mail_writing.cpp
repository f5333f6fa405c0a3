// The message that a program is writing, and its way to the mail sender.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "display/process/notifications.h"
#include "lib/file_writers.h"
#include "lib/held_file.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "spool/mail/mail.h"
#include "spool/spool.h"

// Keeps the message being written in `draft` and sends it. mail_start makes a new one,
// mail_add_line fills its body, and mail_send opens the attached files, starts the mail sender and
// writes heading, body and text parts to its input. Adding lines and sending fail while there is
// no draft. mail_cancel, which also runs at each mail_start and after a send with `discard`,
// removes the files noted in the draft and then the draft itself.
static std::unique_ptr<mail_pointer> draft;

std::unique_ptr<mail_pointer> set_mail_pointer(std::unique_ptr<mail_pointer> other) {
    return std::exchange(draft, std::move(other));
}

mail_pointer* current_mail() {
    return draft.get();
}

// `refused` tells of the latest attempt only: if a message is refused, kept and then sent, its
// given files are removed after all. The work files go in either case.
void mail_cancel() {
    if (!draft) return;
    if (draft->refused) draft->given_files.clear();  // there may be no other copy
    for (const auto* files : {&draft->work_files, &draft->given_files})
        for (const std::string& file : *files) unlink_rightly_named(file);
    draft.reset();
}

static std::string_view line_of(std::string_view text) {
    text = strip_trail(text);
    return before_nul(text);
}

int mail_start(std::string_view heading) {
    mail_cancel();
    draft = std::make_unique<mail_pointer>();
    draft->heading = line_of(heading);
    return 0;
}

int mail_add_line(std::string_view text) {
    if (!draft) return -1;
    draft->body.append(line_of(text)) += '\n';
    return 0;
}

// The recipients become one argument of the sender, so a '-' matters only where a word begins:
// "-x" and "anna,-x" hold an option, "anna-maria" doesn't. The character is unsigned so that bytes
// above 127 don't count as separators.
static bool holds_an_option(std::string_view recipients) {
    const auto separates = [](unsigned char c) { return c <= ' ' || c == ',' || c == ';'; };
    for (std::size_t at = 0; at < recipients.size(); ++at)
        if (recipients[at] == '-' && (at == 0 || separates(recipients[at - 1]))) return true;
    return false;
}

std::unique_ptr<piped_child> start_mail_sender(std::vector<std::string> options,
                                               const std::string& recipients) {
    if (holds_an_option(recipients)) return nullptr;
    if (talvendir.empty()) get_talven();
    options.insert(options.begin(), talvenbin + "zorsendmail");
    options.push_back(recipients);
    flush_reports();  // one that is still open may be attached
    auto sender = std::make_unique<piped_child>(options, piped_child::to_input);
    return *sender ? std::move(sender) : nullptr;
}

static bool is_html(const mail_file& file) {
    return file.file_path.ends_with(".html");
}

// A program can do much between attaching a file and sending it. Who exchanges it meanwhile gets no private
// one sent.
static file_descriptor open_attached(const mail_file& attached) {
    const std::string& path = attached.file_path;
    // `chosen` is open as a place only and can't be read, so the path is opened again. If it still
    // leads to the same file, nothing more is asked.
    file_descriptor file(open_rightly_named(path, O_RDONLY));
    if (file && file_identity(file.get()) != file_identity(attached.chosen.get()) &&
        !may_all_who_replace(S_IROTH, file.get(), path))
        file.close();
    return file;
}

static bool send_message(const std::string& recipients, bool option_g) {
    // Opened before the sender starts, which sends whatever it got when its input ends.
    std::vector<file_descriptor> texts, for_sender;
    std::vector<std::string> options;
    if (option_g) options.emplace_back("-g");
    const auto hand_over = [&](const char* option, const mail_file& file, const std::string& name) {
        // A duplicate has no close-on-exec flag, so the sender inherits it; `for_sender` keeps it
        // open until the sender has ended. If the file could not be opened, dup fails too, and the
        // one test below covers both.
        const int open_in_children = dup(open_attached(file).get());
        for_sender.emplace_back(open_in_children);
        options.insert(options.end(), {option, system_name(open_in_children), "-n", name});
        return open_in_children >= 0;
    };
    for (const mail_file& part : draft->parts) {
        // HTML parts are handed over as options. Other parts stay open in `texts`, to be written
        // behind the body.
        if (is_html(part) ? !hand_over("-b", part, part.file_path) : !texts.emplace_back(open_attached(part)))
            return false;
    }
    for (const mail_file& file : draft->attachments)
        if (!hand_over("-a", file, file.file_name)) return false;
    const std::unique_ptr<piped_child> sender = start_mail_sender(options, recipients);
    if (!sender) return false;

    no_io_sig();
    const auto pass_on = [&](std::string_view bytes) { return sender->write(bytes); };
    // The heading is the first line of the input. The first failed write stops the rest, but the
    // sender is still waited for.
    const bool written = pass_on(draft->heading + '\n' + draft->body) &&
                         std::ranges::all_of(texts, [&](const file_descriptor& text) {
                             return read_blocks(text.get(), pass_on);
                         });
    const int status = sender->wait();
    safe();
    return written && status == 0;
}

int mail_send(std::string_view recipients, bool discard, bool option_g) {
    if (!draft) return -1;
    recipients = line_of(recipients);
    const bool sent = send_message(recipients.empty() ? user_name : std::string(recipients), option_g);
    // Must be set before mail_cancel, which decides by it whether the given files stay.
    draft->refused = !sent;
    if (discard) mail_cancel();
    return sent ? 0 : -1;
}
