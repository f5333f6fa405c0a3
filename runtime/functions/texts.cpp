// Functions that join, cut and search texts. None allocates: results are parts of their arguments, or stand
// in the expression buffer.
#include <cstring>

#include "lib/character_columns.h"
#include "lib/site/settings.h"
#include "lib/text.h"
#include "runtime/functions/built_in.h"

static void first_code(int at, int) {
    const std::string_view text = text_at(at);
    give_number(at, text.empty() ? 0 : static_cast<std::uint8_t>(text[0]), float_desc(1));
}
static void character_of(int at, int) {
    const char c = static_cast<char>(whole_number(at));
    give_copy(at, {&c, 1});
}

// Joined aside, because the buffer may hold the arguments, too.
static void join(int at, int count, bool trimmed) {
    char joined[longest_expr_text];
    std::size_t length = 0;
    for (int entry = at; entry < at + count; ++entry) {
        std::string_view text = text_to_nul(entry, longest_expr_text - length);
        if (trimmed) text = text.substr(0, text.find_last_not_of(' ') + 1);
        std::memcpy(joined + length, text.data(), text.size());
        length += text.size();
    }
    give_copy(at, {joined, length});
}
static void concat(int at, int count) {
    join(at, count, false);
}
static void str_concat(int at, int count) {
    join(at, count, true);
}

// The arguments are the first and the last position.
static void sub_string(int at, int) {
    const std::string_view text = text_at(at);
    const std::size_t start = std::max<std::size_t>(position_at(at + 1, text.size()), 1) - 1;
    const std::size_t end = std::min(position_at(at + 2, text.size()), text.size());
    give_text(at, text.substr(start, end > start ? end - start : 0));
}

static void left_justify(int at, int) {
    std::string_view text = text_at(at);
    while (!text.empty() && static_cast<std::uint8_t>(text[0]) <= ' ') text.remove_prefix(1);
    give_text(at, text, column_type::string);
}
static void justify(int at, int) {
    std::string_view text = strip_trail(text_at(at));
    const double asked = stack[at + 1].number;
    const int width = asked < 0 ? 0 : asked > longest_expr_text ? longest_expr_text : whole_number(at + 1);
    const auto room = static_cast<std::size_t>(width);
    if (text.size() > room) text.remove_prefix(text.size() - room);
    if (text.size() == room)
        while (!text.empty() && continues_character(text[0])) text.remove_prefix(1);
    std::uint8_t* result = get_expr_cbuf(width);
    std::memmove(result + room - text.size(), text.data(), text.size());
    std::memset(result, ' ', room - text.size());
    give_text(at, text_view(result, width), column_type::string);
}

static void change_case(int at, char first, char last, int distance) {
    const column_type type = st_type[at];
    give_copy(at, text_at(at), type);
    auto* text = const_cast<std::uint8_t*>(stack[at].text);
    const std::size_t length = text_at(at).size();
    for (std::size_t i = 0; i < length; ++i)
        if (text[i] >= first && text[i] <= last) text[i] = static_cast<std::uint8_t>(text[i] + distance);
}
static void lower_case(int at, int) {
    change_case(at, 'A', 'Z', 'a' - 'A');
}
static void upper_case(int at, int) {
    change_case(at, 'a', 'z', 'A' - 'a');
}

static void string_length(int at, int) {
    give_number(at, static_cast<double>(strip_trail(text_at(at)).size()), float_desc(4));
}

// Patterns may ask for the end of a line, so the text gets one.
static void pattern(int at, int) {
    const std::string line = std::string(text_to_nul(at)) + '\n';
    give_number(at, match(line, text_to_nul(at + 1)), float_desc(4));
}

static void reserved(int at, int) {
    char word[79];
    const std::string_view text = name_text(at, sizeof word);
    std::memcpy(word, text.data(), text.size());
    map2lower({word, text.size()});
    give_number(at, getverb({word, text.size()}), float_desc(4));
}

static void currency_sign(int at, int) {
    give_text(at, {&currency, 1});
}
static void local_no(int at, int) {
    give_text(at, "N");
}
static void local_yes(int at, int) {
    give_text(at, "Y");
}

constexpr built_in list[] = {
    {fn_asc, first_code},
    {fn_ascii_char, character_of},
    {fn_concat, concat},
    {fn_str_concat, str_concat},
    {fn_sub_string, sub_string},
    {fn_left_justify, left_justify},
    {fn_justify, justify},
    {fn_lower_case, lower_case},
    {fn_upper_case, upper_case},
    {fn_string_length, string_length},
    {fn_pattern, pattern},
    {fn_reserved, reserved},
    {fn_currency_sign, currency_sign},
    {fn_local_no, local_no},
    {fn_local_yes, local_yes},
};

constinit const std::span<const built_in> text_functions = list;
