// Records of a file that is joined by fields without a key: for each combination of the records before it,
// all of them would be read again. So what is wanted of them is held in memory, and looked up by the fields
// that are joined. As with a key, that may bring more records than are joined, never fewer, and it brings
// them in the order in which they were added.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "runtime/select/key_intervals.h"

// One text, or a number that is stored as it is.
bool has_plain_value(const object_field& field);
// Whether records can be looked up by a field that must be equal to the other one.
bool can_look_up(const object_field& field, const object_field& partner);

class joined_records {
  public:
    struct held_field {
        std::size_t offset;  // among the bytes that are held of a record
        field_desc desc;
    };
    joined_records(std::size_t bytes, std::span<const held_field> joined);
    bool add(const std::uint8_t* record);  // false when there is no memory for it
    void put_in_order();                   // behind the last one

    // What the fields must be equal to, one after the other; none: that can't be told.
    std::vector<std::uint32_t> find(std::span<const std::optional<plain_value>> values) const;
    const std::uint8_t* at(std::uint32_t number) const { return &records[number * length]; }
    std::uint32_t size() const { return count; }

  private:
    struct field_order {
        held_field field;
        std::vector<std::uint32_t> numbers;  // of the records, in the order of its values
    };
    plain_value value(const field_order& by, std::uint32_t number) const;

    std::vector<field_order> orders;
    std::size_t length;
    std::uint32_t count = 0;
    std::vector<std::uint8_t> records;
};
