/*
 * Reads the texts, conditions and colours that several statements share, and builds the edit masks
 * that hide zeros. The readers write what they find into operands of the caller, either as the
 * link of an expression chain or as a number. Errors are reported where they are found, and the
 * results tell the caller whether the value can be used. The colour functions build on one
 * another: colours_once checks that both operands are still empty and then calls docolor, which
 * reads each side through read_colour.
 */
#include "compiler/screens/display_clauses.h"

#include "compiler/clauses.h"
#include "compiler/expressions/expressions.h"
#include "lib/values/colours.h"

bool text_chain(code_link& chain, text_kind kind, int error) {
    if (value_chain(chain) != 0 || shape.numeric()) {
        outerr(error);
        chain = 0;
        return false;
    }
    const code_link literal = single_literal(chain);
    if (kind != text_untranslated && literal != 0) ti_conv_op(literal, kind);
    return true;
}

bool text_clause(std::uint8_t* operand, text_kind kind, int error) {
    take_is();
    code_link chain = 0;
    const bool good = text_chain(chain, kind, error);
    // Stored after a failure as well: text_chain has then set the chain to 0, so the operand holds
    // no half-read expression.
    put_be24(operand, chain);
    return good;
}

void when_clause(std::uint8_t* operand) {
    // The operands are compared just when the condition itself was read without error, so that one
    // mistake does not give two messages.
    if (condition_clause(once(operand)) == 0 && shape.mixed()) outerr(ce_mixed_operands);
}

code_link literal_text_chain(std::string_view text, text_kind kind) {
    startproc();
    const code_link operation = genop(op_push_text);
    put_code(operation, op_text_operands::number, ti_putstr(text, kind));
    // The description of a plain text is its length, so a text of 5 characters gets 5.
    put_code(operation, op_text_operands::desc, static_cast<field_desc>(text.size()));
    return endproc();
}

// --- colours ---

namespace {

struct colour {
    bool literal = false;
    double value = 0;
};

}  // namespace

// A literal must be one of the colour constants, which carry their own bit, or 0 for the default.
static bool read_colour(std::uint8_t* operand, colour& read) {
    if (put_nexpr_ex(operand, any_literal, read.literal, read.value) != 0) return false;
    // A wrong constant is reported but still counts as read, so docolor goes on to ON and the
    // background.
    if (read.literal && read.value != 0 && !(static_cast<std::uint32_t>(read.value) & colour_mark))
        err_msg("Not a valid color", word);
    return true;
}

static bool is_function_key() {
    switch (wordid) {
        case kw_down_arrow:
        case kw_error:
        case kw_help_key:
        case kw_index:
        case kw_left_arrow:
        case kw_right_arrow:
        case kw_up_arrow: return true;
        default: return false;
    }
}

colour_result docolor(std::uint8_t* foreground, std::uint8_t* background, colour_rules rules) {
    take_is();
    colour front, back;
    if (!read_colour(foreground, front)) return colour_result::error;
    if (!skip_word(kw_on)) return colour_result::good;
    if (rules.keys_may_follow) {
        // Looks at the word without taking it, so the caller finds the function key as its next
        // word. ON itself is already gone.
        peek_word();
        if (is_function_key()) return colour_result::function_key_follows;
    }
    if (background == nullptr) {
        err_msg("Background color not allowed", word);
        nextstat();
        return colour_result::good;
    }
    // read_colour must stay first in this test, because it is what reads the background. Colours
    // are compared when both are literals; the value of an expression is not known here.
    if (read_colour(background, back) && !rules.may_be_same && front.literal && back.literal &&
        front.value == back.value)
        err_msg("Foreground/Background colors are the same", word);
    return colour_result::good;
}

void colours_once(std::uint8_t* foreground, std::uint8_t* background) {
    conflict_if(get_be24(foreground) != 0 || get_be24(background) != 0);
    docolor(foreground, background);
}

// --- edit masks ---

std::string make_blank_pic(field_desc desc, column_type type, bool blank_when_zero,
                           bool blank_decimals_when_zero) {
    if (is_moment(type))  // an empty date is blank by itself
        return type == column_type::time && blank_when_zero ? "H:I:Sz" : "";
    const char leading = desc & fd_signed ? '-' : 'z';
    const char digit = blank_when_zero ? 'z' : '9';
    std::string mask;
    if (desc & fd_signed) mask = "-";
    // The last integer place gets `digit`, which shows a 0 unless blank_when_zero is set. An
    // unsigned 9(5).99 gives "zzzz" and "9", then "t99" when its decimals are to be blank:
    // "zzzz9t99". The test for more than 0 keeps digits - 1 from becoming negative.
    if (const int digits = integer_digits(desc); digits > 0) mask.append(digits - 1, leading) += digit;
    if (decimals(desc) > 0) (mask += blank_decimals_when_zero ? 't' : '.').append(decimals(desc), digit);
    return mask;
}
