/*
 * Keeps the books of a run: the sums of tried and failed operations, the run log in the current
 * directory, and the entries in the error log. Operations are counted as they happen, in `totals`
 * and in their file, and write_statistics prints both at the end. Text for the run log passes
 * through run_log, which does nothing until open_run_log has succeeded, so errors can be reported
 * before that. A failed write there doesn't stop the run; it is remembered until
 * report_gaps_in_run_log tells of it.
 */
#include "dbutil/roll/run_log.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>

#include "dbutil/roll/data_files.h"
#include "dbutil/roll/options.h"
#include "dbutil/roll/roll_screen.h"
#include "lib/file_rights.h"
#include "lib/program_hooks.h"
#include "lib/site/error_log.h"
#include "lib/terminal_text.h"
#include "lib/text.h"

// Shared with the screen, which shows these sums while the run is still counting.
roll_totals totals;

constexpr char run_log_name[] = "zorroll.log";
constexpr int kept_run_logs = 9;

static file_descriptor run_log_file;
static int write_error = 0;  // the first one of the run log
static error_log errors;

void run_log(const char* format, ...) {
    if (!run_log_file) return;
    std::va_list arguments;
    va_start(arguments, format);
    // The finished text is converted, not the format, so names that came in as arguments are
    // covered too.
    const std::string text = terminal_lines(text_vformat(format, arguments));  // with names from the log
    va_end(arguments);
    // Only the first error is kept, since later ones are often just its consequence.
    if (!write_all(run_log_file.get(), text) && write_error == 0) write_error = errno;
}

static void rotate_run_logs() {
    const auto copy = [](int number) { return run_log_name + (number > 0 ? std::to_string(number) : ""); };
    // Looks for the first free name: zorroll.log itself is number 0, then come zorroll.log1 to
    // zorroll.log9. With 0 and 1 taken, `free` is 2. When none is free it stops at 9, and the
    // oldest copy is overwritten.
    int free = 0;
    while (free < kept_run_logs && access(copy(free).c_str(), F_OK) == 0) ++free;
    // Goes from the highest number down, because rename replaces its target: 1 becomes 2 before 0
    // becomes 1. The other way round, one log would overwrite the next.
    for (; free > 0; --free) std::rename(copy(free - 1).c_str(), copy(free).c_str());
}

bool open_run_log(const std::string& log_path) {
    // A run over several logs keeps one file: each further log gets a separator and its own
    // heading, and nothing is rotated again.
    if (run_log_file) {
        run_log("\n\n************************************\n\n");
    } else {
        rotate_run_logs();
        run_log_file = create_for_user_alone(run_log_name);
        if (!run_log_file) {
            tell(text_format("Can't create zorroll.log (errno=%d)", errno));
            return false;
        }
        run_log("TALVEN %s\n\n", run_title());
    }
    run_log("Transaction log file : %s\nDate : %s\n", log_path.c_str(),
            system_date_text(std::time(nullptr)).c_str());
    return true;
}

// Who is sent to the run log must know when it doesn't tell everything.
void report_gaps_in_run_log() {
    if (write_error == 0) return;
    const std::string text = text_format("Error %d writing to zorroll.log: it is incomplete", write_error);
    log_error(text);
    tell(text);
    // Cleared last: log_error writes to the run log as well, and if that fails once more it must
    // not count as a new gap.
    write_error = 0;
}

void close_run_log() {
    run_log_file.close();
}

// --- operations

void count_attempt(roll_file& file, roll_operation operation) {
    ++totals.tried[operation];
    // A file has counts for inserts, deletes and updates only; the other operations show up in the
    // totals alone.
    if (operation < record_operations) ++file.counts[operation];
}

// Nobody watches a mirror. What it lacks is missed only when its master is lost.
static void tell_of_lacking_mirror(const roll_file& file) {
    const std::string text =
        "This mirror lacks a change of '" + file.path + "' (see zorroll.log). It needs a new backup";
    // Uses an object of its own and not `errors`, whose state decides in close_error_log whether a
    // last line is added.
    error_log().add(options.program, terminal_text(text));
}

void count_failure(roll_file& file, roll_operation operation) {
    // Must stand before the counting: any_failed is still false at the first failure only, so a
    // mirror reports its lack once and not for each change.
    if (options.master && !totals.any_failed()) tell_of_lacking_mirror(file);
    ++totals.failed[operation];
    ++file.errors;
}

