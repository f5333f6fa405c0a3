/*
 * Turns a message's text into lines for the screen and, in the same pass, into a list of
 * attachments with their offsets. `build_display_lines` looks for the sender and a report first,
 * then lets a `line_builder` walk the text: plain mail is searched for uuencoded files, MIME mail
 * goes by content type and descends into multiparts by recursion. The methods of the builder add
 * to one `shown_message`, and order matters, because a text is treated differently once an
 * attachment has been recorded. Parts are views, so the message's text must stay in place until
 * the builder is done.
 */
#include "mail/desk/message/display_lines.h"

#include <algorithm>
#include <utility>

#include "lib/ascii.h"
#include "lib/character_columns.h"
#include "lib/text.h"
#include "mail/oldscreen/message_line.h"
#include "mail/store/message/charsets.h"
#include "mail/store/message/encodings.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mail_text.h"
#include "mail/store/message/readable.h"
#include "mail/store/session.h"
#include "spool/spool.h"

namespace {

constexpr int deepest_multipart = 50;  // below that, one is shown as an attachment

// The whole message or one part of a multipart, as views of the message's text.
struct mime_part {
    std::string_view whole;  // with the boundary line before it and the line end behind it
    std::string_view header;
    std::string_view body;  // up to the next boundary line
    std::string boundary = {};
    int depth = 0;
    bool takes_closing_boundary = false;
};

}  // namespace

// The line end before a boundary belongs to the boundary.
static std::string_view content_of(const mime_part& part) {
    // Without a boundary it is the whole message, whose last line end is its own.
    return part.boundary.empty() ? part.body : without_newline(part.body);
}

// The header runs up to the first empty line, which goes to neither side. A part that starts with
// an empty line has no header, so the caller's defaults apply; one without any empty line is all
// header and has an empty body. The caller fills in boundary, depth and `takes_closing_boundary`.
static mime_part split_part(std::string_view whole, std::string_view boundary_line) {
    const std::string_view text = whole.substr(boundary_line.size());
    std::string_view body = text;
    while (!body.empty() && !body.starts_with('\n')) take_line(body);
    const std::string_view header = text.substr(0, text.size() - body.size());
    take_line(body);
    return {whole, header, body};
}

// Directories go first, then blanks and control characters become underscores, and one underscore
// at the end is dropped: `../a b` gives `a_b`. The result may still start with a dot, which
// `add_to_attachments` looks for.
static std::string safe_file_name(std::string_view given) {
    std::string name(base_name(given));
    std::ranges::replace_if(
        name, [](char c) { return c == ' ' || is_control(c); }, '_');
    if (name.ends_with('_')) name.pop_back();
    return name;
}

static std::string heading_of(const mime_content& content) {
    struct heading {
        int type, subtype;  // mime_none: any other
        const char* text;
    };
    // The first match wins, so a type's row with `mime_none` must stand behind its other rows.
    // `text/html` passes the `text_plain` row and becomes "Unknown Text attachment".
    static constexpr heading headings[] = {
        {mime_extension, mime_none, "Unknown"},
        {mime_text, text_plain, "Text"},
        {mime_text, mime_none, "Unknown Text"},
        {mime_message, mime_extension, "Unknown Message"},
        {mime_message, message_external_body, "EXTERNAL Message"},
        {mime_multipart, mime_extension, "Unknown Multipart"},
        {mime_application, application_octet_stream, "BINARY Application"},
        {mime_application, application_postscript, "POSTSCRIPT Application"},
        {mime_application, mime_none, "Unknown Application"},
        {mime_image, image_jpeg, "JPEG Image"},
        {mime_image, image_gif, "GIF Image"},
        {mime_image, mime_none, "Unknown Image"},
        {mime_audio, audio_basic, "BASIC Audio"},
        {mime_audio, mime_none, "Unknown Audio"},
        {mime_video, video_mpeg, "MPEG Video"},
        {mime_video, mime_none, "Unknown Video"}};
    for (const heading& one : headings)
        if (one.type == content.type && (one.subtype == content.subtype || one.subtype == mime_none))
            return one.text + std::string(" attachment");
    if (content.type != mime_message ||
        (content.subtype != message_rfc822 && content.subtype != message_partial))
        return {};
    // A number of 1 and a total of 2 give "Part 1 of 2", and "Part 1" without the total. Without a
    // number the heading is empty, and `add_desc_to_lines` then adds nothing.
    const std::string number = content.parameter("number"), total = content.parameter("total");
    return number.empty() ? "" : "Part " + number + (total.empty() ? "" : " of " + total);
}

