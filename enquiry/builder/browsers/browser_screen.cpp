// The titles, cells, panels and commands of both browsers.
#include <algorithm>

#include "enquiry/builder/browsers/browser_parts.h"
#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/program/program.h"

namespace zorenq {

namespace {

// The place of an entry in its table is also its place in the menu, so command_of can look up a
// chosen menu item by its index.
struct command_entry {
    int command;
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
// In the order of the browsed enumeration, whose value layout_of uses as the index.
constexpr screen_layout layouts[] = {
    {builder_text::objects_title, 23, 25, current_item_look, object_commands},
    {builder_text::fields_title, 18, 21, di_fld_left | di_fld_underline, field_commands},
};
// The subject is cut before this column, which leaves 68 - 25 = 43 columns for objects and 68 - 21
// = 47 for fields.
constexpr int subject_end = 68;

}  // namespace

static const screen_layout& layout_of(browsed kind) {
    return layouts[static_cast<int>(kind)];
}

// The dictionary is kept as a reference and has to outlive the screen.
browser_screen::browser_screen(di_window* in, browsed what, const browsed_dictionary& source)
    : pick_screen(in), dictionary(source), kind(what) {
    for (const command_entry& entry : layout_of(kind).commands)
        menu.push_back({.label_number = static_cast<int>(entry.label)});
    further_letters = " oOkK";
}

// The pointer leads into items and is no longer valid once they are changed.
const browser_item* browser_screen::current() const {
    return items.empty() ? nullptr : &items[grid.current];
}

void browser_screen::show_title() {
    const screen_layout& layout = layout_of(kind);
    disp_text(window, title_look, 0, 1, text_of(layout.title));
    disp_text(window, 0, 0, layout.dash_column, "-");
    disp_text_sz(window, 0, 0, layout.subject_column, subject, subject_end - layout.subject_column);
}

// The mark stands two columns left of the cell. A blank is drawn for an unmarked item so that an
// earlier star goes away. is_marked has to be set before the first cell is shown, as calling an
// empty function throws.
void browser_screen::show_cell(int item, bool is_current) {
    const int row = grid.row_of(item), column = grid.column_of(item);
    const std::uint32_t plain = di_fld_left | (items[item].is_key ? di_fld_dim : 0);
    disp_text(window, 0, row, column - 2, is_marked(item) ? "*" : " ");
    disp_text_sz(window, is_current ? layout_of(kind).current_look : plain, row, column, items[item].text,
                 grid.cell_width);
}

void browser_screen::show_panel(bool informing) {
    clear_panel(window);
    informing ? s_help(window, kind) : s_comm(window, kind, dictionary);
}

void browser_screen::show_information(int item) {
    help_o(window, kind, dictionary.number(), items[item].name);
}

// A key below the menu's size is a menu position: 2 is the calculation for objects but the
// validations for fields. Other keys, such as skip_field_key, are returned unchanged.
int browser_screen::command_of(int key) const {
    if (key < std::ssize(menu)) return layout_of(kind).commands[key].command;
    if (key == 'o' || key == 'O') return find_command;
    if (key == 'k' || key == 'K') return keys_command;
    return key;
}

// Stops at the first field that has a target. With none, next is the end and the walk is over at
// once.
void insert_walk::start() {
    new_enq = enquiry_age::insert_walk;
    read_from_target.clear();
    next = std::ranges::find_if(enq.fields, &enq_field::target);
}

// Compares addresses, so the argument must be the element of enq.fields itself. A copy would be
// found nowhere and end the walk.
void insert_walk::go_to(const enq_field& field) {
    next = std::ranges::find_if(enq.fields, [&](const enq_field& node) { return &node == &field; });
}

void insert_walk::skip() {
    if (new_enq == enquiry_age::insert_walk && next != enq.fields.end()) ++next;
}

// The end alone is not enough, as next also has that value before a walk has begun.
bool insert_walk::is_over() const {
    return new_enq == enquiry_age::insert_walk && next == enq.fields.end();
}

}  // namespace zorenq
