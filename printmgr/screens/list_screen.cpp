// Many reports, a row for each, to be tagged and handled together.
#include <utility>

#include "printmgr/screens/screens.h"
#include "printmgr/settings/user_defaults.h"

// Rows 4 to 20 hold 17 reports. The rules above and below them take rows 3 and 21, and the buttons
// row 22, the window's last.
constexpr int window_rows = 23, window_columns = 80, first_row = 4, last_row = 20;

// The cells of one row, in the order of the columns in open_list::view. list_view::show pairs them
// by position, so a cell added here needs a column there.
static std::vector<std::string> show_rl(const report_list_entry& entry) {
    const report_facts& report = entry.facts;
    const char* const state = report.state == report_state::printed         ? "Y"
                              : report.state == report_state::batched       ? "B"
                              : report.state == report_state::being_spooled ? "S"
                                                                            : "";
    // The first four characters of the time are cut off. The four blanks appended to it keep
    // substr within the string: even an empty time gives an empty cell instead of an exception.
    constexpr std::size_t weekday_length = 4;
    return {entry.tag ? text_format("%3d", entry.tag) : "",
            report.name,
            report.status.owner_text(),
            state,
            (time_text(report.status.modified) + "    ").substr(weekday_length),
            report.pages > 0 ? text_format("%4d", report.pages) : "",
            report.title()};
}

static void list_headings(di_window* window) {
    show_labels(window, {{txt::tag_heading, 2, 1},
                         {txt::file_heading, 2, 6},
                         {txt::owner_heading, 2, 13},
                         {txt::printed, 2, 23},
                         {txt::time_heading, 2, 31},
                         {txt::pages_heading, 2, 44},
                         {txt::title_heading, 2, 51}});
    for (const int row : {first_row - 1, last_row + 1}) disp_box(window, 0, row, 0, 1, window->width);
}

namespace {

// The list is the caller's own, while the setup is a copy. Members are initialized in the order
// written, so window, list and setup must stay ahead of place and view, which are made from them.
// The row callback holds this object's address and looks up list.view anew for each row it draws.
struct open_list {
    di_window* window;
    report_list& list;
    print_setup setup;
    bool unprinted_only;
    workplace place{list, setup, origin::report_list};
    list_view view{window,
                   {first_row,
                    last_row,
                    {{1, 3}, {5, 7}, {13, 10}, {29, 1}, {31, 12}, {44, 4}, {49, 31}},
                    [this](int index) { return show_rl(*list.view[index]); }}};

    void list_head_stats() const;
    void tag();
    void detail();
    buttons list_buttons();
    bool review_list();
    void run();
};

}  // namespace

void open_list::list_head_stats() const {
    const auto show_count = [this](int column, txt name, const report_count& count) {
        column = show_figure(window, 0, column, name, text_format("%6ld ", count.reports));
        show_figure(window, 0, column, txt::size, text_format("%6ldK", count.kilobytes));
    };
    // With an owner chosen, the selected count stands at column 0 and the total at 40. Without
    // one, the total moves to column 0. The size follows wherever show_figure says that the count
    // ended.
    if (!list.owner.empty()) show_count(0, txt::selected_reports, list.selected);
    show_count(list.owner.empty() ? 0 : 40, txt::total_reports, list.total);
    show_text(window, 0, window_columns - 3, 3, unprinted_only ? "" : phrase(txt::all), di_fld_bold);
    show_figure(window, 2, window_columns - 12, txt::tagged, text_format("%-3zu", list.tagged.size()));
}

void open_list::tag() {
    // Only the tagged row is painted again before the cursor moves on, and on the last report the
    // cursor stays. review_list counts on this and leaves out its redraw after this button.
    toggle_report_list_tag(list, *list.current_entry());
    rev_refresh_line();
    if (list.current + 1 < list.size()) rev_next_line();
}

void open_list::detail() {
    const window_owner details = open_window(16, 60, phrase(txt::prog_title));
    if (!details) return;
    show_report_frame(details.get());
    // A separate setup, so that what is read or changed for this one report leaves the setup of
    // the list alone.
    print_setup own;
    if (read_rl(list, own, with_messages)) report_screen(details.get(), {list, own, origin::detail});
}

