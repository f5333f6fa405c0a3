// The header of an outgoing message, and the parts of a forwarded one.
#include "mail/desk/sending/outgoing_text.h"

#include <vector>

#include "lib/ascii.h"
#include "lib/text.h"
#include "mail/desk/editor/starting_text.h"
#include "mail/store/message/charsets.h"
#include "mail/store/message/encodings.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mail_text.h"
#include "mail/store/message/mime.h"

// The word alone is not enough: "From me" has no date and stays ordinary text, while "From bob Mon
// Mar  1 09:00:00 2021" is a separator, also when quoted once or twice.
static bool is_dated_from_line(mail_line line) {
    return (find_mail_field(line, "from") || find_mail_field(line, ">from") ||
            find_mail_field(line, ">>from")) &&
           arpa_from_date(line);
}

static bool is_header_line(mail_line line) {
    return is_field_line(line) || is_dated_from_line(line);
}

// "Received: 12 crates" is a clerk's sentence, which the reader would hide as a field of the header.
static bool is_sentence(mail_line line) {
    // A line without a hyphen gives npos, which is greater than the place of the colon. "X-Job: 7"
    // has its hyphen at 1 and its colon at 5 and so remains a field, even though keepheader may
    // not know it.
    return is_field_line(line) && !keepheader(line) && line.find('-') > line.find(':');
}

// What was typed in front of the editor's label, also in lines of its own, goes below the subject.
static std::string with_subject_first(std::string text) {
    constexpr std::string_view label = "Subject:";
    // The label is moved only from within the first paragraph, and not when quoted with ">". The
    // tests for 0 and npos have to stand before text[start - 1], which would otherwise read
    // outside the text.
    const std::size_t start = text.find(label);
    if (text.starts_with('\n') || start == 0 || start > text.find("\n\n") || start == text.npos ||
        text[start - 1] == '>')
        return text;
    std::size_t end = start;
    // Each round takes one line, or the rest if no newline is left. In "Subject: a\n\tb\nc" end
    // goes to 11, finds the tab and goes on to 14.
    do end = std::min(text.find('\n', end), text.size() - 1) + 1;
    while (end < text.size() && text[end] == '\t');  // the editor's own continuations
    std::string subject = text.substr(start, end - start);
    // "Please hurry. Subject: a" leaves "Please hurry." here, which gets its own line below the
    // subject.
    std::string before(strip_trail(std::string_view(text).substr(0, start)));
    end_last_line(before);
    return subject + before + text.substr(end);
}

std::string with_header_end(std::string text) {
    // Has to come first, since the code below looks for the subject in the first line only.
    text = with_subject_first(std::move(text));
    std::string_view rest = text;
    if (is_field_line(first_line(rest))) {
        take_line(rest);
        while (rest.starts_with('\t')) take_line(rest);  // the editor's own continuations
    }
    // rest is a view into text, so its offset is taken before the insertion makes it invalid.
    // Without a field in the first line the offset is 0 and the empty line goes to the very front.
    const std::size_t header_size = offset_in(text, rest);
    if (!rest.empty() && !rest.starts_with('\n')) text.insert(header_size, "\n");
    // A status line would belong to the header even behind an empty line.
    const std::size_t body = std::min(text.find_first_not_of('\n', header_size), text.size());
    const mail_line first = first_line(std::string_view(text).substr(body));
    if (find_mail_field(first, "status") && arpa_status(first)) text.insert(body, " ");
    return text;
}

// Works through the text line by line with a look at the next one. In a typed text, lines that
// is_sentence recognises count as body; in a forward they are fields.
std::string tidy_header_blocks(std::string_view text, bool is_forward) {
    const auto is_text = [&](mail_line line) { return !is_forward && is_sentence(line); };
    const auto in_header = [&](mail_line line) { return is_header_line(line) && !is_text(line); };
    std::string tidy;
    bool after_header = false, in_first_block = true;
    while (!text.empty()) {
        const mail_line line = take_line(text), next = first_line(text);
        // Drops an empty line in front of a field, and of several after a header all but the last.
        // after_header is left as it is, so in "Subject: a\n\n\n\nbody" two of the three go and
        // one is written.
        if (line == "\n" && ((is_field_line(next) && !is_text(next)) || (after_header && next == "\n")))
            continue;
        tidy += line;
        // An indented line continues a header only in the first block; further down it may just as
        // well be indented text.
        after_header = in_header(line) || (after_header && in_first_block && is_continuation(line));
        in_first_block = in_first_block && after_header;
        if (after_header && !next.empty() && next != "\n" && !in_header(next) && !is_continuation(next)) {
            tidy += '\n';
            after_header = in_first_block = false;
        }
    }
    return tidy;
}

// The pieces that the user leaves alone or not, each as a whole: header fields, boundary lines and what lies
// between those.
static std::vector<std::string_view> pieces_of(std::string_view message) {
    std::vector<std::string_view> pieces;
    for (std::string_view rest = header_of(message); !rest.empty(); rest.remove_prefix(pieces.back().size()))
        pieces.push_back(whole_field(rest));
    for (std::string_view rest = body_of(message); !rest.empty(); rest.remove_prefix(pieces.back().size())) {
        // A boundary line is a piece by itself, and other text reaches up to the next line that
        // starts with "--". The newline is included, so no piece is empty and the loop moves on.
        const std::size_t end = rest.starts_with("--") ? rest.find('\n') : rest.find("\n--");
        pieces.push_back(end == rest.npos ? rest : rest.substr(0, end + 1));
    }
    return pieces;
}

