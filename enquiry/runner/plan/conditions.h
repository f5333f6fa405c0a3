// What a WHERE condition tells of single fields: which are equal to each other, and in which ranges they lie.
// All of it may say less than the condition, never more; the selection tests the condition itself.
#pragma once

#include <optional>
#include <vector>

#include "enquiry/runner/query.h"

class where_analysis {
  public:
    explicit where_analysis(code_link where);

    void join_equal_fields() const;  // puts them into one ring
    // None when the field may have any value.
    std::optional<std::vector<value_range>> ranges_of(const query_field& field) const;

  private:
    struct operand {
        const query_field* field = nullptr;
        code_link literal = 0;
    };
    struct condition {
        int code;  // op_compare, op_and or op_or
        std::uint16_t flags = 0;
        operand left{}, right{};
        std::size_t first = 0, second = 0;  // of AND and OR: conditions that stand before it
    };
    static operand operand_of(code_link op);
    static std::optional<std::vector<value_range>> range_from(const condition& test,
                                                              const query_field& field);

    std::vector<condition> conditions;  // the last one is the whole
};
