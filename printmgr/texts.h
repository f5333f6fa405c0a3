// The print manager's texts, and how it tells them: in a box, on the message line, or without a screen on
// standard error.
#pragma once

#include <cstdint>
#include <ctime>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/letter_case.h"
#include "lib/site/message_texts.h"
#include "lib/text.h"

#define TEXT_NAMES txt
#define TEXT_TABLE print_manager_texts
#define TEXT_ROWS "printmgr/texts.inc"
#include "lib/site/text_table.inc"

inline std::string piece_of(txt number) {
    return text_of(number);
}
inline std::string piece_of(std::string_view text) {
    return std::string(text);
}
inline std::string piece_of(std::int64_t number) {
    return std::to_string(number);
}

// Numbered texts, other texts and numbers, with a blank between each two.
template <class First, class... Rest>
std::string phrase(const First& first, const Rest&... rest) {
    std::string whole = piece_of(first);
    ((whole += ' ' + piece_of(rest)), ...);
    return whole;
}

void mess_str(const std::string& text);
template <class... Pieces>
void mess(const Pieces&... pieces) {
    mess_str(phrase(pieces...));
}
void show_progress(const std::string& text);  // needs no answer
bool user_confirms(txt question);             // "No" is offered

std::string in_quotes(std::string_view name);
std::string errno_note(int error);        // "(errno=13)"
std::string time_text(std::time_t when);  // "Thu Nov 24 18:22:48 1986"
std::string no_form_name();               // "<none>"

// What a run over many reports ends with.
void tell_count(int done, txt what_was_done, int not_owned, txt what_was_not);

// The words of a text, between blanks, control characters and these separators.
std::vector<std::string> words_of(std::string_view text, std::string_view separators = {});
