#include "enquiry/runner/plan/conditions.h"

#include <utility>

#include "compiler/expressions/expressions.h"
#include "compiler/expressions/operand_counts.h"

using ranges = std::optional<std::vector<value_range>>;

// A column that is one literal, as a named INPUT is, counts as that literal.
where_analysis::operand where_analysis::operand_of(code_link op) {
    if (get_code(op, op_record::code) == op_push_literal) return {.literal = op};
    if (get_code(op, op_record::code) != op_push_field ||
        get_code(op, op_push_field_operands::subscript) != 0)
        return {};
    const query_field& field = field_numbered(get_code(op, op_push_field_operands::field));
    return field.is_calculated ? operand{.literal = single_literal(field.expression)}
                               : operand{.field = &field};
}

where_analysis::where_analysis(code_link where) {
    std::vector<operand> values;
    std::vector<std::size_t> open;
    const auto pop = [](auto& stack) {
        const auto top = stack.back();
        stack.pop_back();
        return top;
    };
    for (const code_link op : code_list(where, op_record::next)) {
        condition made{get_code(op, op_record::code)};
        if (made.code == op_compare) {
            made.flags = get_code(op, op_condition::flags);
            made.right = pop(values);
            made.left = made.flags & op_condition::keep_left ? values.back() : pop(values);
        } else if (made.code == op_and || made.code == op_or) {
            made.second = pop(open);
            made.first = pop(open);
        } else {
            values.resize(values.size() - operands_taken(op));
            values.push_back(operand_of(op));
            continue;
        }
        open.push_back(conditions.size());
        conditions.push_back(made);
    }
}

void where_analysis::join_equal_fields() const {
    std::vector<bool> always_holds(conditions.size());
    for (std::size_t i = conditions.size(); i-- > 0;) {
        const condition& test = conditions[i];
        if (!always_holds[i] && i + 1 != conditions.size()) continue;
        if (test.code == op_and) always_holds[test.first] = always_holds[test.second] = true;
        const int relation = test.flags & (op_condition::outcomes | op_condition::like);
        if (test.left.field && test.right.field && relation == op_condition::equal)
            join_rings(*test.left.field, *test.right.field);
    }
}

static const query_field* original_of(const query_field* field) {
    while (field->copy_of) field = field->copy_of;
    return field;
}

ranges where_analysis::range_from(const condition& test, const query_field& field) {
    constexpr std::uint16_t unequal = op_condition::less | op_condition::greater;
    const bool reversed = test.left.literal != 0;
    const query_field* const tested = (reversed ? test.right : test.left).field;
    const code_link literal = (reversed ? test.left : test.right).literal;
    auto flags =
        static_cast<std::uint16_t>(test.flags & ~(op_condition::keep_left | op_condition::taken_by_or));
    if (!tested || literal == 0 || tested->ring != field.ring || (flags & unequal) == unequal)
        return std::nullopt;
    if (reversed && (flags & op_condition::like)) return std::nullopt;
    // Texts that collate alike may differ for these.
    if ((flags & (op_condition::like | op_condition::ascii)) && original_of(tested) != original_of(&field))
        return std::nullopt;
    if (reversed && (flags & unequal)) flags ^= unequal;
    const plain_value value = value_in(code_at(get_code(literal, op_literal_operands::literal)),
                                       get_code(literal, op_literal_operands::desc));
    if (value.numeric != is_numeric(field.desc)) return std::nullopt;
    return std::vector<value_range>{{{value, flags}}};
}

static ranges both(ranges a, ranges b) {
    constexpr std::size_t most_alternatives = 1000;
    if (!a || !b) return a ? std::move(a) : std::move(b);
    if (a->size() * b->size() > most_alternatives) return a->size() < b->size() ? std::move(a) : std::move(b);
    std::vector<value_range> pairs;
    for (const value_range& one : *a)
        for (const value_range& other : *b) {
            value_range& pair = pairs.emplace_back(one);
            pair.insert(pair.end(), other.begin(), other.end());
        }
    return pairs;
}

static ranges either(ranges a, ranges b) {
    if (!a || !b) return std::nullopt;
    a->insert(a->end(), b->begin(), b->end());
    return a;
}

ranges where_analysis::ranges_of(const query_field& field) const {
    std::vector<ranges> found;
    for (const condition& test : conditions) {
        if (test.code == op_compare)
            found.push_back(range_from(test, field));
        else
            found.push_back((test.code == op_and ? both : either)(std::move(found[test.first]),
                                                                  std::move(found[test.second])));
    }
    return found.empty() ? std::nullopt : std::move(found.back());
}
