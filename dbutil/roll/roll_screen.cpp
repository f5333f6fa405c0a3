/*
 * Shows the progress of a run on a screen of 80 columns, or as plain lines for a batch or a scan,
 * and reads the operator's answers. The title and the names stand in rows 0 to 4. The rows from 5
 * down are used in turn by warnings, notices, labels with their counts, errors and the reconnect
 * dialog, so a change of one layout has to respect its neighbours. Labels must be painted before
 * the counts, because show_counts writes bare numbers from `totals` beside them. Questions go
 * through read_answer, which turns a key or a timeout into one letter.
 */
#include "dbutil/roll/roll_screen.h"

#include <unistd.h>

#include <cctype>
#include <cstdio>
#include <vector>

#include "curses/curses.h"
#include "dbutil/roll/data_files.h"
#include "dbutil/roll/options.h"
#include "dbutil/roll/run_log.h"
#include "display/display.h"
#include "lib/terminal_text.h"

// Rows count from 0. The six counts take rows 7 to 12, so clearing from dialog_row down leaves
// them standing.
constexpr int screen_width = 80, state_row = 5, first_count_row = 7, dialog_row = 15, last_row = 22;
constexpr int notice_col = 7, label_col = 9;

const char* run_title() {
    return options.by_mode("RollBack Uncommitted Transactions", "DataBase Mirroring", "DataBase RollForward");
}

void tell(const std::string& text) {
    if (options.mode == roll_mode::look) {  // the answer alone goes to the standard output
        std::fprintf(stderr, "%s: %s\n", options.program.c_str(), terminal_text(text).c_str());
        return;
    }
    if (!options.scan) return message_str(text);
    std::printf("%s\r\n", terminal_text(text).c_str());
    std::fflush(stdout);
}

// Empty text paints nothing, but put_rows still moves on a row for it. That is how "" makes a
// blank line in a notice, and why the reason in the reconnect dialog may be empty.
static void put(int row, int col, std::string_view text, std::uint32_t flags = 0) {
    if (!text.empty()) disp_text(nullptr, flags, row, col, text);
}

static void put_rows(int row, int col, std::initializer_list<const char*> rows) {
    for (const char* text : rows) put(row++, col, text);
}

// Both ends are included: clear_rows(5) clears 22 - 5 + 1 = 18 rows.
static void clear_rows(int first, int last = last_row) {
    disp_clear_area(nullptr, first, 0, last - first + 1, screen_width, di_clear_scroll);
}

// --- the start

void show_run_title() {
    const std::string title = std::string("TALVEN-4GL ") + run_title();
    // Centred: for a mirror the title has 11 + 18 = 29 characters and begins in column (80 - 29) /
    // 2 = 25.
    put(0, (screen_width - static_cast<int>(title.size())) / 2, title, di_fld_bold);
    if (!options.batch) disp_box(di_get_std_win(), 0, 1, 0, 4, screen_width);
}

static void show_name(int row, const char* label, std::string name) {
    constexpr int name_col = 18;
    constexpr std::size_t room = screen_width - name_col - 1;
    // The end of a path tells more than its beginning, so the front is cut. There is room for 61
    // characters: a name of 70 loses its first 12 and gets "..." instead, which makes 61 again. A
    // batch run keeps the whole name.
    if (!options.batch && name.size() > room) name.replace(0, name.size() - room + 3, "...");
    put(row, 2, label);
    put(row, name_col, name);
}

void show_names() {
    if (options.master)
        show_name(2, "Server name   :", *options.master);
    else
        show_name(
            2, "Database      :", options.directory.value_or("") + (options.strip_to ? " (stripped)" : ""));
    show_name(3, "Log file name :", options.log);
    drefresh();
}

// One letter, in upper case; 'N' when nobody can be asked any more.
static char read_answer(int row, int col, char offered) {
    // One character and its terminating zero. The offered letter stands in the field from the
    // start.
    char answer[2] = {offered};
    const int key = di_input(nullptr, di_fld_underline, row, col, answer, 1);
    // Comes before the other cases because insist_on_yes_or_no asks until it gets a 'Y' or an 'N':
    // with input that is no terminal, a blank here could make it ask for ever.
    if (must_backout || (key == di_key_cancel && !isatty(STDIN_FILENO))) return 'N';
    // A timeout counts like the Enter key, so whoever offers a letter also decides what happens
    // when nobody answers.
    if (key == di_key_enter || key == di_key_timeout) return offered;
    // The cast matters: toupper is undefined for a negative char other than EOF. The blank stands
    // for no valid answer.
    return key > 0 ? static_cast<char>(std::toupper(static_cast<unsigned char>(answer[0]))) : ' ';
}

