/*
 * Finds the equalities of a compiled condition that join objects by calculated values.
 * equalities_of walks the postfix chain and cuts out the operands of equalities that must hold.
 * From these find_value_joins keeps those with one side of an object's own fields and the other
 * known beforehand, and put_own_values evaluates the own sides into one buffer.
 * find_calculated_joins asks instead which objects they name, and joins_without_match applies its
 * result to rows in which some objects have no record.
 */
#include "runtime/select/value_joins.h"

#include <algorithm>
#include <bit>

#include "language/function_table.h"
#include "lib/table/operand_counts.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"

namespace {

// The left part ends where the right one begins, and the right one ends at the comparison.
struct equality {
    chain_part left, right;
};

}  // namespace

// Follows the comparison and then whatever takes its outcome, link by link: one OR on the way lets
// a row pass without it.
static bool must_hold(const table_view& table, std::uint32_t comparison) {
    for (const auto link : table_list(table, comparison, op_condition::consumer))
        if (table.get(link, op_condition::flags) & op_condition::taken_by_or) return false;
    return true;
}

// Replays the value stack with links instead of values. If a = b + 1 lies at links 1 to 5 (a, b,
// 1, add, compare), the add turns the stack 1, 2, 3 into 1, 2, so the comparison finds its left
// part from 1 up to 2 and its right part from 2 up to 5.
static std::vector<equality> equalities_of(const table_view& table, std::uint32_t condition) {
    std::vector<equality> found;
    std::vector<std::uint32_t> values;  // the first operation of each
    bool shares_left = false;           // with the comparison before
    for (const auto operation : table_list(table, condition, op_record::next)) {
        const int code = table.get(operation, op_record::code);
        if (code == op_and || code == op_or) continue;
        const std::size_t taken =
            code == op_compare ? 2 : operands_taken(table.record(operation, op_length(code, false)));
        // A chain that takes more than it has pushed can't be followed, so what was found before
        // is dropped too.
        if (taken > values.size()) return {};
        const std::uint32_t first = taken == 0 ? operation : values[values.size() - taken];
        if (code != op_compare) {
            values.resize(values.size() - taken);
            values.push_back(first);
            continue;
        }
        const int flags = table.get(operation, op_condition::flags);
        const bool keeps_left = flags & op_condition::keep_left;
        const bool is_equality =
            (flags & (op_condition::outcomes | op_condition::like)) == op_condition::equal;
        // A left operand that serves two comparisons is no single stretch for the second: up to
        // the right operand it would include the first comparison. Neither of the two counts.
        if (is_equality && !keeps_left && !shares_left && must_hold(table, operation))
            found.push_back({{first, values.back()}, {values.back(), operation}});
        values.resize(values.size() - (keeps_left ? 1 : 2));
        shares_left = keeps_left;
    }
    return found;
}

// What enquiries may call changes nothing and doesn't fail.
static const func_entry* calculating_function(const table_view& table, std::uint32_t operation) {
    const int code = table.get(operation, op_function_operands::function);
    const auto entry = std::ranges::find(func_table, code, &func_entry::code);
    return entry != func_table.end() && entry->use == function_use::anywhere ? &*entry : nullptr;
}

// With those of arguments.
static void list_operations(const table_view& table, const chain_part& part,
                            std::vector<std::uint32_t>& operations) {
    for (const auto operation : table_list(table, part.first, op_record::next)) {
        if (operation == part.end) return;
        operations.push_back(operation);
        if (table.get(operation, op_record::code) != op_argument) continue;
        const std::uint32_t argument = table.get(operation, op_argument_operands::chain);
        // Links that must fall also keep the recursion finite.
        if (argument >= operation) throw bad_table_link(argument);  // it is compiled first
        list_operations(table, {argument, 0}, operations);
    }
}

// A side that names no field is known, as a constant is. One that mixes own and known fields, as
// a.no + b.no, can be told neither beforehand nor from the own record alone, so it counts as
// elsewhere.
static value_origin origin_of(const table_view& table, const std::vector<std::uint32_t>& operations,
                              const field_finder& field_of) {
    bool has_known = false, has_own = false;
    for (const std::uint32_t operation : operations) {
        switch (table.get(operation, op_record::code)) {
            case op_push_column:
            case op_push_field: {
                const value_origin origin = field_of(operation).origin;
                if (origin == value_origin::elsewhere) return origin;
                (origin == value_origin::own ? has_own : has_known) = true;
                break;
            }
            case op_function:
                if (!calculating_function(table, operation)) return value_origin::elsewhere;
                break;
            case op_push_literal:
            case op_push_typed:
            case op_push_text:
            case op_argument:
            case op_add:
            case op_subtract:
            case op_multiply:
            case op_divide:
            case op_remainder:
            case op_negate: break;
            default: return value_origin::elsewhere;
        }
    }
    if (has_own && has_known) return value_origin::elsewhere;
    return has_own ? value_origin::own : value_origin::known;
}

