// The buttons in a screen's window: its OPTIONs, and OK and Cancel on the workstation client.
#include "curses/curses.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/entry/cursor_movement.h"
#include "runtime/screens/entry/field_entry.h"
#include "runtime/screens/screen_state.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/options.h"

static op_link statement_list() {
    return table_get(scr->routine, screen_rec::s_detail);
}

static di_field* button_field(di_key key) {
    return scr->window ? find_field(scr->window, di_button_field, key, -1, -1) : nullptr;
}

static void clear_bits(di_field* button, std::uint32_t bits) {
    if (button) update_field(button, di_upd_clear_bits, bits, -1, -1, {});
}

void release_button(di_key key) {
    clear_bits(button_field(key), di_fld_button_states);
}

// --- OPTIONs ---

void unpress_screen_button() {
    scr->flags &= ~(frame_ok | frame_button_pressed);
    if (!scr->window) return;
    for (const auto& field : scr->window->fields) {
        // A button that is also hidden or disabled keeps its chosen mark, as its state then isn't
        // di_fld_chosen alone.
        const std::uint32_t state = field->flags & (di_fld_chosen | di_fld_hidden | di_fld_disabled);
        if (field->type == di_button_field && state == di_fld_chosen) clear_bits(field.get(), di_fld_chosen);
    }
}

// Runs the statements of the OPTION that the key names, or for key 0 of the one the mouse is on.
// `walk_ended` comes back both when there is no such option and when it has no statements, so a
// caller that must tell these apart passes `found`.
walk_stop do_screen_button(int key, bool as_entry, bool* found) {
    std::optional<only_mode> entry;
    // Held in an optional outside the condition, so that the mode lasts until the function
    // returns. Without a mode named "entry" none is set.
    if (const op_link mode = as_entry ? mode_named("entry") : 0) entry.emplace(mode);
    const op_link operation = key != 0 ? find_option(scr->routine, 0, key, true).operation
                                       : mouse_moved(scr->routine, statement_list(), 0, op_option);
    if (found) *found = operation != 0;
    if (operation == 0) return walk_ended;
    scr->flags |= frame_button_pressed;
    const op_link option = table_get(operation, op_stored_operands::record);
    // The record of an option may end before the place of its statements, which is read just where
    // the stored length goes beyond it.
    const bool has_statements = table_get(operation, op_stored_operands::length) > option_rec::statements.at;
    const walk_stop stop =
        has_statements ? proc_group(scr->routine, table_get(option, option_rec::statements), 0) : walk_ended;
    unpress_screen_button();
    return stop;
}

// --- OK and Cancel ---

namespace {

struct closing_button {
    di_key key;
    int from_centre;
    int label;
    std::uint8_t icon;
};

}  // namespace

constexpr closing_button closing_buttons[] = {{di_ok_button_key, -10, common_text::ok, 13},
                                              {di_cancel_button_key, 0, common_text::cancel, 14}};

static void create_button(const closing_button& button) {
    constexpr std::uint32_t style = 0x304000;
    constexpr int width = 8;
    const std::uint32_t prompt_row = table_get(scr->routine, screen_rec::s_prompt);
    di_window* const window = scr->window;
    // The prompt's row is turned into one inside the window: 20 with scr->row 1 and window->row 2
    // gives 18. Without a prompt it is the window's last row.
    const int row =
        prompt_row != 0 ? row_col_int(prompt_row) + scr->row - window->row - 1 : window->height - 1;
    // In a window 60 wide OK starts at 20 and Cancel at 30. One 16 wide gives -2 for OK, which is
    // raised to 0, and 8 for Cancel, so the two still don't overlap.
    di_field* const field = define_field(di_button_field, window, button.key, style, 1, width, row,
                                         std::max(window->width / 2 + button.from_centre, 0));
    if (!field) return;
    field->extra_byte = button.icon;
    activate_field(field, lang_trans(button.label));
}

