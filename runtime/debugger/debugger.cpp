// When the debugger stops a program, the line on which it talks, and how the program goes on.
#include "runtime/debugger/debugger.h"

#include <algorithm>
#include <array>
#include <utility>

#include "display/display.h"
#include "display/text_width.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/text.h"
#include "lib/values/value_stack.h"
#include "runtime/debugger/session.h"
#include "runtime/field_addressing.h"
#include "runtime/program/errors.h"
#include "runtime/program/procedures.h"
#include "runtime/program/table_dump.h"
#include "runtime/screens/help/help.h"

// Keeps the table's dump functions in the program, where nothing else calls them.
extern void (*const dump_entry)();
void (*const dump_entry)() = _show_head;

std::int16_t deb_step = 0;
int deb_cnt = 0;
op_link deb_op = 0, deb_scr = 0;
int deb_stat = 0;
std::string debstatbuf;

// --- the debugger's window: on a terminal, the message line

static di_window* deb_win;
static int message_column;

[[noreturn]] static void give_up(const char* text) {
    message_str(text);
    tidy_up(-1);
}

static void open_window() {
    constexpr int rows = 5, columns = 60, left = 10;
    if (!deb_win && zorclient_mode)
        deb_win = define_window(main_win, 0, rows, columns, main_win->height - rows, left);
    if (!zorclient_mode) deb_win = _msg_win;
    if (!deb_win) give_up("Can't create debug window");
    if (activate_window(deb_win, "TALVEN-4GL Interactive Debugging Facility") < 0)
        give_up("Can't activate debug window");
}

static void close_window() {
    di_window* const window = std::exchange(deb_win, nullptr);
    if (window == _msg_win)
        clrmsg();
    else if (window)
        destroy_window(window);
}

void debug_message(std::string_view text) {
    open_window();
    // On the message line the command is typed behind the text, and would erase one that it covers.
    const int kept_for_command = deb_win == _msg_win ? 5 : 1;
    text = text_of_width(text, static_cast<std::size_t>(deb_win->width - kept_for_command));
    if (deb_win == _msg_win) {
        clrmsg();
        message_column = text_width(text) + 1;
        disp_text(deb_win, 0, 0, 0, text);
    } else {
        disp_scroll(deb_win, 0, deb_win->height - 2, 1);
        disp_text(deb_win, 0, deb_win->height - 2, 0, text);
    }
    disp_refresh(deb_win);
}

static std::string read_command() {
    constexpr int widest = 50;
    open_window();
    const int width = std::min(widest, deb_win->width - message_column - 1);
    std::array<char, widest + 1> line{};
    helpline.clear();
    const int result = di_input(deb_win, 0, deb_win->height - 1, message_column, line, width);
    switch (result) {
        case di_key_help: show_debug(); return ".";
        case di_key_up:
        case di_key_left:
        case di_key_back_tab: return "^";
        case di_key_down:
        case di_key_right: return "";
        default: return result < 0 ? ";p" : std::string(line.data(), static_cast<std::size_t>(result));
    }
}

void quit_debugger() {
    close_window();
    dont_help = 0;
    tidy_up(0);
}

// --- stopping and going on

// Also the trace and the watches of a program must go on behind a stop in one of its libraries.
static bool looks_at_statements() {
    const auto looks = [](const prg_rec& program) {
        return program.debug && (program.debug->trace.is_open() || !program.debug->watches.empty());
    };
    return looks(*prg_main) ||
           std::ranges::any_of(prg_main->loaded, [&](const auto& library) { return looks(*library); });
}

static void go_on(const std::string& line) {
    sp = -1;
    if (looks_at_statements()) deb_step |= step_look;
    if (!prg->debug->watches.empty()) {
        prg->debug->exit_line = line;
        renew_watches();
    }
    if (!(deb_step & step_single) && deb_win) close_window();
}

static bool is_stopped = false;

