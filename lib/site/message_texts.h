// Every text that users see, by number: below 10000 the libraries' own, from 10000 the program's. With
// ZORLANGUAGE set a text is replaced by its translation.
#pragma once

#include <cstdint>

struct message_text {
    std::int32_t number;
    const char* text;
};

// The libraries' texts by name, for `lang_trans` and for buttons that take a number.
namespace common_text {
enum number : int {
#define TEXT(name, number, text) name = number,
#include "lib/site/library_texts.inc"
#undef TEXT
};
}  // namespace common_text

// The text of a number: the same pointer each time. Often a printf format; a translation that would take
// other arguments than the built-in text is not accepted. An unknown number gives "%d: No Text!".
[[gnu::returns_nonnull]] const char* lang_trans(int number);
