// lib/error.log as daemons and utilities write it: a block for each run that has something to report.
#pragma once

#include <ctime>
#include <string>
#include <string_view>

#include "lib/descriptor.h"

class error_log {
  public:
    // Adds a line; the first one opens the block. A log that can't be written is done without.
    void add(std::string_view program, std::string_view text);
    bool is_open() const { return begun; }
    void close();

  private:
    file_descriptor file;
    bool begun = false;
};

std::string system_date_text(std::time_t time);  // "Sat Dec 26 11:53:52 2026\n"
