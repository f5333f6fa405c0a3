// 1. A report rolls back the open transaction and closes all files before it writes anything.
// 2. One report goes to the screen, to error.log and, when an administrator is registered, into a mail.
// 3. An error while a report is written ends the run without another report.
#include "runtime/program/errors.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <fstream>

#include "dbaccess/copy_rights.h"
#include "dbaccess/dbaccess.h"
#include "dbaccess/scroll_log.h"
#include "display/display.h"
#include "lib/character_columns.h"
#include "lib/descriptor.h"
#include "lib/file_writers.h"
#include "lib/open_to_others.h"
#include "lib/scoped_value.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "lib/values/value_format.h"
#include "runtime/debugger/debugger.h"
#include "runtime/functions/functions.h"
#include "runtime/program/command_words.h"
#include "runtime/program/database_error.h"
#include "runtime/program/error_mail.h"
#include "runtime/program/program_end.h"
#include "runtime/program/signals.h"
#include "runtime/program/table_access.h"
#include "runtime/program/working_directory.h"

// A nonzero _fatal_error or _fatal_io keeps the files from being closed. A negative _fatal_error
// also skips the rollback and the list of routines.
std::int16_t _in_error = 0, _fatal_error = 0, _fatal_io = 0;

// Where a report is written to.
static di_window* window = nullptr;
static int window_row = 0;
static std::ofstream log_stream;
// Switched off for a while around values that readers of the log may not see; the screen and the
// mail still get them.
static bool log_shows_all = true;
static bool rolled_back = false;

// --- sinks ---

static void need_window() {
    // Called from several places, but only the first call makes a window. Without a main window
    // there is none, and the report goes to the log and the mail alone.
    if (window || !main_win) return;
    di_drop_typed_ahead();
    window = define_window(main_win, di_win_dialog, DISP_LINES - 1, DISP_COLS, 0, 0);
    if (window) activate_window(window);
    window_row = 0;
}

// Reports of programs that fail at the same time stay apart: each is written as a whole, but for one behind a
// signal, where the next line may be the last.
static void write_log(const std::string& text) {
    log_stream << text;
    if (_fatal_error) log_stream.flush();
}

// One line, indented by a tab for each level.
static void error_line(int level, const std::string& text) {
    // The last row stays free for the acknowledgement: a window of 24 rows takes lines in 0 to 22.
    // A batch run asks for none and has no such limit.
    if (window && (_batched || window_row + 1 < window->height))
        disp_text(window, 0, window_row++, level * 8, text);
    if (log_stream.is_open() && log_shows_all) write_log(std::string(level, '\t') + text + '\n');
    mail_error_text(std::string(4 * level, ' ') + text + '\n');
}

static std::string now_text() {
    const std::time_t now = std::time(nullptr);
    char text[32] = "";
    ctime_r(&now, text);
    // ctime_r puts a newline after 24 characters, which is cut off here; if it fails, the text
    // stays empty.
    return std::string(text, std::min<std::size_t>(std::char_traits<char>::length(text), 24));
}

static std::string log_name() {
    return nettalvenlib + "error.log";
}

static std::string report_header() {
    // ttyname gives null when standard error is no terminal.
    const char* const terminal = ttyname(STDERR_FILENO);
    return "USER: " + user_name + ", TTY: " + (terminal ? terminal : "") + ", TIME: " + now_text() + '\n';
}

static void open_log() {
    const std::string name = log_name();
    log_stream.open(name, std::ios::app | std::ios::binary);
    // The stream stays closed then, and error_line passes it over, so screen and mail still get
    // the report.
    if (!log_stream.is_open()) {
        message("Can't open error log file '%s' (errno=%d)", name.c_str(), errno);
        ackmsg();
        return;
    }
    write_log(std::string(48, '=') + '\n' + report_header());
}

// --- the beginning ---

static void undo_transaction() {
    // Opens the window before the rollback, so that the user sees what is going on while it runs.
    if (!in_a_trans()) return;
    rolled_back = true;
    clrmsg();
    need_window();
    if (window) disp_text(window, di_fld_bold, window_row++, 0, "*** Rolling back current transaction ***");
    disp_flush();
    rollback_trans();
}

// Leaves the data whole, whatever the report will say.
static void settle_data() {
    // The error may have come up while another program's table was current; the report needs the
    // one that was running.
    if (prg_main && prg_main->current && prg_main->current != prg) set_prg_ptrs(prg_main->current);
    if (must_backout < 0) stop_exit_all();
    if (_fatal_error >= 0) undo_transaction();
    // Such a run continues after the report, so close_all is told not to treat this as the end.
    const bool goes_on = api_jmp_ok && !prg_main->caller;  // a service, with its temporary files and places
    if (!_fatal_io && !_fatal_error) close_all(!goes_on);
    close_all_scroll_fds();
}

