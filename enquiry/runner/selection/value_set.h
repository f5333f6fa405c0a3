// The different values of one field, however many: what a sub-select gives, or a DISTINCT aggregate takes.
// Beyond some megabytes they lie in work files. A failure shows a message and ends the program.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "enquiry/common/row_sort.h"
#include "lib/descriptor.h"
#include "runtime/select/key_intervals.h"

inline constexpr std::size_t value_set_memory = 8 << 20;

// Values go in, and come out once each, in rising order.
class distinct_values {
  public:
    explicit distinct_values(field_desc of, std::size_t memory = value_set_memory);

    void add(const std::uint8_t* value) { values.add(value); }
    const std::uint8_t* next();  // null after the last; the bytes stay until the next call

  private:
    sort_key form;
    row_sort values;
    std::vector<std::uint8_t> key, last_key;
};

// Keeps such values to be searched. Those that the memory doesn't hold go to a file in blocks, of which only
// the first value is remembered: a search reads one block at most.
class value_set {
  public:
    value_set() = default;  // empty
    value_set(distinct_values& source, field_desc of, std::size_t memory = value_set_memory);

    // Whether some member lies above the value (cmp_less), below it (cmp_greater), equals it (cmp_equal), or
    // has no relation to it, since one of both was divided by zero.
    int relations_of(const plain_value& value);
    static constexpr int no_relation = 0x8000;  // beside the outcomes of `compare`, none of which it is

  private:
    using values = std::vector<std::uint8_t>;
    void write_block();
    void read_block(std::size_t number);
    int order(const plain_value& value, const std::uint8_t* member) const;
    std::size_t count_up_to(const plain_value& value, const values& members) const;
    bool is_among(const plain_value& value, const values& members) const;
    bool contains(const plain_value& value);

    field_desc desc = 0;
    std::size_t length = 0, block_size = 0;
    values kept, highest;
    bool has_unknown = false;  // what was divided by zero, which isn't kept

    file_descriptor file;
    std::size_t file_size = 0;
    values block_starts, block;
    std::size_t block_number = SIZE_MAX;  // of `block`, once it has been read
};
