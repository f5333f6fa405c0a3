// The count, extremes, total and average of one column of a data grid, over the rows that pass its filters.
#include <algorithm>

#include "dbaccess/dbaccess.h"
#include "dbaccess/drivers/drivers.h"
#include "display/client/grid_view.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/grids/grid_columns.h"
#include "runtime/screens/grids/grid_requests.h"
#include "runtime/screens/lists/row_progress.h"
#include "runtime/screens/lists/user_filters.h"
#include "runtime/screens/steps/labels.h"

namespace {

// Gathers the figures of one column while rows are given to add, and turns them into texts at the
// end. Values are copied out of the row, so the row's storage may be used again after each call.
// The total goes through the program's value stack.
class column_figures {
  public:
    explicit column_figures(const object_field& of_column) : field(of_column) {}

    void add(const std::uint8_t* value) {
        is_numeric(field.desc) ? add_number(value) : add_text(value);
        // Counted last: add_number and add_text know the first value by a count that is still 0.
        ++count;
    }

    // Count, minimum, maximum, total and average, as far as the column has them.
    std::vector<std::string> texts() const {
        constexpr int total_digits = 18, shown_width = 34;
        const std::string rows = std::to_string(count);
        // Without rows the extremes have never been set, and the average would divide by zero.
        if (count == 0) return {rows};
        if (!is_numeric(field.desc)) {
            const int width = std::min<int>(field.size, shown_width);
            return {rows, fmt_alpha(first_text.substr(0, width), width),
                    fmt_alpha(last_text.substr(0, width), width)};
        }
        // A sum may need more digits than the column has, so the figures get 18 digits with the
        // column's decimals. Dates and times keep their own description and get no total.
        const field_desc desc =
            has_total() ? signed_float_desc(total_digits, decimals(field.desc)) : field.desc;
        const auto text = [&](double value) { return fmt_val(value, desc, field.type); };
        if (!has_total()) return {rows, text(least), text(most)};
        total.push();
        // Takes the total off the stack again, which leaves that as it was. For values of 2, 4 and
        // 9 the sum is 15 and the average 15 / 3 = 5.
        const double sum = stack[sp--].number;
        return {rows, text(least), text(most), text(sum), text(sum / static_cast<double>(count))};
    }

  private:
    bool has_total() const { return !is_moment(field.type); }

    void add_number(const std::uint8_t* stored) {
        double value = 0;
        get_val(stored, field.desc, value);
        least = count == 0 ? value : std::min(least, value);
        most = count == 0 ? value : std::max(most, value);
        // Empties the value stack, so that the accumulator finds this value alone. Nobody may keep
        // values there across a call of add.
        sp = -1;
        push_number(value, column_type::numeric);
        total.add();
    }

    void add_text(const std::uint8_t* stored) {
        constexpr int compared_length = 99;
        // Texts that agree in their first 99 bytes count as equal, and the one seen first stays.
        // As each kept text has exactly `length` bytes, the comparison doesn't read past its end;
        // for the first row it is skipped, since nothing is kept yet.
        const int length = std::min<int>(field.size, compared_length);
        const auto order = [&](const std::string& kept) {
            return io_sort_cmpa(stored, reinterpret_cast<const std::uint8_t*>(kept.data()), length);
        };
        if (count == 0 || order(first_text) < 0) first_text.assign(stored, stored + length);
        if (count == 0 || order(last_text) > 0) last_text.assign(stored, stored + length);
    }

    object_field field;
    std::uint64_t count = 0;
    double least = 0, most = 0;
    accumulator total{.function = aggregate_function::sum, .text = {}, .seen = {}};
    std::string first_text, last_text;
};

}  // namespace

static bool row_passes_filters() {
    // The user's filter is asked only on a grid, and only for rows that sel_mv_fields has let
    // through.
    return sel_mv_fields(scr->selection) && (!scr->grid || scr_user_filter());
}

// False when not all rows have been seen: a part of a total would pass for the whole.
static bool read_column(const sel_item& item, column_figures& figures) {
    sel_state* const select = scr->selection;
    if (sel_restart(select, false) != 0) return false;
    row_progress progress(row_progress::reading);
    while (sel_fetch(select, sel_next) == 0 && !progress.is_cancelled()) {
        progress.show_when_due();
        if (row_passes_filters()) figures.add(select->row + item.place);
    }
    // Saved before progress.end() and the messages, which may set another error.
    const int error = iserrno;
    const bool cancelled = progress.end();
    // Only the end of the selection proves that each row was read. A cancelled run gives no
    // figures even then, and no message either.
    if (!cancelled && error == ISERR_END) return true;
    if (!cancelled) {
        message("Could not read all rows (%s)", err_desc(error));
        ackmsg();
    }
    // After a cancel or an error the selection stands somewhere in its middle, so it is started
    // again.
    sel_restart(select, false, true);
    return false;
}

static void show_figures(const field_column& column, const std::vector<std::string>& figures) {
    constexpr int lines = 7, columns = 50, top = 5, left = 1;
    constexpr int label_end = 13, value_column = 15;
    constexpr runtime_text labels[] = {runtime_text::aggregate_rows, runtime_text::aggregate_minimum,
                                       runtime_text::aggregate_maximum, runtime_text::aggregate_total,
                                       runtime_text::aggregate_average};
    std::string title = text_of(runtime_text::aggregates_title);
    if (const std::string name = column.custom_title.value_or(eval_text(column.title)); !name.empty())
        title += ' ' + name;
    di_window* const window =
        define_window(scr->window, di_win_dialog | di_win_popup, lines, columns, top, left);
    // A window that was defined but can't be activated still has to be destroyed here.
    if (!window || activate_window(window, title) < 0) {
        if (window) destroy_window(window);
        return message("Can't allocate window");
    }
    for (int line = 0; line < std::ssize(labels); ++line)
        disp_text(window, di_fld_right | di_fld_aligned | di_fld_dim, line + 1, label_end,
                  text_of(labels[line]));
    // There are one, three or five figures, while the five labels are always shown. Both must keep
    // the same order, as they are matched by line alone.
    for (int line = 0; line < std::ssize(figures); ++line)
        disp_text(window, 0, line + 1, value_column, figures[line]);
    press_return(window);
    destroy_window(window);
}

void sel_give_col_aggr() {
    if (!scr->selection) return;
    const std::optional<field_column> column = column_with_key(di_aggr_id);
    const sel_item* const item =
        column && column->is_selected() ? sel_item_for_field(scr->selection, column->field) : nullptr;
    // Without an item the column has no place in the selected row from which add could read.
    if (!item) return refuse_column();
    column_figures figures(item->field);
    if (read_column(*item, figures)) show_figures(*column, figures.texts());
}
