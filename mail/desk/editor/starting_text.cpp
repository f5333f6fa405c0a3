// Copying a message into the editor and out of it. A line that is too long goes on in the next, behind a tab,
// so that a header field stays one; no character is dropped. A subject needs no tab: it leaves as one line.
#include "mail/desk/editor/starting_text.h"

#include <algorithm>

#include "lib/letters.h"
#include "mail/desk/message/display_lines.h"
#include "mail/store/message/charsets.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mail_text.h"
#include "mail/store/message/mime.h"

// The letters a new subject line starts with; reply_subject also uses their length to cut the
// field name off.
constexpr std::string_view subject_name = "Subject:";

namespace {

// How a line that doesn't fit goes on. Plain rows end softly and get no tab, so words can be
// pulled across them and text_of can join a subject; continued rows end hard, with a tab on the
// next; quoted rows have a > before that tab as well.
enum class line_style { plain, continued, quoted };

}  // namespace

// Makes one row per turn. Quoted, 79 x and a y have only 79 columns beside the >, so the first row
// takes the x and the second holds >, a tab and the y.
static void copy_line(text_buffer& buffer, mail_line line, line_style style) {
    const std::u32string letters = letters_of(without_newline(line));
    std::u32string_view rest = letters;
    std::u32string lead;
    for (;;) {
        if (style == line_style::quoted) {
            // Only the first row gives up a leading blank to the >, so " indented" becomes
            // ">indented".
            if (lead.empty() && rest.starts_with(U' ')) rest.remove_prefix(1);
            lead.insert(0, U">");
        }
        const std::size_t room = editor_columns - lead.size();
        // The search includes the column just past the margin: a blank there ends a word that fits
        // exactly, and is itself dropped below.
        std::size_t cut = rest.size() <= room ? rest.size() : rest.rfind(U' ', room);
        // With no blank to break at, or only one at the very start, which would leave an empty
        // row, the word is cut at the margin, or one column before it where a wide letter would be
        // halved.
        if (!rest.empty() && (cut == 0 || cut == rest.npos))
            cut = std::min(rest.size(), room) - (rest.size() > room && rest[room] == no_bytes);
        buffer.lines.push_back(finished_line(lead.append(rest.substr(0, cut))));
        rest.remove_prefix(cut);
        if (rest.starts_with(U' ')) rest.remove_prefix(1);
        lead = style == line_style::plain ? U"" : U"\t";
        // Trailing blanks get no row of their own. An empty line still got one, as the row is
        // pushed before this test.
        if (rest.find_first_not_of(U' ') == rest.npos) return;
        buffer.lines.back().hard_end = style != line_style::plain;
    }
}

static bool is_subject(std::string_view line) {
    return begins_cis(line, subject_name);
}

// In continued style a subject is copied as plain, since its soft ends are what tells text_of that
// the rows are one line. Lines starting with a form feed are left out unless the caller wants
// them.
static void copy_lines(text_buffer& buffer, std::string_view text, line_style style, bool with_form_feeds) {
    while (!text.empty()) {
        const mail_line line = take_line(text);
        const bool flows = style == line_style::continued && is_subject(line);
        if (with_form_feeds || !line.starts_with('\f'))
            copy_line(buffer, line, flows ? line_style::plain : style);
    }
}

// A new buffer holds one line already, which would stand above the copied text. Until a line is
// added, the cursor has none to stand on.
static text_buffer no_lines() {
    text_buffer buffer;
    buffer.lines.clear();
    return buffer;
}

// The added line ends softly, so place_cursor doesn't take it for a gap; text_of writes it as one
// more newline.
static text_buffer with_last_line(text_buffer buffer) {
    buffer.insert_line(buffer.size());
    return buffer;
}

text_buffer subject_only() {
    text_buffer buffer;
    buffer.lines = {finished_line(letters_of(subject_name))};
    return buffer;
}

namespace {

struct answered_subject {
    std::string sent, shown;  // lines; empty when the original has none
};

}  // namespace

