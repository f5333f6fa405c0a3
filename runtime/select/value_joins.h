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

// Puts the own values one behind the other; false when one can't be told.
using part_evaluator = std::function<std::optional<plain_value>(const chain_part& part)>;
bool put_own_values(const std::vector<value_join>& joins, const part_evaluator& value_of, std::uint8_t* to);
