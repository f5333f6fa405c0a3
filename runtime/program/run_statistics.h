// What a run cost: lines appended to the file that ZORRUNSTATS or ZORCPUSTATS names.
#pragma once

#include "runtime/program/program_state.h"

extern std::string cpu_stats_file;  // empty: statistics are off
extern int run_stats_level;         // -1: one short line for each run

void read_statistics_settings();
void start_cpu_stats();
void write_cpu_stats();
