#include "runtime/program/command_words.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "lib/letter_case.h"
#include "lib/program_hooks.h"
#include "lib/site/settings.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/number_tables.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/dispatch.h"
#include "runtime/field_addressing.h"
#include "runtime/program/table_access.h"

namespace {

// Dates travel with the built-in month names: three letters of other names may stand for two months.
struct built_in_months {
    std::array<std::string, 12> configured = std::exchange(monthnames, eng_months);
    ~built_in_months() { monthnames = std::move(configured); }
};

}  // namespace

// Hours that were added up beyond the day have no text as a time.
static std::string number_word(double value, column_type type) {
    if (type == column_type::time && value < seconds_per_day) return fmt_val(value, fd_float, type);
    if (type != column_type::date) return plain_number(value);
    const built_in_months names;
    return fmt_val(value, fd_float, type);
}

static int date_of_word(const std::string& word) {
    if (const built_in_months names; checkdate(word) >= 0) return checkdate(word);
    return checkdate(word);  // typed by a user
}

passed_word passed_move(op_link chain) {
    proc(chain);
    if (sp < 0) operror();
    const int top = sp--;
    if (is_numeric(st_desc[top])) return {number_word(stack[top].number, st_type[top]), true};
    std::string_view text = stack_text(top);
    const auto control =
        std::find_if(text.begin(), text.end(), [](char c) { return static_cast<std::uint8_t>(c) < 0x20; });
    return {std::string(strip_trail(text.substr(0, control - text.begin()))), false};
}

std::string cmd_move(op_link chain) {
    return passed_move(chain).text;
}

std::vector<std::string> texts_of(const std::vector<passed_word>& words) {
    std::vector<std::string> texts;
    for (const passed_word& word : words) texts.push_back(word.text);
    return texts;
}

static bool read_number(const std::string& word, column_type type, double& value) {
    if (type == column_type::boolean) {
        const std::string name = lower_case(trimmed(word));
        value = name == "true";
        if (value == 1 || name == "false") return true;
    }
    field_desc form;
    return get_written_num(word, value, form) == 0;
}

void push_word(const std::string& word, field_desc desc, column_type type) {
    if (!is_numeric(desc))
        return push_text(reinterpret_cast<const std::uint8_t*>(word.data()),
                         static_cast<field_desc>(std::min<std::size_t>(word.size(), 0x7FF)),
                         column_type::alpha);
    if (type == column_type::date) return push_number(std::max(date_of_word(word), 0), column_type::date);
    if (type == column_type::time) return push_number(std::max(checktime(word), 0), column_type::time);
    double value = 0;
    read_number(word, type, value);
    push_number(value);
}

// The number that a date or time is, or that is meant to be one.
static std::optional<double> value_of_other_kind(const std::string& word, field_desc desc, column_type type) {
    field_desc form;
    double number = 0;
    // Beyond the last day it is a date without separators.
    const bool is_number =
        get_written_num(word, number, form) == 0 && (type != column_type::date || number <= last_day_number);
    if (!is_numeric(desc) || is_number != is_date_or_time(type)) return std::nullopt;
    if (!is_number) number = std::max(date_of_word(word), checktime(word));
    return is_number || number >= 0 ? std::optional(number) : std::nullopt;
}

bool push_other_kind(const passed_word& word, field_desc desc, column_type type) {
    const auto value = word.is_value ? value_of_other_kind(word.text, desc, type) : std::nullopt;
    if (value) push_number(*value);
    return value.has_value();
}

// `get_written_num` reads over commas, blanks and whatever else a clerk may type between digits. A peer that
// writes "107,02" means another number.
static bool parts_thousands_only(std::string_view number) {
    constexpr std::string_view marks = ".,";
    const std::size_t last = number.find_last_of(marks);
    const char point = dec_point == '.' || last == number.npos ? dec_point : number[last];
    int group = 0;
    bool is_parted = false, behind_point = false;
    for (std::size_t at = 0; at < number.size(); ++at) {
        if (number[at] >= '0' && number[at] <= '9') {
            if (group++ > 0 && number[at - 1] == ' ') return false;
        } else if (marks.find(number[at]) != marks.npos) {
            const bool ends_group = is_parted ? group == 3 : number[at] == point || (group > 0 && group <= 3);
            if (behind_point || !ends_group) return false;
            behind_point = number[at] == point;
            is_parted = true;
            group = 0;
        }
    }
    return behind_point || !is_parted || group == 3;
}