// Builds the subject twice: as the original encodes and folds it, and as the editor shows it. Both
// get the same "Re:", so one can later be exchanged for the other.
static answered_subject reply_subject(const mail_msg& original) {
    const std::string_view text = original.text();
    const mail_line line = get_mail_field(text, "subject", arpa_subject);
    std::string sent(line.empty() ? line : whole_field(text.substr(offset_in(text, line))));
    for (std::size_t at = 0; (at = sent.find("\n ", at)) != sent.npos;)
        sent[++at] = '\t';  // as the editor folds
    const std::string shown = decode_mail_words(unfold_mail_field(sent));
    // Tested on the decoded form, so that an encoded "Re:" counts too and isn't doubled.
    if (sent.empty() || begins_cis(shown, "subject: re: ") || begins_cis(shown, "subject: re::"))
        return {sent, shown};
    const auto answered = [](const std::string& subject) {
        return "Subject: Re:" + subject.substr(subject_name.size());
    };
    return {answered(sent), answered(shown)};
}

// Depends on text_of writing the subject as one line, just as reply_subject returns it in shown.
// After any change to that line the comparison fails and the user's version stays; with no subject
// both strings are empty and nothing is replaced.
std::string with_original_subject(std::string text, const mail_msg& original) {
    const answered_subject subject = reply_subject(original);
    if (text.starts_with(subject.shown)) text.replace(0, subject.shown.size(), subject.sent);
    return text;
}

text_buffer reply_text(const mail_msg& original, quoting quoted) {
    text_buffer buffer = no_lines();
    copy_lines(buffer, reply_subject(original).shown, line_style::continued, false);
    // Without a subject a soft empty line takes its place. It is no gap, so place_cursor goes on
    // to the hard one pushed next.
    if (buffer.lines.empty()) buffer.insert_line(0);
    buffer.lines.push_back(finished_line({}));
    const std::string_view text = original.text();
    if (quoted == quoting::header_and_body) {
        copy_lines(buffer, original.separator, line_style::quoted, false);
        copy_lines(buffer, decode_mail_words(header_of(text)), line_style::quoted, false);
    }
    // Either body starts with an empty line, quoted as a lone >. The display is made one column
    // narrower to leave room for that mark.
    if (quoted != quoting::nothing)
        copy_lines(buffer,
                   is_mime_message(text) ? '\n' + display_body(original, editor_columns - 1)
                                         : data_from_mail(text.substr(header_of(text).size())),
                   line_style::quoted, false);
    return with_last_line(std::move(buffer));
}

// The fields without which the recipient could not read the body, and the subject.
static bool is_always_forwarded(std::string_view field) {
    static constexpr std::pair<std::string_view, field_validator> fields[] = {
        {"subject", arpa_subject},
        {"mime-version", arpa_mime_version},
        {"content-type", arpa_mime_ctype},
        {"content-transfer-encoding", arpa_any},
        {"content-description", arpa_mime_content_desc}};
    return std::ranges::any_of(fields, [&](const auto& known) {
        return find_mail_field(field, known.first) && validate_arpa_line(field, known.second);
    });
}

text_buffer forward_text(const mail_msg& original, bool with_header) {
    text_buffer buffer = no_lines();
    if (with_header) copy_lines(buffer, original.separator, line_style::continued, false);
    const std::string_view header = header_of(original.text());
    for (std::string_view rest = header; !rest.empty();) {
        const std::string_view field = whole_field(rest);
        rest.remove_prefix(field.size());
        // The status is dropped even when the whole header is wanted.
        if (field == "\n" || find_mail_field(field, "status")) continue;
        if (with_header || is_always_forwarded(field))
            copy_lines(buffer,
                       find_mail_field(field, "subject") ? decode_mail_words(field) : std::string(field),
                       line_style::continued, false);
    }
    buffer.lines.push_back(finished_line({}));
    copy_lines(buffer, body_of(original.text()), line_style::continued, false);
    return with_last_line(std::move(buffer));
}

