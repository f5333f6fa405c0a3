// PICTURE clauses: a literal picture, or an expression that gives one at run time.
#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/expressions/expressions.h"

// The text up to the next blank, which may hold characters that are words elsewhere.
static void get_raw_word() {
    gwflag = w_raw;
    getword();
}

// Whether raw text starts an expression: a function's name with its bracket, or a field.
static bool is_expression(std::string_view text) {
    if (text.find_first_not_of('x') == text.npos || text.find_first_not_of('z') == text.npos) return false;
    const std::size_t bracket = text.find_first_of("([");
    const std::string_view first = text.substr(0, bracket);
    if (bracket != text.npos && text[bracket] == '(') return (getverb(first) & special) != 0;
    return getcache(first) != 0;
}

// A picture that only says how large a field is, signs and the place of the point included.
static bool is_field_size(std::string_view text) {
    return text.find_first_not_of("s9v.()0123456789") == text.npos;
}

static picture_kind literal_picture(picture_form& form, bool of_field) {
    std::string text = word;
    for (char& c : text)
        if (c >= 'A' && c <= 'Z') c = static_cast<char>(c + ('a' - 'A'));
    const int result = picture(text, form);
    if (result < 0 || (of_field && result != 0 && !is_field_size(text))) {
        clause_fault(ce_picture_invalid);
        return picture_error;
    }
    if (skip_word(kw_rounded)) {
        if (is_numeric(form.desc))
            form.desc |= fd_rounded;
        else
            outerr(ce_picture_invalid);
    }
    if (is_numeric(form.desc)) form.desc = (form.desc & ~(fd_float | fd_digits)) | fd_binary;
    return result == 0 || of_field ? picture_plain : picture_edited;
}

static picture_kind computed_picture(std::uint8_t* operand) {
    const value_shape saved_shape = shape;
    code_link chain = 0;
    const bool failed = value_chain(chain) != 0 || shape.numeric();
    shape = saved_shape;
    if (failed || operand == nullptr) {
        outerr(failed ? ce_alpha_expression_required : ce_expression_not_allowed);
        nextclause();
        return picture_error;
    }
    put_be24(operand, chain | numeric_is_chain);
    return picture_expression;
}

picture_kind dopic(picture_form& form, std::uint8_t* operand) {
    get_raw_word();
    if (wordid == kw_is) get_raw_word();
    if (wordid != w_string && is_expression(word)) {
        gw_reread();
        return computed_picture(operand);
    }
    return literal_picture(form, operand == nullptr);
}
