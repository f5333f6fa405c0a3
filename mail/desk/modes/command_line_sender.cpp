// zormail NAME...: the standard input becomes a message. Its first line is the subject, and field lines that
// follow it at once belong to the header.
#include <unistd.h>

#include <cstdio>
#include <iostream>
#include <utility>

#include "lib/program_hooks.h"
#include "lib/site/user_registration.h"
#include "mail/desk/forms/attachment_forms.h"
#include "mail/desk/modes/modes.h"
#include "mail/store/delivery/delivery.h"
#include "mail/store/message/attachments.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mail_text.h"
#include "mail/store/session.h"
#include "mail/store/store_files.h"
#include "spool/mail/recipients.h"

// Empty also when the input can't be read to its end.
static std::string read_input() {
    // The prompt has no newline, so without the flush it could stay in the buffer while the user
    // is already expected to type.
    if (!_batched) {
        std::fputs("Subject: ", stdout);
        std::fflush(stdout);
    }
    // At a terminal a line with just "." ends the text, as the end of input does. From a pipe or
    // file such a line belongs to the message.
    std::string text;
    if (isatty(STDIN_FILENO))
        for (std::string line; std::getline(std::cin, line) && line != ".";) text += line + '\n';
    else if (!read_rest(STDIN_FILENO, text))
        text.clear();
    end_last_line(text);
    return text;
}

// Leaves off one ">" or two before the test, so a separator line quoted once or twice is
// recognized.
static bool is_quoted_separator(mail_line line) {
    return line.starts_with('>') && is_separator_line(line.substr(line.starts_with(">>") ? 2 : 1));
}

// Splits the input into header and body and joins them again with a status field and an empty
// line. "Lunch\nTo: x\nHi" begins with "Subject: Lunch" and "To: x", then the status if there was
// none, an empty line and "Hi".
static std::string compose(std::string_view input) {
    const bool has_heading =
        begins_cis(input, "Subject:") || input.starts_with(">>From") || is_separator_line(first_line(input));
    const std::string text = (has_heading ? "" : "Subject: ") + quote_separators(input);

    std::string_view body = text;
    take_line(body);
    // Takes field lines and their continuations. Quoted separator lines count as header only when
    // the text does not begin with a subject, as in mail that is passed on with its separators.
    while (is_field_line(first_line(body)) || is_continuation(body) ||
           (!begins_cis(text, "Subject:") && is_quoted_separator(first_line(body))))
        take_line(body);
    // `body` is a view of the end of `text`, so the difference in size is the length of the
    // header.
    std::string header = text.substr(0, text.size() - body.size());
    if (status_letter(header) == '\0') add_in_status(header);
    return header + (body.empty() || body.starts_with('\n') ? "" : "\n") + std::string(body);
}

// A user or login name comes first; only a name that is neither is taken apart as an address. An
// address without a host is reported as not found.
static bool send_to(const std::string& given, std::string_view text) {
    const std::string name = get_full_name(given);
    std::string host;
    if (is_user_or_login(name)) {
        if (check_for_host) get_default_host(name, host);
        return write_mail(name, host, text, false);
    }
    if (const address_parts to = parts_of_address(name); !to.host.empty())
        return write_mail(to.name, to.host, text, false);
    mail_message("User '%s' is not found", name.c_str());
    return false;
}

// The files are looked up before the input is read, but checked and attached after it. A missing
// file doesn't stop the mail: it is sent with the others, and the result is then false.
bool send_mail_to(std::span<const std::string> arguments) {
    std::vector<outgoing_file> named;
    std::vector<std::string> recipients;
    for (std::size_t at = 0; at < arguments.size(); at++) {
        if (arguments[at] != "-a")
            recipients.push_back(arguments[at]);
        else if (++at < arguments.size())
            named.push_back(file_for_input(arguments[at]));
    }
    const std::string input = read_input();
    if (input.empty()) return false;
    std::string text = compose(input);

    bool has_all_files = true;
    std::vector<outgoing_file> files;
    for (outgoing_file& file : named) {
        if (attachfileval(file.path) != field_verdict::accepted)
            has_all_files = false;
        else if (!file.path.empty())
            files.push_back(std::move(file));
    }
    // `&=` calls the function even when a file was already refused, so the accepted ones are still
    // attached.
    has_all_files &= add_in_attachments(text, files, attach_as_mime, [](const outgoing_file& file) {
        mail_message("Attaching %s to the mail...", file.path.c_str());
    });

    // Without recipients the result is false. Here too `&=` matters: one failure doesn't keep the
    // mail from the recipients after it.
    bool all_got_it = !recipients.empty();
    for (const std::string& recipient : recipients) all_got_it &= send_to(recipient, text);
    return all_got_it && has_all_files;
}
