/*
 * Splits the bytes of a mailbox or folder into messages, and prepares texts so that they are split
 * in the same way when read back. `read_the_mail` cuts a mailbox with `up_to_separator` and a
 * folder with `up_to_form_feed`; each message is also given the shared bytes it was cut from.
 * `folder_form`, `closed_in_itself` and `in_one_piece` work against those two: they alter what
 * would end a message too early or draw the next one into it. A change to the rules for cutting
 * therefore has to be matched in them.
 */
#include "mail/store/boxes/mail_format.h"

#include <utility>
#include <vector>

#include "mail/store/message/header_fields.h"
#include "mail/store/message/mail_text.h"
#include "mail/store/message/mime.h"
#include "mail/store/session.h"

// Compares the whole line with its line end. An empty marker matches nothing, as a line taken from
// a text that isn't empty has at least one character.
static bool is_marker(mail_line line) {
    return line == startofmail || line == endofmail;
}

static std::string without_markers(std::string_view text) {
    std::string kept;
    while (!text.empty())
        if (const mail_line line = take_line(text); !is_marker(line)) kept += line;
    return kept;
}

constexpr std::string_view usual_separator = "From ";

// A transfer program quotes such separators in what it delivers. So nothing in that, which strangers write,
// joins or splits messages: neither the mark of an attached note, nor a digest, nor a separator in other
// letters.
static bool came_by_transfer(std::string_view text) {
    return !get_mail_field(text, "received", arpa_any).empty() ||
           !get_mail_field(text, "return-path", arpa_any).empty();
}

// Of a digest, whose messages keep their separators; else empty.
static std::string digest_boundary(std::string_view header) {
    if (get_mail_field(header, "mime-version", arpa_mime_version).empty() || came_by_transfer(header))
        return {};
    const mime_content content = read_mime_content(header);
    if (content.type != mime_multipart || content.subtype != multipart_digest) return {};
    std::string boundary = content.parameter("boundary");
    return boundary.find('\n') == boundary.npos ? boundary : "";  // as no line is one
}

// One that is never closed hides no later mail.
static void skip_digest(std::string_view header, std::string_view& rest) {
    // `rest` moves only if there is a digest and its closing boundary is found; otherwise the
    // caller goes on line by line.
    const std::string boundary = digest_boundary(header);
    const std::size_t closing = boundary.empty() ? rest.npos : find_closing_boundary(rest, boundary);
    if (closing != rest.npos) rest.remove_prefix(closing);
}

// The start of a mailbox's text, up to the next line that begins a message.
static std::string_view up_to_separator(std::string_view text, bool knows_digests) {
    // With `knows_digests` false no line counts as part of a header, so no digest is ever skipped.
    // The text must begin after the message's own separator, or the result is empty.
    bool in_header = knows_digests, may_be_digest = false, note_announced = false;
    bool has_come_by_transfer = false;  // so far; a long header may hold many such lines
    std::string_view rest = text;
    while (!rest.empty()) {
        const std::string_view here = rest;
        const mail_line line = take_line(rest);
        const char first = line.front();
        if ((first == 'F' || first == 'f') && is_separator_line(line)) {
            const std::string_view before = text.substr(0, offset_in(text, line));
            const bool is_usual = line.starts_with(usual_separator);
            // A mark covers just the next separator, whatever is then decided about it.
            const bool is_notes = std::exchange(note_announced, false);
            // The common case, settled without searching the text so far for transfer fields.
            if (is_usual && !is_notes) return before;
            has_come_by_transfer = has_come_by_transfer || came_by_transfer(before);
            // In mail that came by transfer only "From " splits, even after a mark. In other mail
            // any separator splits, also one such as "FROM ", unless a mark announced it.
            if (has_come_by_transfer ? is_usual : !is_notes) return before;
        } else if (first == '<') {
            note_announced |= line.starts_with(attached_note_mark);
        } else if (in_header && first == '\n') {
            in_header = false;
            // `skip_digest` moves `rest` itself, so the loop goes on behind the digest and never
            // sees the separators in it.
            if (may_be_digest) skip_digest(text.substr(0, offset_in(text, line)), rest);
        } else if (in_header && find_mail_field(line, "content-type")) {
            // Only a hint that spares other messages the full parsing in `digest_boundary`. The
            // field is read from `here`, as its continuation lines may hold the word.
            may_be_digest |= find_string(whole_field(here), "digest");
        }
    }
    return text;
}

// The message that begins a folder's text.
static std::string_view up_to_form_feed(std::string_view text) {
    // The line end stays with this message and the form feed begins the next. A form feed at the
    // very start has no line end before it and so doesn't cut.
    const std::size_t end = text.find("\n\f");
    return end == text.npos ? text : text.substr(0, end + 1);
}

// "a\n\fb" becomes "a\n \fb", in which `up_to_form_feed` finds no end. A form feed that begins the
// whole text stays as it is.
static std::string blank_before_form_feeds(std::string_view text) {
    std::string result;
    while (!text.empty()) {
        const std::string_view piece = up_to_form_feed(text);
        text.remove_prefix(piece.size());
        result.append(piece) += text.empty() ? "" : " ";
    }
    return result;
}

