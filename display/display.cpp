// The start and end of the display interface, and its tree of windows.
#include "display/display.h"

#include "curses/x11/x11.h"
#include "display/client/client_info.h"
#include "display/internal.h"
#include "display/process/child_process.h"
#include "display/process/notifications.h"
#include "lib/letter_case.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/text.h"

// Keeps the windows in one tree and brings that tree and the back end up and down together. The
// root is held by tree and a window below it by a children list, so the bare pointers own nothing.
// A new window is fitted to the screen and linked in; activation then puts it on top and has the
// back end show it. Destruction unlinks a window, takes its descendants along and passes the top
// place to its parent. Defining a window or setting the size starts the interface when di_ended is
// set.
di_window* main_win;
di_window* _msg_win;
di_window* std_win;
di_window* _top_win;
di_window* _curr_win;
int DISP_LINES = 24, DISP_COLS = 80, DISP_WLINES = 24, DISP_WCOLS = 80;
// Goes up for a window defined to reach past DISP_COLS in character mode; when it falls back to 0,
// the normal size returns.
int di_wide_count;
std::uint8_t di_ended = 1;
std::uint8_t di_send_mail_notify;

static std::unique_ptr<di_window> tree;  // owns main_win

// Defaulted here because di_field is still incomplete where the header defines di_window, and
// unique_ptr can't delete an incomplete type.
di_window::~di_window() = default;

// Climbs the parent pointers, so these must not form a cycle. A window counts as inside itself; a
// null window is inside nothing.
static bool is_inside(const di_window* window, const di_window* ancestor) {
    while (window && window != ancestor) window = window->parent;
    return window != nullptr;
}

// Links a new window into its parent; without one it becomes the main window.
static di_window* add_window(di_window* parent, std::uint32_t style, double height, double width, double row,
                             double col) {
    auto window = std::make_unique<di_window>();
    di_window* added = window.get();
    window->parent = parent;
    window->style = style;
    window->width_fp = std::min(width, 255.0);
    window->height_fp = std::min(height, 255.0);
    window->row_fp = row;
    window->col_fp = col;
    window->width = di_cells(width);
    window->height = di_cells(height);
    window->row = di_cells(row);
    window->col = di_cells(col);
    if (parent) {
        parent->children.insert(parent->children.begin(), std::move(window));
    } else {
        tree = std::move(window);
    }
    return added;
}

// With a main window of 24 lines, row_fp becomes 22 and row 23. It does nothing once the window
// exists, so each start may call it.
static void define_message_window() {
    if (zorclient_mode || _msg_win || !main_win) return;
    // The whole-cell row is the last line; the other one stays a line higher, so that the main
    // window needn't grow.
    _msg_win =
        add_window(main_win, di_win_main | di_win_message, 1, main_win->width_fp, main_win->height_fp - 2, 0);
    _msg_win->row = main_win->height - 1;
    _msg_win->client_id = 1;
}

static bool user_is_at_client() {
    return lower_case(terminal_type()) == "zorclient";
}

static void start_terminal() {
    if (di_back_end().start) di_back_end().start();
    end_tidily_on_signals();
}

void init_disp_int() {
    // Cleared before anything else, because di_set_size_fp and define_window_fp call this function
    // for as long as it is set.
    di_ended = 0;
    if (!main_win) {
        // The order of the tests matters: the X display is tried only outside batch runs and for a
        // user at the client.
        di_choose_back_end(!_batched && user_is_at_client() && !x_open_display());
        if (!_batched) start_terminal();
        if (di_character_mode() && DISP_COLS >= 80) di_send_mail_notify = 1;
        main_win = add_window(nullptr, di_win_main, DISP_LINES, DISP_COLS, 0, 0);
    }
    define_message_window();
}

void end_disp_int() {
    if (!main_win) return;
    di_tell_untold_at_end();
    // The windows go one by one; the user sees only the last step.
    const std::uint8_t no_output = std::exchange(_no_output, 1);
    while (!main_win->children.empty()) destroy_window(main_win->children.front().get());
    _no_output = no_output;
    destroy_window(main_win);
    // The main window is freed by now. With main_win null, a second end returns at once and the
    // next start builds a new tree.
    main_win = _curr_win = _top_win = nullptr;
    di_wide_count = 0;
    di_ended = 1;
    if (_batched) {
        di_end_batch_line();
    } else if (di_back_end().end) {
        di_back_end().end();
    }
}

void tmp_end_disp_int() {
    if (hooks.own_screens) return tmp_endwin();
    di_tell(&di_back_end_operations::suspend);
    if (_batched) di_end_batch_line();  // what the child prints begins a line
}

void di_set_size(int rows, int cols) {
    di_set_size_fp(rows, cols);
}

