/*
 * Splits texts into lines and words and builds separator lines. Lines and words are views, so the
 * text given must outlive them.
 */
#include "mail/store/message/message.h"

#include <array>

#include "mail/store/message/mail_text.h"

std::vector<mail_line> split_lines(std::string_view text) {
    std::vector<mail_line> lines;
    while (!text.empty()) lines.push_back(take_line(text));
    return lines;
}

void end_last_line(std::string& text) {
    if (!text.empty() && text.back() != '\n') text += '\n';
}

std::string_view take_word(std::string_view& text) {
    // A newline counts as a blank, so words are also found across line ends, as in a folded field.
    const auto is_space = [&](std::size_t at) {
        const char c = text[at];
        return c == ' ' || c == '\t' || c == '\n' || c == '\r';
    };
    std::size_t start = 0;
    while (start < text.size() && is_space(start)) start++;
    std::size_t end = start;
    while (end < text.size() && !is_space(end)) end++;
    const std::string_view word = text.substr(start, end - start);
    text.remove_prefix(end);
    return word;
}

std::string_view word_of(std::string_view line, int index) {
    for (; index > 0; index--) take_word(line);
    return take_word(line);
}

std::string separator_line(std::string_view sender, std::time_t time) {
    // The sender must be one word, or no reader would see a separator here.
    std::string word(sender.empty() ? "unknown" : sender);
    for (char& c : word)
        if (c == ' ' || is_control(c)) c = '_';
    std::array<char, 64> date{};
    // ctime_r fails for a time whose year it cannot write; time 0 then stands in, so that the line
    // still holds a valid date. The date brings the final newline.
    if (!ctime_r(&time, date.data())) ctime_r(&(time = 0), date.data());
    return "From " + word + ' ' + date.data();
}