static void drop_window() {
    if (window) destroy_window(window);
    window = nullptr;
}

static void begin_report(const char* title, bool on_screen = true) {
    // The mark is set before the data is settled, so that an error during the rollback also lands
    // here and ends the run instead of starting a second report.
    if (_in_error) tidy_up(-1);
    _in_error = 1;
    settle_data();
    ackmsg();
    // The rollback may have opened a window even for a report that is not meant for the screen. It
    // is dropped again, unless the rollback failed halfway, which the user must see.
    if (on_screen || tr_half_undone)
        need_window();
    else
        drop_window();
    open_log();
    start_error_mail(report_header());
    error_line(0, title);
    ++window_row;
}

// --- the end ---

static void list_routines() {
    constexpr int most = 100;  // an endless recursion has thousands
    // Starts with the main program because the heading has named its path already; a path line
    // follows only where the program changes from one frame to the next. Names are read from the
    // frame's own table, as another may be current.
    const prg_rec* program = prg_main;
    int listed = 0;
    for (const scr_frame* frame = scr; frame; frame = frame->caller) {
        if (listed++ == most) return error_line(2, "...");
        if (frame->program != program) {
            program = frame->program;
            error_line(1, program->path + ":");
        }
        error_line(2, std::string(program->table.text(get(frame->record(), screen_rec::s_name))));
    }
}

// More people read the log than some files.
static bool is_log_shared() {
    return is_reached_by_others(nettalvenlib + '.');
}

// They can come from any file, also from one of the caller's.
static void describe_parameters(std::span<const std::string> parameters) {
    constexpr std::size_t width = 60;
    const scoped_value<bool> shown(log_shows_all, !is_log_shared());
    error_line(0, "PARAMETERS: " + fmt_param_list(parameters, width));
    // A log that others can read gets only the number of parameters, such as "PARAMETERS: 3".
    if (!log_shows_all && log_stream.is_open())
        write_log(text_format("PARAMETERS: %zu\n", parameters.size()));
}

static void describe_program() {
    if (!prg_main || prg_main->path.empty()) return error_line(0, "NO ACTIVE PROCEDURE");
    if (_fatal_error < 0) return error_line(0, "PROGRAM " + prg_main->path + ":");
    error_line(0, "PROGRAM TRACE BACK OF " + prg_main->path + ":");
    list_routines();
    // The first argument is left out, so a run with nothing beyond it has no such line.
    if (prg_main->arguments.size() > 1) describe_parameters(std::span(prg_main->arguments).subspan(1));
    if (prg_main->caller) error_line(0, "CALLING PROGRAM: " + prg_main->caller->path);
}

static void await_acknowledgement() {
    constexpr int usual_column = 53, room = 25, most_tries = 11;
    if (_batched || must_backout || !window) return;
    // A window 80 wide would allow column 55 and gets the usual 53; one 60 wide gets 35. The
    // prompt has 23 characters, so the answer at column + 24 follows after one blank.
    const int row = window->height - 1, column = std::clamp(window->width - room, 0, usual_column);
    disp_text(window, di_fld_reverse, row, column, "Enter Y to acknowledge:");
    // Gives up after 11 wrong answers, so that input which never holds a Y can't keep the run
    // here.
    for (int tries = 0; tries < most_tries; ++tries) {
        char answer[1] = {' '};
        helpline = "You must enter 'Y' to acknowledge the error";
        if (di_input(window, 0, row, column + 24, answer, 1) < 0 && must_backout) return;
        if (answer[0] == 'Y' || answer[0] == 'y') return;
        disp_beep();
    }
}

[[noreturn]] static void end_report() {
    if (window) {
        ++window_row;
        disp_text(window, 0, window_row++, 0, "USER: " + user_name);
    }
    if (prg_main && !prg_main->directory.empty())
        error_line(0, "CURRENT WORKING DIRECTORY: " + located_directory());
    ++window_row;
    describe_program();
    if (tr_half_undone)
        error_line(0, "Rollback failed: the transaction stands half undone");
    else if (rolled_back)
        error_line(0, "Current transaction rolled back");
    if (window && !_batched) disp_text(window, 0, 0, 53, now_text());
    // The log and the mail are finished before anyone is waited for: they are complete even if the
    // user leaves the window standing or the session breaks off.
    log_stream.close();
    end_error_mail();
    if (!debug_error()) await_acknowledgement();
    drop_window();
    rolled_back = tr_half_undone = false;  // a service goes on, and so does the caller of a child
    tidy_up(-1);
}

// --- the kinds of error ---