// The form in which a side's value can be held; 0 for a text of any length.
static field_desc form_of(const table_view& table, const std::vector<std::uint32_t>& operations,
                          const field_finder& field_of) {
    constexpr field_desc number = float_desc(15);
    // Only sides of origin own get here, so a lone operation pushes a field, and a call at the end
    // is one that calculating_function finds.
    if (operations.size() == 1) {
        const field_desc desc = field_of(operations[0]).desc;
        return is_numeric(desc) ? number : desc;
    }
    const std::uint32_t last = operations.back();
    const bool is_call = table.get(last, op_record::code) == op_function;
    return !is_call || is_numeric(calculating_function(table, last)->result) ? number : 0;
}

std::vector<value_join> find_value_joins(const table_view& table, std::uint32_t condition,
                                         const field_finder& field_of) {
    std::vector<value_join> joins;
    for (const equality& test : equalities_of(table, condition)) {
        std::vector<std::uint32_t> left, right;
        list_operations(table, test.left, left);
        list_operations(table, test.right, right);
        // Two lone operations calculate nothing, as in b.no = a.no or b.no = 5.
        if (left.size() == 1 && right.size() == 1) continue;
        const value_origin of_left = origin_of(table, left, field_of),
                           of_right = origin_of(table, right, field_of);
        if (of_left == value_origin::own && of_right == value_origin::known)
            joins.push_back({test.left, test.right, form_of(table, left, field_of)});
        if (of_right == value_origin::own && of_left == value_origin::known)
            joins.push_back({test.right, test.left, form_of(table, right, field_of)});
    }
    // put_own_values needs a form to know how far to advance.
    std::erase_if(joins, [](const value_join& join) { return join.form == 0; });
    return joins;
}

// A lone push is still no field if objects_of finds something calculated behind it. A lone literal
// keeps is_field and names no object.
static named_objects named_in(const table_view& table, const chain_part& part,
                              const object_finder& objects_of) {
    std::vector<std::uint32_t> operations;
    list_operations(table, part, operations);
    named_objects named{.is_field = operations.size() == 1};
    for (const std::uint32_t operation : operations) {
        const int code = table.get(operation, op_record::code);
        if (code != op_push_column && code != op_push_field) continue;
        const named_objects found = objects_of(operation);
        named.objects |= found.objects;
        named.is_field &= found.is_field;
    }
    return named;
}

std::uint32_t objects_in(const table_view& table, const chain_part& part, const object_finder& objects_of) {
    return named_in(table, part, objects_of).objects;
}

std::vector<calculated_join> find_calculated_joins(const table_view& table, std::uint32_t condition,
                                                   const object_finder& objects_of) {
    std::vector<calculated_join> joins;
    for (const equality& test : equalities_of(table, condition)) {
        const named_objects left = named_in(table, test.left, objects_of),
                            right = named_in(table, test.right, objects_of);
        const std::uint32_t objects = left.objects | right.objects;
        // One object alone joins nothing: b.no + 1 = 5 has one bit set, b.no = a.no + 1 has two.
        if ((!left.is_field || !right.is_field) && std::popcount(objects) > 1)
            joins.push_back({{test.left.first, test.right.end}, objects});
    }
    return joins;
}

std::optional<std::vector<chain_part>> joins_without_match(const std::vector<calculated_join>& joins,
                                                           std::uint32_t without_record) {
    std::vector<chain_part> fulfilled;
    for (const calculated_join& join : joins) {
        if ((join.objects & without_record) == 0) continue;
        // bit_floor leaves the bit of the object read last. For objects 0b11, without_record 0b10
        // meets it and the join counts as fulfilled; 0b01 doesn't, so the last object has a record
        // although the join can't hold, and there is no such row.
        if ((std::bit_floor(join.objects) & without_record) == 0) return std::nullopt;
        fulfilled.push_back(join.operands);
    }
    return fulfilled;
}

bool put_own_values(const std::vector<value_join>& joins, const part_evaluator& value_of, std::uint8_t* to) {
    for (const value_join& join : joins) {
        const std::optional<plain_value> value = value_of(join.own);
        if (!value) return false;
        if (value->numeric)
            store_val(value->number, join.form, to);
        else
            std::ranges::copy(value->text, to);
        // Values lie in the order of joins, each in the full size of its form, so the buffer needs
        // room for their sum. After a failure the earlier ones remain in it.
        to += bytesize(join.form);
    }
    return true;
}
