// From the editor's text to a message that can be delivered or filed.
#pragma once

#include <string>
#include <string_view>

// An empty line after the subject, so that what the user typed below it is the body.
std::string with_header_end(std::string text);

// Closes the gaps between header lines and opens one after them, wherever they stand. Only a forward
// brings fields like "Received:" and "Comments:"; in a text that the user typed they are his words.
std::string tidy_header_blocks(std::string_view text, bool is_forward);

// The same job for a forwarded MIME message, whose body is not to be touched: what the user left alone gets
// its original bytes back, and what he typed before it becomes a text part.
std::string forwarded_mime_text(std::string_view edited, std::string_view original);

// Other mail programs end a header at a quoted separator line, and would miss the MIME fields after it.
void move_separators_behind_fields(std::string& text);
