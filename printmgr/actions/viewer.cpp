// A text report on the screen. One page is held in memory, and a window moves over it.
#include <algorithm>

#include "lib/character_columns.h"
#include "lib/scoped_value.h"
#include "lib/small_letters.h"
#include "printmgr/actions/actions.h"
#include "printmgr/screens/validators.h"
#include "printmgr/settings/user_defaults.h"

constexpr int normal_width = 80, wide_width = 132, client_wide_width = 90, full_scale = 100;
constexpr int drill_down_level = 99;  // lines of deeper levels are left out

static std::string search_string;  // is offered again for the next report

// A form with one field.
static bool ask_for(txt title, int columns, const prompted_field& field, bool buttons_first = false) {
    return form_accepted({phrase(title), buttons_first ? 5 : 4, columns, {field}, buttons_first});
}

namespace {

// display_lines draws the screen afresh from page, top, hold and start_col after each key, so a
// method that moves the view only has to change them. A new page sets top to 0 even when lines are
// held, so the real position is first(), not top. The report and the window belong to the caller
// and must outlive the viewer.
struct viewer {
    report_file& report;
    di_window* window;
    int size_one;  // columns shown
    bool is_scaled;
    std::vector<std::string> lines = {};
    int page = 1, top = 0, hold = 0, start_col = 0;

    int count() const { return static_cast<int>(lines.size()); }
    // With a window height of 24 and 5 lines held this is 17. It stays at 1 or more because
    // display_lines divides by it and next_screen must move on.
    int rows() const { return std::max(window->height - 2 - hold, 1); }  // under the held ones
    int first() const { return std::max(top, hold); }
    bool shows_end_of_page() const { return first() + rows() >= count(); }

    bool read_page(int wanted);
    void go_near(int wanted);
    void display_lines() const;
    int find_string(int from, int to) const;
    void search();
    void next_screen();
    void move_up(int by);
    void skip_pages();
    void ask_for_page();
    void ask_for_hold();
    void ask_for_scale();
    void move_sideways(int column);
    buttons menu();
    void run();
};

}  // namespace

// A page that can't be reached leaves page, top and lines as they were, so the caller can try
// another one or stay.
bool viewer::read_page(int wanted) {
    if (!report.goto_page(wanted)) return false;
    page = std::max(wanted, 1);
    top = 0;
    lines.clear();
    report_line line;
    // The first line of the following page ends the loop and isn't kept, as the next call finds
    // its page again with goto_page. The flag lets this page's own first line through.
    for (bool is_first = true; report.get_next_line(line); is_first = false) {
        if (line.starts_page && !is_first) return true;
        if (line.level <= drill_down_level) lines.push_back(re_format(line.coded));
    }
    // Reached only when the report has no more lines, so the closing line stands on the last page.
    // After a read error was_read_whole tells the user and the line is left out.
    if (was_read_whole(report)) lines.push_back(phrase(txt::end_of_report));
    return true;
}

// The last page when there are fewer.
void viewer::go_near(int wanted) {
    if (!read_page(wanted) && !read_page(report.pages_seen())) lines = {phrase(txt::end_of_report)};
}

void viewer::display_lines() const {
    constexpr int title_width = 58, note_width = 11;
    show_text(window, 0, 0, title_width,
              phrase(phrase(txt::show_report) + ':', report.facts.name, " - ", report.facts.title()),
              di_fld_bold);
    show_text(window, 0, title_width, note_width, hold > 0 ? phrase(txt::hold, hold) : "", di_fld_bold);
    // A screen moved by only a part counts as the next one. With 22 rows and nothing held, first()
    // 0 gives 1, both 1 and 22 give 2, and 23 gives 3.
    const int screen = (first() - hold + rows() - 1) / rows() + 1;
    show_text(window, 0, title_width + note_width, note_width,
              phrase("", txt::page_label, page) + '.' + std::to_string(screen), di_fld_bold);
    const int scale = is_scaled && zorclient_mode ? leading_number(uo.scale_in_use) : full_scale;
    for (int row = 0; row < window->height - 2; ++row) {
        const int index = row < hold ? row : first() + row - hold;
        std::u32string columns = index < count() ? letters_of(lines[index]) : U"";
        // One column more than is shown is kept for a moment. If it is the second half of a wide
        // letter, the first half in the last visible column has to go. The left edge needs the
        // same care when start_col falls inside such a letter.
        columns.erase(0, start_col).resize(size_one + 1, U' ');
        const bool is_cut = columns.back() == no_bytes;
        columns.pop_back();
        if (is_cut) columns.back() = U' ';  // half of a wide letter
        if (columns[0] == no_bytes) columns[0] = U' ';
        disp_text_ex(window, 0, row + 1, 0, text_in(columns), 0, scale == full_scale ? 0 : scale);
    }
}

