// The records of an object that is joined by fields without a key. For each combination of the records before
// it, all of them would be read again; so the fields that the enquiry names are held in memory, and looked up
// by those that are joined. As with a key, that may bring more records than are joined, never fewer, and it
// brings them in the order in which they are read.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "enquiry/runner/query.h"
#include "runtime/select/key_intervals.h"

class held_records {
  public:
    // Reads all. Null when nothing could be looked up, or when they need too much memory.
    static std::shared_ptr<const held_records> hold(const query_head& head, query_object& object);

    std::vector<std::uint32_t> joined() const;  // to the records that are current now
    void show(std::uint32_t number) const;      // makes it the current one

  private:
    struct joined_field_order {
        const query_field *field, *partner;
        std::size_t offset;                  // of the field among those held
        std::vector<std::uint32_t> numbers;  // of the records, in the order of its values
    };

    held_records(const query_head& head, const query_object& object);
    bool add_current();  // if it lies within the limits; false when there is no memory for it
    void put_in_order();
    plain_value value(const joined_field_order& by, std::uint32_t number) const {
        return value_in(&records[number * length + by.offset], by.field->desc);
    }

    std::vector<const query_field*> fields;
    std::vector<std::pair<const query_field*, std::vector<value_range>>> limits;  // by WHERE
    std::vector<joined_field_order> orders;
    std::size_t length = 0;
    std::uint32_t count = 0;
    std::vector<std::uint8_t> records;
};
