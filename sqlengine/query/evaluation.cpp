// How statements calculate. Expressions, fields and functions are the interpreter's. `proc`, `suberror` and
// `ti_p`, by which those call back, are defined here in place of the interpreter's own: so the server is
// linked without the dispatch loop, and has no code that could carry out a statement of the 4GL.
#include "sqlengine/query/evaluation.h"

#include <algorithm>
#include <cmath>

#include "lib/program_hooks.h"
#include "lib/values/number_tables.h"
#include "lib/values/stored_values.h"
#include "runtime/dispatch.h"
#include "runtime/expressions.h"
#include "runtime/field_arguments.h"
#include "runtime/program/errors.h"
#include "runtime/program/text_items.h"
#include "runtime/select/select.h"
#include "sqlengine/query/query.h"
#include "sqlengine/sql_names.h"

[[noreturn]] static void unknown_operation(int code) {
    miscerror("Internal error - unknown op=%x", code);
}

walk_stop proc(op_link start) {
    if (start == 0) return walk_ended;
    if (const std::uint8_t* const rest = evaluate(table_at(start)))
        unknown_operation(get(rest, op_record::code));
    return walk_ended;
}

void suberror(op_link field, long subscript) {
    miscerror("Subscripting error - %s[%ld]",
              std::string(table_text(table_get(field, field_rec::f_name))).c_str(), subscript);
}

const std::uint8_t* ti_p(int, std::uint16_t&) {
    unknown_operation(op_push_text);
}

// --- computed columns

// Beyond all numbers of 18 digits, so the marks sort and compare as what they stand for.
constexpr std::int64_t too_large = 9'000'000'000'000'000'000;

bool is_overflow(const std::uint8_t* column, field_desc desc) {
    constexpr std::int64_t limit = 1'000'000'000'000'000'000;
    if (!is_numeric(desc)) return false;
    const auto stored = static_cast<std::int64_t>(get_be64(column));
    return stored >= limit || stored <= -limit;
}

static void store_computed(std::uint8_t* column, field_desc desc, column_type type) {
    const double number = is_numeric(desc) && sp == 0 && is_numeric(st_desc[0]) ? stack[0].number : 0;
    store(column, desc, type);
    if (is_numeric(desc) && !(std::fabs(number) < powers_of_ten[integer_digits(desc)]))
        put_be64(column, static_cast<std::uint64_t>(number < 0 ? -too_large : too_large));
}

void report_overflow(std::string_view column) {
    miscerror("Value too large for column - %s", map_to_sql_name(column).c_str());
}

// The columns of a UNION have the form of its first branch. A number may be rounded to it, but must not turn
// into another one.
static void check_converted(const std::uint8_t* from, const object_field& form, const std::uint8_t* to,
                            const object_field& field) {
    if (!is_numeric(field.desc) || (field.desc & fd_float)) return;
    for (int i = 0; i < std::min(form.occurs, field.occurs); ++i) {
        double given = 0, kept = 0;
        get_val(from + i * form.size, form.desc, given);
        get_val(to + i * field.size, field.desc, kept);
        constexpr double precision = 1e-14;
        if (!(std::fabs(kept - given) < 1 + std::fabs(given) * precision)) report_overflow(field.name);
    }
}

void install_query_hooks() {
    sel_hooks.evaluate = [](op_link chain) { proc(chain); };
    sel_hooks.evaluate_part = evaluate_part;
    sel_hooks.holds = holds_with;
    sel_hooks.divided_by_zero = [] { miscerror("Division by zero"); };
    sel_hooks.field_addr = field_addr;
    sel_hooks.store_column = store_computed;
    sel_hooks.column_converted = check_converted;
    sel_hooks.shows_sought_values = false;
    fn_hooks.allowed = &calculating_functions;
    fn_hooks.get_fld_info = get_fld_info;
    fn_hooks.hides_secrets = true;
}
