// Two panes: the enquiry's objects, and all fields of the current one with the selected ones marked. Every
// choice goes into the model at once.
#include "enquiry/builder/select_list/select_editor.h"

#include <algorithm>
#include <utility>

#include "enquiry/builder/browsers/browsers.h"
#include "enquiry/builder/forms/form_parts.h"
#include "enquiry/builder/program/program.h"
#include "enquiry/builder/select_list/object_views.h"
#include "enquiry/builder/select_list/select_questions.h"
#include "enquiry/builder/wizards/calculation_form.h"
#include "enquiry/common/picking/list_window.h"

namespace zorenq {

namespace {

// Lets the user choose fields in two panes, objects on the left and the current object's fields on
// the right. `run` draws, waits, and hands a button to `run_command` or any other key to `serve`,
// both of which act on the pane that has the focus. A choice first changes the model. Then either
// `mark_everywhere` adjusts the marks of the loaded entries, or `reload` builds them anew where
// entries may have come or gone. The caller learns whether anything changed.
constexpr int pane_row = 3, pane_lines = 15;
constexpr di_key objects_id = 1, fields_id = 2;

// In the order of the buttons in `select_list_menu`, because the index of a button arrives in
// `run_command` as one of these.
enum command { new_object, calculation, alias, validation, documentation, next_page, previous_page };

}  // namespace

static std::array<menu_button, 7> select_list_menu() {
    using text = builder_text;
    std::array menu{menu_entry(text::new_object, text::new_object_help, 19, 5),
                    menu_entry(text::calculation_command, text::calculation_help),
                    menu_entry(text::alias_command, text::alias_help),
                    menu_entry(text::validation_command, text::validation_help),
                    menu_entry(text::doc_command, text::doc_help),
                    menu_entry(text::next_screen_label, text::next_screen_help),
                    menu_entry(text::previous_screen_label, text::previous_screen_help)};
    return menu;
}

// Of an update or an insert the field itself belongs to the object that is changed: only its value goes.
static void remove_calculation(enq_field& field) {
    enq.kind == statement_kind::select ? remove_field(field) : deselect(field);
}

static bool modify_calculation(enq_field& field) {
    // When the name leads to this very node, the form is opened by name. Otherwise another field
    // has that name too, and the node itself must be passed.
    return other_field(getfield(field.name) == &field ? calculation_request{.fixed_name = field.name}
                                                      : calculation_request{.field = &field});
}

namespace {

// Works on entries loaded from the model, so whatever changes the model must bring them in step
// again. The line functions keep `this`, so an editor must stay where it was made: it may be
// neither copied nor moved.
class select_editor {
  public:
    select_editor(di_window* opened, std::vector<obj_fld_entry> loaded, std::optional<int> start);
    bool run();

  private:
    // Needs at least one entry, which the loop in `run` checks before each round.
    obj_fld_entry& entry() { return entries[objects.view.current]; }
    // Every loaded entry has at least one field, so index 0 is valid after a change of object.
    listed_field& field() { return entry().fields[fields.view.current]; }
    void draw();
    void draw_line(const list_review& pane, int row, int item, std::string_view text);
    void reload();
    bool click();
    void serve(int key);
    void run_command(int chosen);
    void mark_everywhere(const std::string& name, bool selected);
    void toggle();
    void change_calculation();

