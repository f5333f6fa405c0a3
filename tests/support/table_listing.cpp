/*
 * Turns a compiled program into indented text by following its links from record to record.
 * list_program goes through the routines and their sections and hands each chain to list_chain,
 * which numbers the operations and prints each as a statement, with the operands that
 * statement_operands gives for its code. Values are chains too and go to list_expression, while
 * blocks go back to list_chain, so the listing nests as the program does. Nothing is kept between
 * calls: the numbers that jump targets need are handed down from list_chain.
 */
#include "tests/support/table_listing.h"

#include <map>
#include <vector>

#include "lib/text.h"
#include "lib/values/field_desc.h"
#include "lib/values/stored_values.h"

namespace {

// Tells operand_text how to read a place in the record: flags are a 16-bit word, the others a
// link, and a number may be the value itself.
enum operand_kind { value, number, text, field, object, block, target, flags, mode_or_routine };

// An empty name prints the operand with no word before it; at is the offset within the operation's
// record.
struct operand {
    const char* name;
    operand_kind kind;
    int at;
};

// The order here is the order in print, not in the record. The offsets repeat the layout of the
// records and must change with it: links of three bytes begin at 4, 9, 12 and 15, flags of two at
// 7. An operation without an entry is listed by its name alone.
const std::map<int, std::vector<operand>> statement_operands = {
    {op_set, {{"", object, 15}, {"", field, 9}, {"subscript", value, 12}, {"to", value, 4}}},
    {op_set_array, {{"", object, 15}, {"", field, 9}, {"to", value, 4}}},
    {op_set_record, {{"", object, 4}, {"from", object, 9}}},
    {op_set_value, {{"target", flags, 7}, {"to", value, 4}}},
    {op_if, {{"", value, 4}, {"false", target, 9}}},
    {op_while, {{"", value, 4}, {"do", block, 9}, {"step", block, 12}}},
    {op_repeat, {{"before", block, 9}, {"until", value, 4}, {"after", block, 12}}},
    {op_jump, {{"", target, 4}}},
    {op_switch, {{"", value, 4}, {"mode", flags, 7}, {"case", target, 9}, {"no case", target, 12}}},
    {op_case, {{"next", target, 9}}},
    {op_exit, {{"", number, 4}}},
    {op_get, {{"success", target, 9}}},
    {op_insert, {{"", object, 4}, {"success", target, 9}}},
    {op_update, {{"", object, 4}, {"flags", flags, 7}, {"success", target, 9}}},
    {op_delete, {{"", object, 4}, {"success", target, 9}}},
    {op_unlock, {{"", object, 4}, {"flags", flags, 7}}},
    {op_initialise, {{"", object, 4}}},
    {op_save, {{"", object, 4}, {"flags", flags, 7}}},
    {op_restore, {{"", object, 4}, {"flags", flags, 7}}},
    {op_close, {{"", object, 4}, {"flags", flags, 7}, {"success", target, 9}}},
    {op_re_enter, {{"mode", flags, 7}, {"behind", target, 9}}},
    {op_do, {{"", mode_or_routine, 4}, {"flags", flags, 7}}},
    {op_do_with, {{"", mode_or_routine, 4}, {"flags", flags, 7}}},
    {op_string, {{"", field, 9}, {"subscript", value, 12}}},
};

}  // namespace

// A code past the end of op_kinds takes the name of entry 0 instead of reading beyond the table.
static const char* operation_name(int code) {
    return op_kinds[code < std::ssize(op_kinds) ? code : 0].name;
}

static std::uint32_t link_at(const table_view& table, std::uint32_t operation, int at) {
    return table.get(operation, be24_at{static_cast<std::uint16_t>(at)});
}

static std::string number_text(double number) {
    std::string shown = text_format("%.6f", number);
    shown.erase(shown.find_last_not_of('0') + 1);
    if (shown.ends_with('.')) shown.pop_back();
    return shown;
}

static std::string field_name(const table_view& table, std::uint32_t record) {
    return std::string(table.text(table.get(record, field_rec::f_name)));
}

static std::string object_name(const table_view& table, std::uint32_t record) {
    return std::string(table.text(table.get(record, object_rec::o_name)));
}

