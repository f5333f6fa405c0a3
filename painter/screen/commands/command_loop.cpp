// The paint run: reads a key at the cursor, carries out its command, and brings the display up to date.
#include <algorithm>
#include <cstring>
#include <utility>

#include "curses/curses.h"
#include "display/process/editor.h"
#include "lib/scoped_value.h"
#include "painter/common/canvas_keys.h"
#include "painter/screen/browsers/browsers.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/commands/commands.h"
#include "painter/screen/editors/editors.h"
#include "painter/screen/model/messages.h"
#include "painter/screen/reading/parser.h"

namespace painter::screen {

using painter::atext;

// Holds one step only. undo_command empties it, so a second U in a row does nothing.
static std::optional<painter::line_store> undo;  // the text before the latest command that changed it
// do_paint puts it back to 1 before each key; only a count typed in front of a command makes it
// larger.
static int repeat;                               // the count before the command's key

static int curr_mode() {
    return cell_at_cursor().kind;
}

static bool in_menu() {
    return curr_scr->kind & menu_unit;
}

static int read_key(painter::key_reader reader = di_input_char) {
    return painter::read_key_at(full_win, cursor.row, cursor.col, reader);
}

static void refuse_position() {
    cmessage(screen_text::invalid_position);
}

// For the commands that take their key twice.
static bool is_repeated(int key) {
    // A key code such as cancel drops the command without a word; only a different character gets
    // the message.
    const int again = read_key();
    if (again > 0 && again != key) cmessage(screen_text::unknown_command);
    return again == key;
}

// --- commands whose meaning depends on what is at the cursor ---

static void text_command() {
    if (curr_mode() != no_object && curr_mode() != line_object) return refuse_position();
    insert_option(curr_mode() == line_object);
}

static void x_command() {
    // On a text x edits the text, while anywhere else but on a prompt it removes columns from the
    // cursor on.
    if (curr_mode() != line_object && curr_mode() != prompt_object) return delete_columns(repeat);
    insert_option(true);
    clrs = true;
}

static void attribute_command() {
    curr_mode() == line_object ? line_attr() : refuse_position();
}

static void box_command() {
    if (trans_lang_flag) return;
    // Comes before the test of the position, because second_cor judges by itself whether the other
    // corner may lie there.
    if (pending.step == next_step::second_corner) return second_cor();
    curr_mode() == no_object || curr_mode() == box_object ? add_box() : refuse_position();
}

static void delete_command() {
    if (!is_repeated('d')) return;
    if (curr_mode() == no_object) return refuse_position();
    delete_object(cell_at_cursor());
}

static void expression_command() {
    if (curr_mode() == expression_object) return mod_expr();
    curr_mode() == no_object ? add_expr() : refuse_position();
}

static void field_command() {
    // The order of the tests matters: a field that exists can be changed in any unit, and only
    // adding one is refused in a menu.
    if (curr_mode() == field_object) return mod_field();
    if (in_menu()) return cmessage(screen_text::no_fields_in_menu);
    if (curr_mode() != no_object) return refuse_position();
    get_a_field();
    clrs = true;
}

static void option_command() {
    if (curr_mode() == option_object) return mod_opt();
    if (!in_menu()) return cmessage(screen_text::no_options_in_screen);
    curr_mode() == no_object ? add_opt() : refuse_position();
}

static void swap_command() {
    if (curr_mode() == no_object || curr_mode() == box_object) return refuse_position();
    // Both steps need an object under the cursor, so the test above holds for the first and the
    // second s alike.
    pending.step == next_step::swap ? put_swap() : get_swap();
}

static void transfer_command() {
    if (trans_lang_flag) return;
    // The waiting step is looked at before the cell, since an object or a corner may be put down
    // where nothing stands. The steps of a block go to do_block, and only a fresh t has to hit
    // something.
    if (pending.step == next_step::put_object) return put_trans();
    if (pending.step == next_step::new_corner) return new_cor();
    if (pending.step != next_step::none) return do_block();
    if (curr_mode() == no_object) return refuse_position();
    curr_mode() == box_object ? tran_box() : get_trans();
}

// It doesn't start a block while something else is in the air.
static void block_command() {
    const bool carrying = pending.step == next_step::put_object || pending.step == next_step::new_corner;
    carrying ? transfer_command() : do_block();
}

static void help_text_command() {
    if (curr_mode() == field_object) return field_help_option();
    curr_mode() == option_object ? menu_help_option() : refuse_position();
}

static void translate_command() {
    if (!trans_lang_flag) return;
    // Only an object with a text item can be translated, so a box or an empty cell is refused
    // here.
    if (!painted.text_item(cell_at_cursor())) return refuse_position();
    if (language_option()) clrs = true;
}

static void rotate_command() {
    if (trans_lang_flag) return;
    rotate_field(cursor.row, cursor.col);
    clrs = true;
}

// --- commands on the text ---

static void take_text(painter::line_store text) {
    // The parsed objects describe the old text, so the unit is read again at once, before another
    // command can use them.
    atext = std::move(text);
    read_unit_again(painter::error_reports::acknowledged);
    changed = true;
}

// Hands the statements of the object at the cursor to the editor, or all the text. What comes back is kept.
static void edit_stat() {
    // Starts as the whole text. With an object at the cursor it is narrowed to the lines from
    // st_line to end_edit(), which are used only after find has succeeded.
    painter::text_span lines{{}, atext.end()};
    if (const canvas_cell object = cell_at_cursor()) {
        if (!find(object)) return;
        lines = {{st_line, 0}, {end_edit(), 0}};
    }
    const edit_result edited = edit_text(atext.text(lines), ".spl");
    // Set ahead of the error returns, because the editor may have written over the display even
    // when its file could not be read back.
    clrs = true;
    using enum edit_status;
    if (edited.status == not_written || edited.status == not_read) {
        const auto failure = edited.status == not_written ? screen_text::cannot_open_editor_file
                                                          : screen_text::cannot_reopen_editor_file;
        return cmessage(std::string(text_of(failure)) + " '" + edited.path + "' - " +
                        strerror(edited.reason));
    }
    if (edited.status != unchanged) {
        // The edited lines are spliced into a copy, and atext is replaced in one go by take_text.
        painter::line_store text = atext;
        text.splice(lines, edited.text);
        take_text(std::move(text));
    }
    cmessage("   ");  // the user says when he is back from his editor
}

static void undo_command() {
    // The copy is taken out of `undo` as it is used. There is no redo: the text that U replaces
    // isn't kept.
    if (undo) take_text(*std::exchange(undo, std::nullopt));
}

namespace {

// Each character of `keys` is a key of its own that starts `run`.
struct command {
    std::string_view keys;
    void (*run)();
};
// Upper and lower case are separate keys: O opens rows at the cursor and o below it. The lambdas
// capture nothing, so they fit a plain function pointer and read `repeat` and the cursor when they
// run.
constexpr command commands[] = {
    {"hH", leftarrow},
    {"lL", rightarrow},
    {"jJ", downarrow},
    {"kK", uparrow},
    {"nN", [] { next_prev(1); }},
    {"p", [] { next_prev(-1); }},
    {" ", [] { insert_columns(repeat); }},
    {"xX", x_command},
    {"Iicr", text_command},
    {"O", [] { ins_line(cursor.row, repeat); }},
    {"o", [] { ins_line(cursor.row + 1, repeat); }},
    {"R", [] { remline(repeat); }},
    {"Aa", attribute_command},
    {"Bb", box_command},
    {"C", paint_conf},
    {"d", delete_command},
    {"e", expression_command},
    {"E", edit_stat},
    {"fF", field_command},
    {"gG", rotate_command},
    {"mM", option_command},
    {"P", change_option},
    {"qQ", [] { read_unit_again(); }},
    {"s", swap_command},
    {"S", showtext},
    {"t", transfer_command},
    {"T", block_command},
    {"u", help_text_command},
    {"U", undo_command},
    {"v", toggle_translation_view},
    {"W", change_wide},
    {"y", translate_command},
};

}  // namespace

static void run_command(int key) {
    const auto found =
        std::ranges::find_if(commands, [key](const command& each) { return is_one_of(key, each.keys); });
    if (found == std::end(commands)) return cmessage(screen_text::unknown_command);
    // Moves don't touch the text, so they skip the copy and leave a message standing. U has to
    // leave here too: below, the text it has just replaced would be stored as the new undo copy,
    // and a second U would bring it back.
    if (is_one_of(key, "hHjJkKlLnNpU")) return found->run();
    if (!is_one_of(key, "aAd")) clrmsg();  // forms have their own use for the line
    painter::line_store before = atext;
    found->run();
    // Comparing the texts means that a refused or cancelled command leaves the older copy in
    // place. After O, dd and a few moves, U brings back the deleted object but keeps the opened
    // row.
    if (before != atext) undo = std::move(before);
    remode = recomm = true;
}

// --- keys ---

// While a command waits for its next step, the cursor moves and nothing else happens.
static void pending_key(int key) {
    // Of the capitals only N and P still move here, and P counts as p because its own command
    // would change the view. U is refused like any other command, so the object remembered in
    // `pending` still matches the text.
    if (is_one_of(key, "hjklnNpP")) return run_command(key == 'P' ? 'p' : key);
    const auto allow = [key](std::string_view keys, screen_text otherwise) {
        is_one_of(key, keys) ? run_command(key) : cmessage(otherwise);
    };
    // The key that began the command is the one that carries it on; the others get the message for
    // that step.
    switch (pending.step) {
        case next_step::swap: return allow("s", screen_text::invalid_in_swap);
        case next_step::second_corner: return allow("bB", screen_text::invalid_adding_box);
        default: return allow("tT", screen_text::invalid_in_transfer);
    }
}

static void character_key(int key) {
    // Tested before the digits, so no count can be typed while a step is pending.
    if (pending.step != next_step::none) return pending_key(key);
    // The text commands don't fit a menu option. After the message the key is turned into m, which
    // opens the option for changing.
    if (curr_mode() == option_object && is_one_of(key, "cirx")) {
        cmessage(screen_text::invalid_for_options);
        key = 'm';
    } else if (is_one_of(key, "123456789")) {
        // Reads on until the count ends, and returns the key behind it. For "12x" `repeat` becomes
        // 12 and the key x.
        key = painter::getrepeat(key, repeat, [] { return read_key(); });
        // Only these keys may follow a count, so "12a" is refused as unknown rather than run once.
        if (!is_one_of(key, " OXox")) return cmessage(screen_text::unknown_command);
    }
    run_command(key);
}

static void double_click() {
    // A double click stands for the key that changes the object. Kinds without an entry, such as a
    // box, only get the cursor.
    constexpr std::pair<object_kind, char> change_keys[] = {{field_object, 'f'},
                                                            {expression_object, 'e'},
                                                            {option_object, 'm'},
                                                            {line_object, 'x'},
                                                            {confirm_object, 'C'}};
    if (!mouse_move()) return;
    // Taken once before the loop: the command may alter what is at the cursor, and a later pair
    // could then match as well.
    const int clicked = curr_mode();
    for (const auto& [kind, key] : change_keys)
        if (kind == clicked) character_key(key);
}

static void cursor_key(int key) {
    switch (key) {
        case di_key_up: return uparrow();
        case di_key_down: return downarrow();
        case di_key_right: return rightarrow();
        case di_key_left: return leftarrow();
        case di_key_mouse_moved:
        case di_key_mouse_select:
        case di_key_field_clicked: mouse_move(); return;
        case di_key_lookup: return double_click();
        // Enter arrives here, and so does every other key that do_paint passes on without a case
        // of its own.
        default: return newline();
    }
}

// An object or a corner that was picked up must be put down again.
static bool cancels_pending(int key) {
    using enum next_step;
    // False makes do_paint return, which leads on to the question whether to save.
    if (key != di_key_cancel && key != di_key_previous) return false;
    if (pending.step == none || pending.step == put_object || pending.step == new_corner) return false;
    // These steps have only remembered places so far, so forgetting them is enough and the text
    // needs no repair.
    pending = {};
    return remode = recomm = true;
}

// Help is given from here, so that the lines below the canvas come back afterwards.
static int read_command_key() {
    const scoped_value help_comes_here(return_help_key, true);
    for (;;) {
        mode();
        const int key = read_key([](di_window* window) { return di_button(window, 0); });
        if (key != di_key_help) return key;
        clrmsg();
        give_help();
        // Going round again calls mode() before the next key, which brings the two lines back
        // after the help.
        disp_refresh_all(0);
    }
}

// True after ZZ, false after a key that leaves.
static bool do_paint() {
    const scoped_value mouse(x_mouse_allowed, true);
    for (remode = recomm = true;;) {
        if (clrs) show_scr();
        repeat = 1;
        const int key = read_command_key();
        // While a step is pending Z is no way out; it falls through to character_key and is
        // refused there.
        if (key == 'Z' && pending.step == next_step::none) {
            if (is_repeated(key)) return true;
        } else if (key > 0) {
            character_key(key);
        } else if (key == di_key_enter || key < di_key_command) {
            cursor_key(key);
        } else if (!cancels_pending(key)) {
            return false;
        }
    }
}

static paint_result paint_until_answered() {
    for (;;) {
        const bool save_at_once = do_paint();
        clrmsg();
        // Comes first, so ZZ on an unchanged unit also ends as `discard`, and nobody is asked when
        // there is nothing to save or the run must be backed out.
        if (!changed || must_backout) return paint_result::discard;
        if (save_at_once) return paint_result::save;
        // No answer means back to the canvas, with the text, the cursor and the undo copy as they
        // were.
        if (const std::optional<paint_result> answer = ask_to_save()) return *answer;
    }
}

paint_result paint(bool resume) {
    // Done for a resumed run too: the unit is read again below, and a remembered object would
    // belong to the earlier reading.
    pending = {};
    if (resume) {
        read_unit_again();
    } else {
        cursor = {};
        changed = trans_lang_flag = false;
        undo.reset();
    }
    clrs = true;
    const paint_result result = paint_until_answered();
    leave_translation_view();
    return result;
}

}  // namespace painter::screen
