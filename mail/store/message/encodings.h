// The forms in which files travel in mail: quoted-printable, base64 in lines, and uuencode.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "mail/store/message/message.h"

// Encoded texts are empty or end in a newline.
std::string encode_quoted_printable(std::string_view bytes);
std::string decode_quoted_printable(std::string_view text);
std::string encode_base64_lines(std::string_view bytes);
std::string decode_base64_lines(std::string_view text);

std::string encoded_content(std::string_view bytes, int encoding);  // a `mime_encoding`

std::string uu_encode(std::string_view bytes, int mode, std::string_view name);  // from "begin" to "end"
// The file's name; none for any but a valid "begin" line. Its mode is the sender's, and means nothing here.
std::optional<std::string> uu_header(mail_line line);
bool uu_trailer(mail_line line);
bool is_prose(std::string_view text);  // what follows a line such as "Begin 10 am", and encodes nothing
// Of a text that starts after a "begin" line: the encoded lines with their trailer, and the bytes in them.
std::string_view uu_lines(std::string_view text);
std::string uu_decode(std::string_view text);