template <typename Ask>
static bool insist_on_yes_or_no(Ask ask) {
    for (;;) {
        const char answer = ask();
        if (answer == 'Y' || answer == 'N') return answer == 'Y';
        tell("Enter 'Y' or 'N' only");
    }
}

static char ask_continue(char offered) {
    put(last_row, 61, "Continue? [Y/N]");
    return read_answer(last_row, 77, offered);
}

static void show_warning() {
    constexpr char must_be_locked[] = "All databases affected by this operation MUST be currently",
                   else_ignored[] = "locked otherwise any references to them will be ignored!",
                   applies_all[] = "This program applies all operations contained in the transaction";
    put(state_row, notice_col, "WARNING:", di_fld_bold);
    // Each mode has its own text, and the longest, for a roll-forward, fills rows 6 to 16. The
    // note for all databases follows in rows 18 and 19, which leaves row 22 to the question.
    if (options.mode == roll_mode::back)
        return put_rows(6, notice_col,
                        {"This program rolls back all uncommitted transactions contained in", "the log file.",
                         "", must_be_locked, else_ignored});
    if (options.master)
        return put_rows(6, notice_col,
                        {applies_all, "log file on the server machine to the mirrored database contained",
                         "on this machine.  The mirrored database MUST reflect the exact state",
                         "of the original at the point where the local transaction log",
                         "file is currently up to.  If this is not the case, then this",
                         "procedure should NOT continue!"});
    put_rows(6, notice_col,
             {applies_all, "log file to the database.  The database MUST have been restored",
              "to it's exact state as at the time the transaction log was",
              "started.  If this is not the case, this procedure should NOT", "continue!", "",
              "After the rollforward has completed, the database should be",
              "backed up, and the log file reset.", "", must_be_locked, else_ignored});
    if (!options.directory)
        put_rows(
            18, notice_col,
            {"NOTE: the operations for ALL databases written to this", "log file will be rolled forward."});
}

bool confirm_run() {
    if (options.batch) return true;
    show_warning();
    // A bare Enter starts a mirror but not the other modes, where 'N' is offered. The warning is
    // cleared after either answer.
    const bool confirmed = insist_on_yes_or_no([] { return ask_continue(options.master ? 'Y' : 'N'); });
    clear_rows(state_row);
    drefresh();
    return confirmed;
}

void show_notice(std::initializer_list<const char*> rows) {
    clear_rows(state_row);
    put_rows(state_row, 5, rows);
    drefresh();
}

bool ask_to_continue() {
    // Asked once, unlike confirm_run: whatever isn't a 'Y' means no.
    return ask_continue('N') == 'Y';
}

// --- the work

void show_labels() {
    if (options.batch) return;
    clear_rows(state_row);
    if (!options.master) put(state_row, 1, "Percentage completed:");
    // The rows must stand in the order of the operation numbers, by which show_counts finds its
    // row: operation 3, the file creates, is in row 7 + 3 = 10. The labels end in column 24, just
    // before the numbers in column 26.
    put_rows(first_count_row, label_col,
             {"Record inserts =", "Record deletes =", "Record updates =", "File creates   =",
              "File removes   =", "Rollbacks      ="});
    show_counts();
    info_str(options.mode == roll_mode::back ? "<Scanning log file>" : "<In Progress>");
    disp_flush();
}

void show_record(std::uint16_t type, std::uint64_t offset) {
    if (options.batch) return;
    disp_textf(nullptr, 0, state_row, 50, "Type=0x%x, Offset=%llu", type,
               static_cast<unsigned long long>(offset));
    drefresh();
}

void show_counts() {
    if (options.batch) return;
    for (int op = 0; op < roll_operations; ++op) {
        disp_textf(nullptr, 0, first_count_row + op, 26, "%ld", totals.tried[op]);
        // A failure count appears only once there is one, so a run without failures shows a single
        // column.
        if (totals.failed[op] != 0)
            disp_textf(nullptr, 0, first_count_row + op, 33, "(failed = %ld)", totals.failed[op]);
    }
    drefresh();
    disp_flush();
}

