// Waiting for the user: one field, one key, a button. What all waits share (refusal, pending keys, help line,
// timeout) is done here, reading itself by the back end.
#include "curses/keyboard.h"
#include "display/internal.h"

#include "display/process/notifications.h"
#include "lib/site/message_texts.h"

std::int16_t have_pending_key, pass_thru_pending_key;
int pending_hot_key;
std::string helpline, oldhelpline;
volatile std::sig_atomic_t must_backout;
std::int16_t leave_helpline;
di_key x_field_id;
int x_scroll_bar_button;

// Nobody answers in a batch run or a back-out. A program that goes on asking all the same is ended.
static bool input_refused() {
    if (!_batched) serve_signals();
    if (!must_backout && !_batched) {
        di_tell_untold();
        return false;
    }
    static int refused_calls;
    if (must_backout >= 0 && ++refused_calls > 50) {
        refused_calls = 0;
        tidy_up(-1);
    }
    return true;
}

void di_drop_typed_ahead() {
    if (di_character_mode()) drop_keys_until_pause();  // the workstation client's replies come among its keys
}

static int close_key(const di_window* window) {
    return window->style & di_win_own_close ? di_key_close : di_key_finish;
}

static void forget_pending_key() {
    have_pending_key = pass_thru_pending_key = 0;
}

// True when other code has left a key that this call must return.
static bool take_pending_key(const di_window* window, int& key) {
    const int pending = have_pending_key & pass_thru_pending_key ? have_pending_key : 0;
    forget_pending_key();
    if (!pending) return false;
    static constexpr std::pair<int, int> keys[] = {
        {di_pending_select, di_key_mouse_select}, {di_pending_clicked, di_key_field_clicked},
        {di_pending_down, di_key_down},           {di_pending_up, di_key_up},
        {di_pending_left, di_key_left},           {di_pending_right, di_key_right},
        {di_pending_back_tab, di_key_back_tab},
    };
    key = di_key_cancel;
    if (pending & di_pending_close) {
        key = close_key(window);
    } else if (const auto* found =
                   std::ranges::find_if(keys, [&](auto& entry) { return pending & entry.first; });
               found != std::end(keys)) {
        key = found->second;
    } else if ((pending & di_pending_hot_key) && pending_hot_key) {
        key = std::exchange(pending_hot_key, 0);
    }
    return true;
}

// Takes the help line for this wait, empty when none is to be shown.
static std::string take_help_line() {
    oldhelpline.clear();
    if (helpline.empty() || msgflag) return {};
    return oldhelpline = std::exchange(helpline, {});
}

// The help of a wait that has no field stands on the message line.
static void show_help_line() {
    const std::string help = take_help_line();
    if (!help.empty()) info_str(help);
}

static void attach_help_line(di_field* field) {
    const bool message_shown = msgflag != 0;
    const std::string help = take_help_line();
    // A field's older help would push a shown message off the line.
    if (!help.empty() || message_shown) di_field_help(field, help);
}

static int finish_input(const di_window* window, int result) {
    if (msgflag && !leave_helpline) clrmsg();
    return result == di_key_close ? close_key(window) : result;
}

// One wait for the back end, with the timeout running and the window on top.
template <class Read>
static int timed(di_window* window, Read read) {
    struct timeout {
        timeout() { di_set_timeout(); }
        ~timeout() { di_reset_timeout(); }
    } running;
    di_set_top_win(window);
    return read();
}

int di_input(di_window* window, std::uint32_t flags, int row, int col, std::span<char> buffer, int length) {
    return di_input_fp(window, flags, row, col, buffer, length, 0);
}

int di_input_ex(di_window* window, std::uint32_t flags, int row, int col, std::span<char> buffer, int length,
                int input_flags, int height, int width) {
    return di_input_fp(window, flags, row, col, buffer, length, input_flags, height, width);
}

static std::string_view text_in(std::span<const char> buffer) {
    return {buffer.data(), static_cast<std::size_t>(std::ranges::find(buffer, '\0') - buffer.begin())};
}

namespace {

// The text under edit. One line is edited in a copy, so that a cancelled entry leaves the caller's text
// alone; taller fields are edited in place.
struct edited_text {
    std::span<char> caller;
    std::vector<char> copy;
    std::span<char> text;
    int length;

    edited_text(std::span<char> buffer, int asked_length, double width, bool one_line) : caller(buffer) {
        const std::string_view given = text_in(buffer);
        if (one_line) {
            if (asked_length < 1)
                asked_length = std::max(static_cast<int>(given.size()), static_cast<int>(width));
            length = std::min(asked_length, 1023);
            copy.resize(1024);
            std::copy_n(given.begin(), std::min<std::size_t>(given.size(), 1023), copy.begin());
            text = copy;
        } else {
            length = static_cast<int>(buffer.size()) - 1;
            if (asked_length >= 1) length = std::min(length, asked_length);
            text = buffer;
        }
    }

