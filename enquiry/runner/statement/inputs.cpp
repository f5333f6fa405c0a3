// INPUT: a value that the user is asked for before the enquiry runs. It is compiled as a literal, which gets
// its bytes with the answer.
#include <algorithm>
#include <cstring>
#include <optional>

#include "compiler/clauses.h"
#include "compiler/expressions/expressions.h"
#include "display/backend.h"
#include "display/display.h"
#include "display/text_width.h"
#include "enquiry/common/moment_literal.h"
#include "enquiry/common/result_size.h"
#include "enquiry/runner/run.h"
#include "enquiry/runner/statement/statement.h"
#include "enquiry/runner/statement/statement_parts.h"
#include "language/type_words.h"
#include "lib/program_hooks.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/number_parts.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"

// --- compiling ---

static void give_type(column_type type, field_desc least) {
    // Adds the least form to the shape instead of setting it, so that a wider form found elsewhere
    // can prevail.
    shape.type = type;
    shape.add(least);
}

// The answer isn't known yet, so a text starts with length 1 and a number with one digit; `widen`
// enlarges the columns later.
static field_desc least_desc(column_type type) {
    if (is_text_type(type)) return 1;
    return type == column_type::date ? desc_date : type == column_type::time ? desc_time : binary_desc(1);
}

static int justify_clause(query_input& input) {
    constexpr int widest = 60;
    if (getword() != w_number) return outerr(ce_numeric_literal_expected);
    // Takes whole numbers from 1 to 60.
    if (decimals(word_desc) != 0 || word_num < 1 || word_num > widest)
        return outerr(ce_numeric_value_invalid);
    input.justify = static_cast<int>(word_num);
    return 0;
}

// Ends with the first word that is none of them.
static int input_clauses(query_input& input) {
    for (;;) {
        const column_type type = enquiry_type_of_word(getword());
        if (type != column_type::none) {
            // Text types all become alpha here, since an answer is kept as plain text.
            give_type(is_text_type(type) ? column_type::alpha : stored_as(type), least_desc(type));
            continue;
        }
        switch (wordid) {
            case kw_upper_case:
            case kw_lower_case: input.letter_case = wordid; break;
            case kw_justify:
                if (justify_clause(input)) return 1;
                break;
            case kw_help:
                take_is();
                if (getword() != w_string) return outerr(ce_alpha_literal_expected);
                input.help = word;
                break;
            default: return 0;
        }
    }
}

// Compiles one INPUT and returns nonzero after an error. The type comes from the clauses, else
// from what the expression is compared with, else from the field that is assigned to. The prompt
// follows the clauses, so `input_clauses` leaves its word in `wordid`.
int putinput() {
    query_input input;
    shape.type = shape.subject;
    if (input_clauses(input)) return 1;
    if (!shape.alpha() && !shape.numeric()) {
        if (!scope->assigned) return err_msg("Type of INPUT not known here", word);
        give_type(scope->assigned->type, scope->assigned->desc);
    }
    // Beside a target with date and time, a mere date would lose the time of day, so the user is
    // asked for both.
    if (shape.type == column_type::date && has_date_and_time(shape.target)) shape.type = shape.target;
    // Letter case and justification apply only to text, and whether this is one is settled only
    // now.
    if ((input.letter_case != 0 || input.justify != 0) && !shape.alpha()) return outerr(ce_clause_duplicate);
    if (wordid == kw_prompt) {
        take_is();
        getword();
    }
    if (wordid != w_string) return err_msg("INPUT requires a prompt in quotes", word);
    input.prompt = word;
    input.type = shape.alpha()           ? column_type::alpha
                 : is_moment(shape.type) ? shape.type
                                         : column_type::numeric;
    // The place of this operation is remembered, because `give_value` turns it into a literal once
    // the answer is there.
    input.literal = genop(op_push_input);
    // The index is the size before the push below, which is where this input will lie. Columns of
    // all enclosing statements note it too, since an answer within a sub-select may widen them as
    // well.
    for (select_scope* user = scope; user; user = user->outer)
        if (user->column) user->column->inputs.push_back(enquiry.inputs.size());
    enquiry.inputs.push_back(input);
    return 0;
}

// --- asking ---

static std::string typed_text(const query_input& input, int row) {
    constexpr int last_column = 38;
    constexpr std::size_t longest_letter = 4;
    // The answer starts three columns after the width of the prompt, but at 38 at most: a prompt
    // 10 wide gives 13, one of 35 or more gives 38.
    const int column = std::min(text_width(input.prompt) + 3, last_column);
    const int length = input.type == column_type::date    ? 11
                       : input.type == column_type::time  ? 8
                       : input.type == column_type::alpha ? 40
                                                          : 20;
    disp_text(std_win, di_fld_aligned | di_fld_right | di_fld_dim, row, column - 2, input.prompt + '?');
    for (;; disp_beep()) {
        // The length counts screen columns while the buffer counts bytes, and a letter may take
        // four: a date gets 11 * 4 + 1 = 45.
        std::string text(static_cast<std::size_t>(length) * longest_letter + 1, '\0');
        helpline = input.help;
        const int result = di_input_ex(std_win, 0, row, column, text, length, di_in_by_columns);
        helpline.clear();
        text.resize(static_cast<std::size_t>(std::max(result, 0)));
        // An empty answer falls through to the beep and is asked for again. Except for text, what
        // lies in `past_end` is joined on, so that the check of the value sees it too.
        if (result > 0) return input.type == column_type::alpha ? text : text + di_entered.past_end;
        // Leaving the question ends the whole enquiry, without a pause.
        if (result == di_key_cancel || result == di_key_previous) {
            run.no_pause = true;
            end_enquiry(0);
        }
    }
}