// Asked while the file is open: later its name may be another's.
static bool log_may_show_key(const object_info& object) {
    // In a shared log the key may appear only if all who can read the log can also read the file
    // of the records. Where that can't be told, as for an object that is not local, the key is
    // kept out. O_PATH is enough here, since the log is not read.
    if (!is_log_shared()) return true;
    const file_descriptor log(log_name(), O_PATH);
    const int records = is_local(object) ? file_of_records(driver_of(object), object.o_fd) : -1;
    return log && records >= 0 && may_all_read_who_read(log.get(), records);
}

static void print_error_key(const object_info& object, bool is_for_log) {
    error_line(1, "KEY IS:");
    const scoped_value<bool> shown(log_shows_all, is_for_log);
    for (const object_key& key : object.layout.keys) {
        if (key.number != object.o_index) continue;
        for (const object_key_part& part : key.parts) {
            const object_field* const field = object.layout.find(part.field);
            if (!field) continue;
            std::string value = fmt_fld(object.record() + field->offset, field->desc, field->type);
            // A text is cut to what fits into 49 columns, measured in columns because a character
            // may take several bytes. Numbers stay whole, as a cut one would be a different
            // number.
            if (!is_numeric(field->desc)) value.resize(text_in_columns(value, 49).size());
            error_line(1, std::string(field->name) + ": " + value);
        }
    }
}

static void describe_object(const object_info& object, bool show_key, bool is_for_log) {
    error_line(0, "OBJECT NAME: " + object.layout.name);
    error_line(0, "FILE NAME: " + swap_environ(object.name ? *object.name : object.layout.file));
    if (!(object.o_flags & ob_no_suffix))
        error_line(
            0, std::string("VERSION CHAR: ") + (object.layout.suffix >= ' ' ? object.layout.suffix : '?'));
    const char type = object.layout.file_type;
    if (type == 'I' || type == 'M') error_line(0, text_format("INDEX NO.: %d", object.o_index));
    // For type 'M' the key is always printed, for 'I' only if the caller wants it, and for other
    // types never.
    if (type == 'M' || (type == 'I' && show_key)) print_error_key(object, is_for_log);
}

static void report_ioerror(std::string_view operation, const object_info* object, int error, bool show_key) {
    // -1 asks for the last error: iserrno, or errno where iserrno is 0 and errno is not. With 0
    // and 28 the report is about 28. This comes first because later calls may change both.
    if (error == -1) error = iserrno == 0 && errno != 0 ? errno : iserrno;
    serve_run_signals();  // then the call has failed only because it gave up
    // The text and the right to show the key are settled before begin_report, which rolls back and
    // closes the files they depend on.
    const std::string status = database_error_text(error);
    const bool is_for_log = object && log_may_show_key(*object);
    begin_report("***  I/O ERROR  ***");
    error_line(0, "I/O OPERATION: " + std::string(operation));
    error_line(0, "ERROR STATUS: " + status);
    if (object) describe_object(*object, show_key, is_for_log);
    end_report();
}

[[noreturn]] static void report_text(const char* title, const std::string& text) {
    begin_report(title);
    error_line(0, text);
    end_report();
}

void suberror(op_link field, long subscript) {
    // Taken before the report begins, as that may make another program current, in whose table the
    // link would mean a different field.
    const std::string name(field_name(field));
    begin_report("***  SUBSCRIPTING ERROR  ***");
    error_line(0, "FIELD: " + name);
    const scoped_value<bool> shown(log_shows_all, !is_log_shared());  // it can come from a record, too
    error_line(0, text_format("SUBSCRIPTED VALUE: %ld", subscript));
    end_report();
}

void log_abort(std::string_view text) {
    begin_report("***  APPLICATION ABORT  ***", false);  // the user has read the message
    error_line(0, "MESSAGE: " + std::string(text));
    end_report();
}

void report_zero_division() {
    begin_report("***  ZERO DIVIDE  ***");
    end_report();
}

void zero_div_error() {
    // Without _zor_trap_errors a division by zero goes unreported and the program carries on.
    if (_zor_trap_errors) report_zero_division();
}

void report_signal(int signal_number, const char* description) {
    begin_report("***  PROGRAM ABNORMALLY TERMINATED  ***");
    error_line(0, text_format("TERMINATION SIGNAL: %d %s", signal_number, description));
    if (_fatal_io) error_line(0, "Error in I/O call!");
    end_report();
}

void install_error_reports() {
    // Code that knows only the hooks gets its errors reported here. An I/O error brings an object
    // and its key, the other two just a text under their own title.
    hooks.ioerror = report_ioerror;
    hooks.execerror = [](const std::string& text) { report_text("***  PROGRAM EXECUTION ERROR  ***", text); };
    hooks.miscerror = [](const std::string& text) { report_text("***  MISCELLANEOUS ERROR  ***", text); };
}
