// The operands that an enquiry adds to the expression reader: fields, INPUT, and sub-selects. A sub-select is
// only text: nothing of it goes into the model.
#include <algorithm>
#include <utility>

#include "enquiry/builder/model/reading.h"
#include "enquiry/common/result_size.h"
#include "language/type_words.h"
#include "lib/scoped_value.h"

namespace zorenq {

// Collects what an expression leaves behind besides its size and text: the field names it uses and
// the clauses of an INPUT. A caller gets a reader from `new_expression`, which calls back into the
// functions here for fields, literals and operands, and may then hand it to `take_value` to fill a
// field. That has to happen before the next `new_expression`, which clears the INPUT notes; the
// names stay and add up.
expression_notes notes;

// --- fields ---

static operand_size size_of_field(std::string_view name) {
    // Without a dot, `npos + 1` wraps to 0, so the same `substr` takes the whole name. With one it
    // takes the part behind the prefix. The fields of the enquiry go before those of the
    // dictionary.
    const std::size_t dot = name.find('.');
    (dot == name.npos ? notes.bare_names : notes.prefixed_names).emplace(name.substr(dot + 1, longest_name));
    notes.names.emplace(name);
    const auto size_of = [](const enq_field& field) {
        return operand_size{field.desc, is_moment(field.type) ? field.type : column_type::numeric};
    };
    const enq_field* const known = getfield(name, selected_items());
    return known ? size_of(*known) : size_of(dictionary_field(name.substr(dot + 1)));
}

static operand_size size_of_literal() {
    return {word_desc, word_type};
}

// --- INPUT ---

static void size_input(expression_size& size, column_type type) {
    constexpr int digits = 8;
    const bool is_amount = type == column_type::money || type == column_type::numeric;
    size.type = type;
    size.is_signed |= is_amount;
    if (is_text_type(type))
        size.alphasize = std::max(size.alphasize, 1);
    else
        size.ints = std::max(size.ints, is_amount ? digits - size.decs : digits);
}

// "[is] TEXT" behind HELP or PROMPT.
static std::string input_text(expression_reader& reader, std::string_view lead) {
    take_is();
    if (peek_word() != w_string) {
        fault(builder_text::input_needs_prompt);
        return {};
    }
    getword();
    reader.copy(lead);
    reader.copy_word();
    return unquoted(word);
}

static void justify_clause(expression_reader& reader, input_clauses& input) {
    constexpr double longest = 32767;
    if (peek_word() != w_number) return void(fault(builder_text::justify_needs_length));
    getword();
    reader.copy_word();
    if (word_num < 1 || word_num > longest) return void(fault(ce_numeric_value_invalid));
    input.justify = static_cast<int>(word_num);
}

static void putinput(expression_reader& reader) {
    input_clauses input;
    reader.copy_word();
    for (;;) {
        const word_id clause = peek_word();
        const column_type type = enquiry_type_of_word(clause);
        const bool is_case = clause == kw_upper_case || clause == kw_lower_case;
        if (type == column_type::none && !is_case && clause != kw_justify && clause != kw_help) break;
        getword();
        // `input_text` copies its own lead and the string, so HELP must not reach the `copy_word`
        // below, which would copy a word twice.
        if (clause == kw_help) {
            input.help = input_text(reader, "help is ");
            continue;
        }
        reader.copy_word();
        if (is_case)
            input.input_case = clause == kw_upper_case ? letter_case::upper : letter_case::lower;
        else if (clause == kw_justify)
            justify_clause(reader, input);
        else if (input.type != column_type::none)
            fault(builder_text::duplicate_input_clause);
        else
            size_input(reader.size, input.type = type);
    }
    // PROMPT itself may be left out, but the string may not. Without it the prompt stays empty,
    // and `take_value` then doesn't treat the field as an input.
    skip_word(kw_prompt);
    input.prompt = input_text(reader, "prompt is ");
    notes.input = std::move(input);
}

// --- sub-selects ---

static bool copied(expression_reader& reader, word_id id) {
    if (!skip_word(id)) return false;
    reader.copy_word();
    return true;
}

static bool copy_from_list(expression_reader& reader) {
    if (!copied(reader, kw_from)) return fault(builder_text::from_expected);
    // A table is a name or `name = name`, with OPTIONAL or OUTER before it. The loop's end peeks
    // first, because that sets the `wordid` that its second test reads.
    do {
        if (!copied(reader, kw_optional)) copied(reader, kw_outer);
        if (!copied(reader, w_name) || (copied(reader, kw_equal) && !copied(reader, w_name)))
            return fault(ce_object_name_expected);
    } while (!(peek_word() & endstat) && wordid != kw_right_paren);
    return true;
}

static bool copy_clause(expression_reader& reader) {
    if (copied(reader, kw_where) || copied(reader, kw_having)) return reader.read();
    if (!copied(reader, kw_group))
        return fault(wordid == kw_order ? ce_clause_invalid : ce_statement_unknown);
    copied(reader, kw_by);
    do {
        if (!copied(reader, w_name)) return fault(ce_field_name_expected);
        if (!reader.read_subscript()) return false;
    } while (next_is(w_name));
    return true;
}

// The value is as wide as the select list.
static bool proc_select(expression_reader& reader) {
    if (reader.brackets() == 0) fault(builder_text::sub_query_needs_brackets);
    const scoped_value sets(reader.in_allowed, true), aggregates(reader.in_aggregate, false);
    // Both sets are put back on every way out, so bare names of the sub-select don't count as
    // fields of the enquiry. Names with a prefix stay noted.
    const scoped_value own_names(notes.bare_names), all_own_names(notes.names);
    reader.copy_word();
    consume();
    copied(reader, kw_distinct);
    if (!copied(reader, kw_star)) {
        do {
            if (!reader.read()) return false;
        } while (!(peek_word() & endstat) && wordid != kw_right_paren);
    }
    // Has to stand between the select list and FROM: the size is saved when it covers just the
    // selected items, and what WHERE or HAVING adds to it is undone at the end.
    const scoped_value of_select_list(reader.size);
    if (!copy_from_list(reader)) return false;
    while (peek_word() != kw_right_paren && wordid != kw_format && wordid != w_end)
        if (!copy_clause(reader)) return false;
    return true;
}

// --- the host ---

static std::optional<bool> enquiry_operand(expression_reader& reader) {
    switch (wordid) {
        case kw_input: putinput(reader); return true;
        case kw_select: return proc_select(reader);
        case kw_exists:
        case kw_any:
        case kw_all: reader.copy_word(); return reader.read();
        default: return std::nullopt;
    }
}

expression_reader new_expression() {
    static constexpr expression_host host{
        .field = size_of_field,
        .function = size_of_function,
        .number = size_of_literal,
        .operand = enquiry_operand,
        .fault = [](int compile_error) { fault(compile_error); },
        .ends_early = [] { fault(builder_text::end_in_expression); },
        .quotient_decimals = 4,
    };
    notes.input.reset();
    return expression_reader(host);
}

static field_desc desc_of(const expression_size& size) {
    if (!size.numeric()) return static_cast<field_desc>(std::max(size.alphasize, 1));
    // A sum can carry into one more digit: 99999 + 99999 = 199998 needs 6 places in front of the
    // point where its terms have 5.
    return result_desc(fd_binary, size.ints + (size.terms > 1), size.decs);
}

// An INPUT without a type takes that of the field that it is stored in.
static column_type type_for(const enq_field& field) {
    if (field.desc == 0) return column_type::numeric;
    if (!is_numeric(field.desc)) return column_type::alpha;
    return is_date_or_time(field.type) || field.type == column_type::money ? field.type
                                                                           : column_type::numeric;
}

void take_value(enq_field& field, const expression_reader& value) {
    const bool is_input =
        notes.input && !notes.input->prompt.empty() && value.size.terms == 1 && !value.size.has_string;
    if (is_input) {
        field.type = notes.input->type != column_type::none ? notes.input->type : type_for(field);
        field.prompt = notes.input->prompt;
        field.help = notes.input->help;
        field.input_case = notes.input->input_case;
        field.justify = notes.input->justify;
    } else {
        field.type = value.size.type;
        field.expression = value.lines;
    }
    // Must come last, as `type_for` reads the descriptor that the field had before.
    field.desc = desc_of(value.size);
}

}  // namespace zorenq