// The descriptor decides: what isn't numeric is shown byte for byte between quotes, without
// escapes, and a number is first decoded to a double.
static std::string literal_text(const table_view& table, std::uint32_t operation) {
    const std::uint32_t literal = table.get(operation, op_literal_operands::literal);
    const field_desc desc = table.get(operation, op_literal_operands::desc);
    if (!is_numeric(desc)) {
        const const_bytes bytes = table.literal(literal, desc);
        return '"' + std::string(bytes.begin(), bytes.end()) + '"';
    }
    double number = 0;
    get_val(table.record(literal, 1), desc, number);
    return number_text(number);
}

// Bits 12 to 14 choose the sign, with 1 for equal, 2 for greater and 4 for less: 0x3000 gives 3,
// which is ">=". The like flag replaces the sign, and equal then tells "like" from "not-like".
static std::string comparison(int word) {
    static constexpr const char* signs[] = {"never", "=", ">", ">=", "<", "<=", "<>", "always"};
    std::string shown = signs[word >> 12 & 7];
    if (word & op_condition::like) shown = (word & op_condition::equal) ? "like" : "not-like";
    if (word & op_condition::keep_left) shown += ":keep";
    if (word & op_condition::taken_by_or) shown += ":or";
    if (word & op_condition::collate) shown += ":collate";
    if (word & op_condition::ascii) shown += ":ascii";
    if (word & op_condition::in_choose) shown += ":choose";
    return shown;
}

// A link of 0 means no prefix or no subscript. With both the result looks like cust.town[n 1 +],
// the subscript being an expression chain of its own.
static std::string pushed_field(const table_view& table, std::uint32_t operation) {
    using operands = op_push_field_operands;
    std::string shown;
    if (const std::uint32_t prefix = table.get(operation, operands::object))
        shown = object_name(table, prefix) + '.';
    shown += field_name(table, table.get(operation, operands::field));
    if (const std::uint32_t subscript = table.get(operation, operands::subscript))
        shown += '[' + list_expression(table, subscript) + ']';
    return shown;
}

static std::string pushed_text(const table_view& table, std::uint32_t operation) {
    // Items of equal size lie in a row from h_text on, and the operation holds the number of one,
    // counted from 0. Of its text only as many characters are shown as the desc operand says.
    const std::uint32_t item =
        table.header(op_header::h_text) + text_item::size * table.get(operation, op_text_operands::number);
    const std::string_view all = table.text(table.get(item, text_item::text));
    return "translated \"" + std::string(all.substr(0, table.get(operation, op_text_operands::desc))) + '"';
}

static std::string choice(const table_view& table, std::uint32_t operation) {
    return "choose(" + list_expression(table, table.get(operation, op_choose_operands::condition)) + ", " +
           list_expression(table, table.get(operation, op_choose_operands::when_true)) + ", " +
           list_expression(table, table.get(operation, op_choose_operands::when_false)) + ')';
}

// Operators show only their sign, since their operands were pushed by operations earlier in the
// chain. Subscripts, arguments and the parts of a choice have chains of their own and lead back to
// list_expression.
static std::string expression_operation(const table_view& table, std::uint32_t operation) {
    const int code = table.get(operation, op_record::code);
    switch (code) {
        case op_compare: return comparison(table.get(operation, op_condition::flags));
        case op_and:
        case op_or:
            return std::string(code == op_and ? "and" : "or") +
                   (table.get(operation, op_condition::flags) & op_condition::taken_by_or ? ":or" : "");
        case op_multiply: return "*";
        case op_divide: return "/";
        case op_add: return "+";
        case op_subtract: return "-";
        case op_remainder: return "%";
        case op_negate: return "negate";
        case op_push_field: return pushed_field(table, operation);
        case op_push_text: return pushed_text(table, operation);
        case op_push_literal:
        case op_push_typed: return literal_text(table, operation);
        case op_push_field_ref: return "field-reference";
        case op_push_object_ref: return "object-reference";
        case op_push_mode: return "mode";
        case op_argument:
            return '(' + list_expression(table, table.get(operation, op_argument_operands::chain)) + ')';
        case op_function:
            return text_format("function-%d/%d", table.get(operation, op_function_operands::function),
                               table.get(operation, op_function_operands::arguments));
        case op_choose: return choice(table, operation);
        default: return operation_name(code);
    }
}

