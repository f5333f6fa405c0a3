// Literals as the table holds them, words that stand for constants, and dates and times written as
// {d '2024-01-31'}.
#include <algorithm>
#include <utility>

#include "compiler/clauses.h"
#include "compiler/expressions/expression_parts.h"
#include "language/compile_messages.h"
#include "language/scanner.h"
#include "lib/ascii.h"
#include "lib/text.h"
#include "lib/values/colours.h"
#include "lib/values/dates.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"

// --- literals in the table ---

code_link put_number_bytes(double value, field_desc desc) {
    constexpr int most_digits = 18;  // of a binary integer, its decimal places included
    // Both kinds of digit share the limit: 16 whole digits with 2 decimals pass, 16 with 3 are
    // reported.
    if (integer_digits(desc) + decimals(desc) > most_digits) outerr(ce_numeric_value_invalid);
    code_link bytes = getbss(bytesize(desc));
    i_store_val(value, desc, code_at(bytes));
    return bytes;
}

// The operation holds the place of the bytes, not the value itself. That lets settle_timestamps
// overwrite the value later and leave the operation as it is.
code_link push_number_literal(double value, field_desc desc) {
    code_link operation = genop(op_push_literal);
    put_code(operation, op_literal_operands::literal, put_number_bytes(value, desc));
    put_code(operation, op_literal_operands::desc, desc);
    return operation;
}

// The reference goes into the table as four bytes, the highest first, and the operation points at
// them as it would at a literal.
code_link push_reference(int code, std::uint32_t reference, field_desc desc) {
    std::uint8_t bytes[4];
    put_be32(bytes, reference);
    code_link operation = genop(code);
    put_code(operation, op_literal_operands::literal, putlit(const_bytes(bytes)));
    put_code(operation, op_literal_operands::desc, desc);
    return operation;
}

// The fd_numeric bits are cleared before fd_binary is set, so no earlier kind of number remains;
// the other bits stay as they were.
field_desc literal_desc(field_desc desc) {
    return (desc & ~fd_numeric) | fd_binary;
}

// The cast keeps the bits of a negative mode: -1 is stored as four bytes FF. shape.ints is raised
// to 8 at least and never lowered here.
void push_mode(std::int32_t mode) {
    push_reference(op_push_mode, static_cast<std::uint32_t>(mode), mode_desc(mode));
    shape.ints = std::max(shape.ints, 8);
}

// --- words ---

namespace {

struct number_constant {
    word_id id;
    int value;
    field_desc desc = float_desc(4);
};

}  // namespace

// The search goes by id, so values may repeat: kw_box_top and kw_folder_icon are both 1. The box
// values are single bits and can be added, top and left giving 3. A row without a description gets
// float_desc(4).
constexpr number_constant number_constants[] = {
    {kw_true, 1, float_desc(1)},
    {kw_false, 0, float_desc(1)},
    {kw_zero, 0, float_desc(1)},
    {kw_box_top, 1},
    {kw_box_left, 2},
    {kw_box_right, 4},
    {kw_box_bottom, 8},
    {kw_double_box_top, 16},
    {kw_double_box_left, 32},
    {kw_double_box_right, 64},
    {kw_double_box_bottom, 128},
    {kw_folder_icon, 1},
    {kw_report_folder_icon, 2},
    {kw_admin_folder_icon, 3},
    {kw_screen_icon, 4},
    {kw_report_icon, 5},
    {kw_transaction_icon, 6},
    {kw_admin_icon, 7},
    {kw_period_end_icon, 8},
    {kw_question_icon, 9},
    {kw_blank_icon, 10},
    {kw_favourites_folder_icon, 11},
    {kw_locked_folder_icon, 12},
    {kw_red_folder_icon, 15},
    {kw_green_folder_icon, 16},
    {kw_blue_folder_icon, 17},
    {kw_enquiry_folder_icon, 18},
    {kw_black, colour_value(0, 0, 0)},
    {kw_navy, colour_value(0, 0, 16)},
    {kw_blue, colour_value(0, 0, 31)},
    {kw_green, colour_value(0, 16, 0)},
    {kw_teal, colour_value(0, 16, 16)},
    {kw_lime, colour_value(0, 31, 0)},
    {kw_aqua, colour_value(0, 31, 31)},
    {kw_maroon, colour_value(16, 0, 0)},
    {kw_purple, colour_value(16, 0, 16)},
    {kw_olive, colour_value(16, 16, 0)},
    {kw_gray, colour_value(16, 16, 16)},
    {kw_silver, colour_value(24, 24, 24)},
    {kw_red, colour_value(31, 0, 0)},
    {kw_fushia, colour_value(31, 0, 31)},
    {kw_yellow, colour_value(31, 31, 0)},
    {kw_white, colour_value(31, 31, 31)},
};