static void stop(op_link marker, std::string_view command, int changed_watches) {
    const scoped_value<bool> stopped(is_stopped, true);
    // The information key stops a program in the middle of a statement that may have addressed an element.
    const scoped_value<std::int16_t> addressed(curr_sub, curr_sub);
    di_window* const on_top = _top_win;
    const std::string program_help = helpline;
    const std::int16_t program_dont_help = std::exchange(dont_help, 1);
    stop_exit_all();
    if (deb_win && !zorclient_mode) close_window();
    open_window();
    message_column = 0;
    std::string line;
    if (marker != 0 && build_debug_line(marker, 0)) line = debstatbuf;
    if (changed_watches > 0) {
        // On the message line the statement would replace it at once.
        const std::string text = text_format("%d watch field(s) changed", changed_watches);
        deb_win == _msg_win ? message_str(text) : debug_message(text);
    }
    if (marker != 0) debug_message(line.empty() ? "At end of procedure" : line);
    deb_step = 0;
    if (scr) scr->debug_stop = 0;

    constexpr std::size_t longest_command = 79;
    std::string typed = command.empty() ? read_command() : std::string(command.substr(0, longest_command));
    while (debug_command(typed, marker) == after_command::next_command) typed = read_command();
    dont_help = program_dont_help;
    helpline = program_help;
    go_on(line);
    if (on_top && !zorclient_mode) di_set_top_win(on_top);
}

// True the first time in a program.
static bool enter(op_link marker) {
    deb_op = marker;
    deb_scr = scr ? scr->routine : 0;
    debstatbuf.clear();
    const bool is_first = !prg->debug;
    if (is_first) prg->debug = std::make_shared<deb_env>();
    drop_ended_watches();
    return is_first;
}

void debug(op_link marker, std::string_view command) {
    if (_batched || is_stopped) return;  // the information key also works on the debugger's own line
    enter(marker);
    deb_cnt = 0;
    stop(marker, command, 0);
}

// A temporary breakpoint is gone once it is reached.
static bool is_break(op_link routine, op_link marker) {
    if (!prg->debug) return false;
    auto& points = prg->debug->breakpoints;
    const auto found = std::ranges::find_if(
        points, [&](const breakpoint& point) { return point.routine == routine && point.marker == marker; });
    if (found == points.end()) return false;
    if (found->temporary) points.erase(found);
    return true;
}

void pass_marker(const std::uint8_t* op) {
    const auto marker = static_cast<op_link>(op - head);
    scr->last_marker = marker;
    const bool at_break = is_break(scr->routine, marker);
    if (_batched || (!at_break && deb_step == 0 && scr->debug_stop == 0)) return;

    if (enter(marker)) deb_step |= step_single;
    int changed = 0;
    if (deb_step & step_look) {
        build_debug_line(marker, 0);
        if (prg->debug->trace.is_open()) prg->debug->trace << debstatbuf << std::endl;
        changed = count_holding_watches();
    }
    const bool step_ends = (deb_step & step_single) && --deb_cnt <= 0;
    if (changed > 0 || at_break || step_ends || scr->debug_stop)
        stop(marker, {}, changed);
    else
        go_on(debstatbuf);
}

// --- the program's start and end

// A called program that can't be loaded has no table.
static bool is_debugged() {
    return !_batched && head && prg->table.code && prg->table.with_debug();
}

void run_program(op_link main_routine) {
    if (is_debugged()) {
        show_debug();
        debug(0);
    }
    do_procedure(main_routine);
    if (is_debugged()) debug(0);
}

bool debug_error() {
    if (_fatal_error != 0 || must_backout > 0 || is_stopped || !is_debugged()) return false;
    _in_error = 0;
    debug(scr && scr->program == prg ? scr->last_marker : 0);
    return true;
}

void free_debug_environ() {
    if (!prg->debug) return;
    debug_trace_off();
    prg->debug.reset();
    if (deb_win) close_window();
}

saved_debug::saved_debug() : step(deb_step), count(deb_cnt) {}

saved_debug::~saved_debug() {
    deb_step = step;
    deb_cnt = count;
}
