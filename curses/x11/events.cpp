// What happens in the window, as keys. With Control held the pointer cuts and pastes.
#include <X11/Xutil.h>
#include <X11/keysym.h>

#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdint>
#include <deque>
#include <string>
#include <utility>

#include "curses/internal.h"
#include "curses/keyboard.h"
#include "curses/x11/x11.h"
#include "curses/x11/x_window.h"
#include "lib/site/settings.h"

// Turns events of the window into keys, which the program fetches with x_getchar. Its keys come
// from those held, or else from wait_for_key, which hands out pasted text first and then passes
// events to take. Keyboard and pointer events become keys there, or cut and paste when Control is
// held; the others are dealt with on the spot and give no_key, so the wait goes on. The statics
// below live from one call to the next, and x_drop_keys resets them together.
constexpr int no_key = 0, enter = '\r';

static bool enter_follows;        // a click on Y or N is a whole answer
// One bit for each button, kept by belongs_to_click.
static unsigned pressed_buttons;  // whose release is still to come
static bool is_selecting;
// The cell of the last press or motion; it keeps small movements within a cell from being reported
// again.
static std::optional<cell_place> dragged_to;
static std::deque<int> held;  // keys that were typed in one go, and not read yet

// Searched before the key's text is used: Delete gives KEY_DC although the library also has a
// character for it.
constexpr std::pair<KeySym, int> keys_without_text[] = {
    {XK_Home, KEY_HOME},     {XK_Left, KEY_LEFT},    {XK_Up, KEY_UP},       {XK_Right, KEY_RIGHT},
    {XK_Down, KEY_DOWN},     {XK_Prior, KEY_PPAGE},  {XK_Next, KEY_NPAGE},  {XK_Select, KEY_CANCEL},
    {XK_Cancel, KEY_CANCEL}, {XK_Break, KEY_CANCEL}, {XK_Print, KEY_PRINT}, {XK_Execute, KEY_FINISH},
    {XK_Insert, KEY_IC},     {XK_Menu, KEY_COMMAND}, {XK_Find, KEY_FIND},   {XK_Help, KEY_HELP},
    {XK_Delete, KEY_DC}};

static int key_of(XKeyEvent& event) {
    // Zeroed, so that a key without text, such as Shift, comes out as no_key.
    char text[8] = {};
    KeySym symbol = NoSymbol;
    XLookupString(&event, text, sizeof text, &symbol, nullptr);
    // Of the releases, that of Control alone has a meaning: it ends the selection on the screen.
    // The text already cut remains.
    if (event.type == KeyRelease) {
        if (symbol != XK_Control_L && symbol != XK_Control_R) return no_key;
        x_term.selection.reset();
        is_selecting = false;
        return no_key;
    }
    // The symbols of the function keys are consecutive, so F3 gives KEY_F0 + 3.
    if (symbol >= XK_F1 && symbol <= XK_F16) return KEY_F0 + 1 + static_cast<int>(symbol - XK_F1);
    const auto* const named = std::ranges::find(keys_without_text, symbol, &std::pair<KeySym, int>::first);
    return named != std::end(keys_without_text) ? named->second : static_cast<unsigned char>(text[0]);
}

// --- the pointer

namespace {

struct pointer_event {
    int type;
    unsigned button;  // of a motion: the first, the only one that is followed
    int x, y;

    // A point outside the text gives the nearest cell, so the result can index curscr, which must
    // exist. With a margin of 1 and cells 9 wide, x = 20 is column 2.
    cell_place place() const {
        const font_geometry& font = *x_term.font;
        return {std::clamp((y - font.margin) / font.line_height, 0, font.lines - 1),
                std::clamp((x - font.margin) / font.cell_width, 0,
                           std::min<int>(font.columns, curscr->cols) - 1)};
    }
    // Looks at the height alone: a point beside the text still counts, one on the menu bar
    // doesn't.
    bool is_on_text() const {
        return y >= 0 && y < x_term.font->margin + x_term.font->lines * x_term.font->line_height;
    }
    bool is_on_menu_bar() const {
        return x_term.font->menu_line != 0 && y >= x_term.font->menu_top && y <= x_term.font->menu_bottom;
    }
};

}  // namespace

