// The first screen: which reports, whose, and how they are to be printed.
#include <utility>

#include "lib/site/user_registration.h"
#include "printmgr/reports/access.h"
#include "printmgr/screens/screens.h"
#include "printmgr/screens/validators.h"
#include "printmgr/settings/user_defaults.h"

namespace {

constexpr int window_rows = 16, window_columns = 70;

// One round goes from the prompts to a screen: the checks of the pattern and owner fields build
// the list while the user is still typing, and show_what_fits then picks a screen by the list's
// size. The fields are given the addresses of the enabled flags, so a check can open or close a
// later field at once.
struct main_screen {
    di_window* window;
    std::string file_pattern = {}, user_selected = {};
    print_setup setup = {};
    setup_fields print_fields{setup};
    report_list list = {};
    int pattern_enabled = !restricted_access, owner_enabled = 0;
    bool single_file = false;  // the pattern names a report
    bool correcting = false;   // the user has come back from the report screen, to change the setup

    std::vector<prompted_field> fields();
    void build_list();
    bool load_the_report(int options);
    field_verdict filepatternval(std::string& value);
    field_verdict userselectedval(std::string& value);
    bool take_named_report();
    bool show_what_fits();
    void run(bool is_named);
};

}  // namespace

std::vector<prompted_field> main_screen::fields() {
    constexpr int column = 18, pattern_width = 10, owner_width = 15, longest_login = 32;
    std::vector<prompted_field> all = {{{},
                                        2,
                                        column,
                                        file_pattern,
                                        pattern_width,
                                        [this](std::string& value) { return filepatternval(value); },
                                        txt::pattern_help,
                                        {},
                                        &pattern_enabled},
                                       {{},
                                        3,
                                        column,
                                        user_selected,
                                        owner_width,
                                        [this](std::string& value) { return userselectedval(value); },
                                        txt::owner_help,
                                        {},
                                        &owner_enabled,
                                        longest_login}};
    for (const prompted_field& field : print_fields.on_screen()) all.push_back(field);
    return all;
}

void main_screen::build_list() {
    const std::string pattern = search_pattern(file_pattern);
    // This must come before the list is replaced, since it compares with the old one. Correcting
    // goes on only for the same pattern and owner; another search starts afresh, with the range
    // set back to the whole report.
    correcting = correcting && pattern == list.pattern && user_selected == list.owner;
    list = create_report_list(pattern, user_selected);
    print_fields.range_enabled = print_fields.pages = 0;
    setup.from = "1";
    setup.to = std::to_string(to_the_end);
}

bool main_screen::load_the_report(int options) {
    // Passing on the correcting flag tells read_rl that the user is changing a setup already made.
    // The range fields stay closed unless the report was read, as their limits come from its
    // facts.
    if (!read_rl(list, setup, options, correcting)) return false;
    print_fields.take(list.current_entry()->facts);
    print_fields.range_enabled = 1;
    return true;
}

field_verdict main_screen::filepatternval(std::string& value) {
    // The rewriting comes before the test for a single file: "*" alone has neither a question mark
    // nor a blank and would pass for a report's name, but "?*" does not.
    if (value.starts_with("#p")) value = "#P" + value.substr(2);
    if (value == "*.xml" || value == "*.XML") value = "?*.xml";
    if (value == "*") value = "?*";
    // Only a question mark or a blank makes this a pattern. Something like "AB*" still counts as a
    // name, which is why more than one match has to be expected below.
    single_file = !value.empty() && value.find_first_of("? ") == std::string::npos;
    // A pattern opens the owner field, with the user's own name in it, and the search waits for
    // that field. A named report is searched for at once, with the owner left empty.
    owner_enabled = !single_file;
    user_selected = single_file ? "" : user_name;
    print_fields.range_enabled = 0;
    if (!single_file) return field_verdict::accepted;

    build_list();
    if (list.size() == 0) return refuse(in_quotes(value), txt::missing_or_private);
    if (list.size() > 1) return field_verdict::accepted;
    if (!load_the_report(with_messages)) return field_verdict::refused;
    user_selected = list.current_entry()->facts.status.owner_text();
    // The check answers complete only if a printer is known and the user hasn't come back to
    // correct something. This is asked after build_list, which may have ended the correcting.
    return correcting || setup.printer.empty() ? field_verdict::accepted : field_verdict::complete;
}

