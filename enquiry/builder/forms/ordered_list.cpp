// Two panes: on the left the selected fields, which are put into the list or taken out; on the right the
// list, through which an insertion point moves.
#include "enquiry/builder/forms/ordered_list.h"

#include <algorithm>
#include <utility>

#include "curses/curses.h"
#include "enquiry/builder/forms/form_parts.h"
#include "enquiry/builder/model/reader.h"
#include "enquiry/builder/model/writer.h"
#include "enquiry/common/picking/list_window.h"
#include "lib/text.h"

namespace zorenq {

namespace {

using enum builder_text;

constexpr int pane_row = 5, pane_lines = 13, pane_width = 32, left_pane = 2, right_pane = 37;

struct list_texts {
    builder_text heading;
    int heading_column;
    builder_text caption;
    int caption_column;
};
// Indexed by list_kind, so the rows must keep the order of that enum. Breaks have no heading here,
// as show_frame builds theirs from the subtotal's name.
constexpr list_texts texts_by_kind[] = {
    {group_by_heading, 31, group_by_caption, 49},       {order_by_heading, 29, order_by_caption, 49},
    {field_order_heading, 25, field_order_caption, 47}, {unique_heading, 24, unique_caption, 48},
    {page_break_heading, 28, page_break_caption, 49},   {{}, 0, break_caption, 49},
};

}  // namespace

// The list section knows its fields by their names alone.
static bool takes_prefixes(list_kind kind) {
    return kind == list_kind::group_by || kind == list_kind::order_by;
}

// The clauses of an insert name the items of its select part, not their targets. A value that was picked
// since the last reading has no item yet; its target stands for it when both have one name.
static enq_field* item_for(enq_field& target) {
    // A value of one line without a calculation name is taken as the name of an item; otherwise
    // the calculation name is looked up. A target with neither an item nor a value of its own name
    // gives null and is not offered.
    const bool is_plain = target.calculation_name.empty() && target.expression.size() == 1;
    const std::string name(is_plain ? trimmed(target.expression[0])
                                    : std::string_view(target.calculation_name));
    if (enq_field* const item = getfield(name, enq.selfields)) return item;
    return name == target.name ? &target : nullptr;
}

static std::vector<enq_field*> offered_fields(list_kind kind) {
    std::vector<enq_field*> offered;
    for (enq_field& node : enq.fields) {
        // In an insert, a selected target is replaced by the item that gives its value, as that is
        // what the clauses must name.
        enq_field* const named = node.target && node.selected ? item_for(node) : &node;
        if (!named) continue;
        enq_field& field = *named;
        // Arrays are left out, so the result can be empty although fields are selected;
        // mod_ordlist has a message for that.
        if (!field.selected || field.is_unnamed() || field.occurrences > 1) continue;
        // Where prefixes are not written, two fields of one name could not be told apart, so only
        // the first is offered.
        if (takes_prefixes(kind) || std::ranges::count(offered, field.name, &enq_field::name) == 0)
            offered.push_back(&field);
    }
    return offered;
}

namespace {

// `list` is the caller's own, so every change takes effect at once and leaving the editor undoes
// nothing. The entries point at the enquiry's fields, and the sort direction is stored in the
// field, not in the entry.
struct list_editor {
    di_window* window;
    list_kind kind;
    field_refs& list;
    std::vector<enq_field*> offered;
    list_window left{.row = pane_row, .column = left_pane, .lines = pane_lines};
    list_window right{
        .row = pane_row, .column = right_pane, .lines = pane_lines};  // current: the insertion point
    bool on_right = false;

