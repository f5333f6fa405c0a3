// The words behind TYPE, and the types that they name. Enquiries, their lists and reports know fewer of them.
#pragma once

#include <algorithm>

#include "language/keywords.h"
#include "lib/values/column_type.h"

struct type_word {
    word_id word;
    column_type type;
    bool in_enquiries = false;
};
inline constexpr type_word type_words[] = {
    {kw_alpha, column_type::alpha, true},
    {kw_string, column_type::string, true},
    {kw_numeric, column_type::numeric, true},
    {kw_money, column_type::money, true},
    {kw_zoned, column_type::zoned},
    {kw_float, column_type::floating},
    {kw_packed, column_type::packed},
    {kw_boolean, column_type::boolean},
    {kw_date, column_type::date, true},
    {kw_time, column_type::time, true},
    {kw_date_time, column_type::date_time},
    {kw_local_date_time, column_type::local_date_time},
    {kw_blob, column_type::blob},
    {kw_color, column_type::numeric},
};

// `none` for a word that names no type.
constexpr column_type type_of_word(word_id id) {
    const type_word* const found = std::ranges::find(type_words, id, &type_word::word);
    return found == std::end(type_words) ? column_type::none : found->type;
}
constexpr column_type enquiry_type_of_word(word_id id) {
    const type_word* const found = std::ranges::find(type_words, id, &type_word::word);
    return found == std::end(type_words) || !found->in_enquiries ? column_type::none : found->type;
}
// Money is stored as any number.
constexpr column_type stored_as(column_type type) {
    return type == column_type::money ? column_type::numeric : type;
}