static void cut_or_paste(const pointer_event& event) {
    const cell_place place = event.place();
    if (event.type == ButtonPress) {
        // A press of any button drops the old selection; the first button on the text begins a new
        // one, of a single cell.
        is_selecting = event.button == Button1 && event.is_on_text();
        x_term.selection = is_selecting ? std::optional(cell_rectangle{place, place}) : std::nullopt;
    } else if (event.type == MotionNotify) {
        if (!is_selecting || !x_term.selection || !event.is_on_text()) return;
        const cell_place first = x_term.selection->first;
        // The first corner stays fixed, and the last is held below and to the right of it, as
        // cut_text needs. From row 5, column 10, a drag to row 3, column 14 gives row 5, column
        // 14.
        x_term.selection->last = {std::max(place.row, first.row), std::max(place.col, first.col)};
    } else if (event.button == Button1) {
        if (std::exchange(is_selecting, false)) cut_text();
    } else if (event.button == Button2) {
        // The test is needed because place() would turn a point on the menu bar into a cell of the
        // last line.
        event.is_on_text() ? cut_word(place) : x_beep();
    } else if (event.button == Button3) {
        paste_text();
    }
}

static int key_of(const pointer_event& event) {
    // The wheel counts as buttons: turning it must not cancel an entry.
    if (event.button > Button3 || (event.type == ButtonPress && event.button != Button1)) return no_key;
    // Options and buttons act on release; a press or motion can give KEY_MOUSE_DOWN at most.
    const bool released = event.type == ButtonRelease;
    const int option = event.is_on_menu_bar() ? menu_option_at(event.x) : -1;
    if (std::exchange(x_term.highlighted_option, released ? -1 : option) != x_term.highlighted_option)
        show_menu_bar();
    const cell_place place = event.place();
    x_mouse_row = place.row;
    x_mouse_col = place.col;
    const bool reported = x_mouse_allowed && event.is_on_text();
    // The cell is remembered even if it isn't reported. Moving from x = 20 to x = 21 within one
    // column gives no second key.
    if (!released) return std::exchange(dragged_to, place) != place && reported ? KEY_MOUSE_DOWN : no_key;

    dragged_to.reset();
    if (event.button != Button1) return event.button == Button2 ? enter : KEY_CANCEL;
    if (option < 0) return reported ? KEY_MOUSE_UP : no_key;
    const int key = menu_option_key(option);
    // The next read then returns Enter without waiting for an event.
    enter_follows = key == 'Y' || key == 'N';
    return key;
}

// The release of a button that was pressed for something else, and was dropped there, isn't a click.
static bool belongs_to_click(const pointer_event& event) {
    // The remainder keeps the shift within the width of the type. Button1 has the value 2.
    const unsigned button = 1U << event.button % 32;
    if (event.type == ButtonPress) pressed_buttons |= button;
    if (event.type != ButtonRelease) return true;
    return (std::exchange(pressed_buttons, pressed_buttons & ~button) & button) != 0;
}

static int take_pointer(const pointer_event& event, unsigned held_keys) {
    // Comes before the test for Control, so that presses and releases are matched whichever way
    // they are used.
    if (!belongs_to_click(event)) return no_key;
    if (!(held_keys & ControlMask)) return key_of(event);
    cut_or_paste(event);
    return no_key;
}

static int take(XEvent& event) {
    switch (event.type) {
        case KeyPress:
        case KeyRelease: return key_of(event.xkey);
        case ButtonPress:
        case ButtonRelease:
            return take_pointer({event.type, event.xbutton.button, event.xbutton.x, event.xbutton.y},
                                event.xbutton.state);
        case MotionNotify:
            // A motion names no button. The window asks for motion with the first button held, so
            // that one is filled in.
            return take_pointer({event.type, Button1, event.xmotion.x, event.xmotion.y}, event.xmotion.state);
        case Expose:
            // An exposure may come as several events; count tells how many follow, and the last
            // one redraws the whole window.
            if (event.xexpose.count == 0) x_draw_all();
            break;
        // Another program has taken the selection over, so the highlight goes.
        case SelectionClear: x_term.selection.reset(); break;
        case SelectionRequest: answer_selection_request(event.xselectionrequest); break;
        case MappingNotify: XRefreshKeyboardMapping(&event.xmapping); break;
        case DestroyNotify: x_lose_window(); break;
        default: break;
    }
    return no_key;
}

// Called while the program isn't reading keys. It takes out the events that can't wait, and leaves
// keys and clicks in the queue for later.
void x_check_events() {
    const auto is_not_the_users = [](Display*, XEvent* event, XPointer) -> Bool {
        return event->type == Expose || event->type == SelectionRequest || event->type == DestroyNotify;
    };
    // The loss is tested in every round, since take may find the window destroyed.
    for (XEvent event; !x_term.is_lost && XCheckIfEvent(x_term.display, &event, is_not_the_users, nullptr);)
        take(event);
}

