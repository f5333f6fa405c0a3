/*
 * Reads screen and report coordinates, checks them against the window and the review area, and
 * searches the inputs compiled so far. Coordinates go straight into the operands of the record
 * being built, as a literal or as an expression chain, and only literals can be checked here. The
 * window and review limits come from the current screen's record, where 0 stands for a limit that
 * isn't set. Inputs form a chain from the newest back to the oldest, which find_accept follows
 * through three kinds of operation. An ACCEPT's record may still be outside the code area, and
 * accepts_in_progress is then where it is found.
 */
#include "compiler/screens/inputs.h"

#include <cmath>
#include <vector>

#include "compiler/compiler.h"
#include "compiler/expressions/expressions.h"
#include "compiler/screens/accept/input_clauses.h"
#include "language/compile_messages.h"

// The entries are plain pointers and own nothing, so an ACCEPT must stay alive and in place for as
// long as it is listed.
std::vector<accept_in_progress*> accepts_in_progress;

// --- coordinates ---

static int screen_value(auto field) {
    // Without a screen the answer is 0, which the callers read as "not set", so they need no test
    // of their own.
    return compiling.scr == 0 ? 0 : static_cast<int>(get_code(compiling.scr, field));
}

// A side of the current window, 0 when it is none or only known at run time.
static int window_side(be24_at side) {
    const int value = screen_value(side);
    return is_chain(value) ? 0 : value;
}

static bool in_data_grid() {
    return screen_value(screen_rec::s_review) & screen_rec::data_grid;
}

// Whether a literal lies between two sides of the window.
static bool inside_window(double value, be24_at first, be24_at last) {
    // An unknown first side lets every value pass, and an unknown last side leaves the range open
    // upwards. With sides 5 and 0, 3 is outside and 90 is inside.
    const int low = window_side(first), high = window_side(last);
    return low == 0 || (value >= low && (high == 0 || value <= high));
}

static void note_fraction(double value) {
    if (value != std::floor(value)) max_opt_ver(7);
}

int get_coords(std::uint8_t* record, bool on_screen) {
    bool literal;
    double row;
    if (put_nexpr_ex(record + coord_rec::row.at, on_screen ? chain_fraction : any_literal, literal, row))
        return -1;
    if (literal) {
        note_fraction(row);
        // A row outside 1 to 255 is an error, while one that merely misses the current window gets
        // a warning.
        if (row < 1 || row > 255)
            outerr(ce_row_column_range);
        else if (on_screen && !inside_window(row, screen_rec::s_window, screen_rec::s_window_bottom))
            warning(ce_row_column_range);
    }
    return get_col(record, on_screen ? column_on_screen : column_to_300);
}

// `record` is the start of the coordinate pair and not the column's own place, even when only a
// column is read. An expression is accepted unchecked, since its value isn't known here.
int get_col(std::uint8_t* record, int rule) {
    const bool on_screen = rule == column_on_screen;
    bool literal;
    double column;
    if (put_nexpr_ex(record + coord_rec::column.at, on_screen ? chain_fraction : any_literal, literal,
                     column))
        return -1;
    if (!literal) return 0;
    note_fraction(column);
    if (column < 1 || column > 300) return outerr(ce_row_column_range);
    if (on_screen && window_side(screen_rec::s_window_left) != 0) {
        // In the detail of a data grid the column isn't measured against the window, and this
        // return also comes before the limit of 255 below.
        if (in_data_grid() && compiling.in_detail == detail_section) return 0;
        if (!inside_window(column, screen_rec::s_window_left, screen_rec::s_window_right))
            return warning(ce_row_column_range);
    }
    // Column 280 passes under column_to_300 but is an error under the other two rules.
    return rule != column_to_300 && column > 255 ? outerr(ce_row_column_range) : 0;
}

// --- the repeated part of a screen ---

static void check_review_row(int row, bool input) {
    // With base 5, 2 lines and 3 occurrences, rows 5 and 6 hold the first occurrence and rows 7 to
    // 10 its repeats. A statement on rows 7 to 10 is an error because the fields are described
    // once, in the first occurrence. Statements that aren't inputs are refused on the other rows
    // too.
    const int base = screen_value(screen_rec::s_base), lines = screen_value(screen_rec::s_lines);
    if (base == 0) {
        put_code(compiling.scr, screen_rec::s_base, row);  // the first statement says where it begins
        if (!input) outerr(ce_invalid_in_review);
        return;
    }
    const bool repeated = row >= base + lines && row < base + lines * screen_value(screen_rec::s_occurs);
    if (repeated)
        outerr(ce_review_field_not_at_start);
    else if (!input)
        outerr(ce_invalid_in_review);
}