    int left_count() const { return static_cast<int>(offered.size()); }
    // The insertion point takes a line of its own: a list of three entries fills four lines, and
    // right.current runs from 0 to 3.
    int right_count() const { return static_cast<int>(list.size()) + 1; }
    field_refs::iterator place_of(const enq_field& field) const;
    std::string name_of(const enq_field& field) const;
    void show_line(int row, int column, std::string_view text, bool is_current) const;
    void draw();
    bool click();
    bool ask_direction(enq_field& field, int column) const;
    void toggle(bool by_mouse);
    void run();
};

}  // namespace

// An insert may hold both an item and a target for one name.
field_refs::iterator list_editor::place_of(const enq_field& field) const {
    // For GROUP BY and ORDER BY outside an insert only the very same field counts, so columns of
    // one name from two objects can both be in the list.
    const bool by_name = enq.kind == statement_kind::insert || !takes_prefixes(kind);
    return std::ranges::find_if(list, [&](const enq_field_ref& entry) {
        return entry.field == &field || (by_name && entry.field->name == field.name);
    });
}

std::string list_editor::name_of(const enq_field& field) const {
    const bool prefixed = takes_prefixes(kind) && !field.alias_qualifier.empty();
    return (prefixed ? field.alias_qualifier + '.' : "") + shown_name(field);
}

void list_editor::show_line(int row, int column, std::string_view text, bool is_current) const {
    // Clears the whole width first, so that a shorter text leaves nothing of the longer one before
    // it.
    disp_clear_area(window, row, column, 1, pane_width, di_clear_all);
    if (!text.empty())
        disp_text_sz(window, is_current ? current_item_look : 0, row, column, text, pane_width);
}

void list_editor::draw() {
    disp_listw(left, left_count(), true, [&](int row, int item) {
        if (item == no_item) return show_line(row, left_pane, {}, false);
        // The star marks fields that are already in the list, which toggle would take out.
        const char mark = place_of(*offered[item]) != list.end() ? '*' : ' ';
        show_line(row, left_pane, mark + name_of(*offered[item]), !on_right && item == left.current);
    });
    disp_listw(right, right_count(), true, [&](int row, int item) {
        if (item == no_item) return show_line(row, right_pane, {}, false);
        if (item == right.current) return show_line(row, right_pane, text_of(insertion_point), on_right);
        const enq_field& field = *list[item - (item > right.current)].field;
        std::string text = name_of(field);
        if (kind == list_kind::order_by) {
            // Pads or cuts the name to 30 characters, so that the direction always stands in the
            // last column of the pane.
            text.resize(pane_width - 2, ' ');
            text += field.descending ? " D" : " A";
        }
        show_line(row, right_pane, text, false);
    });
}

// Moves to the clicked line and makes its pane the active one. False, with the active pane
// unchanged, when neither pane was hit.
bool list_editor::click() {
    const bool hit_left = mouse_select(window, left, left_count(), pane_width);
    if (!hit_left && !mouse_select(window, right, right_count(), pane_width)) return false;
    on_right = !hit_left;
    return true;
}

// False when the user has cancelled.
bool list_editor::ask_direction(enq_field& field, int column) const {
    constexpr int width = 9;
    const int row = window->row + pane_row + left.current - left.top;
    const window_owner box = open_builder_window(2, width, row, column);
    // Without a box the field still goes into the list, with the direction it already had.
    if (!box) return true;
    enum { ascending, descending };
    std::array options{menu_entry(ascend, ascend_help, 0, 1), menu_entry(descend, descend_help, 1, 1)};
    const int choice = di_get_option(box.get(), options, ascending, true, 0);
    if (choice >= 0) field.descending = choice == descending;
    return choice >= 0;
}

// Puts the current field of the left pane in at the insertion point, or takes it out if it is
// there already. On the right nothing happens: entries are removed through their field on the
// left.
void list_editor::toggle(bool by_mouse) {
    if (on_right) return;
    enq_field& field = *offered[left.current];
    if (const auto place = place_of(field); place != list.end()) {
        // Keeps the point between the same neighbours when an entry before it goes: with the point
        // at 3, removing entry 1 moves it to 2. An entry at or behind the point leaves it where it
        // is.
        if (place - list.begin() < right.current) right.current--;
        list.erase(place);
        return;
    }
    if (kind == list_kind::group_by && words_in(field.expression).has_aggregate)
        return tell_user(no_group_of_aggregate);
    if (kind == list_kind::order_by && enq.format != output_format::list && needs_list_to_sort({&field}))
        return tell_user(only_lists_sort_so);
    // Three columns past the name's length, beside the text: with the window at column 4 and a
    // name of six characters, column 15. After a mouse selection the box opens at the pointer's
    // column instead.
    const int beside_name = window->col + left_pane + static_cast<int>(name_of(field).size()) + 3;
    if (kind == list_kind::order_by && !ask_direction(field, by_mouse ? x_mouse_col : beside_name)) return;
    // The point moves behind the new entry, so fields picked one after another stand in the order
    // of picking.
    list.insert(list.begin() + right.current++, {.field = &field});
}

void list_editor::run() {
    enum { next_page, previous_page };
    std::array buttons{menu_entry(builder_text::next_screen_label, next_screen_help, 20),
                       menu_entry(builder_text::previous_screen_label, previous_screen_help, 20)};
    center_menu(window, buttons, 0);
    // Starts behind the last entry, so that new fields are added at the end unless the user moves
    // the point.
    right.current = right_count() - 1;
    for (;;) {
        draw();
        int key = di_get_mode_arrow(window, buttons, 0, true, 0);
        // A result from 0 up is a button. The two buttons are turned into the paging keys, which
        // scroll_list handles like any other movement.
        if (key >= 0) key = key == next_page ? di_key_finish : di_key_previous;
        switch (key) {
            // The only way out; the list already holds what was done.
            case di_key_cancel: return;
            case di_key_left: on_right = false; break;
            case di_key_right: on_right = true; break;
            case di_key_close: toggle(false); break;
            case di_key_mouse_select: click(); break;
            // Selects and toggles in one step, but only when the click hit a line, as the current
            // field would be toggled otherwise.
            case di_key_lookup:
                if (click()) toggle(true);
                break;
            default: scroll_list(on_right ? right : left, on_right ? right_count() : left_count(), key);
        }
    }
}

static bool check_fld_list(const field_list& fields) {
    // True for an empty list as well, which therefore gets the message too.
    if (!std::ranges::all_of(fields, &enq_field::is_unnamed)) return true;
    tell_user(only_expressions);
    return false;
}

static void show_frame(di_window* window, list_kind kind, std::string_view subtotal) {
    const list_texts& texts = texts_by_kind[static_cast<int>(kind)];
    if (kind == list_kind::breaks)
        show_centred(window, title_look, 1, "Subtotal on " + std::string(subtotal));
    else
        show_heading(window, texts.heading_column, texts.heading);
    show_prompt(window, 3, 10, selected_fields_caption);
    show_prompt(window, 3, texts.caption_column, texts.caption);
    // The frame lies one cell outside each pane, hence the two extra rows and columns.
    for (const int column : {left_pane, right_pane})
        disp_box(window, 0, pane_row - 1, column - 1, pane_lines + 2, pane_width + 2);
}

void mod_ordlist(list_kind kind, field_refs& list, std::string_view subtotal) {
    if (!check_fld_list(enq.kind == statement_kind::insert ? enq.selfields : enq.fields)) return;
    // Expressions without a name cannot be listed, so with nothing else selected there is no
    // editor to open.
    if (std::ranges::none_of(enq.fields,
                             [](const enq_field& field) { return field.selected && !field.is_unnamed(); }))
        return;
    std::vector<enq_field*> offered = offered_fields(kind);
    // list_editor relies on at least one offered field, as toggle takes the current one without a
    // test.
    if (offered.empty()) return tell_user(no_array_elements);
    const window_owner window = open_builder_window(21, 73, 2, 4);
    if (!window) return;
    show_frame(window.get(), kind, subtotal);
    list_editor{window.get(), kind, list, std::move(offered)}.run();
}

}  // namespace zorenq
