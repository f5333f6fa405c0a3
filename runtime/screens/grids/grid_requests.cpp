// Sorting a screen's rows by columns, and keeping its lists of column filters. Rows are tested against these
// in lists/user_filters.cpp.
#include "runtime/screens/grids/grid_requests.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "display/client/client_info.h"
#include "display/client/grid_view.h"
#include "lib/text.h"
#include "lib/values/colours.h"
#include "runtime/field_addressing.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/grids/grid_columns.h"
#include "runtime/screens/lists/user_filters.h"
#include "runtime/screens/screen_state.h"
#include "runtime/select/select.h"

void drop_column_requests() {
    di_sort_ids = {};
    di_filters.reset();
}

// --- sorting ---

bool column_sort_requested() {
    // The keys fill the array from the front and a 0 ends them, so a first key of 0 means that no
    // sort is wanted.
    return di_sort_ids[0] != 0;
}

// Stops at the first 0 or at the end of the keys. An unknown key is refused and ends the list, but
// the columns before it still sort.
static std::vector<sel_sort_field> requested_order(std::span<const di_key> keys) {
    std::vector<sel_sort_field> order;
    for (std::size_t number = 0; number < keys.size() && keys[number] != 0; ++number) {
        const std::optional<field_column> column = column_with_key(keys[number]);
        if (!column) {
            refuse_column();
            break;
        }
        // A list that runs from bottom to top needs the opposite order: ascending there is true !=
        // true, which is false, and so the rows are selected in descending order.
        order.push_back({column->field, di_sort_asc[number] != runs_bottom_to_top(scr->routine)});
    }
    return order;
}

void sel_set_col_sort() {
    // Taken out before anything can fail, so that a refused sort is not tried again with the next
    // request.
    const auto keys = std::exchange(di_sort_ids, {});
    const op_link select = get(scr->record(), screen_rec::s_select);
    if (select == 0) {
        message_str(text_of(runtime_text::cannot_sort_screen));
        ackmsg();
        return;
    }
    const std::vector<sel_sort_field> order = requested_order(keys);
    // The host values must be fetched before sel_finish ends the old selection; with them the new
    // one starts under the same conditions.
    const host_values values = scr->selection ? sel_host_values(scr->selection) : host_values();
    sel_finish(std::exchange(scr->selection, nullptr));
    scr->selection = sel_start(select, order, false, &values);
    // When the sorted selection can't start and di_cancel_sort is set, the rows are selected again
    // without an order. If this fails too, or isn't wanted, scr->selection stays null.
    if (!scr->selection && di_cancel_sort && !order.empty())
        scr->selection = sel_start(select, {}, false, &values);
    di_cancel_sort = 0;
}

// --- one filter ---

// What stands before the next such character; the text goes on behind it.
static std::string_view take_up_to(std::string_view& text, char end) {
    // Without the end character the whole text is taken, and the limit in the next line keeps the
    // removal within it. "a,b" gives "a" and leaves "b"; "abc" gives "abc" and leaves nothing.
    const std::string_view taken = text.substr(0, text.find(end));
    text.remove_prefix(std::min(taken.size() + 1, text.size()));
    return taken;
}

// Commas separate the values, except between quotes.
static std::vector<std::string> filter_values(std::string_view text, const field_column& column) {
    std::vector<std::string> values;
    // The text "a, b" , c with its quotes gives the two values a, b and c: the first runs to the
    // closing quote, and what follows up to the next comma is skipped. Two commas in a row give an
    // empty value between them, but a comma at the very end adds none.
    while (!(text = without_leading_blanks(text)).empty()) {
        const char first = text[0];
        const bool quoted = first == '"' || first == '\'';
        text.remove_prefix(quoted);
        std::string& value = values.emplace_back(strip_trail(take_up_to(text, quoted ? first : ',')));
        if (quoted) take_up_to(text, ',');
        // The values get the case that the column's ACCEPT enforces. Columns from a DISPLAY have
        // neither flag, and their values stay as typed.
        if (column.upper_case) map2upper(value);
        if (column.lower_case) map2lower(value);
    }
    return values;
}

static bool can_filter(const field_column& column, int operation) {
    if (!column.is_selected()) {
        refuse_column(column.field_name());
        return false;
    }
    // The mask leaves out the negation, so a negated LIKE is refused for numbers as well. An
    // operation that only takes filters away counts as 0 and passes for any type, though its
    // column must still be selected.
    const int test = operation > 0 ? operation & user_filter::test : 0;
    if ((test != user_filter::like && test != user_filter::contains) || !is_numeric(descriptor(column.field)))
        return true;
    message("%s only valid for alpha columns: %s", test == user_filter::like ? "LIKE" : "CONTAINS",
            std::string(column.field_name()).c_str());
    return false;
}

