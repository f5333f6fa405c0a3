/*
 * Works out digits and widths from the reader's current word and from the size of an expression.
 * `peek_operand` looks ahead and puts the reader back, while `size_of_number` needs the literal to
 * be the current word.
 */
#include "painter/common/shown_values.h"

#include <algorithm>

#include "painter/common/text/reader.h"

namespace painter {

// The scanner takes a literal date for a number, too.
static bool is_written_in_digits() {
    const std::size_t start = word.starts_with('-') || word.starts_with('+');
    return word.find_first_not_of("0123456789.", start) == word.npos;
}

first_operand peek_operand() {
    peek_word();
    const text_position start = word_span().start;
    first_operand first;
    while (take_word(kw_left_paren)) ++first.brackets;
    first.id = peek_word();
    first.is_field = is_name(first.id) && !word.starts_with('-');
    if (first.id == w_number) first.is_negative_number = word_desc & fd_signed;
    // Only brackets were really taken, so without any there is nothing to go back over. The fields
    // are filled before this, while `word` is still the operand.
    if (first.brackets > 0) set_text(start);
    return first;
}

operand_size size_of_number() {
    if (!is_written_in_digits()) return {word_desc, word_type};
    // For 1.50 `point` is 1, `first` 0 and `end` 3, which gives one integer digit and one place.
    // For 0.00 both counts are 0, and one integer digit is kept.
    const std::size_t point = std::min(word.find('.'), word.size());
    const std::size_t first = std::min(word.find_first_not_of("+-0"), point);
    const std::size_t end = std::max(word.find_last_not_of('0') + 1, point + 1);
    const int ints = static_cast<int>(point - first), places = static_cast<int>(end - point) - 1;
    return {make_desc(word_desc & (fd_float | fd_signed), ints + places > 0 ? ints : 1, places)};
}

field_desc shown_descriptor(const expression_size& size, bool is_plain) {
    constexpr int most_digits = 18;
    if (size.alphasize > 0) return static_cast<field_desc>(std::min(size.alphasize, fd_packed - 1));
    if (is_plain) return (size.is_signed ? signed_float_desc : float_desc)(size.ints, size.decs);
    // Places go first when digits run short: 17 integer digits and 4 places become 14 and 4.
    const int places = std::min(size.decs, most_digits);
    return signed_float_desc(std::min(size.ints + 1, most_digits - places), places);
}

}  // namespace painter
