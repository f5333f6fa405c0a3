// Files of records of one length, written and read in large blocks: extracts and the work files of sorts.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <string>
#include <string_view>
#include <vector>

#include "lib/bytes.h"
#include "lib/descriptor.h"

inline constexpr std::size_t record_block_size = 64 * 1024;

// An empty file whose name is removed at once, so that nothing stays behind however the program ends. `name`
// is for messages. Not open, with `errno` set, when it can't be made.
file_descriptor open_work_file(std::string& name);

// Collects small writes to a descriptor that somebody else owns. Calls give false with `errno` set.
class block_writer {
  public:
    explicit block_writer(int descriptor = -1) : file(descriptor) {}

    bool write(std::string_view bytes) {
        block.append(bytes);
        return block.size() < record_block_size || flush();
    }
    bool write(const_bytes bytes) {
        return write({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    }
    bool flush();

  private:
    int file;
    std::string block;
};

// The records between two offsets of a file that somebody else owns. The descriptor's position is not used.
class block_reader {
  public:
    static constexpr std::int64_t end_of_file = std::numeric_limits<std::int64_t>::max();

    block_reader() = default;
    block_reader(int descriptor, std::size_t record_length, std::int64_t from, std::int64_t to = end_of_file);

    // Null after the last record and after a failure. The bytes stay until the next call.
    const std::uint8_t* next() {
        if (at == filled && !read_block()) return nullptr;
        at += length;
        return &block[at - length];
    }
    bool failed() const { return has_failed; }  // a read went wrong, or the last record is cut

  private:
    bool read_block();

    int file = -1;
    std::size_t length = 0, at = 0, filled = 0;
    std::int64_t position = 0, end = 0;
    std::vector<std::uint8_t> block;
    bool has_failed = false;
};
