// One report with what can be done to it, and the buttons that stand in its place when there is none.
#include <algorithm>
#include <utility>

#include "dbaccess/remote/server_link.h"
#include "display/text_width.h"
#include "printmgr/screens/screens.h"
#include "printmgr/screens/validators.h"
#include "printmgr/settings/user_defaults.h"

void show_report_frame(di_window* window) {
    const std::string path = directory_is_remote() ? host_name + ':' + dir_path : dir_path;
    // The text ends one column before the window's last: in a window of 80 columns, a path of
    // width 30 starts at column 49 and fills up to 78.
    const std::string_view directory = end_of_width(path, window->width - 1);
    const int width = text_width(directory);
    show_text(window, 0, window->width - 1 - width, width, directory);
    show_labels(window, {{txt::name_prompt, 2, 0},
                         {txt::owner_prompt, 3, 0},
                         {txt::time_prompt, 4, 0},
                         {txt::size_prompt, 5, 0},
                         {txt::report_form_prompt, 6, 0},
                         {txt::report_printer_prompt, 8, 0},
                         {txt::report_from_prompt, 9, 0},
                         {txt::report_to_prompt, 10, 0},
                         {txt::report_copies_prompt, 11, 0},
                         {txt::report_length_prompt, 12, 0}});
}

bool read_rl(report_list& list, print_setup& setup, int options, bool keep_form_and_printer) {
    report_list_entry* entry = list.current_entry();
    // Both failures return before the setup is touched, so it keeps its form, printer and range.
    if (!entry || !open_entry(*entry, options)) return false;
    if (!keep_form_and_printer) setup.use_form(entry->facts.form);
    setup.reset_range(entry->facts);
    return true;
}

// Puts the page count before the characters and the sizes behind them, leaving out what isn't
// above zero. With 3 pages, width 132 and length 0, the text has the pages, then the characters,
// then only the width in parentheses.
static std::string size_text(const report_facts& report) {
    std::string text = phrase(report.status.size, txt::characters_word);
    if (report.pages > 0)
        text = phrase(report.pages, report.pages == 1 ? txt::page_word : txt::pages_word) + ", " + text;
    std::string sizes;
    for (const auto& [name, value] :
         {std::pair(txt::width_word, report.width), {txt::length_word, report.length}})
        if (value > 0) sizes += (sizes.empty() ? "" : ", ") + phrase(name) + '=' + std::to_string(value);
    return sizes.empty() ? text : text + "  (" + sizes + ')';
}

static void show_report_entry(di_window* window, const report_facts& report, const print_setup& setup) {
    constexpr int column = 18;
    // A report in another state gets an empty text, which is then shown without the reverse
    // attribute.
    const txt state = report.state == report_state::printed         ? txt::printed
                      : report.state == report_state::being_spooled ? txt::being_spooled
                      : report.state == report_state::batched       ? txt::batched
                                                                    : txt{};
    show_text(window, 2, column, 9, report.name);
    show_text(window, 2, 28, 46, report.title());
    show_text(window, 3, column, 14, report.status.owner_text());
    show_text(window, 4, column, 25, time_text(report.status.modified));
    show_text(window, 4, 45, 13, text_of(state), state != txt{} ? di_fld_reverse : 0);
    show_text(window, 5, column, 50, size_text(report));
    show_text(window, 8, 34, 30, setup.description);
}

buttons first_buttons(workplace& place, txt print_help, txt show_help) {
    buttons both = {{txt::print, print_help, [&place] { print_file(place, false); }},
                    {txt::show, show_help, [&place] { type_file(place, true); }}};
    // Any setting but 'Y' puts Show first. The pair must stay at the start of the buttons, since
    // `report_screen` takes choices 0 and 1 for these two. Their actions hold `place` by
    // reference, so it has to outlive them.
    if (uo.print_first[0] != 'Y') std::swap(both[0], both[1]);
    return both;
}

int window_button_level(const report_list& list) {
    return list.current_entry() && list.current_entry()->facts.is_xml ? nobodys_level : 0;
}

void forget_vanished_reports(report_list& list) {
    for (report_list_entry* entry : list.all())
        if (!open_entry(*entry, open_quietly) && !stored_file_exists(entry->facts.name))
            delete_report_list_entry(list, entry);
}