// Rewrites the scanner's current word, so that the caller goes on as if a string literal had been
// read. For a text the description is its length.
static void become_text(std::string_view text) {
    word = text;
    wordid = w_string;
    word_desc = static_cast<std::uint16_t>(text.size());
}

// Replaces the current word by the literal that it stands for. An id that is neither in the switch
// nor in the table leaves the scanner's variables unchanged.
void getspecial(word_id id) {
    switch (id) {
        case kw_yes: return become_text("Y");
        case kw_no: return become_text("N");
        // The length must be given: a view made from the bare literal would end before the zero
        // byte and be empty.
        case kw_space: return become_text(std::string_view("\0", 1));
        case kw_char:
            warn_msg("CHAR function is replaced by STR");
            wordid = kw_str;
            return;
        default: break;
    }
    for (const number_constant& constant : number_constants) {
        if (constant.id != id) continue;
        wordid = w_number;
        word_num = constant.value;
        word_desc = constant.desc;
        return;
    }
}

// --- {d '...'}, {t '...'}, {ts '...'} ---

// 0 when there is none.
static int take_date_part(std::string_view& text) {
    // Larger numbers all become 100000, which bounds what days_in_mth and julian are given.
    constexpr int no_date_has_more = 100000;
    return std::min(leading_number(take_digits(text)), no_date_has_more);
}

static void skip_to_digits(std::string_view& text) {
    // Without another digit find_first_of gives npos; the smaller value then empties the text
    // instead of cutting behind its end, and the next part reads as 0.
    text.remove_prefix(std::min(text.find_first_of("0123456789"), text.size()));
}

// Takes "year month day" with anything between them. The day number, 0 when there are no numbers, or -1.
// Enquiries may also put a year of four digits last.
static int take_date(std::string_view& text) {
    int year = take_date_part(text);
    skip_to_digits(text);
    const int month = take_date_part(text);
    skip_to_digits(text);
    const std::size_t length = text.size();
    int day = take_date_part(text);
    // Counts the characters of the last part, not its value. 31/01/2024 is first read as year 31
    // and day 2024; the last part took four characters, so the two change places. In 2024-01-31 it
    // took two and they stay.
    if (supplied_operands && length - text.size() == 4) std::swap(day, year);
    // No numbers at all must differ from a wrong date, because timestamp_constant accepts 0 and
    // date_constant doesn't.
    if (year == 0 && month == 0 && day == 0) return 0;
    // The zero tests come first, so days_in_mth is not asked about month 0 or year 0. 2024-02-30
    // fails at the last test.
    if (year == 0 || month == 0 || day == 0 || day > days_in_mth(month, year)) return -1;
    const int number = julian(day, month, year);
    // A 0 from julian must not pass for "no numbers", so it becomes -1.
    return number == 0 ? -1 : number;
}

static std::string_view without_fraction(std::string_view time) {
    // Without a point find gives npos and the whole time is kept; 12:30:15.250 becomes 12:30:15.
    return time.substr(0, time.find('.'));
}

namespace {

// The defaults describe a time without an error, so a result names just what differs. An error
// counts from 0 upwards, hence the -1.
struct constant_value {
    double value = 0;
    field_desc desc = desc_time;
    int error = -1;
    bool is_local_timestamp = false;
};

}  // namespace

static constant_value date_constant(std::string_view text) {
    const int day = take_date(text);
    // Here 0 fails like -1, and nothing may follow the day: '2024-01-31 10:00' is refused for what
    // is left behind it.
    if (day <= 0 || !text.empty()) return {.error = ce_date_invalid};
    shape.type = column_type::date;
    return {.value = double(day), .desc = desc_date};
}

static constant_value time_constant(std::string_view text) {
    const int seconds = checktime(without_fraction(text));
    if (seconds < 0) return {.error = ce_time_invalid};
    shape.type = column_type::time;
    return {.value = double(seconds)};
}

