// A message for programs: in the site's data, without the codes in which it has travelled.
#pragma once

#include <string>
#include <string_view>

#include "mail/store/message/mime.h"

std::string readable_field(std::string_view field);             // in one line if it had encoded words
std::string decoded_text(std::string_view text, int encoding);  // still in the letters of its charset
// Its header and all its texts; other attachments stay as they are.
std::string readable_message(std::string_view text);