    di_window* window;
    std::vector<obj_fld_entry> entries;
    list_review objects{
        .view = {.row = pane_row, .column = 2, .lines = pane_lines}, .width = 25, .id = objects_id};
    list_review fields{
        .view = {.row = pane_row, .column = 37, .lines = pane_lines}, .width = 31, .id = fields_id};
    bool in_objects;
    // The answer of `run`. It is set with each reload or mark and not cleared again.
    bool has_changed = false;
};

}  // namespace

// A caller that names an object wants its fields, so a given `start` also puts the focus in the
// right pane.
select_editor::select_editor(di_window* opened, std::vector<obj_fld_entry> loaded, std::optional<int> start)
    : window(opened), entries(std::move(loaded)), in_objects(!start) {
    objects.view.current = start.value_or(0);
    // Looks into `entries` when a line is drawn, so it stays right after a reload has replaced
    // them.
    objects.line = [this](int row, int item) {
        if (item == no_item) return draw_line(objects, row, item, "");
        const obj_fld_entry& shown = entries[item];
        draw_line(objects, row, item, shown.name + (shown.object.empty() ? "" : " (" + shown.object + ')'));
    };
    fields.line = [this](int row, int item) {
        if (item == no_item) return draw_line(fields, row, item, "");
        const listed_field& shown = entry().fields[item];
        draw_line(fields, row, item, (shown.selected ? "* " : "  ") + shown.label());
    };
    // A rule on row 18, between the panes and the menu on row 19. It is drawn once, as the panes
    // clear only their own rows.
    disp_box(window, 0, pane_row + pane_lines, 0, 1, window->width);
}

void select_editor::draw_line(const list_review& pane, int row, int item, std::string_view text) {
    // The current object stays marked while its fields have the focus.
    const bool is_current = item == pane.view.current && (&pane == &objects || !in_objects);
    // Reverse for the current line of the pane with the focus, bold for the current object while
    // the fields have it, plain for the rest.
    const std::uint32_t look = !is_current                         ? 0
                               : (&pane == &objects) == in_objects ? current_item_look
                                                                   : di_fld_bold;
    disp_clear_area(window, row, pane.view.column, 1, pane.width, di_clear_all);
    disp_text_sz(window, look, row, pane.view.column, text, pane.width);
}

void select_editor::draw() {
    constexpr int caption_width = 10;
    const auto show_caption = [&](builder_text text, int column, bool has_focus) {
        disp_clear_area(window, 1, column, 1, caption_width, di_clear_all);
        disp_text_sz(window, has_focus ? di_fld_underline : di_fld_dim, 1, column, text_of(text),
                     caption_width);
    };
    show_caption(builder_text::objects_caption, 14, in_objects);
    show_caption(builder_text::fields_caption, 51, !in_objects);
    objects.count = static_cast<int>(entries.size());
    rev_listw(window, objects, true);
    // Counted anew for each drawing, since the fields belong to whichever object is current now.
    fields.count = static_cast<int>(entry().fields.size());
    rev_listw(window, fields, true);
}

void select_editor::reload() {
    has_changed = true;
    entries = load_obj_fld();
    // A star stands for all fields of all objects, and for nothing else.
    for (const obj_fld_entry& listed : entries)
        if (listed.holds_calculations || !std::ranges::all_of(listed.fields, &listed_field::selected))
            enq.all_fields = false;
    int& current = objects.view.current;
    // The cursor keeps its index, or moves to the last entry when the list became shorter. An
    // empty list gives 0, and `run` then ends.
    current = std::max(std::min(current, static_cast<int>(entries.size()) - 1), 0);
    // With 15 lines, entry 14 still shows the list from its top, while entry 20 gives 13 and so
    // stands in the middle.
    objects.view.top = current < pane_lines ? 0 : current - pane_lines / 2;
}

// True only for a click on a field. A click on an object moves the focus there, and one outside
// both lists leaves it alone.
bool select_editor::click() {
    const bool on_field = mouse_select(window, fields.view, fields.count, fields.width);
    if (on_field || mouse_select(window, objects.view, objects.count, objects.width)) in_objects = !on_field;
    return on_field;
}

// A name is one field, in whichever objects it stands.
void select_editor::mark_everywhere(const std::string& name, bool selected) {
    // Changes only the loaded entries: the model has the choice already, and the dictionary need
    // not be read again.
    for (obj_fld_entry& other : entries)
        for (listed_field& listed : other.fields)
            if (!other.holds_calculations && listed.name == name) listed.selected = selected;
    has_changed = true;
}

void select_editor::change_calculation() {
    // A statement that removes records offers no change of calculations here.
    if (enq.kind == statement_kind::remove) return;
    enq_field& node = *field().calculation;
    const calculation_choice choice = confirmyncm();
    if (choice == calculation_choice::remove) remove_calculation(node);
    // After a removal `node` must not be used any more; the test for it comes first, so
    // `modify_calculation` is not reached then.
    if (choice == calculation_choice::remove ||
        (choice == calculation_choice::modify && modify_calculation(node)))
        reload();
}

void select_editor::toggle() {
    if (entry().holds_calculations) return change_calculation();
    // Ordinary fields can be switched only in a select. Calculations were served above, for other
    // statements too.
    if (enq.kind != statement_kind::select) return;
    const std::string name = field().name;
    if (field().selected) {
        enq.all_fields = false;
        // Takes out every occurrence and every qualified copy of the name, but leaves inputs and
        // calculations that share it.
        for (enq_field& node : enq.fields)
            if (node.name == name && !node.is_input() && !node.is_calculation()) deselect(node);
        return mark_everywhere(name, false);
    }
    // Without an alias the bare name is enough. With one the user is asked, and may make a
    // calculation instead, which needs a reload because it can add an entry.
    if (entry().object.empty()) {
        add_field(name, {}, true);
        return mark_everywhere(name, true);
    }
    const alias_choice choice = ask_calc(name, entry().name);
    if (choice == alias_choice::calculation) reload();
    if (choice == alias_choice::field) mark_everywhere(name, true);
}

void select_editor::run_command(int chosen) {
    switch (chosen) {
        case calculation:
            // Among the calculations the name of the current one is proposed; from an ordinary
            // object the form starts without a name.
            if (other_field({.default_name = entry().holds_calculations ? field().name : ""})) reload();
            break;
        case new_object:
        case alias:
            view(view_start::last_place, chosen == alias ? view_mode::aliases : view_mode::fields);
            // The browser changes the model by itself and tells so through `viewchange`.
            if (viewchange) reload();
            break;
        case validation:
        case documentation:
            // With the focus on the objects both commands show the object. An alias is replaced by
            // the object it stands for.
            if (in_objects)
                show_val(documentation_kind::object, entry().object.empty() ? entry().name : entry().object);
            else
                show_val(chosen == validation ? documentation_kind::validations : documentation_kind::field,
                         field().name);
            break;
        // The two page buttons act as the keys of the same purpose, so they scroll the pane that
        // has the focus.
        default: serve(chosen == next_page ? di_key_finish : di_key_previous);
    }
}

void select_editor::serve(int key) {
    switch (key) {
        case di_key_left: in_objects = true; break;
        case di_key_right: in_objects = false; break;
        case di_key_mouse_select: click(); break;
        case di_key_lookup:
            // The click has already moved the cursor to the field, so `toggle` works on the one
            // under the mouse.
            if (click()) toggle();
            break;
        case di_key_close:
            if (!in_objects) toggle();
            break;
        default:
            // The focus goes to the pane whose bar was used, so that the right list is scrolled.
            if (key == di_key_scroll_bar) in_objects = x_field_id == objects_id;
            list_review& pane = in_objects ? objects : fields;
            scroll_list(pane.view, pane.count, key);
    }
}

bool select_editor::run() {
    auto menu = select_list_menu();
    // Tested before each round, since a reload can leave no entries, and drawing needs a current
    // one.
    while (!entries.empty()) {
        draw();
        const int object = objects.view.current;
        const int key = di_get_mode_arrow(window, menu, 0, true, 0);
        if (key == di_key_cancel) return has_changed;
        // Buttons come as indices from 0, keys as negative numbers.
        key >= 0 ? run_command(key) : serve(key);
        // The old cursor could lie beyond the fields of another object, so both it and the top of
        // the list start again.
        if (objects.view.current != object) fields.view.current = fields.view.top = 0;
    }
    // The two texts tell an enquiry that lost its objects here from one that had none to show.
    tell_user(has_changed ? builder_text::no_object_selected : builder_text::no_objects);
    return has_changed;
}

bool sel_obj_fld(std::string_view name, std::string_view object) {
    std::vector<obj_fld_entry> entries = load_obj_fld();
    std::optional<int> start;
    if (!name.empty()) {
        // Both must match, since one object can stand in the enquiry under several aliases.
        const auto found = std::ranges::find_if(entries, [&](const obj_fld_entry& entry) {
            return entry.name == name && entry.object == object;
        });
        if (found == entries.end()) {
            tell_user(builder_text::alias_mismatched);
            return false;
        }
        start = static_cast<int>(found - entries.begin());
    }
    const window_owner window = open_builder_window(20, 71, 2, 4);
    // Without a window the editor is not made, and the answer is false, as for no change.
    return window && select_editor(window.get(), std::move(entries), start).run();
}

}  // namespace zorenq
