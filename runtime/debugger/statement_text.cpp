// Turns a compiled statement back into a line of 4GL-like text: "main+3: set total = (total + amount)".
#include <algorithm>
#include <utility>

#include "language/function_table.h"
#include "language/keywords.h"
#include "lib/letters.h"
#include "lib/text.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/debugger/session.h"
#include "runtime/program/table_access.h"
#include "runtime/program/text_items.h"
#include "runtime/screens/steps/options.h"

// Rebuilds readable text for a statement from its compiled operations. build_debug_line finds the
// statement among its routine's markers, takes the keyword from the marker and lets details add
// the operands of the operation behind it. Expressions are chains in postfix order: text_stack
// runs them with texts as operands, and debug_expr_text starts a new stack for a nested chain such
// as a subscript. Results are left in the shared deb_op, deb_stat and debstatbuf, and deb_scr must
// name the routine beforehand.
constexpr std::size_t longest_expression = 255;

static std::string object_name(op_link object) {
    return std::string(table_text(table_get(object, object_rec::o_name)));
}
// The text ends before its first zero byte, or at the given length when it has none.
static std::string quoted_text(const std::uint8_t* text, std::size_t length) {
    const std::string_view shown = whole_characters(text_view(text, static_cast<int>(length)), length);
    return '\'' + std::string(shown.substr(0, shown.find('\0'))) + '\'';
}
// The literal holds a word number. If that has no word, or an empty one, the format supplies the
// text, with or without showing the number.
static std::string keyword_text(op_link literal, const char* unknown_format) {
    const word_id id = get_be32(table_at(literal));
    const char* const text = getwid(id);
    return text && *text ? text : text_format(unknown_format, id);
}

static std::string literal_text(op_link literal, field_desc desc, std::size_t longest) {
    // For a text the descriptor is its length. It is also held to the caller's limit and to the
    // end of the table: a literal at 990 in a head of 1000 bytes gives at most 10, whatever its
    // descriptor says.
    if (!is_numeric(desc))
        return quoted_text(table_at(literal), std::min<std::size_t>({desc, longest, head_length - literal}));
    double value = 0;
    i_get_val(table_at(literal), desc, value);
    if (desc == desc_date && value > 9999) desc = binary_desc(5);  // day numbers outgrow their descriptor
    // The value is a double by now, so the descriptor's numeric form is replaced by the floating
    // one; its other bits still steer the formatting.
    return fmt_val(value, static_cast<field_desc>((desc & ~fd_numeric) | fd_float), column_type::numeric);
}

static std::string debug_expr_text(op_link chain);

namespace {

// Runs a chain with texts in place of values.
class text_stack {
  public:
    void take(const std::uint8_t* op);
    // Normally one entry is left. If there are more, they are strung together from the oldest to
    // the newest.
    std::string all() const {
        std::string text;
        for (const std::string& entry : entries) text += entry;
        return text.substr(0, longest_expression);
    }

  private:
    // Cutting every entry, not just the result, keeps deeply nested expressions from building ever
    // longer texts.
    void push(std::string text) { entries.push_back(text.substr(0, longest_expression)); }
    // Operations without a text leave their operators short of operands.
    std::string pop() {
        if (entries.empty()) return {};
        std::string top = std::move(entries.back());
        entries.pop_back();
        return top;
    }
    void join(const std::string& between, const char* open = "", const char* close = "") {
        // The right operand was pushed last and comes off first. With a below b, infix(" + ")
        // pushes "(a + b)".
        const std::string right = pop(), left = pop();
        push(open + left + between + right + close);
    }
    void infix(const std::string& between) { join(between, "(", ")"); }
    void call(const std::uint8_t* op);
    void comparison(int code);
    void connective(const char* word);

    std::vector<std::string> entries;
    // Set between the first comparison of a "between" and the connective that ends it.
    bool in_between = false;
    // open_list while values of an "in" are being added, closed_list from its last value to the
    // next connective.
    enum { no_list, open_list, closed_list } list = no_list;
};

}  // namespace

void text_stack::call(const std::uint8_t* op) {
    std::string arguments;
    int count = get(op, op_function_operands::arguments);
    if (get(op, op_function_operands::function) == fn_format_pic && count > 2) {  // the compiler's own
        // The topmost argument is dropped, so that only those from the source are shown.
        pop();
        --count;
    }
    // Arguments come off the stack last one first; inserting each at the front restores their
    // order.
    for (; count > 0; --count) arguments.insert(0, pop());
    const op_link keyword = prg->table.with_debug() ? get(op, op_function_operands::keyword) : 0;
    push((keyword ? keyword_text(keyword, "????") : "????") + '(' + arguments + ')');
}

