// Draws the grid and the panel of both browsers, and reads their keys.
#include <algorithm>
#include <utility>

#include "dbaccess/dictionary/dictionary.h"
#include "display/widgets/letter_menu.h"
#include "enquiry/builder/browsers/browser_parts.h"
#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/program/program.h"
#include "lib/scoped_value.h"

namespace zorenq {

const std::string& browsed_dictionary::path() const {
    return local ? builder.user_dictionary : builder.system_dictionary;
}

// They are opened from the user's to the system's; a name that was looked up along a path has changed since.
int browsed_dictionary::number() const {
    for (int open = 0; open < num_dicts; ++open)
        if (dictname[open] == path()) return open;
    return local ? 0 : std::max(num_dicts - 1, 0);
}

namespace {

struct command_entry {
    browser_command command;
    builder_text label;
};
constexpr command_entry object_commands[] = {
    {select_command, builder_text::select_label},
    {find_command, builder_text::find_label},
    {calculation_command, builder_text::calculation_command},
    {next_dictionary_command, builder_text::next_dictionary},
    {keys_command, builder_text::keys_label},
    {doc_command, builder_text::doc_command},
};
constexpr command_entry field_commands[] = {
    {select_command, builder_text::select_label},
    {calculation_command, builder_text::calculation_command},
    {validations_command, builder_text::validations_label},
    {doc_command, builder_text::doc_command},
};

struct screen_layout {
    builder_text title;
    int dash_column, subject_column;
    std::uint32_t current_look;
    std::span<const command_entry> commands;
};
constexpr screen_layout layouts[] = {
    {builder_text::objects_title, 23, 25, current_item_look, object_commands},
    {builder_text::fields_title, 18, 21, di_fld_left | di_fld_underline, field_commands},
};
constexpr int menu_row = 18, menu_column = 2, subject_end = 68;

const screen_layout& layout_of(browsed kind) {
    return layouts[static_cast<int>(kind)];
}

}  // namespace

browser_screen::browser_screen(di_window* in, browsed what, const browsed_dictionary& source)
    : window(in), dictionary(source), kind(what) {
    for (const command_entry& entry : layout_of(kind).commands)
        menu.push_back({.label_number = static_cast<int>(entry.label)});
    menu[0].row = menu_row;
    menu[0].col = menu_column;
}

const browser_item* browser_screen::current() const {
    return items.empty() ? nullptr : &items[grid.current];
}

void browser_screen::show_frame() {
    const screen_layout& layout = layout_of(kind);
    disp_clear(window);
    disp_text(window, title_look, 0, 1, text_of(layout.title));
    disp_text(window, 0, 0, layout.dash_column, "-");
    disp_text_sz(window, 0, 0, layout.subject_column, subject, subject_end - layout.subject_column);
    panel_is_stale = true;
}

void browser_screen::show_cell(int item, bool is_current) {
    const int row = grid.row_of(item), column = grid.column_of(item);
    const std::uint32_t plain = di_fld_left | (items[item].is_key ? di_fld_dim : 0);
    disp_text(window, 0, row, column - 2, is_marked(item) ? "*" : " ");
    disp_text_sz(window, is_current ? layout_of(kind).current_look : plain, row, column, items[item].text,
                 grid.cell_width);
}

void browser_screen::show() {
    grid.count = static_cast<int>(items.size());
    grid.current = std::max(std::min(grid.current, grid.count - 1), 0);
    if (drawn_page == no_page) show_frame();
    if (drawn_page != grid.first()) {
        disp_clear_area(window, grid.first_row, 0, grid.rows, window->width, di_clear_all);
        show_page_markers(window, grid);
        drawn_item = drawn_page = grid.first();
        for (int item = drawn_page; item < std::min(drawn_page + grid.page_size, grid.count); ++item)
            show_cell(item, false);
    }
    if (panel_is_stale) {
        clear_panel(window);
        informing ? s_help(window, kind) : s_comm(window, kind, dictionary);
    }
    if (items.empty()) return;
    if (informing) help_o(window, kind, dictionary.number(), current()->name);
    if (drawn_item != grid.current) show_cell(drawn_item, false);
    show_cell(drawn_item = grid.current, true);
}

// The buttons give way to the information panel, but their letters still work.
int browser_screen::read_key() {
    const scoped_value own_help(rethelp, true);
    const bool draw = std::exchange(panel_is_stale, false) && !informing;
    const int key = di_get_mode_or_letter(window, menu, draw, " oOkK");
    const bool is_button = key >= 0 && key < std::ssize(menu);
    panel_is_stale = informing && (is_button || key == di_key_mouse_moved);  // these draw a button
    if (is_button) return layout_of(kind).commands[key].command;
    if (key == 'o' || key == 'O') return find_command;
    if (key == 'k' || key == 'K') return keys_command;
    return key == di_key_close ? select_command : key;
}

int browser_screen::next_command(std::string_view hint) {
    for (;;) {
        show();
        if (!hint.empty() && !msgflag) info_str(hint);
        const int key = read_key();
        if (key == di_key_help) {
            informing = !informing;
            panel_is_stale = true;
        } else if (key == di_key_lookup) {
            if (mouse_o(window, grid)) return select_command;
        } else if (key == di_key_timeout) {
            return di_key_cancel;
        } else if (key == di_key_mouse_moved) {
            mouse_o(window, grid);
        } else if (!steer_grid(window, grid, key)) {
            return key;
        }
    }
}

void insert_walk::start() {
    new_enq = enquiry_age::insert_walk;
    read_from_target.clear();
    next = std::ranges::find_if(enq.fields, &enq_field::target);
}

void insert_walk::go_to(const enq_field& field) {
    next = std::ranges::find_if(enq.fields, [&](const enq_field& node) { return &node == &field; });
}

void insert_walk::skip() {
    if (new_enq == enquiry_age::insert_walk && next != enq.fields.end()) ++next;
}

bool insert_walk::is_over() const {
    return new_enq == enquiry_age::insert_walk && next == enq.fields.end();
}

}  // namespace zorenq