static void list_all_reports(workplace& place) {
    show_progress(phrase(txt::searching));
    report_list everything = create_report_list(search_pattern(""), "");
    list_screen(everything, place.setup, uo.list_filter[0] == 'Y');
    // The user may have removed reports through the other list, so this one drops its vanished
    // entries before the current report is read again. If no entry is current any more, `read_rl`
    // leaves the setup as it is.
    forget_vanished_reports(place.list);
    read_rl(place.list, place.setup, open_quietly);
}

static buttons report_buttons(workplace& place, const std::function<void()>& correct) {
    buttons offered = first_buttons(place, txt::print_help, txt::show_help);
    const auto add = [&](bool wanted, button described) {
        if (wanted) offered.push_back(std::move(described));
    };
    // With restricted access, Print, Show, Correct and Xtra are what remains.
    const bool all = !restricted_access;
    add(all, {txt::remove, txt::remove_help, [&place] { rem_marked(place.list); }});
    add(all, {txt::flag, txt::flag_help, [&place] { toggle_marked(place.list); }});
    add(all && place.from != origin::detail,
        {txt::list, txt::list_help, [&place] { list_all_reports(place); }});
    add(true, {txt::correct, txt::correct_screen_help, correct});
    add(all, {txt::other, txt::other_help, [&place] { print_file(place, true); }});
    add(true, {txt::xtra, txt::xtra_help, [&place] { xtra_menu(place); }});
    add(all, {txt::window, txt::window_help, [&place] { type_file(place, false); },
              window_button_level(place.list)});
    return offered;
}

screen_end report_screen(di_window* window, workplace place) {
    report_list& list = place.list;
    // The number at the start is what later tells that an action has removed reports. The list
    // must have a current entry here, since the loop uses it unchecked.
    const int reports = list.size();
    list.tag_mode = false;
    button_bar bar(window, 1);
    for (bool to_correct = false; !to_correct;) {
        // Fields are made anew on each pass, because an action may have changed the setup or the
        // current report. `print_fields` is declared before `fields`, whose validators and
        // pointers refer to it.
        setup_fields print_fields{place.setup};
        print_fields.take(list.current_entry()->facts);
        prompted_fields fields(window, print_fields.on_screen());
        show_report_entry(window, list.current_entry()->facts, place.setup);
        fields.show();
        // Coming from the detail origin, Correct edits the fields in place and the loop goes on.
        // Otherwise it ends the loop, and the caller is told to show the main screen's fields.
        const int choice = bar.choose(report_buttons(place, [&] {
            to_correct = place.from != origin::detail;
            if (!to_correct) fields.enter(false);
        }));
        const bool has_served = choice == 0 || choice == 1;  // Print or Show
        if (choice == di_key_cancel) return screen_end::left;
        // When 5 reports have become 4, the result is `left` after Print or Show, but
        // `list_changed` after another button such as Remove.
        if (list.size() != reports) return has_served ? screen_end::left : screen_end::list_changed;
    }
    return screen_end::to_correct;
}

bool admin_row(di_window* window, workplace place, const button& way_on) {
    buttons offered = {
        {txt::form_button, txt::form_type_help, [&] { form_type(place.setup); }},
        {txt::forms_maint, txt::forms_maint_help, [&] { forms_maint(place.list); }, administrator_level},
        {txt::printer, txt::status_help, [&] { show_status(place.setup); }},
        {txt::cancel_job, txt::cancel_job_help, [&] { cancel_job(place.setup); }},
        {txt::remove, txt::remove_many_help, [&] { remove_by_age(place.list); }},
        {txt::defaults, txt::defaults_help, [&] { user_defaults(place); }},
        way_on};
    // Taken before Summary is added, so it is 6 for the seven buttons above, and Summary gets 7
    // without shifting it.
    const int way_on_index = static_cast<int>(offered.size()) - 1;
    // Left out while a summary is open, because `user_summary` itself calls this function and
    // would otherwise open a second one inside the first.
    if (!in_user_summary())
        offered.push_back(
            {txt::summary, txt::summary_help, [&] { user_summary(place); }, administrator_level});
    button_bar bar(window, 1);
    for (;;) {
        const int choice = bar.choose(offered);
        // After any other button the row is offered again; only Escape and the way on end the
        // loop.
        if (choice == di_key_cancel || choice == way_on_index) return choice == way_on_index;
    }
}