static bool is_unencoded(const mime_content& content) {
    return content.encoding == encoding_7bit || content.encoding == encoding_8bit;
}

// Why a multipart or an enclosed message can't be what it claims to be.
static std::string complaint_about(const mime_content& content) {
    // The missing boundary is tested first, so a multipart that also has a wrong encoding gets
    // this text. With a complaint the part is recorded as one attachment and not looked into.
    if (content.type == mime_multipart && content.parameter("boundary").empty())
        return "WARNING - Missing boundary parameter in multipart content-type";
    if (content.type == mime_multipart && content.encoding != encoding_7bit)
        return "ERROR Multipart attachments can only be 7bit encoded";
    if (content.type == mime_message && !is_unencoded(content))
        return "ERROR Message attachments can only be 7 or 8 bit encoded";
    return {};
}

namespace {

class line_builder {
  public:
    // Keeps a view of the text and a reference to the result, so both must outlive the builder.
    line_builder(std::string_view message_text, std::size_t width, shown_message& result)
        : message(message_text), columns(width), shown(result) {}

    void add_to_lines(std::string_view text) {
        while (!text.empty()) add_line(take_line(text));
    }

    void add_desc_to_lines(const std::string& text, bool blank_first) {
        // An empty text adds no blank line either, so callers can pass a heading, name or
        // description without testing it.
        if (text.empty()) return;
        if (blank_first) add_line("\n");
        add_line("*** " + text + " ***\n");
    }

    void add_normal_to_lines() {
        const std::string_view header = header_of(message);
        add_hdr_to_lines(header);
        for (std::string_view rest = message.substr(header.size()); !rest.empty();) {
            const mail_line line = take_line(rest);
            const std::optional<std::string> file = uu_header(line);
            // A line that reads like "begin" stays text when prose follows it, as in a letter that
            // happens to start a sentence that way.
            if (!file || is_prose(rest)) {
                add_line(data_from_mail(line));
                continue;
            }
            // The encoded lines are skipped on the screen, but the attachment is recorded from its
            // "begin" line on, so that removing it takes that line too.
            const std::string_view encoded = uu_lines(rest);
            rest.remove_prefix(encoded.size());
            add_desc_to_lines("Unix-to-Unix attachment", true);
            add_desc_to_lines(*file, false);
            add_to_attachments(line, encoded, *file);
        }
    }

    // `defaults` holds what applies where the part's header says nothing. The order of the
    // branches counts: a multipart without a boundary is caught as a complaint before
    // `add_multipart` could search for an empty one, and one that lies too deep falls through to
    // the last branch.
    void add_mime_to_lines(const mime_part& part, const mime_content& defaults) {
        const mime_content content = read_mime_content(part.header, defaults);
        add_hdr_to_lines(part.header);
        const std::string complaint = complaint_about(content);
        if (!complaint.empty()) {
            add_attachment(part, content, complaint);
        } else if (content.type == mime_multipart && part.depth < deepest_multipart) {
            add_multipart(part, content);
        } else if (content.type == mime_text) {
            add_text(part, content);
        } else if (content.type == mime_message && content.subtype == message_external_body) {
            // This kind gets markers but no record, so it is not among the attachments that can be
            // extracted.
            add_markers(heading_of(content), content);
            if (part.depth > 0) add_to_lines(part.body);
        } else {
            add_attachment(part, content, heading_of(content));
        }
    }

  private:
    void add_line(std::string_view line) {
        while (!line.empty()) {
            std::size_t length = line.size();
            const std::size_t fitting = text_in_columns(line, columns).size();
            // The one byte more is for the newline: 80 letters and their newline stay one line.
            if (length > fitting + 1) {
                // Searching from `fitting` itself finds a blank right behind the last column, so a
                // word that just fits is kept whole. A blank at 0 would give an empty piece and no
                // progress, so the line is cut at the width instead: a blank and 81 letters give
                // the blank with 79 letters, then the other 2.
                const std::size_t blank = line.rfind(' ', fitting);
                length = blank == line.npos || blank == 0 ? fitting : blank;
            }
            std::string& piece = shown.lines.emplace_back(line.substr(0, length));
            // `unsigned char` matters here: as a signed value, a letter such as E9 would be below
            // the blank and be wiped out.
            std::ranges::replace_if(
                piece, [](unsigned char c) { return c < ' ' && c != '\n'; }, ' ');
            // The blanks at the break are dropped, so the next piece starts with a word. When
            // nothing but blanks is left, the search gives `npos`, and `min` turns that into the
            // end of the line.
            line.remove_prefix(std::min(line.find_first_not_of(' ', length), line.size()));
        }
    }

