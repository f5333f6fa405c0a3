// What stands in the editor when it opens, and the way between a message's text and the editor's lines.
#pragma once

#include <string>
#include <string_view>

#include "mail/desk/editor/text_buffer.h"
#include "mail/store/message/message.h"

enum class edit_kind { new_note, new_message, reply, forward, again, note };
enum class quoting { nothing, body, header_and_body };

text_buffer subject_only();
text_buffer reply_text(const mail_msg& original, quoting quoted);
text_buffer forward_text(const mail_msg& original, bool with_header);
text_buffer note_text(std::string_view text);
text_buffer edited_file_text(std::string_view text);  // long lines are cut without a tab

// Puts the cursor where the user will want to begin, making room there.
void place_cursor(text_buffer& buffer, edit_kind kind);

// Each line without its trailing blanks, with a newline; the subject in one line, however many it takes here.
std::string text_of(const text_buffer& buffer);
// The reply with the letters of the subject that the site's data can't hold, if the user has left it alone.
std::string with_original_subject(std::string text, const mail_msg& original);
// What becomes of these lines of a forwarded message in the editor, if the user leaves them alone.
std::string as_forwarded(std::string_view text);
