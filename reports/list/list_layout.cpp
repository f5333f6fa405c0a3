// Where the columns stand in the line, and the heading above them.
#include <algorithm>
#include <numeric>
#include <optional>
#include <utility>

#include "display/display.h"
#include "enquiry/common/generator.h"
#include "language/compile_messages.h"
#include "lib/character_columns.h"
#include "lib/program_hooks.h"
#include "reports/list/list_output.h"
#include "reports/list/list_section.h"
#include "reports/list/list_texts.h"

// Works out where each column stands in the line and writes the titles into the heading.
// `lay_out_list` measures the columns and settles their order; then labels only get places for
// their totals, while a list goes on to fold titles, choose positions and write the titles. The
// steps work on `section` and on the widths and positions kept in the columns, and each builds on
// the one before. Placing a title can move its column once more, so the free room is measured
// last.
static void measure(list_column& column) {
    column.width = column.shown.width();
    if (section.no_headings) return;
    column.title_width = std::max(column.title_width, title_width(column.titles));
    centre_title(column.titles, column.title_width);
}

static void complete_order() {
    for (list_column& column : list_columns)
        if (std::ranges::count(section.order, &column) == 0) section.order.push_back(&column);
    // Comes after the filling up, so that suppressed columns go whether they were named in the
    // order or just added. They remain in `list_columns`.
    std::erase_if(section.order, [](const list_column* column) { return column->suppressed; });
}

static std::vector<int> column_widths() {
    std::vector<int> widths;
    for (const list_column* column : section.order)
        widths.push_back(std::max(column->width, column->title_width));
    return widths;
}

static void fold_title(list_column& column) {
    // Folding gains nothing where the values are at least as wide as the title, and titles marked
    // as the column's own keep their lines.
    if (column.own_titles || column.width >= column.title_width) return;
    std::optional<title_lines> folded =
        reflow_title(column.titles, column.width, most_heading_lines - section.title_line_count);
    if (!folded) abort_msg(text_of(list_text::title_not_folded));
    column.titles = std::move(*folded);
    column.title_width = title_width(column.titles);
    centre_title(column.titles, column.title_width);
    // The count only grows, so the column with the most title lines decides the height for all.
    section.heading_line_count = std::max<int>(
        section.heading_line_count, section.title_line_count + static_cast<int>(column.titles.size()));
}

// Its sums do, when they have more digits than a value.
static bool takes_room(const list_column& column) {
    return (column.totalled || column.subtotalled) && column.shown.edit_mask.empty();
}

static void calcspace() {
    std::vector<int> widths = column_widths();
    // The sum starts at the number of columns, one blank for each: widths of 8, 10 and 12 make 30
    // + 3 = 33.
    const int packed = std::accumulate(widths.begin(), widths.end(), static_cast<int>(widths.size()));
    if (packed >= longest_line) {
        err_msg(text_of(list_text::line_too_large));
        tidy_up(-1);
    }
    if (section.no_headings) {
        // In the example above the line becomes 34 wide. Positions then start at 0, and the blank
        // behind each column has room for its bar.
        sf.width = packed + 1;
    } else {
        for (list_column* column : section.order) fold_title(*column);
        // Folding has made some titles narrower, so the widths are taken again.
        widths = column_widths();
    }
    const column_spacing spacing = space_columns(widths, sf.width);
    if (spacing.too_wide) {
        warn_msg(text_of(list_text::line_truncated));
        if (generator.on_screen()) press_return(std_win);
    }
    // A long sum spreads into the blanks on its left. Only the front column has no neighbour's gap
    // there, so the first position has to allow for it.
    const bool is_summed = !section.order.empty() && takes_room(*section.order.front());
    const int first = section.no_headings ? 0 : first_position(spacing, is_summed, 0);
    const std::vector<int> positions = column_positions(widths, spacing, first);
    for (std::size_t i = 0; i < positions.size(); ++i) section.order[i]->position = positions[i];
}

// Of title and values, the narrower is centred on the wider.
static void place_titles(list_column& column) {
    // A title of 10 over values of 6 gives 2: the title stays and the values move 2 to the right.
    // A title of 4 over values of 10 gives -3: the title starts 3 further right and the values
    // stay.
    const int half = (column.title_width - column.width) / 2;
    int line = section.title_line_count;
    for (const std::string& title : column.titles)
        if (line < section.heading_line_count)
            overwrite(section.heading[line++].text, column.position + std::max(-half, 0), title);
    column.position += std::max(half, 0);
}

static void measure_room() {
    int next = 0;
    for (list_column* column : section.order) {
        // `next` leaves one blank behind the column before. If that one stands at 0 with width 8,
        // `next` is 9, and a column at 12 has 3 places of room.
        column->room = column->position - next;
        next = column->position + column->width + 1;
    }
}

// Labels have no columns, but totals below them need places.
static void place_labels() {
    sf.width = std::max(sf.width, section.label_width * section.labels_in_row);
    int position = 0;
    std::erase_if(section.order,
                  [](const list_column* column) { return !column->totalled && !column->subtotalled; });
    // Each column takes the old position, which then moves on by its width and a blank: widths of
    // 8 and 10 give places 0 and 9.
    for (list_column* column : section.order)
        column->position = std::exchange(position, position + column->width + 1);
}

void lay_out_list() {
    if (section.heading_line_count > most_heading_lines) return;  // reported already
    for (list_column& column : list_columns) measure(column);
    complete_order();
    if (section.has_labels) return place_labels();
    calcspace();
    if (section.no_headings) return;
    if (!section.has_title_lines) {
        const std::string title = report_title();
        // A title of 20 in a line of 80 starts at 30; one longer than the line starts at 0.
        overwrite(section.heading[0].text, std::max(sf.width - text_columns(title), 0) / 2, title);
    }
    for (list_column* column : section.order) place_titles(*column);
    measure_room();
}