field_verdict main_screen::userselectedval(std::string& value) {
    // For an empty value value[0] is the null character, so the test holds for it too. A leading
    // blank or question mark drops the whole value, which stands for no particular owner.
    if (value[0] == ' ' || value[0] == '?') value = "";
    // The user's own name passes without a look at levels. Another's is refused only if that level
    // is higher: with security 3, an owner of level 5 is refused and one of level 3 is accepted.
    if (!value.empty() && value != user_name && level_of_user(value) > security)
        return refuse(phrase(txt::sorry) + ',', value, txt::greater_level);
    show_progress(phrase(txt::searching));
    build_list();
    clrmsg();
    // An empty list is complete as well as a long one, since show_what_fits has an answer for
    // both. Only a single report is loaded here.
    if (list.size() != 1) return field_verdict::complete;
    return load_the_report(with_messages) && !correcting ? field_verdict::complete : field_verdict::accepted;
}

// The report that the program was started with. Another user's may be an accident: it can have the number of
// one that is gone.
bool main_screen::take_named_report() {
    // The index of the second answer, "no". Escape gives -1 and so counts as ignoring the report,
    // just like "yes"; run then goes on to the empty prompts.
    constexpr int do_not_ignore = 1;
    build_list();
    if (!load_the_report(open_quietly)) return false;
    const file_status& status = list.current_entry()->facts.status;
    if (!status.belongs_to(user_name) &&
        ask(phrase(txt::warning),
            {phrase(txt::owned_by, in_quotes(status.owner_text())), phrase(txt::ignore_report)},
            {{txt::yes}, {txt::no}}, 0, 0) != do_not_ignore)
        return false;
    user_selected = status.owner_text();
    return true;
}

// False when the user wants to leave the program.
bool main_screen::show_what_fits() {
    // Cleared first and set again only by the report screen, so coming back from a list or from
    // the message about no reports starts with fresh prompts.
    correcting = false;
    const workplace place{list, setup, origin::report_screen};
    if (list.size() == 0) {
        mess(txt::no_reports);
        return admin_row(window, place, {txt::correct, txt::correct_screen_help});
    }
    if (list.size() > 1) {
        list_screen(list, setup, uo.list_filter[0] == 'Y');
        return true;
    }
    const screen_end end = report_screen(window, place);
    correcting = end == screen_end::to_correct;
    return end != screen_end::left;
}

void main_screen::run(bool is_named) {
    do {
        // The workstation's main window shrinks around this one. A terminal keeps its size.
        if (zorclient_mode && window->parent == main_win &&
            (main_win->width > window_columns || main_win->height > window_rows + 1))
            di_set_size(window_rows + 1, window_columns);
        clrmsg();
        // While the user corrects, the window and the pattern are kept, so that the earlier
        // entries are still there to be changed.
        if (!correcting) {
            disp_clear(window);
            show_report_frame(window);
        }
        // The named report is tried only in the first round. In a do loop, continue jumps to the
        // condition, so after success show_what_fits runs at once and the prompts are skipped.
        if (std::exchange(is_named, false) && (single_file = take_named_report())) continue;
        if (!correcting) {
            single_file = false;
            file_pattern = "";
        }
        // Escape leaves the program only if the pattern doesn't name a report. With a named one it
        // goes on to show_what_fits with the list as it stands, which takes a user who was
        // correcting back to the report.
        if (prompted_fields(window, fields()).enter() == di_key_cancel && !single_file) return;
    } while (show_what_fits());
}

void print_utility(const std::string& named_report) {
    const window_owner window = open_window(window_rows, window_columns, phrase(txt::prog_title));
    if (!window) return;
    // The name becomes the pattern that take_named_report searches for. The window is declared
    // first, so it outlives the screen that draws in it.
    main_screen screen{window.get(), std::string(named_report)};
    screen.run(!named_report.empty());
}
