// The two files of a copy. Flat files on this machine are read and written in large blocks, past their
// driver, which spends system calls on every line. Calls that fail leave the reason in `iserrno`.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "dbaccess/record_numbers.h"
#include "dbutil/copy/copy_plan.h"
#include "dbutil/data_file.h"
#include "lib/file_rights.h"
#include "lib/new_file.h"

namespace zorcopy {

inline bool holds_lines(const object_layout& layout) {
    return layout.file_type == 'E' || layout.file_type == 'P';
}

class record_reader {
  public:
    explicit record_reader(const copy_side& side) : layout(side.layout), file(side.layout, side.file) {}
    ~record_reader() { close(); }

    bool open(bool alone);  // others may work in the file unless `alone`; each record still comes once
    bool start(bool from_the_end);
    int known_count();  // -1 unless it is an indexed file
    bool read(std::uint8_t* record);
    mode_t mode_of_copy(const std::string& copy);  // what that may allow others at most
    std::optional<file_rights> rights() const;     // of the open file on this machine
    long line() const { return number; }           // of the record read last; below 0: from the end
    void close();

  private:
    bool read_line(std::uint8_t* record);
    bool read_once(std::uint8_t* record);
    bool read_missed(std::uint8_t* record);

    const object_layout& layout;
    data_file file;
    bool backwards = false;
    std::string_view mapped, unread;
    long number = 0;
    bool may_change = false;  // the indexed file, while it is read
    record_numbers brought;   // of such a file
    std::int32_t next_missed = 1;
};

// A file that is made anew is written under another name, and takes its place when `finish` has brought it to
// the disk: so a file under the right name is always whole. Files on servers, devices and pipes can't be
// renamed and are written where they are.
class record_writer {
  public:
    explicit record_writer(const copy_plan& plan);
    ~record_writer();  // removes a new file that was not finished

    bool exists() { return target.exists(); }
    bool has_lost_its_index() const;
    // As private as the open source. Replaces a file only if it was there before. Waits for another copy into
    // the same file.
    bool create(record_reader& source, bool is_there);
    bool open_to_add(record_reader& source);
    bool write(std::uint8_t* record);
    bool finish();
    // Closes the file without putting it in place, and gives the name under which it stays.
    std::string keep_aside();
    bool discard();  // false when something stays that should not

  private:
    bool may_change() const;
    bool writes_blocks() const { return holds_lines(layout) && target.is_local(); }
    bool open_in_place(io_mode mode);
    bool flush();
    bool finish_indexed();
    void find_replaced(const record_reader& source);
    bool take_rights() const;

    const copy_plan& plan;
    const object_layout& layout;
    data_file target, working;
    std::optional<file_rights> replaced;  // the file whose place the new one takes
    bool replaces = false;
    data_file* written = nullptr;  // through its driver
    bool is_unfinished = false;    // `written` was made by this copy
    std::optional<new_file> plain;
    // An empty file whose lock keeps the working name of an indexed file to this copy. The kit's own lock
    // ends with the close, long before the file is on the disk and renamed.
    std::optional<new_file> claim;
    file_descriptor in_place;
    std::string block;
};

}  // namespace zorcopy
