// The wizard's form for a value that is asked for when the enquiry runs.
#include <cctype>

#include "display/widgets/dialogs.h"
#include "enquiry/builder/wizards/screen_parts.h"
#include "enquiry/builder/wizards/value_dialogs.h"
#include "lib/letter_case.h"

namespace zorenq {

enum input_entry { prompt, help, case_letter, justify, input_entries };

static int check_text(form_text& value) {
    if (typed_text(trimmed(value.text()))) return field_accepted;
    return refuse_entry(value, builder_text::both_quotes, value.text());
}

static int check_prompt(form_text& value) {
    if (typed_text(trimmed(value.text())) == "") return refuse_entry(value, builder_text::enter_prompt);
    return check_text(value);
}

static int check_case(form_text& value) {
    const std::string letter = upper_case(value.text());
    if (!letter.empty() && letter != "U" && letter != "L")
        return refuse_entry(value, builder_text::case_letters);
    value.set(letter);
    return field_accepted;
}

static int check_justify(form_text& value) {
    const int length = leading_number(value.text());
    if (value.text().empty() || (length >= 1 && length <= widest_justify)) return field_accepted;
    return refuse_entry(value, builder_text::invalid_length);
}

struct input_line {
    builder_text label;
    int width;
    int (*check)(form_text& value);
    builder_text help;
};
constexpr input_line input_lines[input_entries] = {
    {builder_text::prompt_label, 67, check_prompt, {}},
    {builder_text::help_label, 67, check_text, builder_text::enter_help},
    {builder_text::case_label, 1, check_case, builder_text::case_help},
    {builder_text::justify_label, 2, check_justify, builder_text::justify_help},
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
    const int count = wanted.alpha() ? input_entries : case_letter;
    std::vector<form_text> values;
    for (int at = 0; at < count; at++) values.emplace_back(input_lines[at].width, upper_case(entries[at]));
    std::vector<screen_field> fields;
    for (int at = 0; at < count; at++) {
        const input_line& line = input_lines[at];
        disp_text(window.get(), di_fld_right | di_fld_dim, 3 + at, 0, text_of(line.label));
        fields.push_back(values[at].field(3 + at, 10, line.check, line.help));
    }
    // The arrows lead past a field without its check, so all are checked at the end.
    for (int good = 0; good < count;) {
        if (!is_accepted(di_get_screen(window.get(), fields, false))) return std::nullopt;
        for (good = 0; good < count && input_lines[good].check(values[good]) == field_accepted; good++)
            entries[good] = std::string(trimmed(values[good].text()));
    }
    return wizard_answer{input_clauses(entries, wanted.type), entries};
}

}  // namespace zorenq
