// How wide the enquiry builder takes the results of the built-in functions to be: mostly as the compilers do.
#include <algorithm>

#include "enquiry/common/expression_text.h"
#include "language/function_table.h"

constexpr struct function_size {
    word_id function;
    operand_size result;
} own_sizes[] = {
    {kw_fraction, {signed_float_desc(0, 10), column_type::numeric}},
    {kw_max_value, {0, column_type::numeric, 1}},
    {kw_idx, {0, column_type::numeric, 2}},
    {kw_min_value, {0, column_type::numeric, 1}},
    {kw_max, {signed_float_desc(8, 6), column_type::numeric, 1}},
    {kw_min, {signed_float_desc(8, 6), column_type::numeric, 1}},
    {kw_system_time, {float_desc(8), column_type::time}},
};

operand_size size_of_function(word_id function) {
    const auto* const own = std::ranges::find(own_sizes, function, &function_size::function);
    if (own != std::end(own_sizes)) return own->result;
    const func_entry* const entry = find_function(function);
    return entry ? operand_size{entry->result, entry->type} : operand_size{};
}
