// The directory whose reports are managed, on this machine or behind a file server, and the files in it. It
// is the working directory, here or there, so its files go by their names.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "lib/descriptor.h"

extern std::string dir_path;  // of the directory in use, without its host

// Those that the environment names; the first is the usual one.
std::vector<std::string> get_report_directories();
// A path, or HOST:PATH. False after a message; a server that can't be reached ends the program.
bool enter_report_directory(const std::string& place);
bool directory_is_remote();

// The names that fit a pattern as a whole: '?' stands for one character, '*' for any number.
std::vector<std::string> names_matching(std::string_view pattern);

struct file_status {
    uid_t uid = 0;
    std::string owner;       // empty when the uid has no name
    bool owner_cut = false;  // a file server tells only the beginning of a long name
    std::time_t modified = 0;
    std::int64_t size = 0;
    std::string identity = {};  // what no other file has; none on an earlier file server

    std::string owner_text() const { return owner.empty() ? std::to_string(uid) : owner; }
    bool belongs_to(std::string_view user) const {
        return (owner_cut ? user.substr(0, owner.size()) : user) == owner_text();
    }
    std::int64_t kilobytes() const { return (size + 1023) / 1024; }
};

// Calls that fail leave the reason in `errno`.
class stored_file {
  public:
    // `alone`: for changing, and refused with EWOULDBLOCK while another process has the file so. That ends
    // with the process, however it ends. Who opens the file in another way isn't kept from it.
    enum access { for_reading, for_changing, emptied, alone };
    stored_file(const std::string& name, access wanted);
    stored_file(stored_file&& other) noexcept : handle(std::exchange(other.handle, -1)) {}
    ~stored_file();

    explicit operator bool() const { return handle >= 0; }
    bool read(std::string& block);  // empty at the end
    std::optional<std::string> contents();
    bool seek(std::int64_t offset);
    bool write_at(std::int64_t offset, std::string bytes);
    std::optional<file_status> status() const;
    mode_t mode_of_copy(const std::string& copy) const;  // what that may allow others at most
    file_descriptor for_children() const;  // open in programs that this one starts, too; none on a server

  private:
    int handle = -1;
};

bool stored_file_exists(const std::string& name);
bool erase_stored_file(const std::string& name);
std::optional<file_status> status_without_opening(const std::string& name);  // none on a server
