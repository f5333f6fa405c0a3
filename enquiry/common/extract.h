// The extract: the rows of an enquiry as the runner hands them to the list and report generators. A header,
// one descriptor for each column, then records of one length up to the end of the file. Values are stored as
// in data files; the integers of header and descriptors are big-endian.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "enquiry/common/record_files.h"
#include "lib/descriptor.h"
#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"

namespace xtr_header {
inline constexpr int magic = 0;          // 16 bits
inline constexpr int column_count = 2;   // 16 bits
inline constexpr int record_count = 4;   // 32 bits, written as 0: the size of the file tells
inline constexpr int record_length = 8;  // 16 bits; 16 reserved ones follow
inline constexpr int size = 12;
inline constexpr int magic_value = 0x2345;
}  // namespace xtr_header

namespace xtr_descriptor {
inline constexpr int name = 0, name_size = 30;  // without a terminator when full
inline constexpr int occurs = 30;
inline constexpr int desc = 32;
inline constexpr int length = 34;
inline constexpr int type = 36;
inline constexpr int dtype = 37;
inline constexpr int title = 38, title_size = 40;
inline constexpr int drill = 78, drill_size = 80;
inline constexpr int offset = 158;
inline constexpr int size = 160;
}  // namespace xtr_descriptor

inline constexpr int xtr_longest_record = INT16_MAX;

struct xtr_column {
    std::string name{};  // empty for an expression without one
    int occurs = 1;
    field_desc desc = 0;  // of one occurrence
    int length = 0;       // likewise, in bytes
    column_type type = column_type::alpha;
    column_type dtype = column_type::alpha;  // the type letter as the dictionary gives it
    std::string title{};                     // for the writer, empty stands for the name
    std::string drill{};                     // the drill-down text
    int offset = 0;                          // of the first occurrence in the record
};

// The header and the descriptors, which the records follow.
std::vector<std::uint8_t> xtr_heading(std::span<const xtr_column> columns, int record_length);

enum class xtr_fault {
    none,
    cant_open,
    short_header,
    wrong_magic,
    short_column,
    bad_column,  // lies outside the record, or its length is not that of its form
};

// Call `open`, check the counts against the program's limits, call `read_columns`, then `next` for each
// record.
class xtr_reader {
  public:
    xtr_fault open(const std::string& path);
    int column_count() const { return count; }    // as the header says, perhaps below 1
    int record_length() const { return length; }  // from 0 to 65535

    // Columns without occurrences are left out. Every value of the others can be read from a record safely.
    xtr_fault read_columns();
    const std::vector<xtr_column>& columns() const { return described; }

    // Null after the last record and after a failure. The bytes stay until the next call.
    const std::uint8_t* next() { return records.next(); }
    bool failed() const { return records.failed(); }  // a read went wrong, or the last record is cut

  private:
    file_descriptor file;
    int count = 0, length = 0;
    std::vector<xtr_column> described;
    block_reader records;
};