    void add_hdr_to_lines(std::string_view header) {
        while (!header.empty()) {
            // Taken with its continuation lines, so that a field which is not kept leaves none of
            // them on the screen.
            const std::string_view field = whole_field(header);
            header.remove_prefix(field.size());
            if (!keepheader(field)) continue;
            add_to_lines(readable_field(field));
        }
    }

    // The piece must be a view into `message` itself; a copy has no offset there.
    std::size_t from_end(std::string_view piece) const { return message.size() - offset_in(message, piece); }

    found_attachment& add_to_attachments(std::string_view start, std::string_view body,
                                         std::string_view name) {
        found_attachment& found = shown.attachments.emplace_back();
        found.file_name = safe_file_name(name);
        // In the home directory, a stranger's ".forward" or ".profile" would run his commands.
        found.extract = found.remove = !found.file_name.starts_with('.');
        // For "begin 4755 cat", 12 bytes of encoded lines up to "end", and then "bye", each with
        // its newline, these are 31, 16 and 4.
        found.start_from_end = from_end(start);
        found.content_from_end = from_end(body);
        found.end_from_end = from_end(body) - body.size();
        return found;
    }

    void record(const mime_part& part, const mime_content& content) {
        // The first attachment, when it is plain text, is the letter itself and is not marked for
        // extraction or removal. This must be worked out before `add_to_attachments` makes the
        // list non-empty.
        const bool is_letter =
            shown.attachments.empty() && content.type == mime_text && content.subtype == text_plain;
        found_attachment& found = add_to_attachments(part.whole, part.body, content.file_name());
        if (is_letter) found.extract = found.remove = false;
        found.type = content.type;
        found.subtype = content.subtype;
        found.encoding = content.encoding;
        found.description = content.description;
        found.boundary = part.boundary;
        found.takes_closing_boundary = part.takes_closing_boundary;
    }

    void add_markers(const std::string& heading, const mime_content& content,
                     bool blank_before_name = false) {
        add_desc_to_lines(heading, true);
        add_desc_to_lines(content.file_name(), blank_before_name);
        add_desc_to_lines(content.description, false);
    }

    void add_attachment(const mime_part& part, const mime_content& content, const std::string& heading) {
        add_markers(heading, content);
        record(part, content);
    }

    void add_text(const mime_part& part, const mime_content& content) {
        const bool is_plain = content.subtype == text_plain;
        // Must come before `record`, after which the list is no longer empty. Unless `expand_text`
        // starts with Y, a text is shown just when nothing was recorded before it; otherwise its
        // markers stand for it.
        const bool is_shown = uo.expand_text.starts_with('Y') || shown.attachments.empty();
        if (!is_plain || !is_shown) add_markers(heading_of(content), content);
        record(part, content);
        if (is_shown) add_body_to_lines(part, content.encoding, content.parameter("charset"));
    }

    void add_body_to_lines(const mime_part& part, int encoding, const std::string& charset) {
        std::string_view text = content_of(part);
        while (text.starts_with('\n')) text.remove_prefix(1);
        std::string decoded;
        // An encoding that is not known is reported, and a part's text then shows as it came; for
        // a whole message the report stands alone.
        if (encoding == mime_extension) {
            add_desc_to_lines("Unknown encoding method", true);
            if (part.depth > 0) decoded = text;
        } else if (encoding != mime_unknown) {
            decoded = decoded_text(text, encoding);
        }
        end_last_line(decoded);
        // The charset describes the decoded bytes, so its conversion comes after the decoding.
        add_to_lines(data_from_mail(decoded, charset));
    }

