#include "runtime/screens/entry/cursor_movement.h"

#include <cmath>

#include "curses/curses.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/entry/field_input.h"
#include "runtime/screens/screen_state.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/options.h"

namespace {

// A field or an option that the cursor can stand on.
struct item {
    op_link operation, key;
    double row, column;
    int width = 0;  // of a field
    bool is_option = false;
};

}  // namespace

static item option_item(op_link operation) {
    const op_link option = table_get(operation, op_stored_operands::record);
    const cust_entry* const custom = find_menu_override(scr->customisation, option);
    const double row = custom && custom->row ? custom->row : row_col_fp(table_get(option, option_rec::row));
    const double column =
        custom && custom->col ? custom->col : row_col_fp(table_get(option, option_rec::column));
    return {operation, option, row + scr->row, column + scr->column, 0, true};
}

static item field_item(const accept_desc& input) {
    return {input.operation, input.key, input.row, input.column, input.width};
}

static std::vector<item> candidates(op_link list, op_link current, int kind) {
    constexpr int out_of_reach =
        accept_rec::from_display | accept_rec::conditional | accept_rec::suppress | accept_rec::read_only;
    std::vector<item> items;
    for (const op_link operation : table_list(prg->table, list, op_record::next)) {
        const int code = table_get(operation, op_record::code);
        if (operation == current) continue;
        if (code == op_option) {
            const op_link option = table_get(operation, op_stored_operands::record);
            if (!option_hidden(option) && option_available(option)) items.push_back(option_item(operation));
        } else if (kind == op_accept && is_input_operation(code)) {
            const accept_desc input = get_acc(operation, false);
            if (!input.has(out_of_reach) && when(input.get(accept_rec::when)))
                items.push_back(field_item(input));
        }
    }
    return items;
}

namespace {

// Keeps the item of the lowest rank; of equals, the one met first.
struct first_in_rank {
    using rank = std::pair<double, double>;
    op_link operation = 0;
    rank best = {HUGE_VAL, HUGE_VAL};

    void offer(const item& candidate, rank its) {
        if (its >= best) return;
        operation = candidate.operation;
        best = its;
    }
};

}  // namespace

// `direction` is 1 for right and down, -1 for left and up, which mirrors the screen. With nothing ahead, the
// cursor goes round to the other end.
static op_link move(op_link list, op_link current, int kind, int direction, bool vertical) {
    constexpr double round_the_line = 1000;  // more columns than any window has
    if (current == 0 || (kind != op_accept && kind != op_option)) return current;
    const item from = kind == op_option ? option_item(current) : field_item(get_acc(current, false));
    const first_in_rank::rank here{from.row * direction, from.column * direction};
    first_in_rank ahead, round;
    for (const item& candidate : candidates(list, current, kind)) {
        const first_in_rank::rank place{candidate.row * direction, candidate.column * direction};
        if (!vertical) {
            (place > here ? ahead : round).offer(candidate, place);
            continue;
        }
        first_in_rank& side = place.first > here.first ? ahead : round;
        double distance = std::fabs(candidate.column - from.column);
        // Of fields that all stand side by side, as on a list's line, it goes to the next one.
        if (place.first == here.first && place.second < here.second) distance = round_the_line - distance;
        // Options are only reached from their own column, and a field of their row goes before them.
        if (!candidate.is_option || (distance == 0 && place.first < side.best.first))
            side.offer(candidate, {place.first, distance});
    }
    return ahead.operation ? ahead.operation : round.operation ? round.operation : current;
}

static bool is_under_mouse(const item& field) {
    return x_mouse_row + 1 == field.row && x_mouse_col + 1 >= field.column &&
           x_mouse_col + 1 < field.column + field.width;
}

op_link top_left(op_link list) {
    first_in_rank first;
    for (const item& option : candidates(list, 0, op_option))
        first.offer(option, {option.row, option.column});
    return first.operation;
}

op_link right_arrow(op_link list, op_link current, int kind) {
    return move(list, current, kind, 1, false);
}
op_link left_arrow(op_link list, op_link current, int kind) {
    return move(list, current, kind, -1, false);
}
op_link down_arrow(op_link list, op_link current, int kind) {
    return move(list, current, kind, 1, true);
}
op_link up_arrow(op_link list, op_link current, int kind) {
    return move(list, current, kind, -1, true);
}

op_link arrow_target(int key, op_link list, op_link current, int kind) {
    const bool forwards = key == di_key_right || key == di_key_down;
    return move(list, current, kind, forwards ? 1 : -1, key == di_key_up || key == di_key_down);
}

bool is_pointed_at(const accept_desc& input) {
    return x_field_id == static_cast<di_key>(input.key) || is_under_mouse(field_item(input));
}

// Options and the cells of a data grid are only known by the key that the workstation client reports.
op_link mouse_moved(op_link routine, op_link list, op_link current, int kind) {
    for (const item& candidate : candidates(list, current, kind)) {
        if (x_field_id != 0 && x_field_id == static_cast<di_key>(candidate.key)) return candidate.operation;
        if (is_under_mouse(candidate) && !(is_data_grid(routine) && in_rev_area(candidate.row)))
            return candidate.operation;
    }
    return current;
}
