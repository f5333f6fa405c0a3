// The debugger's command language: commands behind a ";", and moving through statements and names without
// one.
#include <algorithm>
#include <cctype>

#include "display/widgets/dialogs.h"
#include "lib/text.h"
#include "runtime/debugger/session.h"
#include "runtime/screens/screen_state.h"

// From "12 +3" it takes 12 and leaves "+3". Without a digit in front the text stays untouched, and
// the caller can tell this from a 0.
std::optional<int> take_number(std::string_view& text) {
    const std::size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
    if (digits == 0) return std::nullopt;
    const int number = leading_number(text.substr(0, digits));
    text = without_leading_blanks(text.substr(digits));
    return number;
}

void show_statement(op_link marker, int number) {
    const bool found = build_debug_line(marker, number);
    debug_message(debstatbuf.empty() ? "At end of procedure" : found ? debstatbuf : "(end) " + debstatbuf);
}

constexpr auto stay = after_command::next_command, leave = after_command::leave;

// Kept without its ";", so that a lone ";" repeats it. A line without ";" empties it.
static std::string last_command;

// Gives the message itself, so callers simply return.
static bool has_statement() {
    if (deb_op == 0) debug_message("No current statement");
    return deb_op != 0;
}

static char lower_at(std::string_view text, std::size_t at) {
    // The '\0' behind the end matches no command letter, which spares callers a length test.
    // tolower is undefined for negative values, hence the cast.
    return at < text.size() ? static_cast<char>(std::tolower(static_cast<unsigned char>(text[at]))) : '\0';
}

// --- commands behind ";"

static auto shown_breakpoint() {
    return std::ranges::find_if(prg->debug->breakpoints, [](const breakpoint& point) {
        return point.routine == deb_scr && point.marker == deb_op;
    });
}

static void set_breakpoint(bool temporary) {
    if (!has_statement()) return;
    auto& points = prg->debug->breakpoints;
    // Keeps a statement to one entry, on which clear_command relies when it erases just the one it
    // finds.
    if (shown_breakpoint() != points.end()) return debug_message("Already a breakpoint");
    points.push_back({deb_scr, deb_op, temporary});
    debug_message("Breakpoint set");
}

static void clear_command(char what) {
    auto& points = prg->debug->breakpoints;
    if (what == 'a') {
        points.clear();
        debug_message("All breakpoints cleared");
    } else if (what == 's') {
        std::ranges::fill(prg->screens, screen_counts{});
        for (object_info& object : oi_tab) object.count = {};
    } else if (has_statement()) {
        const auto found = shown_breakpoint();
        if (found == points.end()) return debug_message("?? Not a breakpoint");
        points.erase(found);
        debug_message("Breakpoint cleared");
    }
}

static void watch_command(std::string_view rest) {
    const bool temporary = lower_at(rest, 0) == 't';
    // The bool counts as 0 or 1, so ";wt total" loses its "t" and both forms go on with a blank
    // before the name. Without that blank the command is refused.
    rest.remove_prefix(temporary);
    if (!rest.starts_with(' ')) return debug_message("No watch field specified");
    set_watch(without_leading_blanks(rest), temporary);
}

static void unwatch_command(std::string_view rest) {
    if (lower_at(rest, 0) == 'a') {
        prg->debug->watches.clear();
        debug_message("All watches cleared");
    } else if (has_statement()) {
        clear_watch(rest.starts_with(' ') ? without_leading_blanks(rest) : std::string_view());
    }
}

static void information_command(std::string_view rest) {
    if (lower_at(rest, 0) != 's') return debug_message("Unknown Information option");
    // "so" turns it on whatever it was, and a plain "s" switches it over. As -1 counts as true,
    // the next "s" turns it off.
    deb_show_select_opt = lower_at(rest, 1) == 'o' ? -1 : !deb_show_select_opt;
    debug_message(deb_show_select_opt ? "SELECT information turned on" : "SELECT information turned off");
}

static void show_mode() {
    if (!scr) return debug_message("No active screen");
    const mode_entry* const mode = scr->mode;
    if (!mode) return debug_message("show");
    if (mode->mode == 0 || !mode->name.empty()) return debug_message(mode->name);
    // The name is read from the table of the mode's own program, which needn't be the current one.
    debug_message(mode->program->table.text(mode->program->table.get(mode->mode, mode_rec::m_name)));
}

static void quit(op_link stands_at) {
    constexpr int no = 1;
    const char* const question = "This will terminate the application. Continue?";
    // At link 0, as before the main routine starts and after it ends, it quits without asking.
    if (stands_at == 0 || confirm_box("TALVEN-4GL Debugger", no, question, false, false) == 1)
        quit_debugger();
}

static after_command step(bool over) {
    // Stepping over marks the current screen, and pass_marker stops at the next marker it meets
    // with a marked screen. Without a screen it becomes a single step.
    if (over && scr)
        scr->debug_stop = 1;
    else
        deb_step = step_single;
    return leave;
}

