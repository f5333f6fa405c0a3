// Rows in the order of a key, in an in-memory file. The file is a spare one of its program: it may be closed
// between any two calls, and opens again where it stood.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "dbaccess/object_info.h"

struct sort_key_part {
    object_field field;  // with its offset in the row; all occurrences count
    bool descending;
};

// Everything returns 0, or -1 with `iserrno`.
class sort_file {
  public:
    sort_file() = default;
    sort_file(const sort_file&) = delete;
    sort_file& operator=(const sort_file&) = delete;

    int make_name(db_program& of);
    int create(int row_length, std::span<const sort_key_part> key, bool unique);
    void remove();
    void close();
    const std::string& name() const { return path; }

    // Equal rows keep the order of their writing; in a file with a unique key only the first is kept.
    int fill(std::uint8_t* row);   // quicker, while nothing has been read
    int write(std::uint8_t* row);  // the row becomes the current one
    int rewrite(std::uint8_t* row) { return call(io_op::rewrite, mode_current, row); }
    int remove_row() { return call(io_op::remove, 0, nullptr); }

    int position(io_mode mode, std::uint8_t* key) { return call(io_op::position, mode, key); }
    int read(bool forwards, std::uint8_t* row) {  // leaves its identifier in `isrowid`
        return call(io_op::read, forwards ? mode_next : mode_previous, row);
    }
    // Whether any row begins with the same bytes as this one. The file stays where it stands.
    bool has_row(const std::uint8_t* row, std::size_t length);
    // Shows all rows. The file stays where it stands.
    void visit(const std::function<void(const std::uint8_t*)>& look);

  private:
    int io_sort(io_op op, io_mode mode, std::uint8_t* row, io_answer* answer = nullptr);
    void save_place();
    int call(io_op op, io_mode mode, std::uint8_t* row);
    int open(io_mode mode);
    void return_to_place();
    void reopen();

    db_program* program = nullptr;
    std::string path;
    object_layout layout;
    bool exists = false, is_unique = false;
    int handle = -1;
    spare_file spare{spare_file::sort, 0, false, {}};

    // While the file is closed or searched: the row that it stood on or beside.
    row_id saved_row{};
    io_mode saved_side = 0;  // mode_current, mode_before or mode_after
};