    int give_back(int entered) {
        if (entered <= 0 || copy.empty()) return entered;
        entered = std::min(entered, static_cast<int>(std::min(caller.size(), copy.size())));
        std::copy_n(copy.begin(), entered, caller.begin());
        return entered;
    }
};

}  // namespace

// Reads until the entry is acceptable: a mandatory field refuses an empty one.
template <class Read>
static int read_entry(di_field* field, edited_text& edited, int input_flags, Read read) {
    const di_held_field held(field);
    for (;;) {
        const int result = timed(field->window, [&] {
            int entered = read();
            if (entered == 0 && (input_flags & di_in_read_back))
                entered = di_get_field_text(field, edited.text);
            return edited.give_back(entered);
        });
        if (result != 0 || !(input_flags & di_in_mandatory)) return result;
        message_str(lang_trans(common_text::data_mandatory));
    }
}

static di_field* input_field_for(di_window* window, std::uint32_t flags, double height, double width,
                                 int size_percent, std::uint16_t foreground, std::uint16_t background) {
    di_field* field = define_field_fp(di_input_field, window, 0, flags, height, width, window->cursor_row,
                                      window->cursor_col, size_percent, foreground, background);
    if (!field) return nullptr;
    const std::uint32_t lacking = flags & ~di_fld_aligned & ~field->flags;
    return lacking ? update_field(field, 0, lacking, -1, -1, {}) : field;
}

int di_input_fp(di_window* window, std::uint32_t flags, double row, double col, std::span<char> buffer,
                int length, int input_flags, double height, double width, int size_percent,
                std::uint16_t foreground, std::uint16_t background) {
    int key;
    if (input_refused() || buffer.empty()) return di_key_cancel;
    if (!window && !(window = di_get_std_win())) return di_key_cancel;
    if (take_pending_key(window, key)) return key;
    if (row >= 0) window->cursor_row = di_cells(row);
    if (col >= 0) window->cursor_col = di_cells(col);
    if (height <= 0) height = 1;
    const bool one_line = height <= 1;
    edited_text edited(buffer, length, width, one_line);
    if (width <= 0) width = edited.length;

    di_field* field = input_field_for(window, flags, height, width, size_percent, foreground, background);
    const std::string text(text_in(edited.text));
    if (field) field = activate_field(field, input_flags & di_in_keep_text ? di_text() : di_text(text), 1);
    if (!field || !di_back_end().input_field) return di_key_cancel;
    attach_help_line(field);
    const int result = read_entry(field, edited, input_flags, [&] {
        return di_back_end().input_field(field, edited.text, edited.length, input_flags);
    });
    if (field->window == _msg_win) clrmsg();
    return finish_input(window, result);
}

int di_input_col(di_field* column, int input_flags, int row, std::span<char> buffer, int length) {
    int key;
    if (input_refused() || !column || buffer.empty()) return di_key_cancel;
    if (take_pending_key(column->window, key)) return key;
    if (!di_back_end().input_grid_column) return di_key_cancel;
    attach_help_line(column);
    edited_text edited(buffer, length, column->width_fp, true);
    if (!(input_flags & di_in_keep_text))
        update_field(column, 0, 0, row, -1, std::string(text_in(edited.text)));
    const int result = read_entry(column, edited, input_flags, [&] {
        return di_back_end().input_grid_column(column, row, edited.text, edited.length,
                                               input_flags & (di_in_again | di_in_clicked));
    });
    return finish_input(column->window, result);
}

int di_input_char(di_window* window) {
    if (input_refused()) return di_key_cancel;
    if (!window && !(window = di_get_std_win())) return di_key_cancel;
    forget_pending_key();
    show_help_line();
    auto read = di_back_end().input_char;
    return finish_input(window, timed(window, [&] { return read ? read(window) : di_key_cancel; }));
}

int di_button(di_window* window, di_key current) {
    if (input_refused()) return di_key_cancel;
    if (!window && !(window = di_get_std_win())) return di_key_cancel;
    forget_pending_key();
    show_help_line();
    auto read = di_back_end().button;
    return finish_input(window, timed(window, [&] { return read ? read(window, current) : di_key_cancel; }));
}

int di_check_box(di_window* window, di_key key, int type) {
    int pending;
    if (input_refused()) return di_key_cancel;
    if (!window && !(window = di_get_std_win())) return di_key_cancel;
    if (take_pending_key(window, pending)) return pending;
    const auto wanted = type & 0xFF ? static_cast<di_field_type>(type & 0xFF) : di_check_box_field;
    di_field* field = find_field(window, wanted, key, -1, -1);
    auto read = di_back_end().check_box;
    if (!field || !read) return di_key_cancel;
    show_help_line();
    return finish_input(window, timed(window, [&] { return read(field); }));
}

// No terminal offers these two; callers fall back to other ways on -1.
int di_list_input(di_field*, std::string_view, int) {
    if (input_refused()) return di_key_cancel;
    forget_pending_key();
    show_help_line();
    if (msgflag && !leave_helpline) clrmsg();
    return di_key_cancel;
}

int di_list_ctrl(int, int, std::string_view, int) {
    return di_key_cancel;
}