    void add_multipart(const mime_part& whole, const mime_content& content) {
        // Most multiparts have no heading to bring the blank line, so the name brings it.
        add_markers(heading_of(content), content, content.subtype >= multipart_mixed);
        const std::string boundary = content.parameter("boundary");
        const bool is_digest = content.subtype == multipart_digest;
        mime_content defaults;
        // In a digest, a part that names no type is an enclosed message, not plain text.
        if (is_digest) defaults.type = mime_message, defaults.subtype = message_rfc822;

        std::string_view rest = whole.body;
        const std::string_view preamble = up_to_boundary(rest, boundary);
        add_to_lines(preamble);
        rest.remove_prefix(preamble.size());
        // Ends at the closing boundary, or at the end of the text when there is none. Each round
        // takes one opening line and everything up to the next boundary line.
        while (arpa_mime_is_boundary(first_line(rest), boundary) == opening_boundary) {
            const mail_line opening = first_line(rest);
            const std::size_t size =
                opening.size() + up_to_boundary(rest.substr(opening.size()), boundary).size();
            mime_part part = split_part(rest.substr(0, size), opening);
            // Moved on before the test below, which needs `rest` to start at the boundary line
            // behind this part.
            rest.remove_prefix(size);
            part.boundary = boundary;
            part.depth = whole.depth + 1;
            // Without the closing boundary, whatever stands behind it would join the part before.
            part.takes_closing_boundary =
                whole.depth == 0 && !is_digest &&
                arpa_mime_is_boundary(first_line(rest), boundary) == closing_boundary &&
                trimmed(rest.substr(first_line(rest).size())).empty();
            add_mime_to_lines(part, defaults);
        }
        // The closing boundary is not shown, but the text behind it is. Inside another multipart,
        // the last line end belongs to the outer boundary.
        take_line(rest);
        add_to_lines(whole.depth > 0 ? without_newline(rest) : rest);
    }

    std::string_view message;
    std::size_t columns;
    shown_message& shown;
};

}  // namespace

// "#P" and its number, or a number and ".xml".
static std::string_view report_named_in(mail_line line) {
    constexpr std::size_t longest_name = 7;
    if (const std::size_t mark = line.find("#P"); mark != line.npos) {
        // In "see #P1234, or" the seven characters are "#P1234,", and the comma is cut off;
        // "#P12345" would stay whole.
        const std::string_view name = without_newline(line).substr(mark, longest_name);
        return name.size() == longest_name && !is_digit(name.back()) ? name.substr(0, longest_name - 1)
                                                                     : name;
    }
    constexpr std::string_view extension = ".xml";
    const std::size_t dot = line.find(extension);
    if (dot == line.npos) return {};
    // Walks back over the digits before the dot: "in 00012.xml" gives "00012.xml", while "a.xml"
    // has none and gives nothing.
    std::size_t start = dot;
    while (start > 0 && is_digit(line[start - 1])) start--;
    return start == dot ? "" : line.substr(start, dot + extension.size() - start);
}

static void find_sender_and_report(std::string_view text, shown_message& shown) {
    // `text` starts at the current line in each round, so `begins_cis` tests the start of a line
    // and `unfold_mail_field` still sees the continuation lines. The search ends with the first
    // report, and the first valid "From:" line gives the sender.
    for (; !text.empty() && shown.spool_file.empty(); take_line(text)) {
        if (shown.email_address.empty() && begins_cis(text, "from:") && validate_arpa_line(text, arpa_from)) {
            address_and_name sender = arpa_from_line(unfold_mail_field(text));
            shown.email_address = std::move(sender.address);
            shown.full_name = decode_mail_words(sender.name);
        } else {
            shown.spool_file = report_named_in(first_line(text));
        }
    }
}

shown_message build_display_lines(const mail_msg& message) {
    constexpr std::size_t screen_width = 80;
    const std::string_view text = message.text();
    shown_message shown;
    find_sender_and_report(text, shown);
    line_builder builder(text, screen_width, shown);
    builder.add_to_lines(message.separator);
    // The whole message goes in as a part with no boundary and depth 0, by which the builder and
    // `delete_attachments` tell it from a real part.
    if (is_mime_message(text))
        builder.add_mime_to_lines({text, header_of(text), body_of(text)}, {});
    else
        builder.add_normal_to_lines();
    while (!shown.lines.empty() && without_newline(shown.lines.back()).empty()) shown.lines.pop_back();
    builder.add_desc_to_lines("End of Message", false);
    return shown;
}

std::string display_body(const mail_msg& message, std::size_t width) {
    const std::string_view text = message.text();
    shown_message shown;
    // The part's header is left empty so that no field is shown; type and encoding reach the
    // builder as the defaults instead.
    line_builder(text, width, shown)
        .add_mime_to_lines({text, {}, body_of(text)}, read_mime_content(header_of(text)));
    std::string body;
    // A piece of a wrapped line has no newline of its own and gets one here.
    for (const std::string& line : shown.lines) end_last_line(body += line);
    return body;
}

std::optional<shown_message> do_read_one_subject(mailbox* box, mail_msg& message) {
    if (use_curses) info_msg("Reading Attachment - Please Wait...");
    // Fetched before the lines are built from its text. A failure gives no lines and leaves the
    // report of the print key alone.
    if (box && !read_subject(*box, message, true)) return std::nullopt;
    shown_message shown = build_display_lines(message);
    if (!shown.spool_file.empty()) sf_spool_file = shown.spool_file;
    return shown;
}
