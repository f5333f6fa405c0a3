// Editing a stored message: its subject and its text, never its other header fields or its attachments.
#include "lib/letters.h"
#include "mail/desk/commands/subject_commands.h"
#include "mail/desk/message/display_lines.h"
#include "mail/desk/panes/panes.h"
#include "mail/desk/sending/send_screen.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/message/charsets.h"
#include "mail/store/message/header_fields.h"

// A view of the message's text; none when it begins with something else than plain text.
static std::optional<std::string_view> editable_text(const mail_msg& message) {
    const std::string_view text = message.text(), body = body_of(text);
    const std::vector<found_attachment> attachments = build_display_lines(message).attachments;
    if (attachments.empty()) return text.substr(text.size() - body.size());
    const found_attachment& first = attachments.front();
    if (!is_mime_message(text)) return body.substr(0, body.size() - first.start_from_end);
    if (first.type != mime_text || first.subtype != text_plain ||
        (first.encoding != encoding_7bit && first.encoding != encoding_8bit))
        return std::nullopt;
    return text.substr(first.content_start(text), first.content_end(text) - first.content_start(text));
}

static std::string_view subject_field(std::string_view text) {
    const mail_line line = get_mail_field(text, "subject", arpa_subject);
    return line.empty() ? line : whole_field(text.substr(offset_in(text, line)));
}

static std::string_view without_gaps(std::string_view body) {
    while (body.starts_with('\n')) body.remove_prefix(1);
    if (body.ends_with("\n\n")) body.remove_suffix(1);  // the editor's own last line
    return body;
}

// Texts of other mail programs, in the data's code where that holds all their letters.
static std::string editable(std::string_view utf8) {
    const std::string text = is_utf8(utf8) ? data_from_mail(utf8, "utf-8") : std::string(utf8);
    return utf8_from_data(text) == utf8 ? text : std::string(utf8);
}

static std::string with_edited_text(std::string_view text, std::string_view old_body,
                                    std::string_view edited) {
    const std::string_view subject = find_mail_field(edited, "subject") ? whole_field(edited) : "";
    std::string result(text.substr(0, offset_in(text, old_body)));
    end_last_line(result);
    if (get_mail_separator(text).empty()) result += '\n';
    if (const std::string_view old_subject = subject_field(text); old_subject.empty()) {
        append_mail_field(result, subject);
    } else {
        result.replace(offset_in(text, old_subject), old_subject.size(), subject);
    }
    result += without_gaps(edited.substr(subject.size()));
    return result.append(text.substr(offset_in(text, old_body) + old_body.size()));
}

bool do_edit_one_subject(mail_msg& message) {
    if (!read_subject(mailfile, message, true)) return false;
    const std::optional<std::string_view> body = editable_text(message);
    if (!body) {
        oldscreen::message_box("This subject does not contain an editable text attachment");
        return false;
    }
    const std::string old_subject(subject_field(message.text())), text = editable(*body);
    std::string subject = decode_mail_words(old_subject);
    end_last_line(subject);
    const std::string shown = subject + '\n' + text;
    std::optional<std::string> edited = edit_note(shown);
    if (edited == shown) return true;
    if (!edited) return false;
    if (edited->starts_with(subject)) edited->replace(0, subject.size(), old_subject);
    if (text != *body) edited = utf8_from_data(*edited);
    return replace_subject(mailfile, message, with_edited_text(message.text(), *body, *edited));
}