// Overwrites the operation that `putinput` generated, in place. The compiled code around it
// doesn't move, so op_push_input must have room for the operands of op_push_literal.
static void give_value(const query_input& input, const_bytes value, field_desc desc) {
    put_code(input.literal, op_record::code, op_push_literal);
    put_code(input.literal, op_literal_operands::literal, putlit(value));
    put_code(input.literal, op_literal_operands::desc, desc);
}

static input_answer take_text(const query_input& input, std::string text) {
    if (input.letter_case == kw_upper_case) map2upper(text);
    if (input.letter_case == kw_lower_case) map2lower(text);
    // Puts the text at the right end of the width: with 6, "AB" becomes four spaces and "AB".
    // Trailing spaces go first, or they would count as part of the text.
    if (const auto width = static_cast<std::size_t>(input.justify); width > 0) {
        text = strip_trail(fitting_text(text, width));
        text.insert(0, width - text.size(), ' ');
    }
    give_value(input, {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()},
               static_cast<field_desc>(text.size()));
    return {text, false};
}

// Gives the message for a text that is no value of the type.
static const char* read_number(column_type type, const std::string& text, double& value, field_desc& desc) {
    // Null means that the value is good. Only the numeric case passes `desc` on; for dates and
    // times the caller's form stays.
    switch (type) {
        case column_type::date:
            value = checkdate(text);
            return value < 0 ? "Invalid date - format is DD/MM/YY" : nullptr;
        case column_type::time:
            value = checktime(text);
            // An empty time is refused by itself, apart from what checktime returns.
            return value < 0 || trimmed(text).empty() ? "Time is invalid - format is HH:MM:SS" : nullptr;
        case column_type::date_time:
        case column_type::local_date_time:
            value = static_cast<double>(check_date_time(text));
            return value < 0 ? "Invalid date or time - format is DD/MM/YY HH:MM:SS" : nullptr;
        default:
            return get_num(text, value, desc) != 0 || has_odd_parts(text) ? "Value must be numeric" : nullptr;
    }
}

static std::string literal_text(double value, field_desc desc, column_type type) {
    if (is_moment(type)) return moment_literal(static_cast<std::int64_t>(value), type);
    is_external_field = true;  // literals have a point
    return std::string(trimmed(fmt_val(value, desc, type)));
}

// None after a message.
static std::optional<input_answer> take_number(const query_input& input, const std::string& text) {
    constexpr int least_digits = 8, digits_of_seconds = 10;
    double value = 0;
    field_desc desc = float_desc(has_date_and_time(input.type) ? digits_of_seconds : least_digits);
    if (const char* const fault = read_number(input.type, text, value, desc)) {
        message_str(fault);
        return std::nullopt;
    }
    // Leaves room for at least 8 digits in all: with 2 before the point and 1 after it, the form
    // gets max(2, 8 - 1) = 7 before it and 1 after it.
    desc = signed_float_desc(std::max(integer_digits(desc), least_digits - decimals(desc)), decimals(desc));
    // The text is made before the conversion below, so it shows the local time that the user
    // typed.
    const input_answer answer{literal_text(value, desc, input.type), true};
    // date_time values are stored as UTC, whereas local_date_time stays as typed. Zero is left
    // alone, as a shift would turn it into another moment.
    if (input.type == column_type::date_time && value != 0)
        value = static_cast<double>(to_utc(static_cast<std::int64_t>(value)));
    std::vector<std::uint8_t> bytes(static_cast<std::size_t>(bytesize(desc)));
    store_val(value, desc, bytes.data());
    give_value(input, bytes, desc);
    return answer;
}

static input_answer do_input(const query_input& input) {
    move_err();
    // The row is taken once, so a repeated question appears where the first one stood.
    const int row = std_win->cursor_row;
    for (;;) {
        const std::string text = typed_text(input, row);
        if (input.type == column_type::alpha) return take_text(input, text);
        if (const std::optional<input_answer> answer = take_number(input, text)) return *answer;
    }
}

// Makes a column wide enough for an answer it contains. With 5 digits and 2 places against 7 and
// 1, it gets 7 and 2. At the limit the digits before the point win, and the places take what is
// left. A text and a number don't affect each other.
static void widen(query_field& column, field_desc value) {
    if (is_numeric(column.desc) != is_numeric(value)) return;
    if (is_numeric(value)) {
        const int digits =
            std::min(std::max(integer_digits(column.desc), integer_digits(value)), most_result_digits);
        const int places = std::max(decimals(column.desc), decimals(value));
        column.desc = signed_float_desc(digits, std::min(places, most_result_digits - digits));
    } else {
        column.desc = std::max(column.desc, value);
    }
    // The length must follow the form, since the layout of the row is computed from the fields
    // afterwards.
    column.length = bytesize(column.desc);
}

// Asks in the order of compilation. In batch the first INPUT already ends the program.
std::vector<input_answer> ask_inputs() {
    std::vector<input_answer> answers;
    for (const query_input& input : enquiry.inputs) {
        if (_batched) fail(text_format("INPUT can't be answered in batch: '%s'", input.prompt.c_str()));
        answers.push_back(do_input(input));
    }
    // Must come after all questions, since the form read here is what `give_value` wrote into the
    // literal.
    for (query_field& column : enquiry.fields)
        for (const std::size_t input : column.inputs)
            widen(column, get_code(enquiry.inputs[input].literal, op_literal_operands::desc));
    return answers;
}
