/*
 * Reads a value that is to be shown, and the picture that may go with it. read_shown_value must
 * run first, as read_shown_picture holds the picture against the alpha it has set. A single field
 * keeps its own descriptor; other values that aren't text get one made from the shape.
 */
#include "compiler/expressions/shown_values.h"

#include <algorithm>

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/expressions/expressions.h"

constexpr int most_digits = 18;

// The type word for the result of a computation: signed, with a digit to spare.
static field_desc computed_desc() {
    // 5 digits with 2 decimals become 6 with 2. With 17 and 4 the decimals stay and the whole
    // digits are cut to 14, as 18 is the most.
    const int decs = std::min(shape.decs, most_digits);
    return make_desc(fd_float | fd_signed, std::min(shape.ints + 1, most_digits - decs), decs);
}

bool read_shown_value(value_to_show& value, text_kind literal_kind) {
    if (value_chain(value.chain) != 0) {
        nextstat();
        return false;
    }
    if (shape.mixed()) outerr(ce_mixed_operands);
    if (is_date_or_time(shape.type)) shape.decs = 0;
    value.type = shape.type;
    value.alpha = shape.alpha();
    const bool single = value.chain != 0 && get_code(value.chain, op_record::next) == 0;
    if (single && get_code(value.chain, op_record::code) == op_push_field) {
        value.field = value.chain;
        value.desc = get_code(value.chain, op_push_field_operands::desc);
    } else if (!value.alpha) {
        value.desc = computed_desc();
    } else if (const code_link literal = single_literal(value.chain)) {
        ti_conv_op(literal, literal_kind);
    }
    return true;
}

shown_picture read_shown_picture(const value_to_show& value, std::uint8_t* mask, picture_form& form) {
    const picture_kind kind = dopic(form, mask);
    if (kind == picture_error) return shown_picture::bad;
    if (kind == picture_expression) return shown_picture::computed;
    // Numeric pictures go with numbers only, and others with text only.
    if (is_numeric(form.desc) == value.alpha) outerr(ce_picture_not_compatible);
    if (is_numeric(form.desc)) put_be24(mask, putstr(form.edit_mask));
    return shown_picture::literal;
}