// The first of these lines that holds the text, or -1.
int viewer::find_string(int from, int to) const {
    const std::string wanted = small_letters(search_string);
    for (int index = from; index < std::min(to, count()); ++index)
        if (small_letters(lines[index]).find(wanted) != std::string::npos) return index;
    return -1;
}

void viewer::search() {
    constexpr int search_width = 40;
    if (!ask_for(txt::search_title, 56,
                 {txt::search_prompt, 1, 14, search_string, search_width, {}, txt::search_help}) ||
        search_string.empty())
        return;
    if (find_string(first(), first() + rows()) >= 0) mess(txt::match_on_screen);
    show_progress(phrase(txt::searching));
    // read_page overwrites page, top and lines, so the start is noted for a search that finds
    // nothing. The current page is searched only below the screen, later ones from their first
    // line.
    const int start_page = page, start_top = top;
    int found = find_string(first() + rows(), count());
    while (found < 0 && read_page(page + 1)) found = find_string(0, count());
    clrmsg();
    if (found < 0) {
        // Reading the page again sets top to 0, which is why top gets its old value only
        // afterwards.
        go_near(start_page);
        mess(txt::no_more_match);
    }
    top = found < 0 ? start_top : found;
}

void viewer::next_screen() {
    // At the end of the report read_page fails and the view stays where it is.
    if (shows_end_of_page())
        read_page(page + 1);
    else
        top = first() + rows();
}

void viewer::move_up(int by) {
    // The move is made even when it is cut short: with 2 lines held, first() 10 and a step of 22,
    // top becomes 2.
    if (first() - by < hold) info_str(text_of(txt::start_of_page));
    top = std::max(first() - by, hold);
}

void viewer::skip_pages() {
    std::string by("0");
    if (!ask_for(txt::skip_title, 30,
                 {txt::skip_prompt, 1, 15, by, number_width, skipval, txt::skip_field_help}))
        return;
    const int wanted = page + leading_number(by);
    // Skipping 10 from page 3 of 8 leads to page 8. Without a page count go_near looks for the end
    // itself. An unchanged page isn't read again, so the position in it is kept.
    if (wanted != page) go_near(report.facts.pages > 0 ? std::min(wanted, report.facts.pages) : wanted);
}

void viewer::ask_for_page() {
    std::string wanted(std::to_string(page));
    const auto valid = [this](std::string& value) { return fromval(value, report.facts.pages); };
    if (ask_for(txt::go_to_title, 30,
                {txt::go_to_prompt, 1, 12, wanted, number_width, valid, txt::go_to_field_help}) &&
        leading_number(wanted) != page)
        go_near(leading_number(wanted));
}

void viewer::ask_for_hold() {
    std::string held(std::to_string(hold));
    if (ask_for(txt::hold_title, 35,
                {txt::hold_prompt, 1, 13, held, number_width, lineval, txt::hold_field_help}))
        hold = leading_number(held);
}

void viewer::ask_for_scale() {
    if (!zorclient_mode) return mess(txt::not_on_terminals);
    std::string scale = uo.scale_in_use;
    if (!ask_for(txt::scale_title, 35, {txt::scale_prompt, 1, 15, scale, number_width, scalval})) return;
    // Set only once the form is accepted, and later scaled views use it too.
    uo.scale_in_use = scale;
    is_scaled = true;
    disp_clear_area(window, 1, 0, window->height - 2, window->width, di_clear_all);
}

void viewer::move_sideways(int column) {
    // In a report 132 wide the last start is 53. The outer limit catches steps to the left of
    // column 0.
    start_col = std::max(std::min(column, report.facts.width - (normal_width - 1)), 0);
}