text_buffer note_text(std::string_view text) {
    text_buffer buffer = no_lines();
    copy_lines(buffer, text, line_style::continued, true);
    return with_last_line(std::move(buffer));
}

text_buffer edited_file_text(std::string_view text) {
    text_buffer buffer = no_lines();
    copy_lines(buffer, text, line_style::plain, true);
    return with_last_line(std::move(buffer));
}

// True when it had to insert one.
static bool make_gap_below(text_buffer& buffer) {
    // Works from the cursor's row, so that must be set first. The insertion invalidates iterators
    // into the lines.
    const int below = buffer.row + 1;
    if (below < buffer.size() && buffer.lines[below].is_gap()) return false;
    buffer.lines.insert(buffer.lines.begin() + below, finished_line({}));
    return true;
}

static bool goes_on_below(const text_buffer& buffer, int row) {
    return !buffer.lines[row].hard_end && row + 1 < buffer.size() && !buffer.lines[row + 1].is_blank();
}

static void place_after_subject(text_buffer& buffer) {
    auto subject = std::ranges::find_if(buffer.lines, [](const mail_screen_line& line) {
        return find_mail_field(text_in(line.text), "subject");
    });
    if (subject == buffer.lines.end()) return;
    while (goes_on_below(buffer, static_cast<int>(subject - buffer.lines.begin()))) ++subject;
    subject->hard_end = true;
    buffer.row = static_cast<int>(subject - buffer.lines.begin());
    if (subject->length() < editor_columns) {
        // One blank is left after the text: behind "Subject:", 8 columns long, the cursor stands
        // in column 9.
        buffer.col = std::min(subject->length() + 1, editor_columns - 1);
    } else {
        make_gap_below(buffer);
    }
}

void place_cursor(text_buffer& buffer, edit_kind kind) {
    buffer.row = buffer.col = 0;
    buffer.insert_mode = true;
    if (kind == edit_kind::new_note || kind == edit_kind::new_message || kind == edit_kind::again)
        return place_after_subject(buffer);
    const auto gap = std::ranges::find_if(buffer.lines, &mail_screen_line::is_gap);
    if (gap == buffer.lines.end()) return;
    buffer.row = static_cast<int>(gap - buffer.lines.begin());
    // A note begins below its first gap. For the other kinds make_gap_below runs first for its
    // effect: a reply stays on the first gap with an empty line under it, while a forward moves
    // down to the new line if one was needed.
    if (kind == edit_kind::note || (make_gap_below(buffer) && kind == edit_kind::forward)) buffer.down();
}

// A word is divided only where it fills the line alone.
static bool divides_word(const mail_screen_line& line, const mail_screen_line& next) {
    // If the next row's first letter would still have fitted, the break was at a blank. After a
    // word of 79 columns a narrow letter fits, but a wide one needs 81, so there the word was
    // divided.
    const int letter_columns = next.text[1] == no_bytes ? 2 : 1;
    return line.length() + letter_columns > editor_columns && line.is_one_word();
}

std::string text_of(const text_buffer& buffer) {
    std::string text;
    bool in_subject = false;
    for (int row = 0; row < buffer.size(); row++) {
        const mail_screen_line& line = buffer.lines[row];
        const std::string written = text_in(line.trimmed());
        text += written;
        // Holds while the subject goes on in the next row, which therefore exists when
        // divides_word looks at it.
        in_subject = (in_subject || is_subject(written)) && goes_on_below(buffer, row);
        if (!in_subject)
            text += '\n';
        else if (!divides_word(line, buffer.lines[row + 1]))
            text += ' ';
    }
    return text;
}

// Takes the same path as forward_text but adds no last line, so no extra newline appears.
std::string as_forwarded(std::string_view text) {
    text_buffer buffer = no_lines();
    copy_lines(buffer, text, line_style::continued, false);
    return text_of(buffer);
}
