// The values of print items and of calculated columns: how wide they are, and how they are written.
#include <algorithm>
#include <climits>
#include <cstdlib>

#include "language/compile_messages.h"
#include "language/function_table.h"
#include "lib/scoped_value.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "painter/common/shown_values.h"
#include "painter/common/text/reader.h"
#include "painter/report/reading/parser.h"
#include "painter/report/reading/reading.h"

namespace painter::report {

// putfield searches this list through getfield, and init_parse empties it before each source.
field_list locals;

// --- operands ---

// To this painter's scanner a time is a name too, and so is a name with a minus before it.
static operand_size putfield(std::string_view name) {
    // A name such as 10:30 is tried as a time first. One with a colon that checktime refuses is
    // still looked up as a field.
    if (name.find(':') != name.npos && checktime(name) >= 0) return {0, column_type::time};
    found_field field = getfield(name, locals);
    // The whole name goes first, so -total is looked up as total only when there is no field
    // called -total.
    if (!field && name.starts_with('-')) field = getfield(name.substr(1), locals);
    return {field.desc, field.shown_type()};
}

// As wide as the compilers take it to be, since that is how it will be printed.
static operand_size getfunction(word_id id) {
    // These words are sized here, before the table of functions is asked: the first three as one
    // character, the next three as a number of one digit.
    if (id == kw_space || id == kw_yes || id == kw_no) return {1, column_type::alpha};
    if (id == kw_zero || id == kw_true || id == kw_false) return {float_desc(1)};
    const func_entry* const function = find_function(id);
    if (!function) return {};
    return {function->result, function->type, function->result == 0 ? 1 : 0};
}

static bool input_type(word_id id, expression_size& size) {
    constexpr int digits = 8;
    switch (id) {
        case kw_alpha:
        case kw_string: size.alphasize = 1; return true;
        case kw_date:
        case kw_time: size.ints = digits; return true;
        case kw_money:
        case kw_numeric:
            // The decimals come out of the same 8 digits: with 2 decimals in the size, 6 digits
            // are left before the point.
            size.ints = digits - size.decs;
            size.is_signed = true;
            return true;
        default: return false;
    }
}

static void putinput(expression_reader& reader) {
    // Takes the word and copies it to the reader only if it is the next one. A word that is not
    // there is simply passed over, which makes IS and the values behind the options below
    // optional.
    const auto copied = [&](word_id id) { return take_word(id) && (reader.copy_word(), true); };
    expression_size ignored;
    reader.copy_word();
    for (bool has_type = false;;) {
        // The first type sets the size of the expression. A further one is still copied, but its
        // size goes to ignored, so that it cannot widen the item.
        if (input_type(peek_word(), has_type ? ignored : reader.size))
            has_type = copied(wordid);
        else if (copied(kw_justify))
            copied(w_number);
        else if (copied(kw_help))
            copied(kw_is), copied(w_string);
        else if (!copied(kw_lower_case) && !copied(kw_upper_case))
            break;
    }
    // PROMPT is looked for only once the loop has met a word that it does not know, so it has to
    // be the last of the options.
    if (copied(kw_prompt)) copied(kw_is), copied(w_string);
}

// Up to the bracket that closes it. It is as wide as the first thing that it selects.
static void sub_select(expression_reader& reader) {
    consume();
    take_word(kw_distinct);
    if (peek_word() != kw_star) reader.read();
    // The closing bracket is left for the caller to read. With "from b where c in (1, 2))" the
    // inner pair takes depth to 1 and back to 0, and the loop stops at the last bracket.
    for (int depth = 0; peek_word() != w_end && (wordid != kw_right_paren || depth > 0); consume())
        depth += (wordid == kw_left_paren) - (wordid == kw_right_paren);
}

static std::optional<bool> operand(expression_reader& reader) {
    if (wordid == kw_input) return putinput(reader), true;
    if (wordid == kw_if_then_else) return reader.choice();
    // Only within brackets, because sub_select finds its end by the bracket that closes it.
    if (wordid == kw_select && reader.brackets() > 0) return sub_select(reader), true;
    if (wordid == kw_translate) {
        // TRANSLATE is no term of its own; what is read behind it does its own counting.
        --reader.size.terms;
        return reader.read();
    }
    if (wordid != gw_dialect->repeat) return std::nullopt;
    reader.copy_word();
    // check_expression takes an expression without terms for a plain literal, and a repeated
    // string has to count as one.
    --reader.size.terms;
    reader.size.has_string = true;
    reader.size.type = column_type::alpha;
    reader.size.add(word_desc);
    return true;
}

read_value getexpr(value_use use, bool with_in) {
    static constexpr expression_host host{
        .field = putfield,
        .function = getfunction,
        .number = size_of_number,
        .operand = operand,
        .fault = [](int compile_error) { merror(compile_error); },
        .ends_early = [] { merror(ce_expression_invalid); },
        .quotient_decimals = 4,
    };
    const scoped_value quotes(put_quote, true);
    // This has to happen before reader.read() takes the words. The result is compared with the
    // final size below, to see whether the first operand was the whole expression.
    const first_operand first = peek_operand();
    const bool is_number = first.id == w_number || first.id == kw_zero;
    // A field can be plain in both languages, but a lone number only in an enquiry.
    const bool may_be_plain = first.is_field || (is_number && reading_enquiry());
    expression_reader reader(host);
    reader.in_allowed = with_in;
    // For texts of 5 and 7 characters put together, printed_length gives 12. column_length gives
    // 12 too, unless the table of functions says more, in which case the table's figure counts.
    reader.text_length = use == value_use::printed ? printed_length : column_length;
    read_value value{.sound = reader.read(), .size = reader.size, .text = {}};
    value.is_plain = may_be_plain && first.is_all_of(value.size);
    value.size.is_signed |= first.is_negative_number;
    for (const std::string& line : reader.lines) value.text += line;
    return value;
}

field_desc read_value::desc() const {
    return shown_descriptor(size, is_plain);
}

std::optional<int> whole_number() {
    // This judges the word that was read last and reads none itself. 32767 passes, 32768 and 1.5
    // do not. The limit is on the absolute value, so callers that want no negative number test for
    // that themselves.
    if (wordid != w_number || decimals(word_desc) != 0 || std::abs(word_num) > SHRT_MAX) return std::nullopt;
    return static_cast<int>(word_num);
}

// --- for the dialogs ---

typed_expression check_expression(std::string_view text) {
    const text_change lent;
    const reporting_errors quiet(error_reports::none);
    // The blank keeps a text that starts with # from being taken for a directive.
    atext = line_store(' ' + std::string(text) + "\nprint\n");
    // The reader has to be put at the start of the new text before getexpr looks at its first
    // operand.
    text_start();
    const read_value value = getexpr(value_use::printed, true);
    getword();
    return {.has_errors = !value.sound || word_span().start.line != 1,
            .plain_literal = value.size.terms == 0,
            .desc = value.desc(),
            .type = value.size.type};
}

// What stands between two words of one line stays, unless it holds a comment.
static std::string on_one_line(text_span span) {
    std::string text;
    if (span.empty()) return text;
    const reporting_errors quiet(error_reports::none);
    set_text(span.start);
    // The end of the span is tested for each word, as the reader itself would run on into the text
    // behind it.
    for (text_position from = span.start; getword() != w_end && word_span().start < span.end; consume()) {
        const text_span here = word_span();
        // The gap runs from the end of the last word to the start of this one. A comma with a line
        // break behind it becomes a comma and a blank, and a comment between two words becomes one
        // blank.
        const std::string gap = atext.text({from, here.start});
        if (gap.find_first_of("/\n") == std::string::npos)
            text += gap;
        else
            text += gap.starts_with(',') ? ", " : " ";
        text += atext.text(here);
        from = here.end;
    }
    return text;
}

std::string expression_text(canvas_cell object) {
    return on_one_line(words_of(placed(object)).value);
}

std::string picture_text(canvas_cell object) {
    const clause* const picture = words_of(placed(object)).find(kw_pic);
    if (!picture || picture->values.empty()) return {};
    const text_span words = picture->values.front();
    // A picture on a single line is copied as it stands, even with a comment in it. Only one that
    // is spread over lines is put together word by word.
    return words.start.line == words.end.line ? atext.text(words) : on_one_line(words);
}

}  // namespace painter::report