// "between" and "in" are compiled as several comparisons of one left operand, which keep_left
// retains for the next. With x, a, b and c as operands, an "in" grows from "x in {a" by ", b" to
// "x in {a, b, c} ", where the comparison without keep_left closes it. For a "between", the second
// comparison adds nothing: the upper bound stays on the stack until the connective.
void text_stack::comparison(int code) {
    const bool equal = code & op_condition::equal, greater = code & op_condition::greater;
    if (list == open_list) {
        const bool last = !(code & op_condition::keep_left);
        join(", ", "", last ? "} " : "");
        if (last) list = closed_list;
    } else if (code & op_condition::keep_left) {
        // The first comparison tells the forms apart. Greater-or-equal starts a "between" and less
        // alone a "not between", both with equal and greater alike; equal alone starts an "in" and
        // unequal a "not in".
        in_between = equal == greater;
        if (!in_between) list = open_list;
        join(std::string(equal ? " " : " not ") + (in_between ? "between " : "in {"));
    } else if (!in_between) {
        // The outcomes that hold spell the operator: less and equal give "<=", less and greater
        // give "<>".
        infix(text_format(" %s%s%s ", code & op_condition::less ? "<" : "", greater ? ">" : "",
                          equal ? "=" : ""));
    }
}

// After a "between" this adds the upper bound, giving "x between a and b"; the word is "and" even
// when the operation is an or, as in the negated form. Connectives within a list add nothing, and
// the one after its last value only ends it. The others join two conditions in parentheses.
void text_stack::connective(const char* word) {
    if (std::exchange(in_between, false))
        join(" and ");
    else if (list == closed_list)
        list = no_list;
    else if (list == no_list)
        infix(word);
}

// Negative numbers stand for "show" and 0 for no text; a positive one is the link of a mode
// record.
static std::string mode_text(std::int32_t mode) {
    if (mode <= 0) return mode < 0 ? "show" : "";
    return std::string(table_text(table_get(static_cast<op_link>(mode), mode_rec::m_name)));
}

static std::string element_text(op_link field, op_link subscript) {
    return subscript ? std::string(field_name(field)) + '[' + debug_expr_text(subscript) + ']'
                     : std::string(field_name(field));
}

void text_stack::take(const std::uint8_t* op) {
    // The operand leads to a literal that itself holds the number wanted, a link or a mode.
    const auto reference = [&] { return get_be32(table_at(get(op, op_literal_operands::literal))); };
    switch (get(op, op_record::code)) {
        case op_push_literal:
        case op_push_typed:
        case op_push_object_ref:
            return push(literal_text(get(op, op_literal_operands::literal),
                                     get(op, op_literal_operands::desc), longest_expression));
        case op_push_text: {
            std::uint16_t length = get(op, op_text_operands::desc);
            const std::uint8_t* const text = ti_p(get(op, op_text_operands::number), length);
            return push(quoted_text(text, length));
        }
        case op_push_field:
            return push(element_text(get(op, op_push_field_operands::field),
                                     get(op, op_push_field_operands::subscript)));
        case op_push_field_ref: return push(std::string(field_name(reference())));
        case op_push_mode: return push(mode_text(static_cast<std::int32_t>(reference())));
        // An argument is a chain of its own. The blank behind it separates it from the next one.
        case op_argument: return push(debug_expr_text(get(op, op_argument_operands::chain)) + ' ');
        case op_function: return call(op);
        // Every operation gets its parentheses, so the text shows how the expression was grouped,
        // as in "(a + (b * c))".
        case op_multiply: return infix(" * ");
        case op_divide: return infix(" / ");
        case op_add: return infix(" + ");
        case op_subtract: return infix(" - ");
        case op_remainder: return infix(" % ");
        case op_negate: return push("( -" + pop() + ')');
        case op_compare: return comparison(get(op, op_condition::flags));
        case op_and: return connective(" and ");
        case op_or: return connective(" or ");
        // Operations without a text leave the stack as it is.
        default: return;
    }
}

static std::string debug_expr_text(op_link chain) {
    // A stack for each chain keeps a nested expression from taking operands or list states of the
    // one around it.
    text_stack texts;
    for (const auto op : table_list(prg->table, chain, op_record::next)) texts.take(table_at(op));
    return texts.all();
}

// --- statements

// An expression stands behind a blank, and takes no room when it has no text.
static std::string operand_text(op_link chain) {
    const std::string text = debug_expr_text(chain);
    return text.empty() ? text : ' ' + text;
}

static std::string case_values(op_link first) {
    constexpr std::size_t longest_value = 49;
    std::string text;
    // Each value is cut by itself to 49 bytes if it is a text, so that one long value doesn't
    // crowd out the rest.
    for (const auto value : table_list(prg->table, first, case_value_rec::next))
        text += ' ' + literal_text(table_get(value, case_value_rec::literal),
                                   table_get(value, case_value_rec::desc), longest_value);
    return text.empty() ? text : ' ' + text.substr(0, longest_expression);
}

// The keywords whose statements show more than their name.
static bool has_details(word_id keyword) {
    static constexpr word_id keywords[] = {
        kw_accept, kw_abort,    kw_message,    kw_command, kw_enquire, kw_call,   kw_do,     kw_extract,
        kw_get,    kw_position, kw_initialise, kw_restore, kw_save,    kw_delete, kw_insert, kw_update,
        kw_open,   kw_option,   kw_serial,     kw_display, kw_print,   kw_case,   kw_if,     kw_else_if,
        kw_while,  kw_for,      kw_switch,     kw_set,     kw_close,   kw_unlock};
    return std::ranges::find(keywords, keyword) != std::end(keywords);
}