void show_percentage(long percentage) {
    // The carriage return lets each percentage overwrite the last one, which works only on a
    // terminal; in a pipe or a file they would pile up. This stands before the test for batch, so
    // a scan in batch shows it too.
    if (options.scan && isatty(STDOUT_FILENO)) {
        std::printf("\r%ld%% scanned.", percentage);
        std::fflush(stdout);
    }
    if (options.batch) return;
    disp_textf(nullptr, 0, state_row, 23, "%3ld%%", percentage);
    show_counts();
}

void show_mirror_state(const char* state) {
    // Padded to 11 characters, the length of "Catching Up", so that a shorter state wipes out what
    // is left of a longer one.
    disp_textf(nullptr, 0, state_row, label_col, "%-11s", state);
    show_counts();
}

void show_final_roll_back() {
    if (options.scan) {
        // The last percentage has left the cursor behind its text, without a line end. Back at the
        // start of the line, the 25 characters of the message cover the 13 of "100% scanned.".
        std::putchar('\r');
        tell("Rolling back uncommitted.");
    }
    if (options.batch) return;
    info_str("<Rolling back uncommitted>");
    disp_flush();
}

// --- trouble

static void print_in_batch(const std::string& text) {
    tmp_end_disp_int();
    std::fputs(text.c_str(), stdout);
    std::fflush(stdout);
}

void show_log_error(const std::string& text, const std::string& place) {
    if (options.mode == roll_mode::look) return tell(text + ": " + place);
    if (options.batch)
        return print_in_batch("\r\n*** ERROR ***\r\n" + terminal_text(text) + "\r\n" + terminal_text(place) +
                              "\r\n");
    // Takes rows 19 to 21 and leaves the counts alone. Row 22 stays free for show_no_roll_backs,
    // which can follow directly.
    clear_rows(18);
    put_rows(19, notice_col, {"*** ERROR ***", text.c_str(), place.c_str()});
    drefresh();
}

void show_no_roll_backs(const std::string& text) {
    if (options.batch) return print_in_batch(terminal_text(text) + "\n\r");
    put(last_row, notice_col, text);
    drefresh();
}

void show_failed_files() {
    constexpr int first_row = 19, col = 5;
    // In batch the errors of each file are found in the statistics of the run log.
    if (options.batch || !totals.any_failed()) return;
    clear_rows(14);
    put_rows(14, col,
             {"**** ERRORS WERE ENCOUNTERED ****",
              "Files should not encounter errors during this process!  All files that",
              "encounter errors should be checked to ensure their data integrity.", "",
              "The following file/s encountered errors:"});
    int row = first_row;
    for (const roll_file* file : files_by_last_use()) {
        if (file->errors == 0) continue;
        // Rows 19 to 22 hold four files. The test comes before a line is painted, so a fifth file
        // waits for Return and then starts again in row 19, while exactly four cause no pause.
        if (row > last_row) {
            press_return(nullptr);
            clear_rows(row = first_row);
        }
        disp_textf(nullptr, 0, row++, col, "'%s'  (errors = %ld)", file->path.c_str(), file->errors);
    }
    drefresh();
}

// --- a master that doesn't answer

bool ask_to_reconnect(const char* reason) {
    constexpr int seconds_to_answer = 120;
    clrmsg();  // the help needs its line
    clear_rows(dialog_row);
    // The box covers rows 15 to 21, and the text inside it rows 16 to 20. The answer is read in
    // row 20, behind the question that ends in column 57.
    disp_box(di_get_std_win(), 0, dialog_row, 0, last_row - dialog_row, screen_width);
    put(16, 2, "NOTICE:", di_fld_bold);
    put_rows(16, 14,
             {"The master machine has stopped responding!", reason,
              "This process cannot be restarted if it is aborted.", "",
              "Attempt to re-connect to the master machine?"});
    const bool again = insist_on_yes_or_no([] {
        // Keys typed before the question appeared are thrown away, or one of them could answer it
        // unseen. A timeout takes the offered 'Y', so an unattended mirror tries again; only a 'N'
        // or a backout ends that.
        flushinp();
        helpline = "Enter Y to re-connect, or N to abort";
        temp_timeout = seconds_to_answer;
        return read_answer(20, 59, 'Y');
    });
    clear_rows(dialog_row);
    if (again) put(17, 19, "Attempting reconnection");
    drefresh();
    disp_flush();
    return again;
}

void show_reconnected() {
    clear_rows(dialog_row);
    put(17, 14, "Connection reestablished");
    drefresh();
    // The dialog cleared the message line with clrmsg, so the state of the run is put back.
    info_str("<In Progress>");
}
