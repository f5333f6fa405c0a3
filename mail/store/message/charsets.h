// Letters beyond ASCII in mail, which says in what code they are, and in the site's data. Mail of this site's
// own is in the data's code, and may say nothing.
#pragma once

#include <string>
#include <string_view>

// The name of the code that a text of the data beyond ASCII is in.
const char* charset_of(std::string_view text);

// What the data can't hold becomes the next best, or '?'.
std::string data_from_mail(std::string_view text, std::string_view charset = {});

// "=?utf-8?q?K=C3=B6ln?=" in a header field, and back; only the words that need it. The field is unfolded,
// and may be folded then.
std::string decode_mail_words(std::string_view field);
std::string encode_mail_words(std::string_view field);