// All that is shown hangs on the first operand of the statement's first operation.
static std::string details(word_id keyword, op_link operation) {
    // The operation is 0 when nothing follows the marker.
    if (operation == 0 || !has_details(keyword)) return {};
    const std::uint8_t* const op = table_at(operation);
    // This operand is read in the same way for every code, so it has to lie at the same place in
    // all the operand layouts used below. It may be a record, an object or an expression chain.
    const op_link first = get(op, op_database_operands::record);
    // Only for codes whose first operand is a record; each case names a member of its own record
    // type.
    const auto of = [first](auto member) { return table_get(first, member); };
    switch (get(op, op_record::code)) {
        case op_accept: return ' ' + element_text(of(accept_rec::field), of(accept_rec::subscript));
        case op_abort:
        case op_message: return first ? operand_text(of(message_item_rec::value)) : "";
        case op_command:
        case op_enquire:
        case op_call: return operand_text(of(run_rec::name));
        case op_do:
        case op_do_with: return ' ' + std::string(table_text(of(screen_rec::s_name)));
        case op_extract: return ' ' + object_name(table_get(of(extract_rec::spec), index_spec::object));
        case op_get:
        case op_position: return ' ' + object_name(of(index_spec::object));
        case op_initialise:
        case op_restore:
        case op_save:
        case op_delete:
        case op_insert:
        case op_update: return ' ' + object_name(first);
        case op_open:
            return ' ' + object_name(of(open_rec::object)) +
                   (of(open_rec::file) ? " file is " + operand_text(of(open_rec::file)) : "");
        case op_option: return " '" + option_text(first, nullptr, true) + '\'';
        case op_serial:
            return ' ' + object_name(table_get(of(serial_rec::spec), index_spec::object)) + ' ' +
                   std::string(field_name(of(serial_rec::field)));
        case op_display:
        case op_print:
            return of(display_item_rec::value) ? operand_text(of(display_item_rec::value)) : " box";
        case op_case: return case_values(first);
        case op_if:
        case op_while: return operand_text(first);
        case op_switch: return " on " + operand_text(first);
        case op_set:
        case op_set_array:
            // For a "for" only the expression of its set operation is shown, without the field.
            if (keyword == kw_for) return operand_text(first);
            return ' ' + element_text(get(op, op_set_operands::field), get(op, op_set_operands::subscript)) +
                   " =" + operand_text(first);
        case op_close:
        case op_unlock:
            // No object means that the statement applies to all of them.
            if (first == 0) return " all";
            return ' ' + object_name(first) + (get(op, op_object_operands::flags) ? " and remove" : "");
        default: return {};
    }
}

static op_link first_marker(op_link chain) {
    for (const auto op : table_list(prg->table, chain, op_record::next))
        if (table_get(op, op_record::code) == op_marker) return op;
    return 0;
}

std::vector<op_link> statement_markers(op_link routine) {
    // A marker from any section will do as a start, since the markers of all sections are linked
    // together. The previous links lead from it back to the first statement; without a marker the
    // result is empty.
    op_link first = 0;
    for (const auto section : {screen_rec::s_before, screen_rec::s_detail, screen_rec::s_after})
        if (first == 0) first = first_marker(table_get(routine, section));
    // The sections needn't be written in the order in which they run.
    for (const auto earlier : table_list(prg->table, first, op_marker_operands::previous)) first = earlier;
    std::vector<op_link> markers;
    for (const auto marker : table_list(prg->table, first, op_marker_operands::next))
        markers.push_back(marker);
    return markers;
}

bool build_debug_line(op_link marker, int number) {
    // Cleared first, so that a routine without statements leaves an empty line. deb_op and
    // deb_stat then keep their values.
    debstatbuf.clear();
    const std::vector<op_link> markers = statement_markers(deb_scr);
    const int count = static_cast<int>(markers.size());
    if (count == 0) return false;
    if (number == 0) {
        // Statements count from 1: the third marker gives 3. The marker should be one of this
        // routine's.
        deb_stat = static_cast<int>(std::ranges::find(markers, marker) - markers.begin()) + 1;
        deb_op = marker;
    } else {
        // With 5 statements, number 9 shows the fifth and the function returns false, as 9 is more
        // than 5. The number must not be negative, because only the upper end is limited here.
        deb_stat = std::min(number, count);
        deb_op = markers[static_cast<std::size_t>(deb_stat - 1)];
    }
    const op_link keyword = table_get(deb_op, op_marker_operands::keyword);
    // The line reads "main+3: " and the keyword, followed by the details of the operation right
    // behind the marker.
    debstatbuf = std::string(table_text(table_get(deb_scr, screen_rec::s_name))) +
                 text_format("+%d: ", deb_stat) + keyword_text(keyword, "wordid=%x") +
                 details(get_be32(table_at(keyword)), table_get(deb_op, op_record::next));
    return number <= count;
}