// A size of 0 or less, or one beyond DISP_WLINES or DISP_WCOLS, isn't clamped but leaves that
// dimension as it was.
void di_set_size_fp(double rows, double cols) {
    if (di_ended) init_disp_int();
    if (!main_win) return;
    if (rows > 0 && rows <= DISP_WLINES) {
        main_win->height_fp = rows;
        main_win->height = di_cells(rows);
    }
    if (cols > 0 && cols <= DISP_WCOLS) {
        for (di_window* window : {main_win, _msg_win}) {
            if (!window) continue;
            window->width_fp = cols;
            window->width = di_cells(cols);
        }
    }
    di_tell(&di_back_end_operations::resize, main_win->width > DISP_COLS);
}

// The title counts only for the call that creates the window; later calls return the existing one
// unchanged.
di_window* di_get_std_win(std::string_view title) {
    if (std_win) return std_win;
    init_disp_int();
    std_win = define_window(main_win, di_win_dialog, DISP_LINES - 1, DISP_COLS, 0, 0);
    if (std_win) activate_window(std_win, title);
    return std_win;
}

di_window* define_window(di_window* parent, std::uint32_t style, int height, int width, int row, int col) {
    return define_window_fp(parent, style, height, width, row, col);
}

// Makes the main window large enough for a new window in it.
static void make_room(const di_window& window) {
    const double right = window.col_fp + window.width_fp, bottom = window.row_fp + window.height_fp;
    if (di_character_mode() && right > DISP_COLS) di_wide_count++;
    // A 0 tells di_set_size_fp to keep that dimension. The extra row leaves a line below the
    // window: one at row 4 with height 20 asks for 25 rows if the main window has 24.
    const double cols = right > main_win->width_fp ? right : 0;
    const double rows = bottom >= main_win->height_fp ? bottom + 1 : 0;
    if (rows > 0 || cols > 0) di_set_size_fp(rows, cols);
}

di_window* define_window_fp(di_window* parent, std::uint32_t style, double height, double width, double row,
                            double col) {
    if (di_ended) init_disp_int();
    if (!main_win) return nullptr;
    if (!parent) parent = _top_win ? _top_win : main_win;
    // The message line is on top after a wait there, and is painted without children.
    if (parent == _msg_win) parent = _msg_win->parent;
    // Made for a larger screen, it would scroll this one, and show nothing.
    if (!zorclient_mode && row >= DISP_LINES) row = std::max(DISP_LINES - 2, 0);
    if (!zorclient_mode && col >= DISP_WCOLS) col = std::max(DISP_WCOLS - width, 0.0);
    // The last line belongs to the message window.
    const double top = std::max(row, 0.0);
    // A row below 0 counts as 0 here, since centring comes later. On 24 lines, a window wanted at
    // row 30 with height 5 has been moved to row 22 and is now cut to height 1, so it ends above
    // the last line.
    if (!zorclient_mode && top + height >= DISP_LINES) height = std::max(DISP_LINES - top - 1, 1.0);
    // Comes after the limits, which would cut the 255, and before the centring, which the zeros
    // prevent.
    if (style & di_win_full_size) {
        row = col = 0;
        height = width = 255;
    }
    // A height of 10 on 24 lines gives row 7. The conversion to int drops half cells, and a window
    // larger than the screen starts at 0.
    if (row < 0) row = std::max<int>((DISP_LINES - height) / 2, 0);
    if (col < 0) col = std::max<int>((DISP_COLS - width) / 2, 0);
    di_window* window = add_window(parent, style, height, width, row, col);
    make_room(*window);
    return window;
}

// Gives -1 when there is no window to activate, and 0 in batch runs or when the back end has no
// such operation. A pending request to stop all ends here, before the new window is shown.
int activate_window(di_window* window, std::string_view title) {
    if (!window && !(window = di_get_std_win())) return -1;
    if (_batched) return 0;
    if (must_backout < 0) stop_exit_all();
    di_set_top_win(window);
    auto activate = di_back_end().activate_window;
    return activate ? activate(window, title) : 0;
}

void di_set_top_win(di_window* window) {
    if (window == _top_win) return;
    // The message window hangs below the window it covers while it is on top, and returns to the
    // main window afterwards. The is_inside test keeps the parent chain free of cycles.
    if (_msg_win && window == _msg_win && _top_win && !is_inside(_top_win, _msg_win)) {
        _msg_win->parent = _top_win;
    } else if (_msg_win && _top_win == _msg_win) {
        _msg_win->parent = main_win;
    }
    // Moving to the message window or to a window inside the standard one doesn't count as leaving
    // it, so no full refresh follows.
    const bool leaves_std =
        std_win && _top_win == std_win && window != _msg_win && !is_inside(window, std_win);
    _top_win = _curr_win = window;
    if (leaves_std && di_character_mode()) disp_refresh_all(0);
}