// The editor cuts long lines and drops trailing blanks.
static std::string with_original_bytes(std::string_view edited, std::string_view original) {
    // Looks for each piece in the form the editor was given and puts the original in its place.
    // What lies before a match is copied as the user left it, and the search goes on behind it, so
    // the pieces must come in their old order. One that was changed is not found and stays as
    // edited.
    std::string text;
    for (const std::string_view piece : pieces_of(original)) {
        const std::string shown =
            as_forwarded(find_mail_field(piece, "subject") ? decode_mail_words(piece) : std::string(piece));
        // A piece that looks the same needs no exchange, and one of blanks alone would match at
        // places that have nothing to do with it.
        if (shown == piece || trimmed(shown).empty()) continue;
        // Only a match at the start of a line counts, not the same words inside a line of the
        // user's.
        std::size_t at = edited.find(shown);
        while (at != edited.npos && at > 0 && edited[at - 1] != '\n') at = edited.find(shown, at + 1);
        if (at == edited.npos) continue;
        text.append(edited.substr(0, at)).append(piece);
        end_last_line(text);
        edited.remove_prefix(at + shown.size());
    }
    return text.append(edited);
}

static std::string_view leading_header(std::string_view text) {
    std::string_view rest = text;
    while (is_header_line(first_line(rest))) rest.remove_prefix(whole_field(rest).size());
    return text.substr(0, text.size() - rest.size());
}

// The newline at the end belongs to the boundary line that must follow, as MIME has it, and not to
// the text.
static std::string text_part(std::string_view boundary, std::string_view text) {
    std::string header;
    const mime_header described = plain_text_header(text);
    add_in_mime_hdr(header, described);
    return "--" + std::string(boundary) + '\n' + header + '\n' + encoded_content(text, described.encoding) +
           '\n';
}

// A message of two parts: the remark, and the content that the header describes.
static std::string with_remark(std::string_view header, std::string_view remark, std::string_view content) {
    // The fields that describe the content move with it into the second part, because the message
    // itself is now multipart/mixed. Subject and the others stay on top.
    std::string text, content_fields;
    while (!header.empty()) {
        const std::string_view field = whole_field(header);
        (begins_cis(field, "content-") ? content_fields : text) += field;
        header.remove_prefix(field.size());
    }
    const std::string boundary = arpa_mime_build_boundary();
    add_in_mime_hdr(text, {.type = mime_multipart, .subtype = multipart_mixed, .boundary = boundary});
    return text + '\n' + text_part(boundary, remark) + "--" + boundary + '\n' + content_fields + '\n' +
           std::string(content) + "\n--" + boundary + "--\n";
}

// Whether the content's own readers will understand the remark in front of it.
static bool can_stand_in(const mime_content& content, std::string_view remark) {
    // Plain letters in front of base64 or quoted-printable would be decoded along with it, and
    // letters of another charset would be misread: a Latin-1 remark cannot stand above a UTF-8
    // body, an ASCII one can.
    return content.type == mime_text && content.subtype == text_plain &&
           content.encoding != encoding_base64 && content.encoding != encoding_quoted &&
           (is_ascii(remark) || equal_cis(content.parameter("charset"), charset_of(remark)));
}

std::string forwarded_mime_text(std::string_view edited, std::string_view original) {
    const std::string text = with_original_bytes(edited, original);
    const std::string header(leading_header(text));
    std::string_view body = std::string_view(text).substr(header.size());
    if (body.starts_with('\n')) body.remove_prefix(1);

    const mime_content content = read_mime_content(header);
    const std::string boundary = content.parameter("boundary");
    std::string_view remark;
    if (content.type == mime_multipart) {
        // MIME readers skip what stands before the first boundary, so a remark left there would
        // not be seen. The original's own preamble is cut from its end, so as not to be sent as
        // the user's words.
        remark = up_to_boundary(body, boundary);
        body.remove_prefix(remark.size());
        const std::string_view preamble = up_to_boundary(body_of(original), boundary);
        if (remark.ends_with(preamble)) remark.remove_suffix(preamble.size());
    } else if (const std::size_t start = body.rfind(body_of(original)); start != body.npos) {
        // Text that can stand in front of the content stays in the body, and remark remains empty.
        if (const std::string_view above = body.substr(0, start); !can_stand_in(content, above)) {
            remark = above;
            body = body_of(original);
        }
    }
    // Without a separate remark the structure is kept, with one empty line between header and
    // body.
    if (trimmed(remark).empty()) return header + '\n' + std::string(body);
    // A mixed message takes the remark as its first part under its own boundary. In another kind,
    // such as multipart/alternative, it would become one of the alternatives, so the whole is
    // wrapped instead.
    if (content.type == mime_multipart && content.subtype == multipart_mixed && !body.empty())
        return header + '\n' + text_part(boundary, remark) + std::string(body);
    return with_remark(header, remark, body);
}

void move_separators_behind_fields(std::string& text) {
    // A view into text, so fields and separators are gathered as copies before the replacement.
    // Both keep their order among themselves.
    const std::string_view header = header_of(text);
    std::string fields, separators;
    for (const mail_line line : split_lines(header)) (is_dated_from_line(line) ? separators : fields) += line;
    text.replace(0, header.size(), fields + separators);
}
