/*
 * Lets the user pick a printer, form, printcap or directory from a box, and writes the choice to
 * the caller's variable only if one was taken. Printers fill a grid of cells with its own key
 * loop, while the others share line_picker, which shows a table with buttons and returns an index.
 * The form pickers also fill in a print setup, and can go on from a form to the printer box. The
 * lists must not change while a box is open, since rows are drawn from them by index.
 */
#include "printmgr/screens/pickers.h"

#include <algorithm>

#include "display/text_width.h"
#include "display/widgets/list_keys.h"
#include "printmgr/settings/printer_lists.h"

// --- Printers ---

static void show_printer_more(di_window* window) {
    // With 45 names and 20 to a page, page 0 has more after it because 20 is less than 45, but
    // page 2 has not, as 60 is more. Blanks take the place of a missing arrow, so the word between
    // them doesn't move.
    const bool before = mc_rev_page() > 0;
    const bool after = (mc_rev_page() + 1) * mc_rev_page_elements() < mc_rev_elements();
    const std::string mark = phrase(before ? "<-" : "  ", txt::more, after ? "->" : "  ");
    const int width = static_cast<int>(mark.size());
    show_text(window, window->height - 1, window->width - width - 1, width, before || after ? mark : "");
}

static int find_first_in_printer_list(const std::vector<std::string>& sorted, const std::string& start) {
    // Finds the first name that doesn't sort before what was typed, so the names must be in
    // ascending order. Past the end, the last name is taken: among three names, position 3 becomes
    // 2. An empty list gives -1.
    const auto found = std::ranges::lower_bound(sorted, lower_case(start));
    return static_cast<int>(found - sorted.begin()) - (found == sorted.end());
}

// True when the user has taken the current name.
static bool move_among_printers(di_window* window, const std::vector<std::string>& names, bool type_ahead) {
    for (std::string typed;;) {
        show_printer_more(window);
        disp_move(window, mc_rev_row(), mc_rev_col());
        helpline = type_ahead ? text_of(txt::type_ahead_help) : "";
        // The timeout is set only while part of a name has been typed. A key value below the blank
        // drops that part, and so does reaching the longest name, after which the next character
        // starts a new search.
        temp_timeout = typed.empty() ? 0 : 1;
        const int key = di_input_char(window);
        if (key == di_key_enter || key == di_key_lookup || key == di_key_cancel) return key != di_key_cancel;
        if (key < ' ' || typed.size() == longest_printer_name) typed.clear();
        if (key >= ' ' && type_ahead)
            mc_rev_show_subscript(find_first_in_printer_list(names, typed += static_cast<char>(key)));
        else
            mc_rev_follow_key(key);
    }
}

static bool show_printers(const std::vector<std::string>& names, bool type_ahead, std::string& printer) {
    constexpr int cell_width = 25, rows = 10, columns = 2;
    const window_owner window = open_window(14, 52, text_of(txt::printers_title));
    if (!window) return false;
    // The state of the grid that was current is saved here and restored on the only way out below.
    // The subscript must be read before that, while it still refers to this grid.
    auto outer = mc_rev_save();
    start_mc_rev_array(window.get(), 1, 1, cell_width, rows, columns, static_cast<int>(names.size()),
                       [&](bool current, int index, int row, int column, di_window* in) {
                           show_text(in, row, column, cell_width - 1, index < 0 ? "" : names[index],
                                     current ? di_fld_reverse : 0);
                       });
    mc_rev_disp_scr(0, false);
    // Enter on an empty list takes nothing, because the subscript must be zero or more.
    const bool taken = move_among_printers(window.get(), names, type_ahead) && mc_rev_subscript() >= 0;
    if (taken) printer = names[mc_rev_subscript()];
    mc_rev_restore(std::move(outer));
    return taken;
}

// --- Lines of a table ---

namespace {

// The pickers below fill this in by position, so the order of the members matters. The last three
// are optional, and also_picks is offered only if picks_that_way is set.
struct line_picker {
    std::string title;
    int rows, columns;
    std::vector<label> headings;
    list_layout layout;
    int count;
    txt without_lines;
    std::function<void(di_window*, int index)> show_details = {};  // of the current line
    button also_picks = {};                                        // a second way to take it
    std::function<bool()> picks_that_way = {};

    int run() const;  // the index, or -1
};

}  // namespace

int line_picker::run() const {
    const window_owner window = open_window(rows, columns, title);
    if (!window) return -1;
    show_labels(window.get(), headings);
    list_view view(window.get(), layout, 1);
    view.show(count, 0);
    bool taken = false;
    // The action only notes that the line was taken, and the loop below then ends. Without a
    // current line has_current gives the message instead, and the box stays open.
    buttons offered = {{txt::select, txt::select_help, [&] { taken = view.has_current(without_lines); }},
                       list_view::next_screen(txt::next_forms_help),
                       list_view::previous_screen(txt::previous_forms_help)};
    if (picks_that_way)
        offered.emplace_back(also_picks).action = [&] {
            // Both must succeed: if the user backs out of the second choice, taken stays false and
            // the table is still there.
            taken = view.has_current(without_lines) && picks_that_way();
        };
    do {
        // The details are drawn before each key, so they follow the cursor. When Escape ends the
        // loop, taken is still false and the result is -1.
        if (show_details && view.current() >= 0) show_details(window.get(), view.current());
    } while (view.serve(offered) && !taken);
    return taken ? view.current() : -1;
}