static void forget_window(const di_window* window) {
    if (window == std_win) {
        std_win = nullptr;
    } else if (window == _msg_win) {
        // The main window owns the message window whatever its parent is, and unlink_window
        // searches the parent's children, so the parent must be set back first.
        _msg_win->parent = main_win;
        _msg_win = nullptr;
    }
    if (window == _curr_win) _curr_win = nullptr;
}

// Takes a window out of the tree; the caller owns it from then on.
static std::unique_ptr<di_window> unlink_window(di_window* window) {
    if (window == main_win) return std::move(tree);
    auto& siblings = window->parent->children;
    auto found = std::ranges::find(siblings, window, &std::unique_ptr<di_window>::get);
    auto unlinked = std::move(*found);
    siblings.erase(found);
    return unlinked;
}

static void leave_wide_screen(const di_window& window) {
    if (!di_character_mode() || &window == main_win || window.col_fp + window.width_fp <= DISP_COLS) return;
    // Other wide windows may still need the width; only the last one to go restores the normal
    // size.
    if (--di_wide_count > 0) return;
    di_wide_count = 0;
    di_set_size(DISP_LINES, DISP_COLS);
}

void destroy_window(di_window* window) {
    if (!window && !(window = std_win)) return;
    forget_window(window);
    // Keeps the window alive for the calls below and frees it on return, after which no pointer to
    // it or its descendants may be used.
    const std::unique_ptr<di_window> owner = unlink_window(window);
    while (!window->children.empty()) destroy_window(window->children.front().get());
    update_window(window, 0, di_win_hidden);
    while (!window->fields.empty()) destroy_field(window->fields.front().get(), 1);
    // The message window may hang below this one without being among its children, and would be
    // left with a dangling parent.
    if (_msg_win && _msg_win->parent == window) _msg_win->parent = window->parent;
    if (window == _top_win && window->parent) di_set_top_win(window->parent);
    di_tell(&di_back_end_operations::destroy_window, window);
    if (window->body) di_curses_dest_win(window);  // after a hang-up the back end is told nothing
    leave_wide_screen(*window);
    if (window->style & di_win_ends_stop_all) stop_exit_all();
}

di_window* update_window(di_window* window, int mode, std::uint32_t bits, int row, int col, di_text title) {
    if (!window && !(window = std_win)) return nullptr;
    if (mode & di_upd_clear_bits) {
        window->style &= ~bits;
    } else if (bits) {
        window->style |= bits;
        // Hiding such a window already ends the request to stop all. The bit is cleared first, so
        // that destroying the window later doesn't end another request.
        if ((window->style & di_win_hidden) && (window->style & di_win_ends_stop_all)) {
            window->style &= ~di_win_ends_stop_all;
            stop_exit_all();
        }
    }
    di_tell(&di_back_end_operations::update_window, window, mode, bits, row, col, title);
    return window;
}

// The last folder and the name of a program without its extension: /usr/app/stock/entry.op6 gives
// stock/entry.
static std::string short_program_name(std::string_view path) {
    // Walks back from the end to the second separator or a colon, whichever comes first:
    // C:\stock\entry.op6 gives stock/entry, and C:entry.op6 gives entry.
    std::size_t start = path.size();
    for (int separators = 0; start > 0; start--) {
        const char c = path[start - 1];
        if (c == ':' || ((c == '/' || c == '\\') && ++separators == 2)) break;
    }
    path.remove_prefix(start);
    std::string name(path.substr(0, path.find('.')));
    std::ranges::replace(name, '\\', '/');
    return name;
}

di_window* di_window_tag(di_window* window, std::string_view program_path, std::string_view suffix) {
    // The first tag stays; later calls change nothing.
    if (!window || !window->tag.empty()) return window;
    window->tag = short_program_name(program_path) + "/" + std::string(suffix);
    if (window->client_id) di_tell(&di_back_end_operations::tag_window, window);
    return window;
}

static void (*end_program)(int status);

void di_install_hooks() {
    // A second installation would save the hook set below as end_program, which would then call
    // itself without end.
    if (end_program) return;
    end_program = hooks.tidy_up;
    // The windows and the terminal are put away before the earlier hook runs. A lambda used as a
    // plain function pointer can't capture, hence the static end_program.
    hooks.tidy_up = [](int status) {
        end_disp_int();
        end_program(status);
    };
    hooks.message = [](const std::string& text) { message_str(text); };
    hooks.press_return = [] { return press_return(nullptr); };
    hooks.di_talven_name = [](const std::string& name) { di_talven_name(name); };
    hooks.di_curr_module_code = [] { return di_curr_module_code; };
    hooks.di_curr_function_code = [] { return di_curr_function_code; };
    hooks.do_child = [](const std::vector<std::string>& arguments) { return do_child(arguments); };
    hooks.zor_signal = zor_signal;
    // Until a program has help of its own, the help keys go to whoever reads.
    hooks.give_help = hooks.give_phelp = [] { return -1; };
}