static void dump_record(const_bytes record) {
    constexpr std::size_t shown = 10;
    std::string text;
    for (const std::uint8_t byte : record.first(std::min(record.size(), shown)))
        text += byte >= ' ' && byte <= '~' ? text_format(" %c   ", byte) : text_format("\\%03o ", byte);
    // Each byte takes five columns, printable or not: 'A' becomes " A   " and a zero byte "\000 ".
    run_log("    Rec: %s\n", text.c_str());
}

void dump_state(const char* name, const_bytes record) {
    constexpr std::size_t width = 16;
    run_log("    %s:%s\n", name, record.empty() ? " no record" : "");
    for (std::size_t at = 0; at < record.size(); at += width) {
        std::string bytes, text;
        for (const std::uint8_t byte : record.subspan(at, std::min(width, record.size() - at))) {
            bytes += text_format("%02x ", byte);
            text += byte >= ' ' && byte <= '~' ? static_cast<char>(byte) : '.';
        }
        // Sixteen bytes of three characters fill the 48 columns. A record of 20 bytes gives a
        // second line with 4 bytes, padded so that its text stands below that of the first.
        run_log("    %5zu  %-48s %s\n", at, bytes.c_str(), text.c_str());
    }
}

void report_failure(roll_file& file, roll_operation operation, std::int32_t number, int error,
                    const_bytes record) {
    count_failure(file, operation);
    // An insert is reported without its number. Whatever is neither insert nor delete reads as
    // "updating", so this suits record operations only; creates and removes need count_failure and
    // their own text.
    if (operation == op_insert)
        run_log("*** Error inserting record in '%s' (errno=%d)\n", file.path.c_str(), error);
    else
        run_log("*** Error %s record %d in '%s' (errno=%d)\n",
                operation == op_delete ? "deleting" : "updating", number, file.path.c_str(), error);
    if (operation != op_delete) dump_record(record);
}

// --- statistics

static void write_file_line(const roll_file& file) {
    constexpr int name_width = 46;
    const bool untouched = file.errors == 0 && file.counts == decltype(file.counts){};
    // A roll-back lists only files with a count or an error, while a roll-forward also lists
    // untouched ones. Ignored files are left out in both, unless the run is verbose.
    const bool left_out = file.state == file_state::ignored || (options.mode == roll_mode::back && untouched);
    if (left_out && !options.verbose) return;
    run_log("%-*s%*s%8ld%8ld%8ld%7ld\n", name_width, file.path.c_str(),
            file.path.size() > name_width ? name_width : 0, "", file.counts[op_insert],
            file.counts[op_delete], file.counts[op_update], file.errors);
}

void write_statistics() {
    static constexpr const char* tried[roll_operations] = {
        "Record Inserts", "Record Deletes", "Record Updates", "File Creates", "File Removes", "Roll Backs"};
    static constexpr const char* failed[] = {"Inserts", "Deletes", "Updates", "Creates", "Removes"};
    run_log("STATISTICS OF %s\n\n", options.mode == roll_mode::back ? "ROLLBACK" : "ROLLFORWARD");
    for (int op = 0; op < roll_operations; ++op) run_log("%-14s = %ld\n", tried[op], totals.tried[op]);
    run_log("\n");
    // Ends before op_roll_back, for which `failed` has no name. Both tables follow the order of
    // the operation numbers.
    for (int op = 0; op < op_roll_back; ++op)
        if (totals.failed[op] != 0) run_log("Failed %s = %ld\n", failed[op], totals.failed[op]);
    run_log("\nFILE NAME                                        INSERTS DELETES UPDATES ERRORS\n\n");
    for (const roll_file* file : files_by_last_use()) write_file_line(*file);
    if (totals.any_failed())
        run_log(
            "\n**** ERRORS WERE ENCOUNTERED ****\n\n"
            "Files should not encounter errors during this process!\n"
            "All files that encounter errors should be checked to ensure their\n"
            "data integrity.\n");
}

// --- the error log

void log_error(const std::string& text) {
    errors.add(options.program, terminal_text(text));
    // Passed as an argument and not as the format, since a '%' in a file name would be taken for a
    // conversion.
    run_log("%s\n", text.c_str());
}

void close_error_log() {
    // The test keeps a run that hasn't opened the error log from leaving a line there.
    if (errors.is_open()) errors.add(options.program, "** Aborting! **");
    errors.close();
}

void abort_run(const std::string& text) {
    // Logged first, because tell can wait for the operator: by then the reason is already written
    // down.
    log_error(text);
    tell(text);
    tidy_up(-1);
}
