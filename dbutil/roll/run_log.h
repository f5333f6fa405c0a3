// What a run of zorroll has done and what went wrong: its counts, the run log zorroll.log, and its entries in
// the installation's error log.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "lib/bytes.h"

struct roll_file;

enum roll_operation { op_insert, op_delete, op_update, op_create, op_remove, op_roll_back, roll_operations };
inline constexpr int record_operations = op_create;  // those before it are counted for each file, too

struct roll_totals {
    std::array<long, roll_operations> tried{}, failed{};
    bool unfinished = false;  // a log or the master failed, or a transaction was left open

    bool any_failed() const { return failed != decltype(failed){}; }
};
extern roll_totals totals;

void count_attempt(roll_file& file, roll_operation operation);
void count_failure(roll_file& file, roll_operation operation);
// Counts and reports a failed insert, delete or update.
void report_failure(roll_file& file, roll_operation operation, std::int32_t number, int error,
                    const_bytes record = {});

void dump_state(const char* name, const_bytes record);  // a whole one, or that there was none

// Begins the part about one transaction log. False when there is no run log, which has been shown.
bool open_run_log(const std::string& log_path);
[[gnu::format(printf, 1, 2)]] void run_log(const char* format, ...);
void write_statistics();
void report_gaps_in_run_log();
void close_run_log();

void log_error(const std::string& text);  // a line for both logs
void close_error_log();
[[noreturn]] void abort_run(const std::string& text);  // shows and logs it