void check_review_coords(const std::uint8_t* record, bool input) {
    if (!(screen_value(screen_rec::s_review) & screen_rec::has_review)) return;
    if (compiling.in_detail != detail_section) return;
    // A row given as an expression can't be compared with the review area and is an error in
    // itself, but the column is still looked at.
    const std::uint32_t row = get(record, coord_rec::row), column = get(record, coord_rec::column);
    if (is_chain(row))
        outerr(ce_review_rows_are_expressions);
    else
        check_review_row(static_cast<int>(row), input);
    if (is_chain(column) || in_data_grid()) return;
    // The test for 0 keeps a column that wasn't given from matching a left side that is unknown,
    // which is 0 as well.
    if (column == 1 || (column != 0 && static_cast<int>(column) == window_side(screen_rec::s_window_left)))
        warn_msg("Currency indicator will be overwritten");
}

// --- inputs compiled so far ---

void reset_acc_tab() {
    accepts_in_progress.clear();
    val_f = 0;
}

namespace {

// What the search needs to know of an input, whichever kind of operation it came from.
struct input_statement {
    code_link field, object, previous;
    bool passed_over;
};

}  // namespace

static const std::uint8_t* accept_record(code_link operation, int& length) {
    // A record in the code area may be cut short, so its length goes back with it. One still in
    // progress is a full array that starts as zeros, so all of it can be read.
    if (const code_link stored = get_code(operation, op_stored_operands::record)) {
        length = get_code(operation, op_stored_operands::length);
        return code_at(stored);
    }
    for (const accept_in_progress* accept : accepts_in_progress) {
        if (accept->operation != operation) continue;
        length = accept_rec::size;
        return accept->record.data();
    }
    abort_msg("Internal error in find_accept");
}

static input_statement read_accept(code_link operation, bool any) {
    int length = 0;
    const std::uint8_t* record = accept_record(operation, length);
    // An ordinary search also skips inputs that the user can't enter; with `any` only the
    // suppressed ones are skipped.
    const int hidden =
        any ? accept_rec::suppress : accept_rec::suppress | accept_rec::read_only | accept_rec::from_display;
    // The object takes three bytes near the end of the record. When the stored length doesn't
    // reach past them the object was 0 and never stored, so reading it would run into whatever
    // follows.
    return {.field = get(record, accept_rec::field),
            .object = length >= accept_rec::object.at + 3 ? get(record, accept_rec::object) : 0,
            .previous = get(record, accept_rec::previous),
            .passed_over = (get(record, accept_rec::input_flags) & hidden) != 0};
}

template <class Record>
static input_statement read_control(code_link record, std::string_view missing) {
    // These controls have no flags that hide them, so they are never passed over. A missing record
    // means the compiler's own data is broken, and compilation stops.
    if (record == 0) abort_msg(missing);
    return {.field = get_code(record, Record::field),
            .object = get_code(record, Record::object),
            .previous = get_code(record, Record::previous),
            .passed_over = false};
}

static input_statement read_check_box(code_link operation) {
    return read_control<check_box_rec>(get_code(operation, op_check_box_operands::record),
                                       "Internal error in find_accept - check box");
}

static input_statement read_radio_button(code_link operation) {
    return read_control<radio_group_rec>(get_code(operation, op_radio_button_operands::group),
                                         "Internal error in find_accept - radio button");
}

code_link find_accept(code_link start, code_link field, code_link prefix, bool any) {
    input_statement input;
    // `previous` is taken from the input just read, so each case has to fill `input` before the
    // loop moves on; an unknown operation leaves at once.
    for (code_link operation = start; operation != 0; operation = input.previous) {
        switch (get_code(operation, op_record::code)) {
            case op_accept: input = read_accept(operation, any); break;
            case op_check_box: input = read_check_box(operation); break;
            case op_radio_button: input = read_radio_button(operation); break;
            default: warn_msg("Internal error in find_accept - unknown op"); return 0;
        }
        // With field 0 the prefix plays no part, and the newest input that isn't passed over is
        // the answer.
        if (!input.passed_over && (field == 0 || (input.field == field && input.object == prefix)))
            return operation;
    }
    return 0;
}
