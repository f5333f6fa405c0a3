// Every row in use is made by PRINT statements, or is one of a SKIP's. These calls keep it so.
#include "painter/report/editing/rows.h"

#include <algorithm>
#include <ranges>

#include "painter/common/parse_errors.h"
#include "painter/common/text/reader.h"
#include "painter/common/text/splicing.h"
#include "painter/report/canvas/canvas.h"

namespace painter::report {

std::optional<int> (*choose_line)() = [] { return std::optional<int>(); };

constexpr std::string_view print_start = "\tprint ", continuation = "\t\t";

// `report` is the ON clause of the statement beside which it will stand.
static std::string skip_line(int count, std::string_view report) {
    if (count < 1) return {};
    if (count > longest_skip) refuse(pnt_text::invalid_position);
    return "\tskip" + (count > 1 ? ' ' + std::to_string(count) : "") + std::string(report) + '\n';
}

static std::string print_line(std::string_view words, std::string_view report) {
    return std::string(print_start).append(words).append(report) + '\n';
}

// --- the first statement of a layout ---

// The ends of the words behind which a statement may stand.
static std::vector<text_position> statement_places(const outline& text) {
    std::vector<text_position> places;
    bool in_group = false;
    for (int index = 0; index < text.size(); ++index) {
        const statement& each = text[index];
        const bool is_head = each.role == statement_role::unit || each.role == statement_role::section;
        in_group |= is_head;
        if (!is_head && (reading_enquiry() ? !in_group : each.unit == no_statement)) continue;
        if (each.role == statement_role::end || each.role == statement_role::stray_end) continue;
        const statement_role next = index + 1 < text.size() ? text[index + 1].role : statement_role::end;
        if (each.role != statement_role::statement) {
            const bool sections_follow = each.role == statement_role::unit && next == statement_role::section;
            if (!sections_follow && each.keyword != kw_until) places.push_back(each.head_end);
            continue;
        }
        const bool holds_statements =
            each.keyword == kw_if || each.keyword == kw_while || each.keyword == kw_for;
        if (holds_statements) places.push_back(each.head_end);
        places.push_back(each.span.end);
    }
    std::ranges::sort(places);
    return places;
}

// Behind the line that the user names, or as near to that as a statement can stand.
static text_position insert_where_asked(std::string_view lines) {
    const std::optional<int> chosen = choose_line();
    if (!chosen) give_up();
    const text_position wanted{std::clamp(*chosen, 0, atext.size()), 0};
    const reporting_errors quiet(error_reports::none);
    const outline text = walk_text();
    const std::vector<text_position> places = statement_places(text);
    if (places.empty()) refuse(pnt_text::invalid_position);
    const auto behind = std::ranges::upper_bound(places, wanted);
    const text_position place = behind == places.begin() ? *behind : *std::prev(behind);
    const bool is_free = place < wanted && text.words_in({place, wanted}).empty() &&
                         atext.text({place, wanted}).find("/*") == std::string::npos;
    if (!is_free) return insert_lines_after(place, lines);
    insert_text(wanted, lines);
    return wanted;
}

// --- rows below all that are in use ---

// The statement that gets furthest without passing the row.
static const row_statement* statement_above(int row) {
    const row_statement* above = nullptr;
    for (const row_statement& each : painted.statements)
        if (each.next_row <= row && (!above || each.next_row >= above->next_row)) above = &each;
    return above;
}

// Skips down to the row, and prints the item there if there is one. Returns the start of the last new line.
static text_position need_skips(int row, std::string_view words) {
    const row_statement* const above = statement_above(row);
    const std::string report = above ? above->report : "";
    const std::string skip = skip_line(row - (above ? above->next_row : 0), report);
    const std::string lines = skip + (words.empty() ? "" : print_line(words, report));
    const text_position start =
        above ? insert_lines_after(above->span.end, lines) : insert_where_asked(lines);
    return {start.line + (!skip.empty() && !words.empty()), 0};
}

// --- skips ---

// A skip goes with its last row, unless it has an open row to end.
static void rem_skip(int number, int rows) {
    const rpt_skip& skip = painted.sskip[number];
    if (rows < skip.rows || skip.ends_open_row) return rep_skip(number, -rows);
    remove_words(painted.statements[skip.statement].span);
    relay();
}

// The print statement takes one row of the skip, and the rows below that get a skip of their own.
static text_position split_skip(int number, int row, std::string_view words) {
    const rpt_skip skip = painted.sskip[number];
    const row_statement& its = painted.statements[skip.statement];
    const int below = skip.row + skip.rows - row - 1;
    const std::string print = print_line(words, its.report);
    if (skip.to_line && row == skip.row && below > 0 && !skip.ends_open_row)
        return insert_lines_before(its.span.start, print);
    const text_mark start(insert_lines_after(its.span.end, print + skip_line(below, its.report)));
    rem_skip(number, below + 1);
    return start.place;
}

// Those of SKIP TO that lead below the row.
static void move_targets(int row, int lines) {
    std::vector<int> moving;
    for (int number = 0; const rpt_skip& skip : painted.sskip) {
        const bool is_reached = skip.count - 1 == skip.row + skip.rows;
        if (skip.to_line && is_reached && skip.row > row) moving.push_back(number);
        ++number;
    }
    for (const int number : moving) rep_skip(number, lines);
}

// --- items ---

static text_position insert_item_after(const item& neighbour, std::string_view line) {
    const auto& clauses = neighbour.clauses;
    const auto tail = std::ranges::find_if_not(clauses | std::views::reverse, is_statement_clause).base();
    // Nothing can be printed behind ON or SECTION.
    const bool ends_statement = std::any_of(clauses.begin(), tail, [](const clause& each) {
        return each.keyword == kw_on || each.keyword == kw_section;
    });
    if (ends_statement) return insert_lines_before(neighbour.span.start, line);
    if (tail != clauses.end()) return insert_lines_before(tail->span.start, line);
    return insert_lines_after(neighbour.span.end, line);
}

// Returns the start of the line that holds the item.
static text_position insert_item(int row, int column, std::string_view words) {
    const std::string line = std::string(continuation).append(words) + '\n';
    if (const std::vector<canvas_cell> others = items_on(row); !others.empty()) {
        const auto right =
            std::ranges::find_if(others, [&](canvas_cell other) { return placed(other).column > column; });
        if (right == others.begin()) return insert_lines_before(words_of(placed(*right)).span.start, line);
        const placed_item& left = placed(*std::prev(right));
        return insert_item_after(words_of(placed(cell_at(row, left.column))), line);
    }
    if (const canvas_cell skip = cell_at(row, column)) return split_skip(skip.number, row, words);
    for (const row_statement& unpainted : painted.statements)
        if (unpainted.row == row && !unpainted.items.empty())
            return insert_item_after(unpainted.items.back(), line);
    return need_skips(row, words);
}

canvas_cell add_item(int row, int column, std::string_view value, std::string_view clauses) {
    if (column < options.margin) refuse(pnt_text::invalid_position);
    std::string words = with_comment_closed(value) + " in col " + std::to_string(column - options.margin + 1);
    if (!clauses.empty()) words.append(" ").append(clauses);
    const int line = insert_item(row, column, words).line;
    relay();
    for (const canvas_cell object : all_items()) {
        if (words_of(placed(object)).span.start.line != line) continue;
        show_on_top(object);
        return object;
    }
    refuse(pnt_text::error_updating);
}

// Where the statements start, but for one, and where the last one ends.
static std::vector<int> starting_rows(int except = -1) {
    std::vector<int> rows;
    for (int index = 0; const row_statement& each : painted.statements)
        if (index++ != except) rows.push_back(each.row);
    rows.push_back(painted.next_row);
    return rows;
}

void delete_item(canvas_cell object) {
    const int index = placed(object).statement;
    const row_statement print = painted.statements[index];
    if (print.items.size() > 1 || print.leaves_open) return rem_stat(object);

    const line_store with_item = atext;
    const std::vector<int> rows = starting_rows(index);
    rem_stat(object);
    if (starting_rows() == rows && !row_is_empty(print.row)) return;  // another branch makes the row
    atext = with_item;
    insert_lines_after(print.span.end, skip_line(1, print.report));
    remove_words(print.span);
    relay();
}

// --- whole rows ---

void remline(int row) {
    if (row_is_empty(row)) refuse(pnt_text::nothing_to_remove);
    // Rows and numbers change on the way, but not the numbers of what stands earlier in the text.
    struct removal {
        text_position place;
        canvas_cell object;
        int lines = 0;  // by which a skip is shortened; 0: it goes
    };
    std::vector<removal> removals;
    for (const canvas_cell object : items_on(row))
        removals.push_back({words_of(placed(object)).span.start, object});
    for (int number = 0; const rpt_skip& skip : painted.sskip) {
        const bool has_row = skip.row <= row && row < skip.row + skip.rows;
        const bool ends_row = skip.ends_open_row && skip.row == row + 1;
        const bool leads_below = skip.to_line && skip.row > row && skip.count - 1 == skip.row + skip.rows;
        const bool goes = has_row ? skip.rows == 1 && !skip.ends_open_row : ends_row && skip.rows == 0;
        if (has_row || ends_row || leads_below)
            removals.push_back({skip.number.start, {skip_kind, number}, !goes});
        ++number;
    }
    std::ranges::sort(removals, std::greater{}, &removal::place);
    for (const removal& each : removals) {
        if (is_item(each.object)) {
            rem_stat(each.object);
        } else if (each.lines > 0) {
            rep_skip(each.object.number, -each.lines);
        } else {
            remove_words(painted.statements[painted.sskip[each.object.number].statement].span);
            relay();
        }
    }
}

// The first or the last of the PRINT statements that make the row together with this one.
static const row_statement& outermost_print(int index, side where) {
    const std::vector<row_statement>& all = painted.statements;
    const auto joins_next = [&](int at) {
        return at >= 0 && at + 1 < std::ssize(all) && all[at].leaves_open && all[at + 1].row == all[at].row &&
               !all[at + 1].items.empty();
    };
    while (where == side::above && joins_next(index - 1)) --index;
    while (where == side::below && joins_next(index)) ++index;
    return all[index];
}

void ins_line(int row, side where, int count) {
    const std::vector<canvas_cell> objects = items_on(row);
    if (row_is_empty(row)) {
        if (row < painted.next_row) refuse(pnt_text::invalid_position);  // printed, but not painted
        need_skips(row + 1 + (where == side::below), {});
        return relay();
    }
    if (objects.empty()) {
        const int number = cell_at(row, 0).number;
        move_targets(row, count);
        return rep_skip(number, count);
    }
    const int index = placed(where == side::above ? objects.front() : objects.back()).statement;
    move_targets(row, count);
    const row_statement& print = outermost_print(index, where);
    if (where == side::above)
        insert_lines_before(print.span.start, skip_line(count, print.report));
    else
        insert_lines_after(print.span.end, skip_line(count, print.report));
    relay();
}

}  // namespace painter::report
