// Files that converters read and write, in the process's private directory.
#pragma once

#include <optional>
#include <string>

#include "printmgr/reports/report_file.h"

class work_files {
  public:
    work_files() = default;
    work_files(const work_files&) = delete;
    work_files& operator=(const work_files&) = delete;
    ~work_files() { remove_all(); }  // one set exists at a time

    std::string path_for(const std::string& name);  // empty after a message
    // Where other programs find an XML report: one on a server is copied here, with its stylesheet. Empty
    // after a message.
    std::string local_report(report_file& report);

    static void remove_all();  // also when a signal ends the program
};
