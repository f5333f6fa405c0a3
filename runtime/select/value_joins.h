// Joins by a value that is calculated, as WHERE b.no = a.no + 1: by which expressions an object's records can
// be looked up. Fields that are equal by themselves aren't among them.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "lib/table/table_view.h"
#include "lib/values/field_desc.h"
#include "runtime/select/key_intervals.h"

// Operations of a chain that leave one value; `end` is the first one behind them.
struct chain_part {
    std::uint32_t first = 0, end = 0;
};

struct value_join {
    chain_part own, sought;  // of the object's fields, and of what is known before it is read
    field_desc form;         // that can hold an own value
};

enum class value_origin { own, known, elsewhere };
struct tested_field {
    value_origin origin = value_origin::elsewhere;
    field_desc desc = 0;
};
using field_finder = std::function<tested_field(std::uint32_t operation)>;  // that pushes it

std::vector<value_join> find_value_joins(const table_view& table, std::uint32_t condition,
                                         const field_finder& field_of);

// An equality that joins objects, and is more than one of two fields. Where an outer object has no record, it
// takes part in none: what is calculated from its empty values joins nothing.
struct calculated_join {
    chain_part operands;    // `end` is the comparison
    std::uint32_t objects;  // that they name: a bit for each, the first object read has the lowest
};
struct named_objects {
    std::uint32_t objects = 0;
    bool is_field = true;  // or a literal: nothing is calculated
};
using object_finder = std::function<named_objects(std::uint32_t operation)>;  // that pushes a field
std::vector<calculated_join> find_calculated_joins(const table_view& table, std::uint32_t condition,
                                                   const object_finder& objects_of);
// All that a chain names, for those who find an object behind a calculated column.
std::uint32_t objects_in(const table_view& table, const chain_part& part, const object_finder& objects_of);

// What holds in a row in which these objects have no record, whatever its fields say. None: the row isn't
// one.
std::optional<std::vector<chain_part>> joins_without_match(const std::vector<calculated_join>& joins,
                                                           std::uint32_t without_record);

// Puts the own values one behind the other; false when one can't be told.
using part_evaluator = std::function<std::optional<plain_value>(const chain_part& part)>;
bool put_own_values(const std::vector<value_join>& joins, const part_evaluator& value_of, std::uint8_t* to);
