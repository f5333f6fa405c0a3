// Expressions as operands of statements.
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/value_stack.h"
#include "runtime/dispatch.h"
#include "runtime/expressions.h"

// The number that a chain leaves; the stack is empty afterwards.
static double chain_number(op_link chain) {
    if (chain == 0) operror();
    if (const std::uint8_t* const rest = evaluate(table_at(chain))) proc(static_cast<op_link>(rest - head));
    if (sp < 0 || !is_numeric(st_desc[0])) operror();
    sp = -1;
    return stack[0].number;
}

int get_nexpr(std::uint32_t operand, int maximum) {
    if (!is_chain(operand)) return static_cast<int>(operand);
    const int value = double2long(chain_number(chain_of(operand)));
    const bool out_of_range = (maximum >= 0 && value < 0) || (maximum > 0 && value > maximum);
    return out_of_range ? 0 : value;
}

double get_dexpr(std::uint32_t operand) {
    if (!is_chain(operand)) return operand;
    return double2long(chain_number(chain_of(operand)));
}

int row_col_int(std::uint32_t operand) {
    if (!is_chain(operand)) return static_cast<int>(operand);
    const int value = double2long(chain_number(chain_of(operand)));
    return value < 1 ? 1 : value;
}

double row_col_fp(std::uint32_t operand) {
    if (!is_chain(operand)) return operand;
    const double value = chain_number(chain_of(operand));
    return value < 1 ? 1.0 : value;
}

bool condition_holds(op_link chain) {
    return chain == 0 || chain_number(chain) != 0;
}

std::string_view chain_whole_text(op_link chain) {
    proc(chain);
    if (sp < 0) operror();
    sp = -1;
    if (is_numeric(st_desc[0])) return {};
    return stack_text(0);
}

std::string_view chain_text(op_link chain) {
    return strip_trail(chain_whole_text(chain));
}