static line_picker form_picker(const std::string& title, const form_definitions& forms) {
    // Both callbacks refer to the caller's forms instead of copying them, so those must live until
    // run has returned.
    const auto cells = [&forms](int index) {
        return form_cells(forms[index], forms[index].system_default ? "S" : "");
    };
    const auto details = [&forms](di_window* window, int index) {
        constexpr int row = 12, column = 19, width = 55;
        show_labels(window, {{txt::definition_printcap_prompt, row, 1},
                             {txt::definition_preform_prompt, row + 1, 1}});
        show_text(window, row, column, width, forms[index].printcap);
        show_text(window, row + 1, column, width, forms[index].preform);
    };
    return {title,
            16,
            75,
            form_headings(),
            {3, 10, form_columns(), cells},
            static_cast<int>(forms.size()),
            txt::not_on_a_form,
            details};
}

static bool show_forms(const form_definitions& forms, print_setup& setup) {
    // Filled only by the second button, which also takes the line. It stays empty after a plain
    // selection, and the form's own printer is used.
    std::string other_printer;
    line_picker picker = form_picker(phrase(txt::system_forms_title), forms);
    picker.also_picks = {txt::printers, txt::printers_help};
    picker.picks_that_way = [&] { return show_all_printers(other_printer); };
    const int index = picker.run();
    if (index < 0) return false;
    setup.form = forms[index].name;
    setup.printer = other_printer.empty() ? forms[index].printer : other_printer;
    setup.picked_form = forms[index].id;
    setup.take_definition(&forms[index]);
    return true;
}

std::vector<label> form_headings() {
    return {{txt::form_button, 2, 3}, {txt::printer, 2, 27}, {txt::description_heading, 2, 43}};
}

// These match the four cells of form_cells by position. The first, one column wide, holds the mark
// and has no heading.
std::vector<list_layout::column> form_columns() {
    return {{1, 1}, {3, 23}, {27, 15}, {43, 30}};
}

std::vector<std::string> form_cells(const form_definition& form, const std::string& mark) {
    return {mark, form.name, form.printer,
            form.description.empty() ? phrase(txt::no_description) : form.description};
}

bool show_all_printers(std::string& printer) {
    return show_printers(pr_list, false, printer);
}

bool show_fly_printers(std::string& printer) {
    // Typing ahead uses a binary search and so needs sorted names. A copy is sorted, so pr_list
    // keeps the order in which show_all_printers shows it.
    std::vector<std::string> sorted = pr_list;
    std::ranges::sort(sorted);
    return show_printers(sorted, true, printer);
}

bool show_all_printcaps(std::string& printcap) {
    const auto cells = [](int index) {
        return std::vector{pc_list[index].name, pc_list[index].short_alias, pc_list[index].long_alias};
    };
    const int index =
        line_picker{
            phrase(txt::printcaps_title),
            12,
            75,
            {{txt::name_heading, 0, 1}, {txt::short_alias_heading, 0, 22}, {txt::long_alias_heading, 0, 43}},
            {1, 9, {{1, 20}, {22, 20}, {43, 30}}, cells},
            static_cast<int>(pc_list.size()),
            txt::not_on_a_printcap}
            .run();
    if (index >= 0) printcap = pc_list[index].name;
    return index >= 0;
}

// Of a path that is too long, the end tells more.
bool show_all_altrepdirs(const std::vector<std::string>& directories, std::string& directory) {
    constexpr int width = 40;
    const auto cells = [&](int index) {
        const std::string& path = directories[index];
        // The shortening is for display: a path of 50 columns shows as three dots and its last 37.
        // The caller still gets the whole path, which is taken from the list by index.
        return std::vector{text_width(path) > width ? "..." + std::string(end_of_width(path, width - 3))
                                                    : path};
    };
    const int index = line_picker{phrase(txt::directories_title),
                                  12,
                                  width + 2,
                                  {{txt::directory_heading, 0, 1}},
                                  {1, 9, {{1, width}}, cells},
                                  static_cast<int>(directories.size()),
                                  txt::not_on_a_directory}
                          .run();
    if (index >= 0) directory = directories[index];
    return index >= 0;
}

bool show_all_forms(print_setup& setup) {
    return show_forms(usable_forms(), setup);
}

bool show_all_avail_printers(print_setup& setup) {
    // If the setup names a form that has usable definitions, the choice is among those, and Escape
    // there gives false without going on to the printers. Otherwise a printer is chosen by itself,
    // and the setup is marked as having no form and its definition is dropped, so nothing of an
    // earlier form remains in force.
    const form_definitions forms = setup.form.empty() ? form_definitions{} : usable_forms(setup.form);
    if (!forms.empty()) return show_forms(forms, setup);
    if (!show_all_printers(setup.printer)) return false;
    setup.form = no_form_name();
    setup.take_definition(nullptr);
    return true;
}

bool show_default_forms(const std::string& type, form_definition& chosen) {
    const form_definitions forms = usable_forms(type);
    // The picker is a temporary that refers to forms, which lives on until the function ends.
    // After Escape, chosen is left as it was.
    const int index = form_picker(phrase(txt::system_form_title, "-", in_quotes(type)), forms).run();
    if (index >= 0) chosen = forms[index];
    return index >= 0;
}