stored_mail read_the_mail(std::string bytes, mail_type type, bool from_daemon) {
    return read_the_mail(std::make_shared<const std::string>(std::move(bytes)), type, from_daemon);
}

stored_mail read_the_mail(std::shared_ptr<const std::string> bytes, mail_type type, bool from_daemon) {
    stored_mail file{std::move(bytes), {}, {}};
    // Without markers there is nothing to take out, and the messages keep their stored text as it
    // is.
    const bool has_markers = !startofmail.empty() || !endofmail.empty();
    std::string_view rest = *file.bytes;
    if (type == type_mailbox) {
        // Afterwards `rest` is empty or begins with a separator line, which the loop below relies
        // on.
        const std::string_view preamble = up_to_separator(rest, false);
        rest.remove_prefix(preamble.size());
        file.preamble = without_markers(preamble);
    }
    while (!rest.empty()) {
        const mail_line separator = type == type_mailbox ? first_line(rest) : "";
        // In a folder, marker lines between messages are dropped before a message is begun, or
        // they would become one themselves.
        if (type != type_mailbox && is_marker(first_line(rest))) {
            take_line(rest);
            continue;
        }
        mail_msg& message = file.messages.emplace_back();
        message.separator = separator;
        message.from_daemon = from_daemon;
        message.file = file.bytes;
        // The search starts behind the separator, which would otherwise end its own message at
        // once.
        message.stored = type == type_mailbox ? up_to_separator(rest.substr(separator.size()), !from_daemon)
                                              : up_to_form_feed(rest);
        // Markers are still counted here, so that `rest` moves on by exactly what this message
        // takes up in the file.
        message.as_read = rest.substr(0, separator.size() + message.stored.size());
        rest.remove_prefix(message.as_read.size());
        if (has_markers) message.set_text(without_markers(message.stored));
    }
    return file;
}

void append_mailbox_form(std::string& file, std::string_view separator, std::string_view text) {
    // Separators and markers are recognised only at the start of a line, so whatever stands before
    // one has to be ended first.
    end_last_line(file);
    end_last_line(file.append(startofmail).append(separator));
    end_last_line(file.append(text));
    file += endofmail;
}

std::string folder_form(std::string_view text) {
    // A text that has its form feed line already keeps it and gets no second one.
    std::string filed(text.starts_with('\f') ? take_line(text) : form_feed_line);
    if (is_separator_line(first_line(text))) filed += take_line(text);  // the message's own

    std::string rest = quote_header_separators(text);
    std::string_view header = header_of(rest);
    // Taken before the loop, which uses up `header`.
    const std::string_view body = std::string_view(rest).substr(header.size());
    std::string lines;
    while (!header.empty()) {
        const mail_line line = take_line(header);
        // The status line is replaced where it stands; a header without one gets none.
        lines += find_mail_field(line, "status") && arpa_status(line) ? "Status: R\n" : line;
    }
    filed = blank_before_form_feeds(filed.append(lines).append(body));
    end_last_line(filed);
    return filed;
}

static std::string without_open_note(const std::string& text) {
    if (text.find(attached_note_mark) == text.npos) return text;
    // Stays 0 if there is no separator, and then all marks count as open. Of a mark, a separator
    // and another mark, only the second mark gets the blank, since the first has its separator.
    std::size_t closed = 0;  // up to the last separator
    const std::vector<mail_line> lines = split_lines(text);
    for (const mail_line line : lines)
        if (is_separator_line(line)) closed = offset_in(text, line);
    std::string result;
    for (const mail_line line : lines) {
        if (offset_in(text, line) >= closed && line.starts_with(attached_note_mark)) result += ' ';
        result += line;
    }
    return result;
}

std::string closed_in_itself(const std::string& text) {
    std::string closed = without_open_note(text);
    // For "A: b\n\nx" the blank line is found at 4 and the header has 5 characters. If there is
    // none, the whole text is the header; for an empty text `size() - 1` wraps around and the sum
    // is 0.
    const std::size_t header_size = std::min(closed.find("\n\n"), closed.size() - 1) + 1;
    const std::string_view whole = closed;
    const std::string boundary = digest_boundary(whole.substr(0, header_size));
    // Left open, the digest would be searched for its end in the messages that follow, and could
    // take them in.
    if (!boundary.empty() && find_closing_boundary(whole.substr(header_size), boundary) == whole.npos) {
        end_last_line(closed);
        closed.append("--").append(boundary) += "--\n";
    }
    return closed;
}

std::string in_one_piece(std::string text, mail_type type) {
    end_last_line(text);
    // The text needs a form feed in front to begin a message, and none at the start of a later
    // line.
    if (type != type_mailbox)
        return blank_before_form_feeds(text.starts_with('\f') ? text : std::string(form_feed_line) + text);
    // What the reader would take as the first message stays as it is, with the separators inside a
    // digest. From the line that would begin a second one, separators are quoted.
    const std::size_t whole = up_to_separator(text, true).size();
    return closed_in_itself(text.substr(0, whole) + quote_separators(std::string_view(text).substr(whole)));
}