static after_command semicolon_command(std::string_view text, op_link stands_at) {
    const char second = lower_at(text, 1);
    // The text is empty when ";" is typed with nothing to repeat, and substr(1) would then throw.
    const std::string_view rest = text.substr(text.empty() ? 0 : 1);
    switch (text.starts_with('I') ? '\0' : lower_at(text, 0)) {
        case 'g':
        // Also what read_command returns when the input fails, so the program then runs on.
        case 'p': return leave;
        case 's': return step(second == 'p');
        case 'b': set_breakpoint(second == 't'); break;
        case 'c': clear_command(second); break;
        case 'w': watch_command(rest); break;
        case 'z': unwatch_command(rest); break;
        case 't':
            if (rest.empty()) show_back_trace();
            if (second == 'f') toggle_trace(lower_at(text, 2) == 'a');
            break;
        case 'l': debug_info(rest); break;
        case 'm': show_mode(); break;
        case 'e': debug_message(escape ? "escape = true" : "escape = false"); break;
        case 'q':
        case 'f': quit(stands_at); break;
        case 'i': information_command(rest); break;
        default: debug_message("Unknown command");
    }
    return stay;
}

// --- statements and names

static void move_by(int statements) {
    if (!has_statement()) return;
    // From statement 3, a move by -5 gives -2 and shows statement 1.
    show_statement(deb_op, static_cast<int>(std::clamp<long>(long{deb_stat} + statements, 1, INT32_MAX)));
}

static void show_previous() {
    // Without a statement move_by gives the message. From statement 1 there is no way back, so the
    // line for number 0 is shown as the start.
    if (deb_op == 0 || deb_stat > 1) return move_by(-1);
    build_debug_line(deb_op, 0);
    debug_message("(start) " + debstatbuf);
}

static void show_current(op_link stands_at) {
    // Returns from a routine that was looked up by name to where the program stopped. deb_op is
    // set even to 0, for has_statement to report.
    deb_op = stands_at;
    deb_scr = scr ? scr->routine : 0;
    if (has_statement()) show_statement(stands_at);
}

static op_link routine_named(std::string_view name) {
    for (const auto routine : table_list(prg->table, get(head, op_header::h_screens), screen_rec::s_next))
        if (table_text(table_get(routine, screen_rec::s_name)) == name) return routine;
    return 0;
}

static void show_routine(op_link routine, std::string_view rest) {
    const std::vector<op_link> markers = statement_markers(routine);
    if (markers.empty()) return debug_message("Procedure has no statements");
    // Breakpoints are set in the routine on display, so this changes only when the routine has
    // statements to show.
    deb_scr = routine;
    // "name+4" and "name + 4" both ask for statement 4. Without a plus what follows is dropped and
    // 0 is passed.
    rest = rest.starts_with('+') ? without_leading_blanks(rest.substr(1)) : std::string_view();
    show_statement(markers[0], take_number(rest).value_or(0));
}

static void name_command(std::string_view text) {
    const std::size_t end = std::min(text.find_first_of(" +[="), text.size());
    const std::string name = stored_name(text.substr(0, end));
    const std::string_view rest = without_leading_blanks(text.substr(end));
    // Routines come first, so a field with the name of a routine isn't reached here.
    if (const op_link routine = routine_named(name)) return show_routine(routine, rest);
    // The field is looked up from the running screen's routine, even while another routine is on
    // display.
    const field_element place = find_field_named(name, scr ? scr->routine : 0);
    if (place.field == 0) return debug_message("Name not found");
    field_command(place, rest);
}

static void navigate(std::string_view text, std::optional<int> number, op_link stands_at) {
    // The number counts here only when nothing follows it: "12" shows statement 12, and "0" shows
    // the first.
    if (text.empty() && number) {
        deb_op == 0 ? debug_message("No current screen") : show_statement(deb_op, std::max(*number, 1));
    } else if (text.empty()) {
        move_by(1);
    } else if (text[0] == '.') {
        show_current(stands_at);
    } else if (text[0] == '^') {
        show_previous();
    } else if (text[0] == '+' || text[0] == '-') {
        std::string_view rest = without_leading_blanks(text.substr(1));
        // "+" alone and "+0" both move by one.
        const int distance = std::max(take_number(rest).value_or(1), 1);
        move_by(text[0] == '+' ? distance : -distance);
    } else {
        name_command(text);
    }
}

after_command debug_command(std::string_view line, op_link stands_at) {
    line = without_leading_blanks(strip_trail(line));
    const std::optional<int> number = take_number(line);
    // pass_marker counts this down while stepping: "5;s" stops at the fifth marker, and ";s" with
    // 0 at the next.
    deb_cnt = number.value_or(0);
    if (!line.starts_with(';')) {
        last_command.clear();
        navigate(line, number, stands_at);
        return stay;
    }
    if (line.size() > 1) last_command = line.substr(1);
    // The command works on a view of last_command, which must not change until it returns.
    return semicolon_command(last_command, stands_at);
}
