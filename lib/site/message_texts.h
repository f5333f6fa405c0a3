// Every text that users see, by number: below 10000 the libraries' own, from 10000 the program's. With
// ZORLANGUAGE set a text is replaced by its translation.
#pragma once

#include <cstdint>

struct message_text {
    std::int32_t number;
    const char* text;
};

// The libraries' texts that several of their files and programs show.
namespace common_text {
inline constexpr int ok = 3, yes = 4, no = 5, retry = 6, cancel = 7;
inline constexpr int data_mandatory = 24, press_ok = 26, what_cancel_does = 6016;
inline constexpr int not_installed = 5019, not_registered = 5022;
}  // namespace common_text

// The text of a number: the same pointer each time. Often a printf format; a translation that would take
// other arguments than the built-in text is not accepted. An unknown number gives "%d: No Text!".
[[gnu::returns_nonnull]] const char* lang_trans(int number);
