// Who fills the report directory: the number and size of each user's reports.
#include <algorithm>
#include <map>

#include "lib/scoped_value.h"
#include "printmgr/screens/screens.h"

// The owners fill rows 4 to 20, and lines are drawn at 3 and 21. The figure that the list is
// ordered by stands in `ordering_column`, so headings and cells change places together.
constexpr int first_row = 4, last_row = 20, ordering_column = 20, other_column = 45;

static bool summary_is_open = false;

using summary_entry = std::pair<std::string, report_count>;

static std::vector<summary_entry> create_summary_list(const report_list& reports, bool by_number) {
    // The map yields the owners by name, and the stable sort keeps that order among equals: A with
    // 3, B with 3 and C with 5 reports come out as C, A, B.
    std::map<std::string, report_count> counts;
    for (const auto& entry : reports.entries) {
        if (!entry->accessible) continue;
        report_count& count = counts[entry->facts.status.owner_text()];
        ++count.reports;
        count.kilobytes += entry->facts.status.kilobytes();
    }
    std::vector<summary_entry> owners(counts.begin(), counts.end());
    std::ranges::stable_sort(owners, std::greater{}, [by_number](const summary_entry& owner) {
        return by_number ? owner.second.reports : owner.second.kilobytes;
    });
    return owners;
}

static void show_headings(di_window* window, bool by_number, const report_count& total) {
    const txt title = by_number ? txt::summary_by_number : txt::summary_by_size;
    show_labels(window, {{title, 0, std::max((window->width - buttonlen(text_of(title))) / 2, 0)},
                         {txt::user_heading, 2, 1},
                         {txt::number_heading, 2, by_number ? ordering_column : other_column},
                         {txt::size_heading, 2, by_number ? other_column : ordering_column}});
    // The first figure returns the column at which the second one starts.
    const int column = show_figure(window, 1, 1, txt::total_reports, std::to_string(total.reports) + ' ');
    show_figure(window, 1, column, txt::size, std::to_string(total.kilobytes) + 'K');
    for (const int row : {first_row - 1, last_row + 1}) disp_box(window, 0, row, 0, 1, window->width);
}

static void show_owners(di_window* window, const std::vector<summary_entry>& owners, bool by_number,
                        const print_setup& setup) {
    // The cells must follow the same order as the headings in `show_headings`. Both formats give
    // the digits 8 places, so the K takes the ninth of the column.
    const auto show_se = [&](int index) {
        const auto& [name, count] = owners[index];
        const std::string number = text_format("%8ld", count.reports),
                          size = text_format("%8ldK", count.kilobytes);
        return std::vector{name, by_number ? number : size, by_number ? size : number};
    };
    list_view view(window, {first_row, last_row, {{1, 15}, {ordering_column, 9}, {other_column, 9}}, show_se},
                   1);
    view.show(static_cast<int>(owners.size()), 0);
    const auto list_reports = [&] {
        if (!view.has_current(txt::not_on_a_user)) return;
        // Searches the directory again for this owner alone. The figures on this screen were
        // counted when it opened and are not counted again afterwards.
        report_list own = create_report_list(search_pattern(""), owners[view.current()].first);
        list_screen(own, setup, false);
    };
    while (view.serve({{txt::list, txt::list_user_help, list_reports},
                       list_view::next_screen(txt::next_users_help),
                       list_view::previous_screen(txt::previous_users_help)})) {
    }
}

bool in_user_summary() {
    return summary_is_open;
}

void user_summary(workplace& place) {
    // The answer is 0 for size and 1 for number; a negative one means that the user chose neither,
    // and then no window is opened.
    const int order = ask(phrase(txt::order_title), {phrase(txt::order_question)},
                          {{txt::by_size, txt::by_size_help}, {txt::by_number, txt::by_number_help}}, 0);
    const window_owner window = order < 0 ? nullptr : open_window(23, 80, {});
    if (!window) return;
    // Set after the early return and held to the end of the function, so that it covers the lists
    // and the button row opened from here.
    const scoped_value is_open(summary_is_open, true);
    const bool by_number = order == 1;
    show_progress(phrase(txt::searching));
    report_list reports = create_report_list(search_pattern(""), "");
    const std::vector<summary_entry> owners = create_summary_list(reports, by_number);
    clrmsg();
    show_headings(window.get(), by_number, reports.total);
    if (owners.empty()) {
        mess(txt::no_reports);
        // The result isn't needed: Correct and Escape both close the summary.
        admin_row(window.get(), {reports, place.setup, origin::report_screen},
                  {txt::correct, txt::correct_screen_help});
    } else {
        show_owners(window.get(), owners, by_number, place.setup);
    }
    // Reports may have been removed through the lists opened here, which are separate from the
    // caller's.
    forget_vanished_reports(place.list);
}