// A field has one filter that keeps rows out, and any number that colour them. The first kind replaces both;
// an operation of 0 or less only takes away.
static void set_col_filter(std::vector<user_filter>& list, const field_column& column,
                           const di_filter& wanted) {
    if (!can_filter(column, wanted.operation)) return;
    // A new filter that keeps rows out removes both kinds for its field. A highlight with an
    // operation of 0 removes only the highlights, and a highlight with a real operation removes
    // nothing and joins the others.
    if (!wanted.highlights || wanted.operation <= 0)
        std::erase_if(list, [&](const user_filter& filter) {
            return filter.field == column.field && (filter.highlights || !wanted.highlights);
        });
    if (wanted.operation <= 0) return;
    list.push_back({.field = column.field,
                    .operation = wanted.operation,
                    .highlights = wanted.highlights,
                    .values = filter_values(wanted.value, column),
                    .foreground = colour_word(wanted.foreground),
                    .background = colour_word(wanted.background)});
}

static grid_view& screen_filters() {
    // Made when first needed, so scr->grid stays null for a screen that never had a filter.
    if (!scr->grid) scr->grid = std::make_shared<grid_view>();
    return *scr->grid;
}

// --- the user's filters ---

void sel_set_col_filter() {
    constexpr int highlight_passing = 1, highlight_failing = 2;
    if (!di_filters) return;
    // Both ways of highlighting are cleared first, since the new request may ask for the other one
    // or for none.
    scr->flags &= ~(frame_filter_highlight | frame_only_highlighted | frame_row_highlighted);
    if (di_filter_hilite == highlight_passing) scr->flags |= frame_filter_highlight | frame_only_highlighted;
    if (di_filter_hilite == highlight_failing) scr->flags |= frame_filter_highlight;
    // The list is taken away first: while a refusal waits for its OK, the client may begin another.
    for (const di_filter& wanted : std::exchange(*di_filters, {})) {
        if (const std::optional<field_column> column = column_with_key(wanted.column))
            set_col_filter(screen_filters().filters, *column, wanted);
        else
            refuse_column();
    }
    // The rows must be read from the first again, as those already passed were tested against the
    // old filters.
    if (scr->selection) sel_restart(scr->selection, false);
}

// --- those of the customisation: "[!]OPERATOR,VALUE,..." ---

static std::optional<int> stored_operation(std::string_view text) {
    // There are no tests of their own for "<=" and ">=": they are stored as "not greater" and "not
    // less".
    static constexpr std::pair<std::string_view, int> operators[] = {
        {"=", user_filter::equal},
        {"<", user_filter::less},
        {">", user_filter::greater},
        {"<=", user_filter::greater | user_filter::negate},
        {">=", user_filter::less | user_filter::negate},
        {"like", user_filter::like},
        {"contains", user_filter::contains},
        {"in", user_filter::one_of},
        {"between", user_filter::between}};
    text = trimmed(text);
    const bool negated = text.starts_with('!');
    std::string word(trimmed(text.substr(negated)));
    map2lower(word);
    for (const auto& [name, operation] : operators)
        if (name == word) return negated ? operation ^ user_filter::negate : operation;
    return std::nullopt;
}

// Only the first comma parts operator and values. "in,10,20" gives the operation one_of and the
// text "10,20", which filter_values splits later. The filter goes into a list apart from the
// user's, so neither replaces the other.
static void set_stored_filter(const cust_entry& entry) {
    std::string_view values = entry.filter;
    const std::optional<int> operation = stored_operation(take_up_to(values, ','));
    if (!operation) return message("Invalid PCS filter operation: %s", entry.filter.c_str());
    const std::optional<field_column> column = column_of_field(entry.name);
    if (!column) return refuse_column(entry.name);
    set_col_filter(screen_filters().stored_filters, *column,
                   {.operation = *operation, .value = std::string(values)});
}

void sel_set_pcs_col_filter() {
    // Unlike sel_set_col_filter this does not restart the selection; a selection that has already
    // been read must be restarted elsewhere for these filters to count from its first row.
    if (!scr->customisation) return;
    for (const cust_entry& entry : scr->customisation->entries)
        if (entry.type == cust_accept && !entry.name.empty() && !entry.filter.empty())
            set_stored_filter(entry);
}