// What a timestamp is worth depends on what the expression is about so far.
static constant_value timestamp_constant(std::string_view text) {
    const int day = take_date(text);
    if (day < 0) return {.error = ce_date_invalid};
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    // A text that ends with the day means midnight.
    const int seconds = text.empty() ? 0 : time_behind_date(without_fraction(text));
    if (seconds < 0) return {.error = ce_time_invalid};
    // A subject that is a moment outranks the target. If the wanted type is no plain date or time,
    // shape.type stays what the expression has made it so far.
    const column_type wanted = is_moment(shape.subject) ? shape.subject : shape.target;
    if (is_date_or_time(wanted)) shape.type = wanted;
    if (shape.type == column_type::date) return {.value = double(day), .desc = desc_date};
    if (shape.type == column_type::time) return {.value = double(seconds % seconds_per_day)};
    shape.type = column_type::local_date_time;
    // Day 0, a text without numbers, also ends here. The result is 0 and not marked as local, so
    // settle_timestamps doesn't shift it.
    if (day <= day_of_1970) {
        shape.about = std::max(shape.about, unsure::zone);  // the first moment in every one
        return {};
    }
    // The product needs 64 bits: 24856 days of 86400 seconds no longer fit into a signed 32-bit
    // integer. 1970-01-02 01:00 gives 3600 + 86400 = 90000.
    const std::int64_t since_1970 = seconds + std::int64_t{day - day_of_1970} * seconds_per_day;
    return {.value = double(since_1970), .is_local_timestamp = true};
}

// put_constant collects the places of timestamps read as local time. Once type, subject or target
// proves to be date_time, their values are turned into UTC in the table; until then the list
// waits.
void settle_timestamps() {
    constexpr column_type settled = column_type::date_time;
    const bool is_settled = shape.type == settled || shape.subject == settled || shape.target == settled;
    if (shape.local_timestamps.empty() || !is_settled) return;
    // Those before it were read as local.
    if (shape.type == settled) shape.about = std::max(shape.about, unsure::zone);
    // The exchange empties the list, so a later call can't shift the same literal twice.
    for (const code_link literal : std::exchange(shape.local_timestamps, {})) {
        const auto local = static_cast<std::int64_t>(literal_value(literal));
        // The new value goes over the old bytes, which were stored with desc_time too and so have
        // the same length.
        i_store_val(static_cast<double>(to_utc(local)), desc_time,
                    code_at(get_code(literal, op_literal_operands::literal)));
    }
    shape.type = settled;
}

// Behind a moment, or where it is all that a moment's field gets, {d '...'} is the day's beginning. What is
// calculated with it counts days.
static bool is_midnight() {
    if (has_date_and_time(shape.subject)) return true;
    if (!has_date_and_time(shape.target) || is_moment(shape.subject)) return false;
    constexpr std::array calculating{kw_plus, kw_minus, kw_star, kw_slash, kw_percent};
    // Looks at the word behind the closing brace, which must have been read by now. In {d
    // '2024-01-31'} + 1 the plus keeps the number of days.
    return std::ranges::count(calculating, peek_word()) == 0;
}

// Begins behind the opening brace and takes the kind, the text and the closing brace. It returns 0
// when the literal is in the table; an unknown kind skips the clause and returns 1.
int put_constant() {
    getword();
    // DATE, TIME and LIKE have word ids of their own and would not pass as w_name.
    if (wordid != w_name && wordid != kw_date && wordid != kw_time && wordid != kw_like)
        return clause_fault(ce_syntax);
    // Nine letters hold "timestamp", the longest kind. It has to be a copy, since the next getword
    // replaces word.
    const std::string kind = word.substr(0, 9);
    if (getword() != w_string) return clause_fault(ce_syntax);
    // Kept because reading the brace replaces word, and the midnight case reads the text a second
    // time.
    const std::string text = word;

    constant_value constant;
    if (kind == "d" || kind == "date") {
        constant = date_constant(word);
    } else if (kind == "t" || kind == "time") {
        constant = time_constant(word);
    } else if (kind == "ts" || kind == "timestamp") {
        constant = timestamp_constant(word);
    } else {
        err_msg("Conversion not supported for this data type", kind);
        nextclause();
        return 1;
    }
    if (constant.error >= 0) return clause_fault(constant.error);
    if (getword() != kw_right_brace) return clause_fault(ce_syntax);
    if (kind.starts_with('d') && is_midnight()) {
        // date_constant has set the type to date. Left so, it could make timestamp_constant return
        // the number of days again instead of seconds.
        shape.type = column_type::numeric;
        // The text has already passed as a date with nothing behind it, so no second test for an
        // error is needed.
        constant = timestamp_constant(text);
    }
    const code_link literal = push_number_literal(constant.value, constant.desc);
    shape.add(constant.desc);
    if (constant.is_local_timestamp) shape.local_timestamps.push_back(literal);
    return 0;
}
