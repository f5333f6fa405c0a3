// The wizard's form for a value that is asked for when the enquiry runs.
#include "display/widgets/dialogs.h"
#include "enquiry/builder/forms/input_rules.h"
#include "enquiry/builder/wizards/screen_parts.h"
#include "enquiry/builder/wizards/value_dialogs.h"
#include "lib/letter_case.h"

namespace zorenq {

namespace {

// Shows a form for the prompt, help, letter case and justification of an input, and turns the
// entries into the clauses of its text. input_dialog runs the screen, checks the values with the
// functions in input_lines and passes the entries to input_clauses. The order of input_entry ties
// this together: it numbers the entries, the table and the screen rows, and types that aren't text
// stop before case_letter.
enum input_entry { prompt, help, case_letter, justify, input_entries };

}  // namespace

// input_clauses dereferences typed_text without a test, so no prompt or help that fails here may
// get into the entries.
static field_verdict check_text(std::string& value) {
    if (typed_text(trimmed(value))) return field_verdict::accepted;
    return refuse_entry(value, builder_text::both_quotes, value);
}

// Text that typed_text can't read isn't equal to "" either, so it goes on to check_text and gets
// the message about quotes.
static field_verdict check_prompt(std::string& value) {
    if (typed_text(trimmed(value)) == "") return refuse_entry(value, builder_text::enter_prompt);
    return check_text(value);
}

// Changes the value itself: u is stored as U, the letter that input_clauses compares with.
static field_verdict check_case(std::string& value) {
    value = upper_case(value);
    return case_of_letter(value) ? field_verdict::accepted : refuse_entry(value, builder_text::case_letters);
}

static field_verdict check_justify(std::string& value) {
    if (value.empty() || justify_of(value) > 0) return field_verdict::accepted;
    return refuse_entry(value, builder_text::invalid_length);
}

namespace {

struct input_line {
    builder_text label;
    int width;
    field_verdict (*check)(std::string& value);
    builder_text help;
};

}  // namespace

constexpr input_line input_lines[input_entries] = {
    {builder_text::prompt_label, 67, check_prompt, {}},
    {builder_text::help_label, 67, check_text, builder_text::enter_help},
    {builder_text::case_label, 1, check_case, builder_text::case_help},
    {builder_text::justify_label, 2, check_justify, builder_text::justify_help},
};

// Nothing for a type that an input can't have.
static std::string type_clause(column_type type) {
    // Going through the letter gives types with the same letter the same word.
    const column_type known = type_of_letter(letter_of_type(type)).value_or(any_type);
    return known == any_type ? "" : upper_case(type_word(known)) + ' ';
}

static std::string input_clauses(const text_lines& entries, column_type type) {
    const auto in_quotes = [&](input_entry which) { return quoted(*typed_text(entries[which])); };
    std::string text = type_clause(type);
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
    std::vector<std::string> values(entries.begin(), entries.begin() + count);
    std::vector<screen_field> fields;
    for (int at = 0; at < count; at++) {
        const input_line& line = input_lines[at];
        disp_text(window.get(), di_fld_right | di_fld_dim, 3 + at, 0, text_of(line.label));
        fields.push_back(text_field(3 + at, 10, values[at], line.width, line.check, line.help));
    }
    // The arrows lead past a field without its check, so all are checked at the end.
    for (int good = 0; good < count;) {
        if (!is_accepted(di_get_screen(window.get(), fields, false))) return std::nullopt;
        // Counts accepted values from the first and stops at a refused one, which brings the
        // screen back. If the case letter is refused, `good` stays at 2, with prompt and help
        // already trimmed into the entries.
        for (good = 0; good < count && input_lines[good].check(values[good]) == field_verdict::accepted;
             good++)
            entries[good] = std::string(trimmed(values[good]));
    }
    return wizard_answer{input_clauses(entries, wanted.type), entries};
}

}  // namespace zorenq
