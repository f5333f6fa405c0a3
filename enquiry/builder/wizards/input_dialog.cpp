// The wizard's form for a value that is asked for when the enquiry runs.
#include <algorithm>
#include <cctype>

#include "display/widgets/dialogs.h"
#include "enquiry/builder/wizards/screen_parts.h"
#include "enquiry/builder/wizards/value_dialogs.h"
#include "lib/letter_case.h"

namespace zorenq {

enum input_entry { prompt, help, case_letter, justify, input_entries };
constexpr int accepted = 0, refused = -1;

static int refuse(builder_text complaint) {
    tell(complaint);
    return refused;
}

static int check_text(char* value) {
    return typed_text(trimmed(value)) ? accepted : refuse(builder_text::both_quotes);
}

static int check_prompt(char* value) {
    return typed_text(trimmed(value)) == "" ? refuse(builder_text::enter_prompt) : check_text(value);
}

static int check_case(char* value) {
    value[0] = static_cast<char>(std::toupper(static_cast<unsigned char>(value[0])));
    if (!value[0] || value[0] == 'U' || value[0] == 'L') return accepted;
    value[0] = 0;
    return refuse(builder_text::case_letters);
}

static int check_justify(char* value) {
    const int length = leading_number(value);
    if (!value[0] || (length >= 1 && length <= widest_justify)) return accepted;
    value[0] = 0;
    return refuse(builder_text::invalid_length);
}

struct input_line {
    builder_text label;
    int width;
    int (*check)(char* value);
    builder_text help;
};
constexpr input_line input_lines[input_entries] = {
    {builder_text::prompt_label, 68, check_prompt, {}},
    {builder_text::help_label, 68, check_text, builder_text::enter_help},
    {builder_text::case_label, 2, check_case, builder_text::case_help},
    {builder_text::justify_label, 3, check_justify, builder_text::justify_help},
};

static const char* type_word(char type) {
    switch (std::toupper(static_cast<unsigned char>(type))) {
        case 'D': return "DATE ";
        case 'T': return "TIME ";
        case 'A': return "ALPHA ";
        case 'S': return "STRING ";
        case 'N': return "NUMERIC ";
        case '1': return "MONEY ";
        default: return "";
    }
}

static std::string input_clauses(const text_lines& entries, char type) {
    const auto in_quotes = [&](input_entry which) { return quoted(*typed_text(entries[which])); };
    std::string text = type_word(type);
    if (!entries[case_letter].empty()) text += entries[case_letter] == "U" ? "uppercase " : "lowercase ";
    if (!entries[justify].empty()) text += text_format("right-justify %d ", leading_number(entries[justify]));
    if (typed_text(entries[help]) != "") text += "help is " + in_quotes(help) + ' ';
    return text + "prompt is " + in_quotes(prompt);
}

std::optional<wizard_answer> input_dialog(const wanted_value& wanted, text_lines entries) {
    const window_owner window = wanted.alpha() ? open_wide_window(9, 14) : open_wide_window(7, 16);
    if (!window) return std::nullopt;
    disp_text(window.get(), title_look, 1, 30, text_of(builder_text::input_value_title));
    entries.resize(input_entries);
    std::vector<screen_field> fields;
    for (int at = 0; at < (wanted.alpha() ? input_entries : case_letter); at++) {
        const input_line& line = input_lines[at];
        (entries[at] = upper_case(entries[at])).resize(static_cast<std::size_t>(line.width));
        disp_text(window.get(), di_fld_right | di_fld_dim, 3 + at, 0, text_of(line.label));
        fields.push_back({.row = 3 + at,
                          .col = 10,
                          .value = entries[at],
                          .width = line.width,
                          .validate = line.check,
                          .help_number = static_cast<int>(line.help)});
    }
    // The arrows lead past a field without its check.
    const auto passes = [](const screen_field& field) { return field.validate(field.value.data()) == accepted; };
    do {
        if (di_get_screen(window.get(), fields, false) == di_key_cancel) return std::nullopt;
    } while (!std::ranges::all_of(fields, passes));
    for (std::string& entry : entries) entry = std::string(trimmed(entry.c_str()));
    return wizard_answer{input_clauses(entries, wanted.type), entries};
}

}  // namespace zorenq
