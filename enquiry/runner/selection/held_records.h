// The records of an object that an enquiry joins without a key, with the fields that it names.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "enquiry/runner/query.h"
#include "runtime/select/joined_records.h"
#include "runtime/select/value_joins.h"

class held_records {
  public:
    // Reads all. Null when nothing could be looked up, or when they need too much memory.
    static std::shared_ptr<const held_records> hold(const query_head& head, query_object& object);

    std::vector<std::uint32_t> joined(query_head& head) const;  // to the records that are current now
    void show(std::uint32_t number) const;                      // makes it the current one

  private:
    held_records(const query_head& head, const query_object& object);
    bool add_current();  // if it lies within the limits; false when there is no memory for it

    std::vector<const query_field*> fields, partners;  // these of the fields that are joined
    std::vector<value_join> values;                    // which stand behind the fields
    std::vector<std::pair<const query_field*, std::vector<value_range>>> limits;  // by WHERE
    std::vector<std::uint8_t> current;
    std::optional<joined_records> records;
};
