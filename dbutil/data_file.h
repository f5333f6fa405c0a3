// The file of an object that no compiled program describes, reached through its driver.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "dbaccess/dictionary/dictionary_files.h"

// A dictionary's FILE with its variables expanded and the VERSION behind it.
std::string data_file_name(std::string_view file, char version);

// Calls that fail leave the reason in `iserrno`.
class data_file {
  public:
    data_file(const object_layout& described, const std::string& name);  // the layout must outlive it
    ~data_file() { close(); }
    data_file(const data_file&) = delete;
    data_file& operator=(const data_file&) = delete;

    bool open(io_mode mode);
    bool close();
    bool exists() { return call(io_op::exists) >= 0; }
    bool erase() { return call(io_op::erase) >= 0; }
    bool find_status(io_file_status& status);  // of the open file
    bool count_records(int& records);          // -1 when the driver can't tell
    int call(io_op op, io_mode mode = 0, std::uint8_t* record = nullptr, io_answer* answer = nullptr);

    bool is_local() const { return (place.mode & mode_server) == 0; }
    const std::string& path() const { return place.path; }
    int handle() const { return opened; }  // of a local file: its descriptor, or the kit's handle

  private:
    const object_layout& layout;
    dictionary_place place;
    std::vector<is_key_desc> keys;
    io_driver driver;
    int opened = -1;
};