buttons open_list::list_buttons() {
    // Made anew before each key, since the level of the window button depends on the state of the
    // list. The buttons for all reports and for the filter act by changing open_list's members,
    // which review_list looks at afterwards.
    buttons offered = first_buttons(place, txt::print_listed_help, txt::show_listed_help);
    offered.insert(offered.end(),
                   {{txt::remove, txt::remove_listed_help, [this] { rem_marked(list); }},
                    {txt::tag, txt::tag_help, [this] { tag(); }},
                    {txt::untag_all, txt::untag_all_help, [this] { untag_all_report_list(list); }},
                    {txt::detail, txt::detail_help, [this] { detail(); }},
                    {txt::flag, txt::flag_listed_help, [this] { toggle_marked(list); }},
                    {txt::all, txt::all_help, [this] { unprinted_only = !unprinted_only; }},
                    {txt::unprinted, txt::unprinted_help, [this] { print_all(place); }},
                    {txt::other, txt::other_help, [this] { print_file(place, true); }},
                    {txt::xtra, txt::xtra_help, [this] { xtra_menu(place); }},
                    {txt::window, txt::window_listed_help, [this] { type_file(place, false); },
                     window_button_level(list)}});
    return offered;
}

// Until the rows must be made anew; false for Escape.
bool open_list::review_list() {
    // If an action changes the number of entries or the filter, the rows no longer fit the list.
    // The loop then ends with true, and run builds the list again.
    const std::size_t reports = list.entries.size();
    const bool was_filtered = unprinted_only;
    const auto is_unchanged = [&] {
        return list.entries.size() == reports && unprinted_only == was_filtered;
    };
    while (is_unchanged()) {
        list.current = view.current();
        list_head_stats();
        buttons offered = list_buttons();
        // Each action is wrapped: the wrapper keeps a copy of the original, since it takes that
        // one's place in the button. It sets tag_mode just for the length of the action. The rows
        // are drawn again only while they still match the list, and not after a tag, which has
        // painted its own row.
        for (button& each : offered)
            each.action = [&, action = each.action, moves = each.label == txt::tag] {
                list.current = view.current();  // a double click has moved it
                list.tag_mode = true;
                action();
                list.tag_mode = false;
                if (is_unchanged() && !moves) view.redraw();
            };
        if (!view.serve(offered)) return false;
    }
    return true;
}

void open_list::run() {
    list_headings(window);
    for (bool from_newest = true, goes_on = true, has_warned = false; goes_on;) {
        const bool was_filtered = unprinted_only;
        show_progress(phrase(txt::sorting));
        create_filter_list(list, unprinted_only, uo.list_sort[0] == 'U');
        clrmsg();
        // The cursor starts on the last entry. For an empty list this is -1, which view.show
        // raises to 0.
        if (from_newest) list.current = list.size() - 1;
        list_head_stats();
        view.show(list.size(), list.current);
        // The exchange is reached only if there are inaccessible reports, so the warning comes
        // once, the first time there is something to warn of, and not at each rebuilding.
        if (list.inaccessible > 0 && !std::exchange(has_warned, true))
            mess(phrase(txt::warning) + ':', list.inaccessible, txt::inaccessible);
        if (list.size() > 0) {
            goes_on = review_list();
        } else {
            // The list's buttons must go before admin_row offers its own. Whatever is chosen
            // there, the filter is then turned over: if no report is unprinted, the next round
            // shows all of them.
            view.bar.clear();
            goes_on = admin_row(window, place, {txt::all, txt::all_help});
            unprinted_only = !unprinted_only;
        }
        // Only a changed filter sends the cursor back to the end. After other changes it stays
        // near where it was.
        from_newest = unprinted_only != was_filtered;
    }
    // The list belongs to the caller, so it is handed back without the filter of this screen.
    create_filter_list(list, false, false);
}

void list_screen(report_list& list, const print_setup& setup, bool unprinted_only) {
    const window_owner window = open_window(window_rows, window_columns, phrase(txt::prog_title));
    if (!window) return;
    // The window is declared first and so outlives the screen, whose button bar clears its row
    // when it is destroyed. The changes to the setup below reach only the screen's copy: a list is
    // printed from the first page to the end, in one copy, until the user says otherwise.
    open_list screen{window.get(), list, setup, unprinted_only};
    screen.setup.from = "1";
    screen.setup.to = std::to_string(to_the_end);
    screen.setup.copies = "1";
    screen.run();
}
