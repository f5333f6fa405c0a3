// An open file that is closed at the end of its scope, and reads and writes that a signal doesn't cut short.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

class file_descriptor {
  public:
    file_descriptor() = default;
    explicit file_descriptor(int opened) : number(opened) {}
    file_descriptor(const std::string& path, int flags, mode_t mode = 0666);  // closed on exec
    file_descriptor(file_descriptor&& other) noexcept : number(std::exchange(other.number, -1)) {}
    file_descriptor& operator=(file_descriptor&& other) noexcept;
    ~file_descriptor() { close(); }

    explicit operator bool() const { return number >= 0; }
    int get() const { return number; }
    int release() { return std::exchange(number, -1); }  // the caller closes it
    bool close();  // false when the system tells only now that something written was lost

  private:
    int number = -1;
};

// What no other file has while this one exists: its device and its number there.
std::pair<dev_t, ino_t> file_identity(int file);

bool write_all(int file, std::string_view bytes);  // false with `errno` set

// Fewer bytes than asked for only at the end of the file; -1 with `errno` set.
std::int64_t read_at(int file, std::int64_t offset, std::span<std::uint8_t> into);

// Hand a file to `take` block by block, until it gives false. False then, and when the file can't be read.
using block_taker = std::function<bool(std::string_view block)>;
bool read_blocks(int file, const block_taker& take);  // from where it stands to its end
// Also false when the file is shorter.
bool read_blocks(int file, std::int64_t from, std::int64_t length, const block_taker& take);
