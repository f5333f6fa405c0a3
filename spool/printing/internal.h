// What the files of this folder share.
#pragma once

#include <chrono>

#include "spool/printing/printing.h"

inline constexpr std::string_view default_spooler = "lp -d$0 -n$2 -s -c $1";

print_pc& current_or_built_in();  // makes the built-in context current when none is
print_pc* running_job();          // the current context, if a job runs in it

bool is_terminal_printer(std::string_view name);  // "slave" or "zorclient"
int read_printer(std::string_view name, printer_entry& printer);

// Whether the right stationery is in the printer, as far as can be found out.
bool stationery_is_loaded(const std::string& printer, std::string_view form_type);
// Waits for the device, and takes its lock. None after a message, or when the user gives up.
file_descriptor lock_device(const std::string& name, const printer_entry& printer);
extern std::chrono::milliseconds device_lock_pause;  // between two looks at the lock file

bool run_spooler(const print_pc& job, int copies);
void show_printing_error(int wait_status);

bool flush_job(print_pc& job);                   // a failure has abandoned the job
void repeat_attributes(report_attr attributes);  // tells them all, whatever the printer has been told
report_attr overprinted_attributes(
    const printer_description& cap);  // bold and underline, where it lacks them

enum class page_fate { printed, skipped, last };
page_fate count_page(print_pc& job);  // at the end of a page