// `ok_cancel_show` creates the buttons or frees them of all these states. Otherwise a change below
// 0 enables those that are disabled but not hidden, and one above 0 disables those that are
// neither. The result says whether anything was disabled, and so whether there is something to
// undo.
bool show_ok_cancel(int change) {
    bool disabled = false;
    for (const closing_button& button : closing_buttons) {
        di_field* const field = button_field(button.key);
        const std::uint32_t state = field ? field->flags & (di_fld_hidden | di_fld_disabled) : 0;
        if (!field) {
            if (change == ok_cancel_show && scr->window) create_button(button);
        } else if (change == ok_cancel_show || (change < 0 && state == di_fld_disabled)) {
            clear_bits(field, di_fld_hidden | di_fld_disabled | di_fld_button_states);
        } else if (change > 0 && state == 0) {
            update_field(field, 0, di_fld_disabled, -1, -1, {});
            disabled = true;
        }
    }
    return disabled;
}

// The input whose display field has the key, or for key 0 the first one.
static op_link input_with_key(di_key key) {
    for (const op_link operation : table_list(prg->table, statement_list(), op_record::next)) {
        if (!is_input_operation(table_get(operation, op_record::code))) continue;
        if (key == 0 || static_cast<di_key>(table_get(operation, op_stored_operands::record)) == key)
            return operation;
    }
    return 0;
}

// With a CONFIRM this is the input its record names, entered again as an optional one; without it,
// the current field.
static op_link input_before_buttons() {
    const op_link confirm = table_get(scr->routine, screen_rec::s_confirm);
    if (confirm == 0) return scr->field;
    const op_link last = table_get(table_get(confirm, op_confirm_operands::record), confirm_rec::input);
    if (last != 0) re_enter = re_enter_optional;
    return last;
}

static int wait_on_closing_button(di_key key) {
    if (di_field* const button = button_field(key)) activate_field(button, {}, 1);
    const scoped_value mouse(x_mouse_allowed, 1);
    const int answer = di_button(scr->window, key);
    release_button(key);
    return answer;
}

// The input that the key leads to from the buttons, or 0.
static op_link input_chosen(int key) {
    if (key == di_key_down) return input_with_key(0);
    if (key == di_key_up) return input_before_buttons();
    // An id of 0 must not get through, as input_with_key() would take it for the first input.
    const op_link input = key == di_key_field_clicked && x_field_id != 0 ? input_with_key(x_field_id) : 0;
    if (input != 0) scr->flags |= frame_by_mouse;
    return input;
}

walk_stop ok_cancel_step(bool ok_first, bool* clicked) {
    constexpr walk_stop ok = walk_ended, cancel = backed_out;
    // A finish already under way answers OK without asking. `frame_finishing` is used up by that,
    // while `frame_ok` stays until unpress_screen_button().
    if (scr->flags & (frame_finishing | frame_ok)) {
        scr->flags &= ~frame_finishing;
        return ok;
    }
    show_ok_cancel(ok_cancel_show);
    if (clicked) *clicked = false;
    for (bool on_ok = ok_first;;) {
        const int key = wait_on_closing_button(on_ok ? di_ok_button_key : di_cancel_button_key);
        const bool is_click = key == di_key_field_clicked;
        if (key == di_key_enter) return on_ok ? ok : cancel;
        if (key == di_key_close || (is_click && x_field_id == di_ok_button_key)) return ok;
        if (key == di_key_cancel || key == di_key_previous ||
            (is_click && x_field_id == di_cancel_button_key))
            return cancel;
        if (const op_link input = input_chosen(key)) {
            if (clicked) *clicked = is_click;
            return walk_stop(input);
        }
        // Keys that move between the buttons flip the choice; with two of them, forwards and
        // backwards come to the same. After other keys it waits again on the same button.
        on_ok ^= key == di_key_backspace || key == di_key_tab || key == ' ' || key == di_key_back_tab ||
                 key == di_key_left || key == di_key_right;
    }
}