void x_drop_keys() {
    if (!x_windows) return;
    enter_follows = false;
    held.clear();
    x_drop_paste();
    // The release of a button that is still down now counts for nothing.
    pressed_buttons = 0;
    is_selecting = false;
    dragged_to.reset();
    // Releases of keys are left out, so letting go of Control still ends a selection afterwards.
    constexpr long keys_and_clicks =
        KeyPressMask | ButtonPressMask | ButtonReleaseMask | ButtonMotionMask | PointerMotionMask;
    for (XEvent event; !x_term.is_lost && XCheckMaskEvent(x_term.display, keys_and_clicks, &event);) continue;
}

int x_descriptor() {
    return ConnectionNumber(x_term.display);
}

static int wait_for_key() {
    if (std::exchange(enter_follows, false)) return enter;
    x_term.cursor = cell_place{curscr->cur_row, curscr->cur_col};
    for (;;) {
        if (const int key = next_pasted_key()) return key;
        // The event before may have moved the selection or changed curscr, so this is drawn before
        // each wait.
        x_draw_changes();
        // The library's own wait would go on after a signal.
        while (!x_term.is_lost && XPending(x_term.display) == 0 && !x_term.is_lost)
            if (!await_input(ConnectionNumber(x_term.display)) && !(user_has_paused && pressed_buttons))
                return NO_KEY;
        // The calls above may themselves discover that the connection is gone; XNextEvent must not
        // be reached then.
        if (x_term.is_lost) {
            errno = EIO;
            return NO_KEY;
        }
        XEvent event;
        XNextEvent(x_term.display, &event);
        if (const int key = take(event)) return key;
    }
}

// Gives the next key if it comes within typing_gap, and no_key if it doesn't. take_answer uses it
// to tell keys sent in one go from those typed later.
static int key_typed_at_once() {
    using clock = std::chrono::steady_clock;
    if (std::exchange(enter_follows, false)) return enter;
    if (const int key = next_pasted_key()) return key;
    // The end is fixed once, so events that give no key don't prolong the wait.
    for (const auto end = clock::now() + typing_gap; !x_term.is_lost;) {
        // Rounded up: 0.4 ms left is a wait of 1, where 0 would end it too early.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - clock::now()).count();
        pollfd input{x_descriptor(), POLLIN, 0};
        // XPending is asked first because events that the library has already read no longer show
        // on the descriptor.
        if (XPending(x_term.display) == 0 && (left <= 0 || poll(&input, 1, static_cast<int>(left)) == 0))
            return no_key;
        XEvent event;
        // A signal, or data that makes no whole event, also ends poll; XNextEvent would block
        // then.
        if (x_term.is_lost || XPending(x_term.display) == 0) continue;
        XNextEvent(x_term.display, &event);
        if (const int key = take(event)) return key;
    }
    return no_key;
}

// As the terminal's reader: false when it is no answer, or nothing came.
static bool take_answer() {
    constexpr std::size_t longest = 1000;  // a key may be stuck
    constexpr char escape = '\033';        // with which a terminal's other keys begin
    int key = wait_for_key();
    if (key == NO_KEY) return false;
    std::string typed;
    for (; key != no_key && held.size() < longest; key = key_typed_at_once()) {
        held.push_back(key);
        // One character for each key, so typed and held stay equally long and can be cut to the
        // same length below.
        typed += key <= UINT8_MAX ? static_cast<char>(key) : escape;
    }
    const bool is_whole = is_answer(typed);
    held.resize(typed.size());
    // To the caller it looks like an interrupted read. Keys that are still held come out of the
    // next calls.
    if (!is_whole) errno = EINTR;
    return is_whole;
}

static int next_key() {
    if (held.empty() && !is_answer) return wait_for_key();
    if (held.empty() && !take_answer()) return NO_KEY;
    const int key = held.front();
    held.pop_front();
    return key;
}

int x_getchar() {
    static int second_byte = 0;  // of a letter that was typed, where the data is UTF-8
    if (!x_windows) return no_key;
    if (second_byte) return std::exchange(second_byte, 0);
    const int key = next_key();
    // Letters from 0x80 to 0xFF become two bytes, and the second is kept for the next call: 0xE9
    // gives 0xC3, then 0xA9. All other keys pass unchanged.
    if (_multi_byte_data != 'M' || key < 0x80 || key > 0xFF) return key;
    second_byte = 0x80 | (key & 0x3F);
    return 0xC0 | key >> 6;
}
