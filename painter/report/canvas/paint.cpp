// Reads one key after the other on the canvas and gives each to its command.
#include "painter/report/canvas/paint.h"

#include <algorithm>
#include <optional>
#include <string_view>

#include "curses/curses.h"
#include "lib/scoped_value.h"
#include "painter/common/canvas_keys.h"
#include "painter/report/canvas/canvas.h"
#include "painter/report/canvas/commands.h"
#include "painter/report/canvas/view.h"
#include "painter/report/dialogs/dialogs.h"
#include "painter/report/editing/literals.h"
#include "painter/report/editing/rows.h"

namespace painter::report {

namespace {

// What `do_paint` hands to `paint_until_answered`, which turns it into the caller's answer, with
// or without the question about saving.
enum class ending { leave, save_at_once, relay, other_width };

}  // namespace

// It stands outside `do_paint` because the table's commands are plain function pointers that get
// only a repeat count and return nothing.
static std::optional<ending> ended;  // set by the command that ends the loop

// The cursor is kept in canvas coordinates and the window wants its own: row 30 in a view that
// begins at row 23 is window row 7.
static int read_key() {
    return read_key_at(session.window, session.row - session.from_row, session.col - session.from_col);
}

// --- commands that change no text ---

// The second key of dd or ZZ.
static bool is_followed_by(std::string_view keys) {
    // Only a wrong character gets the message. A special key, which isn't positive, drops the
    // first key silently and isn't carried out itself.
    const int key = read_key();
    if (key > 0 && !is_one_of(key, keys)) cmessage(pnt_text::unknown_command);
    return is_one_of(key, keys);
}

// From inside the view this jumps to its edge. When the cursor is there already, the plain arrow
// decides what comes next.
static void to_left_edge() {
    session.col > view_left() ? void(session.col = view_left()) : leftarrow();
}

static void to_right_edge() {
    session.col < view_right() ? void(session.col = view_right()) : rightarrow();
}

static void next_of_overlaid() {
    if (!is_item(cell_at_cursor())) return;
    rotate_field(cell_at_cursor());
    session.clrs = redraw::canvas;
}

// `changesize` outlives the loop: `paint` then keeps the new literals, and the caller knows that
// it has to call again with a window of the other width.
static void switch_width() {
    session.screensize = session.screensize == narrow_window ? wide_window : narrow_window;
    session.changesize = true;
    ended = ending::other_width;
}

// `mm` changes before the user has been asked about saving, so `paint_until_answered` puts it back
// if that question is cancelled. With changes pending the question comes next, hence the wait
// message only without them.
static void lay_branches(bool one_below_the_other) {
    session.mm = one_below_the_other;
    if (!session.changed) cmessage(pnt_text::wait);
    ended = ending::relay;
}

namespace {

struct command {
    std::string_view keys;
    void (*run)(int repeat);
};
// The lookup takes the first entry that holds the key, so a letter should stand in one entry only.
// Case matters unless an entry lists both: `jJ` is one command, `W` and `w` are two. Entries that
// name a function directly pass the repeat count on; the lambdas drop it.
constexpr command commands[] = {
    {"h", [](int) { leftarrow(); }},
    {"l", [](int) { rightarrow(); }},
    {"jJ", [](int) { downarrow(); }},
    {"kK", [](int) { uparrow(); }},
    {"H", [](int) { session.row = session.from_row; }},
    {"L", [](int) { session.row = session.from_row + view_rows - 1; }},
    {"B", [](int) { to_left_edge(); }},
    {"F", [](int) { to_right_edge(); }},
    {"D", [](int) { downpage(); }},
    {"U", [](int) { uppage(); }},
    {"Nn", [](int) { next_prev(1); }},
    {"Pp", [](int) { next_prev(-1); }},
    {"g", [](int) { next_of_overlaid(); }},
    {"Qq", [](int) { session.clrs = redraw::from_scratch; }},
    {"Vv", [](int) { session.verbose = !session.verbose; }},
    {"W", [](int) { switch_width(); }},
    {"w", [](int) { whatsect(); }},
    {"S", [](int) { showtext(); }},
    {"M", [](int) { lay_branches(true); }},
    {"m", [](int) { lay_branches(false); }},
    {"Z", [](int) { is_followed_by("Z") ? void(ended = ending::save_at_once) : void(); }},
    {"e", [](int) { change_expression(); }},
    {"f", [](int) { pick_field(); }},
    {"iIcCr", scr_put_char},
    {".", [](int) { type_again(); }},
    {"d", [](int) { is_followed_by("d") ? delete_object() : void(); }},
    {"xX", delete_character},
    {" ", open_columns},
    {"R", [](int) { remove_row(); }},
    {"O", open_rows_above},
    {"o", open_rows_below},
    {"Aa", [](int) { line_attr(); }},
    {"Tt", [](int) { transfer(); }},
    {"s", [](int) { swap_objects(); }},
    {"E", [](int) { edit_in_editor(); }},
};

}  // namespace

// --- keys ---

static void character_key(int key) {
    int repeat = 1;
    // With an object in hand only movements and the key that completes the operation are let
    // through: s for a swap, T or t for a transfer. This comes before the count, so digits are
    // refused as well.
    if (session.carried && !is_one_of(key, "BFhjklnp") && !is_one_of(key, session.swap ? "s" : "Tt"))
        return cmessage(session.swap ? pnt_text::invalid_in_swap : pnt_text::invalid_in_transfer);
    // A count can't begin with 0. `getrepeat` goes on reading through `read_key` and gives back
    // the key behind the digits, so 12x ends up as `delete_character(12)`.
    if (is_one_of(key, "123456789")) {
        key = getrepeat(key, repeat, read_key);
        // Not every command that takes a count in the table may have one typed: r may, while i and
        // c, which share its function, are refused.
        if (!is_one_of(key, "xX oOr")) return cmessage(pnt_text::unknown_command);
    }
    const auto* const found =
        std::ranges::find_if(commands, [&](const command& each) { return is_one_of(key, each.keys); });
    found == std::end(commands) ? cmessage(pnt_text::unknown_command) : found->run(repeat);
}

static void other_key(int key) {
    switch (key) {
        case di_key_up: return uparrow();
        case di_key_down: return downarrow();
        case di_key_right: return rightarrow();
        case di_key_left: return leftarrow();
        case di_key_mouse_moved:
        case di_key_mouse_select: return mouse_move();
        // The key acts as e on an expression and as a on another item. Going through
        // `character_key` keeps the rules for a carried object in force.
        case di_key_lookup:
            if (is_item(cell_at_cursor()))
                character_key(cell_at_cursor().kind == expression_kind ? 'e' : 'a');
            return;
        case di_key_cancel:
        case di_key_previous:
            // During a swap the key only gives up the swap and painting goes on. Otherwise, or
            // when `must_backout` is set, it falls through and ends the loop.
            if (session.swap && !must_backout) return drop_carried();
            [[fallthrough]];
        case di_key_close:
        case di_key_finish:
        case di_key_help:
        case di_key_command: ended = ending::leave; return;
        default: return newline();
    }
}

static void view_only_key(int key) {
    constexpr int leaving[] = {di_key_enter, di_key_cancel, di_key_mouse_select, di_key_up,
                               di_key_down,  di_key_left,   di_key_right};
    // A key that isn't listed leaves `ended` unset, and the loop just reads the next one.
    if (std::ranges::count(leaving, key) > 0) ended = ending::leave;
}

static ending do_paint() {
    const scoped_value mouse(x_mouse_allowed, true);
    // The reset matters when painting resumes after a cancelled question: the old ending would
    // otherwise stop the loop before the first key.
    for (ended.reset(); !ended;) {
        if (session.clrs != redraw::none) show_scr();
        mode();
        const int key = read_key();
        // Cleared after the key was read and before its command runs, so a message set by the
        // command survives the next `mode` and stays until one more key.
        session.msg = false;
        if (session.mode == paint_mode::view_only)
            view_only_key(key);
        else
            key > 0 ? character_key(key) : other_key(key);
    }
    return *ended;
}

static paint_answer paint_until_answered() {
    using enum paint_answer;
    for (;;) {
        const bool was_mm = session.mm;
        const ending end = do_paint();
        const bool relay = end == ending::relay;
        // Neither case asks about saving. This test must come before the question, since for a
        // change of width the answer means nothing.
        if (end == ending::other_width || must_backout) return discard;
        // Without changes even ZZ gives `discard`, as there is nothing to save.
        if (!session.changed) return relay ? discard_and_relay : discard;
        if (end == ending::save_at_once) return save;
        const confirmation answer = confirm(text_of(pnt_text::save_changes), true);
        if (answer == confirm_yes) return relay ? save_and_relay : save;
        if (answer == confirm_no) return relay ? discard_and_relay : discard;
        // Reached only when the question was cancelled. If M had turned `mm` from false to true,
        // it is false again and the painting continues.
        session.mm = was_mm;
    }
}

paint_answer paint(di_window* window) {
    const scoped_value shown(session.window, window);
    choose_line = whichline;
    session.carried = {};
    session.swap = session.msg = false;
    session.verbose = true;
    start_cursor();
    session.clrs = redraw::from_scratch;
    const paint_answer answer = paint_until_answered();
    drop_carried();
    // After a change of width the user goes on painting in a new window, so the literals made so
    // far must be kept.
    if (!session.changesize) forget_new_literals();
    clrmsg();
    disp_clear(window);
    return answer;
}

}  // namespace painter::report