using places = std::map<std::uint32_t, int>;

// Numbers hold for one chain only, so a jump from a block into the chain around it shows as
// "#elsewhere".
static std::string target_text(const places& chain, std::uint32_t link) {
    const auto found = chain.find(link);
    return found == chain.end() ? "#elsewhere" : '#' + std::to_string(found->second);
}

// An empty result makes statement drop the operand together with its name, which is how flags of 0
// and absent links stay out of the listing.
static std::string operand_text(const table_view& table, const operand& shown, std::uint32_t operation,
                                const places& chain, int indent) {
    if (shown.kind == flags) {
        const int word = table.get(operation, be16_at{static_cast<std::uint16_t>(shown.at)});
        return word ? text_format("%x", word) : "";
    }
    const std::uint32_t link = link_at(table, operation, shown.at);
    if (link == 0) return "";
    switch (shown.kind) {
        case value: return list_expression(table, link);
        // The same place holds either a plain number or a marked link to an expression; is_chain
        // tells which. A plain 0 never gets here, as it looks like an absent link.
        case number: return is_chain(link) ? list_expression(table, chain_of(link)) : std::to_string(link);
        case text: return std::string(table.text(link));
        case field: return field_name(table, link);
        case object: return object_name(table, link);
        case mode_or_routine: return std::string(table.text(table.get(link, screen_rec::s_name)));
        case target: return target_text(chain, link);
        // The inner lines go four columns deeper, and the closing brace returns to the column of
        // the statement.
        case block: return "{\n" + list_chain(table, link, indent + 4) + std::string(indent, ' ') + '}';
        case flags: break;
    }
    return "";
}

static std::string statement(const table_view& table, std::uint32_t operation, const places& chain,
                             int indent) {
    const int code = table.get(operation, op_record::code);
    std::string shown = operation_name(code);
    const auto operands = statement_operands.find(code);
    if (operands == statement_operands.end()) return shown;
    for (const operand& one : operands->second) {
        const std::string text = operand_text(table, one, operation, chain, indent);
        if (text.empty()) continue;
        shown += ' ';
        if (*one.name) shown += std::string(one.name) + ' ';
        shown += text;
    }
    return shown;
}

std::string list_expression(const table_view& table, std::uint32_t chain) {
    std::string shown;
    for (std::uint32_t operation : table_list(table, chain, op_record::next))
        shown += (shown.empty() ? "" : " ") + expression_operation(table, operation);
    return shown;
}

std::string list_chain(const table_view& table, std::uint32_t chain, int indent) {
    // All operations are numbered before the first is printed, because a target may lie further
    // down the chain. The size is taken before the entry goes in, hence the + 1 to begin at 1.
    places numbers;
    for (std::uint32_t operation : table_list(table, chain, op_record::next))
        numbers.emplace(operation, static_cast<int>(numbers.size()) + 1);
    std::string shown;
    for (std::uint32_t operation : table_list(table, chain, op_record::next))
        shown += std::string(indent, ' ') + std::to_string(numbers[operation]) + ' ' +
                 statement(table, operation, numbers, indent) + '\n';
    return shown;
}

std::string list_program(const table_view& table) {
    std::string shown = text_format("version 6.%d, code %u, data %u\n", table.version(), table.code_length,
                                    table.data_length);
    for (std::uint32_t routine : table_list(table, table.header(op_header::h_screens), screen_rec::s_next)) {
        shown += "\n" + std::string(table.text(table.get(routine, screen_rec::s_name))) + '\n';
        const struct {
            const char* name;
            be24_at chain;
        } sections[] = {{"before", screen_rec::s_before},
                        {"detail", screen_rec::s_detail},
                        {"after", screen_rec::s_after}};
        // A section without a chain gets no heading, and numbering starts anew in each one.
        for (const auto& section : sections)
            if (const std::uint32_t chain = table.get(routine, section.chain))
                shown += text_format("  %s\n", section.name) + list_chain(table, chain, 4);
    }
    return shown;
}
