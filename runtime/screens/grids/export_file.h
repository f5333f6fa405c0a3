// Where the XML of an export goes: to a temporary file of this machine, which is removed with this object, or
// to a file of the workstation. After a failed write nothing more is written.
#pragma once

#include <string>
#include <string_view>

#include "lib/descriptor.h"

class export_file {
  public:
    export_file() = default;
    ~export_file();
    export_file(const export_file&) = delete;
    export_file& operator=(const export_file&) = delete;

    // False after a message; without one when there is no workstation.
    bool open_here();
    bool open_on_workstation();

    void write(std::string_view text);
    void finish();   // writes what is waiting
    void abandon();  // the workstation is not to keep a part of the file

    int error() const { return write_error; }  // an `errno`, 0 while all is well
    const std::string& path() const { return name; }

  private:
    void write_waiting();

    std::string name;
    bool is_local = false;
    file_descriptor file;
    std::string waiting;  // for the local file
    int transfer = -1;
    int write_error = 0;
};
