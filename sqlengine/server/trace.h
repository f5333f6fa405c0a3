// What the server tells its operator: the trace file, which all its processes share, and a debug log for
// each. Both lie in /tmp under known names, so they are always made anew and only their maker can read them.
#pragma once

#include <string_view>

bool open_trace();  // false when it can't be made
bool is_tracing();
[[gnu::format(printf, 1, 2)]] void write_trace(const char* format, ...);
void write_trace_text(std::string_view text);  // may be called by a signal handler
void close_trace();

// For whoever hunts a fault; the first call makes the log.
[[gnu::format(printf, 1, 2)]] void debmsg(const char* format, ...);
void debfinish();
