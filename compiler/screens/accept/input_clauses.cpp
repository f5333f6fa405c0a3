/*
 * Provides the steps that the input statements share: reading the field they name, compiling a
 * value that has to fit it, and compiling a block of statements into a chain that an operand then
 * holds. The functions work on the current word and the compile state. Callers therefore have to
 * be at the right word when they call.
 */
#include "compiler/screens/accept/input_clauses.h"

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/expressions/expression_parts.h"
#include "compiler/expressions/expressions.h"

std::optional<input_target> read_input_target() {
    if (getword() != w_name) {
        statement_fault(ce_field_name_expected);
        return std::nullopt;
    }
    input_target target;
    target.field = get_fld(word, &target.object);
    if (target.field == 0) {
        nextstat();
        return std::nullopt;
    }
    target.subscript = subscript(get_code(target.field, field_rec::f_occurs));
    return target;
}

void push_input_field(const input_target& target) {
    push_field(target.field, target.object, target.subscript);
}

bool field_value_chain(code_link field, code_link& chain, int error) {
    // Compiling the value also sets shape, which the comparison below relies on.
    if (value_chain(chain, get_code(field, field_rec::f_type)) != 0) return false;
    check_moment(field, chain);
    const field_desc desc = get_code(field, field_rec::f_desc);
    if (is_numeric(desc) ? shape.alpha() : shape.numeric())
        outerr(error);
    else if (!is_numeric(desc))
        check_literal(chain, desc);  // its end would be cut off
    return true;
}

void input_block(std::uint8_t* operand, word_id end, std::string_view missing, code_link latest_input) {
    once(operand);
    const conditional_code depth;
    compiling.procaccept = latest_input;
    startproc();
    gendeb(wordid);
    statements_until({kw_end, end});
    gendeb(end);
    close_block({kw_end, end}, missing);
    put_be24(operand, endproc());
    compiling.no_path = false;
}

bool already_given(std::uint32_t operand) {
    // While validations from the dictionary are compiled, val_f is set and a repeated clause isn't
    // reported. The caller still learns of it and can leave the first one in place.
    conflict_if(operand != 0 && val_f == 0);
    return operand != 0;
}