buttons viewer::menu() {
    constexpr int big_step = 70, small_step = 10, room_for_all = 86;
    const auto previous_page = [this] {
        page > 1 ? go_near(page - 1) : info_str(text_of(txt::start_of_report));
    };
    buttons offered = {{txt::next_screen, txt::next_screen_help, [this] { next_screen(); }},
                       {txt::previous_screen, txt::previous_screen_help, [this] { move_up(rows()); }},
                       {txt::next_page, txt::next_page_help, [this] { read_page(page + 1); }},
                       {txt::previous_page, txt::previous_page_help, previous_page},
                       {txt::skip, txt::skip_help, [this] { skip_pages(); }},
                       {txt::go_to, txt::go_to_help, [this] { ask_for_page(); }},
                       {txt::find_string, txt::find_string_help, [this] { search(); }},
                       {txt::hold, txt::hold_help, [this] { ask_for_hold(); }}};
    if (report.facts.width <= normal_width) return offered;
    const auto move_window = [this] {
        // With 80 columns shown of 132, the first press asks for 70 and gets 53. The next one
        // finds that 53 + 80 reaches the end and goes back to 0.
        move_sideways(start_col + size_one >= report.facts.width ? 0 : start_col + big_step);
    };
    const buttons sideways = {
        {txt::window, txt::move_window_help, move_window},
        {txt::left, txt::left_help, [this] { move_sideways(start_col - small_step); }},
        {txt::right, txt::right_help, [this] { move_sideways(start_col + small_step); }}};
    offered.insert(offered.end(), sideways.begin(), sideways.end());
    // Where one button must stay outside the window, it is the one that a terminal has no use for.
    offered.insert(offered.end() - (window->width >= room_for_all ? sideways.size() : 0),
                   {txt::scale, txt::scale_title, [this] { ask_for_scale(); }});
    return offered;
}

void viewer::run() {
    button_bar bar(window);
    for (const buttons offered = menu();;) {
        display_lines();
        switch (bar.choose(offered)) {
            case di_key_cancel: return;
            case di_key_finish: next_screen(); break;
            case di_key_previous: move_up(rows()); break;
            case di_key_up: move_up(1); break;
            case di_key_down:
                // Unlike next_screen, a single step doesn't turn the page. It counts from first():
                // with 5 lines held and top 0, top becomes 6.
                if (shows_end_of_page())
                    info_str(text_of(txt::end_of_page));
                else
                    top = first() + 1;
                break;
            default: break;
        }
    }
}

// Null when the user has seen nothing.
static window_owner show_text_report(report_file& report, std::string from, bool ask_for_page, bool wide) {
    const auto valid = [&](std::string& value) { return fromval(value, report.facts.pages); };
    if (ask_for_page &&
        !ask_for(txt::start_page_title, 30,
                 {txt::from_prompt, 1, 18, from, number_width, valid, txt::start_page_help}, true))
        return nullptr;
    wide = wide && DISP_WCOLS >= wide_width && report.facts.width > normal_width;
    const int size_one = wide ? std::min(report.facts.width, wide_width) : normal_width;
    window_owner window =
        open_window(DISP_LINES - 1, wide && zorclient_mode ? client_wide_width : size_one, phrase(txt::show));
    if (!window) return nullptr;
    di_window_tag(window.get(), "bin/zorprint", "type_file");
    viewer view{report, window.get(), size_one, wide};
    view.go_near(leading_number(from));
    view.run();
    // The caller gets the window so that it stays open while rem_marked runs.
    return window;
}

void type_file(workplace& place, bool wide) {
    std::optional<report_file> report =
        open_entry(*place.list.current_entry(), with_messages | with_security);
    if (!report) return;
    const scoped_value only_this_one(place.list.tag_mode, false);
    if (report->facts.is_xml) {
        const viewing result = type_xml_file(*report);
        if (result != viewing::failed) rem_marked(place.list, result != viewing::to_be_discarded);
    } else if (const window_owner still_shown =
                   show_text_report(*report, place.setup.from, place.from == origin::report_list, wide)) {
        rem_marked(place.list);
    }
}
