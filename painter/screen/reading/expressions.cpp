// How wide an expression is when it is shown, and of what type.
#include <algorithm>

#include "enquiry/common/expression_text.h"
#include "language/compile_messages.h"
#include "language/function_table.h"
#include "painter/common/shown_values.h"
#include "painter/common/text/reader.h"
#include "painter/screen/reading/parser.h"
#include "painter/screen/reading/reading.h"

namespace painter::screen {

// For the host's plain functions, while an expression is read.
static const pnt_screen* unit_being_read;
// Raised by putfield and lowered only by getexpr before it reads, so one unknown name marks the
// whole expression.
static bool met_undefined_field;

static operand_size putfield(std::string_view name) {
    if (name.starts_with('-')) name.remove_prefix(1);  // a sign and a name are one word
    const painter::found_field field = painter::getfield(name, unit_being_read->locals);
    met_undefined_field |= !field;
    return {field.desc, field.shown_type()};
}

// Gives a fixed result where the table has one. Otherwise the result takes its shape from an
// argument, and the third value says which, counted from 1: if the first is arg_number and the
// second is not, it is 2. An unknown function passes as float_desc(1).
static operand_size getfunction(word_id id) {
    const func_entry* const function = find_function(id);
    if (!function) return {float_desc(1), column_type::numeric, 1};
    if (function->result != 0) return {function->result, function->type};
    const auto shapes_result = [](int kind) { return kind != arg_number; };
    const auto first = std::ranges::find_if(function->arguments, shapes_result);
    return {0, column_type::numeric, static_cast<int>(first - function->arguments.begin()) + 1};
}

// The reader has counted the word as a term.
static std::optional<bool> operand(expression_reader& reader) {
    expression_size& size = reader.size;
    switch (wordid) {
        // The word adds nothing of its own to the count of terms: read() counts what follows it,
        // so the word's own term is taken back first.
        case kw_translate: --size.terms; return reader.read();
        case kw_if_then_else: return reader.choice();
        case w_repeat:
            --size.terms;
            size.type = column_type::alpha;
            size.add(word_desc);
            return true;
        case w_macro:
            // A name that is both a macro and a field is read as the field. It is copied because
            // `word` changes as soon as the reader goes on.
            if (const std::string name = word; painter::getfield(name, unit_being_read->locals)) {
                --size.terms;
                return reader.read_behind(name, lineno);
            }
            size.ints = std::max(size.ints, 1);  // what it stands for is unknown, but it takes a cell
            painter::skip_macro_func();
            return true;
        default: return std::nullopt;
    }
}

// The reader's only syntax error is a missing "]".
static void report(int compile_error) {
    painter::merror(compile_error == ce_syntax ? ce_subscript_invalid : compile_error);
}

// The order matters: the unit and the flag are set before anything is read, as putfield uses both,
// and the first operand is looked at before the reader passes it. That look tells afterwards
// whether the expression is one field and nothing else.
shown_expression getexpr(const pnt_screen& unit, painter::text_position start, bool in_is_operator) {
    static constexpr expression_host host{
        .field = putfield,
        .function = getfunction,
        .number = painter::size_of_number,
        .operand = operand,
        .fault = report,
        .ends_early = [] { report(ce_expression_invalid); },
        .quotient_decimals = 4,
    };
    unit_being_read = &unit;
    met_undefined_field = false;
    set_text(start);
    const first_operand first = peek_operand();
    expression_reader reader(host);
    reader.in_allowed = in_is_operator;
    const bool valid = reader.read();
    expression_size& size = reader.size;
    const bool is_field = first.is_field && first.is_all_of(size);
    // A computed date or time is shown without decimals; a field that stands alone keeps its own.
    if (!is_field && is_date_or_time(size.type)) size.decs = 0;
    return {size.terms, shown_descriptor(size, is_field), size.type, valid, met_undefined_field};
}

// Reads a text that is not part of the unit, by making it the reader's text for the time being.
// Unless the text is empty, `curr_scr` must point to a unit, whose local fields the names may use.
// Empty text gives a default result.
typed_expression read_typed_expression(std::string_view text) {
    const painter::text_change borrowed;
    const painter::reporting_errors quiet(error_reports::none);
    painter::atext = painter::line_store(' ' + std::string(text));  // a # in column 0 would be a directive
    painter::text_start();
    if (painter::peek_word() == w_end) return {};
    const shown_expression value = getexpr(*curr_scr, {}, false);
    // Words left over make it invalid: the reader has to be at the end once the expression is
    // read.
    return {value.terms, value.valid && getword() == w_end, value.desc, value.type};
}

}  // namespace painter::screen
