// Editing a stored message: its subject and its text, never its other header fields or its attachments.
#include <algorithm>

#include "lib/ascii.h"
#include "lib/letters.h"
#include "lib/site/settings.h"
#include "mail/desk/commands/subject_commands.h"
#include "mail/desk/message/display_lines.h"
#include "mail/desk/panes/panes.h"
#include "mail/desk/sending/send_screen.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/message/charsets.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mail_text.h"
#include "mail/store/message/mime.h"

namespace {

// Lets the user edit the subject and the plain text of a stored message while the rest of it is
// kept. The editable part is found as a view into the message's text, converted to the code of the
// data and shown below the decoded subject. What comes back is converted again and set between the
// old header and whatever followed the old text. The view must stay valid until the new message is
// put together, so the message may not be read anew in between.
struct editable_text {
    std::string_view body;  // a view of the message's text
    std::string charset = {};
};

}  // namespace

// Single bytes can't hold the letters of others.
static bool is_editable_in(std::string_view charset) {
    // The empty name stands for a part that gives no charset.
    static constexpr std::string_view western[] = {"",           "us-ascii",    "utf-8",
                                                   "iso-8859-1", "iso-8859-15", "windows-1252"};
    return _multi_byte_data == 'M' ||
           std::ranges::any_of(western, [&](std::string_view name) { return equal_cis(name, charset); });
}

// None when the message begins with something else than plain text.
static std::optional<editable_text> editable_text_of(const mail_msg& message) {
    const std::string_view text = message.text(), body = body_of(text);
    const std::vector<found_attachment> attachments = build_display_lines(message).attachments;
    // Cut from the text itself, so that even an empty body has a position in it, which offset_in
    // needs later.
    if (attachments.empty()) return editable_text{text.substr(text.size() - body.size())};
    const found_attachment& first = attachments.front();
    // The text ends where the first attachment begins, counted from the end: with a body of 1000
    // bytes and a start of 300, the first 700 can be edited.
    if (!is_mime_message(text)) return editable_text{body.substr(0, body.size() - first.start_from_end)};
    // Other encodings are refused because the edited text goes back in without being encoded.
    if (first.type != mime_text || first.subtype != text_plain ||
        (first.encoding != encoding_7bit && first.encoding != encoding_8bit))
        return std::nullopt;
    const std::size_t start = first.content_start(text);
    const std::string_view header = text.substr(0, start);
    const std::string charset =
        read_mime_content(first.boundary.empty() ? header : header.substr(text.size() - first.start_from_end))
            .parameter("charset");
    if (!is_editable_in(charset)) return std::nullopt;
    return editable_text{text.substr(start, first.content_end(text) - start), charset};
}

static std::string_view subject_field(std::string_view text) {
    const mail_line line = get_mail_field(text, "subject", arpa_subject);
    return line.empty() ? line : whole_field(text.substr(offset_in(text, line)));
}

static std::string_view without_gaps(std::string_view body) {
    while (body.starts_with('\n')) body.remove_prefix(1);
    // One newline of the last two goes, so the text still ends its last line.
    if (body.ends_with("\n\n")) body.remove_suffix(1);  // the editor's own last line
    return body;
}

// Texts of other mail programs, in the data's code where that holds all their letters.
static std::string editable(const editable_text& original) {
    const std::string body(original.body);
    if (_multi_byte_data == 'M') return data_from_mail(body, original.charset);
    const std::string text = is_utf8(body) ? data_from_mail(body, "utf-8") : body;
    // The converted text is used only if converting it back gives the same bytes. Otherwise the
    // bytes are edited as they are, as letters would be lost.
    return utf8_from_data(text) == body ? text : body;
}

// The way back. It may need another label, which is the last one in the header.
static std::string stored(const std::string& edited, const editable_text& original, std::string& header) {
    const bool was_utf8 = equal_cis(original.charset, "utf-8");
    if (_multi_byte_data != 'M')
        return editable(original) != original.body || (was_utf8 && is_ascii(original.body))
                   ? utf8_from_data(edited)
                   : edited;
    constexpr std::string_view label = "charset=";
    const std::size_t at = lower_case(header).rfind(label);
    if (!original.charset.empty() && !was_utf8 && at != header.npos) {
        const std::size_t value = at + label.size(), end = header.find_first_of("; \t\n", value);
        // "charset=iso-8859-1; format=flowed" becomes "charset=utf-8; format=flowed". If nothing
        // ends the value, the replacement runs to the end of the header.
        header.replace(value, end - value, "utf-8");
    }
    return edited;
}

static std::string with_edited_text(std::string_view text, const editable_text& original,
                                    const std::string& data) {
    const std::string_view old_body = original.body;
    std::string result(text.substr(0, offset_in(text, old_body)));
    // Takes result as well, because the charset label in the header copied above may have to
    // change.
    const std::string edited = stored(data, original, result);
    // If the user removed the subject line this is empty, and the old field is taken out below.
    const std::string_view subject = find_mail_field(edited, "subject") ? whole_field(edited) : "";
    end_last_line(result);
    if (get_mail_separator(text).empty()) result += '\n';
    if (const std::string_view old_subject = subject_field(text); old_subject.empty()) {
        append_mail_field(result, subject);
    } else {
        result.replace(offset_in(text, old_subject), old_subject.size(), subject);
    }
    result += without_gaps(std::string_view(edited).substr(subject.size()));
    // Attachments and closing boundaries follow byte for byte.
    return result.append(text.substr(offset_in(text, old_body) + old_body.size()));
}

bool do_edit_one_subject(mail_msg& message) {
    if (!read_subject(mailfile, message, true)) return false;
    const std::optional<editable_text> original = editable_text_of(message);
    if (!original) {
        oldscreen::message_box("This subject does not contain an editable text attachment");
        return false;
    }
    const std::string old_subject(subject_field(message.text())), text = editable(*original);
    std::string subject = decode_mail_words(old_subject);
    end_last_line(subject);
    const std::string shown = subject + '\n' + text;
    std::optional<std::string> edited = edit_note(shown);
    // An unchanged text counts as success, and nothing is stored.
    if (edited == shown) return true;
    if (!edited) return false;
    // An untouched subject gets its original field back, so its encoded words are not rewritten.
    if (edited->starts_with(subject)) edited->replace(0, subject.size(), old_subject);
    return replace_subject(mailfile, message, with_edited_text(message.text(), *original, *edited));
}
