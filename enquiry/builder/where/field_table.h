// The fields that the where editor and the wizards offer.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "lib/values/column_type.h"

namespace zorenq {

constexpr column_type any_type = column_type::none;

struct offered_field {
    std::string name;  // as it is written in a condition: "customers.sales[2]"
    column_type type = any_type;
    bool selected = false;

    std::string marked_name() const { return selected ? "*" + name : name; }
};
using field_table = std::vector<offered_field>;
constexpr std::size_t most_offered_fields = 399;

// The fields of all objects that the enquiry reads, and its calculations. The selected ones come first.
field_table enquiry_fields();
// Every occurrence of the fields of a dictionary object.
field_table object_fields(std::string_view object);

// Those that can stand in a value of the type.
field_table fields_of_type(const field_table& fields, column_type type);

}  // namespace zorenq