// What would otherwise count as 0 or in part.
static bool is_readable(const std::string& word, column_type type) {
    if (type == column_type::date) return date_of_word(word) >= 0;
    if (type == column_type::time) return checktime(word) >= 0;
    double value = 0;
    return read_number(word, type, value) && parts_thousands_only(word) &&
           (type != column_type::boolean || value == 0 || value == 1);
}

bool fits_field(const std::string& word, op_link field, bool is_rounded) {
    const field_desc desc = descriptor(field);
    const column_type type = type_letter(field);
    if (!is_numeric(desc)) return without_trailing_blanks(word).size() <= desc;
    if (word.find_first_not_of(' ') == word.npos) return true;
    if (!is_readable(word, type)) return false;
    if ((desc & fd_float) || is_date_or_time(type)) return true;
    push_word(word, desc, type);
    const double value = stack[sp].number;
    std::vector<std::uint8_t> stored(element_size(field));
    store(stored.data(), desc, type);
    double kept = 0;
    get_val(stored.data(), desc, kept);
    constexpr double precision = 1e-14;
    const double half_a_unit = is_rounded ? 0.5 / powers_of_ten[static_cast<std::size_t>(decimals(desc))] : 0;
    return std::fabs(kept - value) <= half_a_unit + std::fabs(value) * precision;
}

std::vector<passed_word> parameter_words(op_link run_record, array_counts arrays) {
    constexpr int unlimited = 9999;
    const std::uint32_t limit = table_get(run_record, run_rec::maximum_params);
    const int most = limit ? get_nexpr(limit, 0) : unlimited;
    std::vector<passed_word> words;
    int counted = 0;
    for (const auto entry : table_list(prg->table, table_get(run_record, run_rec::params), list_rec::next)) {
        if (counted >= most) break;
        const op_link chain = table_get(entry, list_rec::item);
        const std::uint8_t* const op = table_at(chain);
        const op_link field = plain_field(chain);
        if (field == 0 || element_count(field) < 2) {
            words.push_back(passed_move(chain));
            ++counted;
            continue;
        }
        const std::uint8_t* from = field_addr(nullptr, field, 0, get(op, op_push_field_operands::object));
        for (int element = 0; element < element_count(field); ++element, from += element_size(field)) {
            if (arrays == array_counts::by_element && counted++ >= most) break;
            pushfld(from, descriptor(field), type_letter(field));
            words.push_back(passed_move(0));
        }
        if (arrays == array_counts::as_one) ++counted;
    }
    return words;
}

void take_words(op_link returning, const std::vector<passed_word>& words) {
    auto word = words.begin();
    for (const auto entry : table_list(prg->table, returning, returning_rec::next)) {
        const op_link field = table_get(entry, returning_rec::field);
        const op_link subscript = table_get(entry, returning_rec::subscript);
        std::uint8_t* to = field_addr(nullptr, field, subscript, 0);
        const int count = subscript ? 1 : element_count(field);
        for (int element = 0; element < count; ++element, ++curr_sub, to += element_size(field)) {
            if (word == words.end())
                miscerror("Insufficient number of return values received from child program");
            if (!push_other_kind(*word, descriptor(field), type_letter(field)))
                push_word(word->text, descriptor(field), type_letter(field));
            ++word;
            store(to, descriptor(field), type_letter(field));
            join_field(field, 0);
        }
    }
    curr_sub = 0;
}

std::string fmt_param_list(std::span<const std::string> parameters, std::size_t size) {
    constexpr std::size_t numbering = 5, continuation = 5;
    std::string line;
    for (std::size_t i = 0; i < parameters.size(); ++i) {
        const bool more = i + 1 < parameters.size();
        if (line.size() + parameters[i].size() + numbering + (more ? continuation : 0) > size)
            return line + " ...";
        line += text_format(" %zu) %s%s", i + 1, parameters[i].c_str(), more ? " " : "");
    }
    return line;
}
