// The main form works on copies and stores them when it is accepted. Subtotal and expression stand in a
// second form below it, because they open editors of their own, which change the field at once.
#include "enquiry/builder/forms/field_form.h"

#include <algorithm>
#include <utility>

#include "enquiry/builder/forms/form_parts.h"
#include "enquiry/builder/forms/input_rules.h"
#include "enquiry/builder/forms/line_editor.h"
#include "enquiry/builder/forms/ordered_list.h"
#include "enquiry/builder/model/reader.h"
#include "lib/letter_case.h"
#include "lib/values/pictures.h"

namespace zorenq {

namespace {

using enum builder_text;

// Lets the user change one selected field of the enquiry. mod_field decides what can be changed,
// and picks a field_category that fixes the entries and the height of the window. A field_form
// then copies the field into strings, lets the user edit them, checks each entry and their
// combination, and stores them if they were accepted. After that its second form runs, whose
// checks write to the field directly. For an array the same form is pointed at one occurrence
// after another, with its strings filled again each time.
constexpr int prompt_column = 2, value_column = 17, first_value_row = 5;

// What the form offers for a field, and how high it is for that.
struct field_category {
    // The height is the last row in use plus 2, and must follow the number of entries. For
    // list_number the six main entries take rows 5 to 10, the buttons row 12 and the subtotal row
    // 15, hence 17.
    int rows;
    bool list_options, totals, input, expression;
};
constexpr field_category report_input{12, false, false, true, false}, list_input{21, true, true, true, false},
    list_calculation{18, true, true, false, true}, list_number{17, true, true, false, false},
    list_text{13, true, false, false, false};

}  // namespace

static field_category list_category(const enq_field& field) {
    // An input is tested first, so a field that is both gets the entries of an input.
    if (field.is_input()) return list_input;
    if (field.is_calculation()) return list_calculation;
    // Dates, times and booleans are ruled out by type, whatever the descriptor says, so they are
    // offered no total.
    const bool is_number = !is_date_or_time(field.type) && field.type != column_type::date_time &&
                           field.type != column_type::boolean;
    return is_numeric(field.desc) && is_number ? list_number : list_text;
}

static column_type stored_type(const std::string& value) {
    return type_of_letter(value).value_or(column_type::none);
}

// A segment in quotes runs to the next such quote, one without them to the next quote of either kind.
static text_lines title_segments(std::string_view text) {
    text_lines segments;
    while (!(text = trimmed(text)).empty()) {
        const bool is_quoted = text[0] == '"' || text[0] == '\'';
        // Without a closing quote the segment runs to the end of the text. For "Net" total 'x' the
        // segments are Net, then total with the blank behind it, then x: blanks are trimmed at the
        // ends of the remaining text, not before the next quote.
        const std::size_t end =
            std::min(is_quoted ? text.find(text[0], 1) : text.find_first_of("\"'"), text.size());
        segments.emplace_back(text.substr(is_quoted, end - is_quoted));
        // Steps over the closing quote as well, but not past the end when there is none. Each
        // round takes at least one character, so the loop ends.
        text.remove_prefix(std::min(end + is_quoted, text.size()));
    }
    return segments;
}

static std::string title_text(const text_lines& titles, std::string_view separator) {
    std::string text;
    for (const std::string& title : titles) (text += text.empty() ? "" : separator) += zorenq::quoted(title);
    return text;
}

static field_verdict title_form(std::string& value) {
    // Nothing is refused here: the entry is rewritten with every segment in quotes, in a form that
    // title_segments can read again when the field is stored.
    value = title_text(title_segments(value), "");
    return field_verdict::accepted;
}

// None for an empty text and for one that is no picture.
static std::optional<picture_form> picture_of(const std::string& value) {
    const std::string text = lower_case(trimmed(value));
    picture_form form;
    // A blank inside the trimmed text rules it out before picture() is asked.
    if (text.empty() || text.find(' ') != text.npos || picture(text, form) < 0) return std::nullopt;
    return form;
}

static field_verdict check_picture(std::string& value) {
    if (value.empty() || picture_of(value)) return field_verdict::accepted;
    // The replacement is the entry itself, so the user can correct it instead of starting afresh.
    return refuse_entry(value, invalid_picture, value);
}

static field_verdict disptype_form(std::string& value) {
    value = upper_case(value);
    return type_of_letter(value) ? field_verdict::accepted : refuse_entry(value, type_not_allowed);
}

static field_verdict prompt_form(std::string& value) {
    const auto prompt = typed_text(value);
    if (!prompt) return refuse_entry(value, both_quotes, value);
    return prompt->empty() ? field_verdict::missing
                           : field_verdict::accepted;  // without one it would be no input
}

static void mod_expression(enq_field& field) {
    if (field.expression.empty()) return tell_user(no_expression);
    const window_owner window = open_wide_window(11, 12);
    if (!window) return;
    show_centred(window.get(), title_look, 1,
                 text_of(field_calculation_heading) + (" - " + shown_name(field)));
    show_prompt(window.get(), 3, 2, expression_prompt);
    // The editor works on a copy of the expression, and the check judges its lines as a value for
    // this field. Leaving the editor keeps the field's old text.
    const auto check = [&](const text_lines& lines) {
        return unless_in_error(is_value_for(field, lines, error_reports::boxes));
    };
    // A calculation without a text could not be read again; it is removed in the select list.
    if (text_lines lines = field.expression;
        mod_lines(window.get(), lines, {3, 8, 13, 77}, {.check = check}) && !lines.empty())
        field.expression = std::move(lines);
}

namespace {

// The screen entries point at the strings of this object, and the bound checks at the object
// itself, so it must not be copied or moved. The field is a pointer because run_array exchanges
// it; the checks then work on the new occurrence without being bound again.
class field_form {
  public:
    field_form(di_window* opened, field_category offered, enq_field& first);
    void run_plain();
    void run_array();

  private:
    using own_check = field_verdict (field_form::*)(std::string&);
    field_check bound(own_check check) {
        return [this, check](std::string& value) { return (this->*check)(value); };
    }
    void init_mod_field();
    void init_mod_field_extra();
    void set_field_val();
    void back_field_val();
    bool is_sound();
    void show();
    void show_breaks() const;
    void run_second_form();
    // Goes by the type as it stands in the form, which may differ from the field's until the form
    // is stored.
    bool takes_text() const { return is_text_type(stored_type(input_type)); }
    field_verdict inputtype_form(std::string& value);
    field_verdict inputcase_form(std::string& value);
    field_verdict justify_form(std::string& value);
    field_verdict subtotal_form(std::string& value);
    field_verdict exp_form(std::string& value);

    di_window* window;
    field_category category;
    enq_field* field;
    std::string suppress, unique, title, picture, display_type, total;
    std::string input_type, prompt, input_case, justify;
    std::string subtotal, expression;
    std::vector<screen_field> main_fields, second_fields;
    int button_row = 0, subtotal_row = 0;
};

}  // namespace

field_form::field_form(di_window* opened, field_category offered, enq_field& first)
    : window(opened), category(offered), field(&first) {
    show_heading(window, 33, field_modify_heading);
    show_prompt(window, 3, prompt_column, field_prompt);
    // The order matters: the first call sets button_row, from which the second places its own
    // rows, and show needs the entries of both as well as the values.
    init_mod_field();
    init_mod_field_extra();
    set_field_val();
    show();
}

void field_form::init_mod_field() {
    int row = first_value_row;
    // Entries are stacked from row 5 on, and their order is also that of the checks in is_sound.
    // The input type comes before case and justification, because its check empties those two when
    // the type isn't a text, and their own checks then accept them.
    const auto add = [&](builder_text label, std::string& value, int characters, field_check check,
                         builder_text help = {}) {
        show_prompt(window, row, prompt_column, label);
        main_fields.push_back(text_field(row++, value_column, value, characters, std::move(check), help));
    };
    if (category.list_options) {
        add(suppress_prompt, suppress, 1, ynbool, suppress_help);
        add(unique_prompt, unique, 1, ynbool, unique_help);
        add(title_prompt, title, DISP_COLS - 21, title_form, title_help);
        add(picture_prompt, picture, 29, check_picture, picture_help);
        add(display_type_prompt, display_type, 1, disptype_form, type_letters);
    }
    if (category.totals) add(total_prompt, total, 1, ynbool);
    if (category.input) {
        add(input_type_prompt, input_type, 1, bound(&field_form::inputtype_form), type_letters);
        add(input_prompt_prompt, prompt, DISP_COLS - 21, prompt_form);
        add(input_case_prompt, input_case, 1, bound(&field_form::inputcase_form), case_help);
        add(input_justify_prompt, justify, 2, bound(&field_form::justify_form), justify_help);
    }
    button_row = row + 1;
}

void field_form::init_mod_field_extra() {
    // Without totals there is neither a box nor a second entry, and run_second_form finds
    // second_fields empty.
    if (!category.totals) return;
    disp_box(window, 0, button_row + 1, 0, 1, DISP_COLS);
    subtotal_row = button_row + 3;
    show_prompt(window, subtotal_row, prompt_column, subtotal_prompt);
    second_fields.push_back(text_field(subtotal_row, value_column, subtotal, 1,
                                       bound(&field_form::subtotal_form), subtotal_help));
    if (!category.expression) return;
    show_prompt(window, subtotal_row + 1, 0, modify_expression_prompt);
    second_fields.push_back(text_field(subtotal_row + 1, value_column, expression, 1,
                                       bound(&field_form::exp_form), modify_expression_help));
}

void field_form::set_field_val() {
    suppress = yes_no(field->suppress);
    // The field holds a number here, with 0 for no; the form reduces it to yes or no.
    unique = yes_no(field->unique != 0);
    title = title_text(field->titles, " ");
    picture = field->picture;
    display_type = letter_of_type(field->display_type);
    total = yes_no(field->total);
    subtotal = yes_no(field->subtotal);
    // This is no property of the field but the answer to whether to edit the expression, so it
    // starts as yes each time.
    expression = "Y";
    input_type = letter_of_type(field->type);
    prompt = field->prompt;
    // takes_text reads input_type, which therefore has to be set first.
    input_case = takes_text() ? letter_of_case(field->input_case) : "";
    justify = takes_text() ? std::to_string(field->justify) : "";
}

// The arrows lead past a field without its check, and what suits the value depends on the input type below.
bool field_form::is_sound() {
    for (screen_field& entry : main_fields) {
        // Every check is run again on the string as it stands, and may change it.
        const field_verdict verdict = entry.validate(*entry.value);
        // A refusal has already shown its own message, while a missing entry has not.
        if (verdict == field_verdict::missing) tell_user(enter_prompt);
        if (verdict == field_verdict::refused || verdict == field_verdict::missing) return false;
    }
    if (!category.list_options) return true;
    // For an input, any type that is not a text counts as a number in the tests below, and the
    // type is the one in the form.
    const bool is_number = category.input ? !takes_text() : yields_number(*field);
    if (!category.input && field->desc == 0) return true;  // the dictionary doesn't tell
    const std::optional<picture_form> form = picture_of(picture);
    if (form && is_numeric(form->desc) != is_number) return tell_user(picture_mismatch), false;
    // The two sides are opposites, so being equal is the mismatch: a text display for a number
    // gives true and true, and a display that isn't a text for a field that isn't a number gives
    // false and false.
    if (!display_type.empty() && is_text_type(stored_type(display_type)) == is_number)
        return tell_user(type_mismatch), false;
    if (category.totals && is_yes(total) && !is_number) return tell_user(only_numbers_add_up), false;
    return true;
}

void field_form::back_field_val() {
    if (category.list_options) {
        field->suppress = is_yes(suppress);
        // The number is replaced just when the answer changes. Accepting an untouched form keeps
        // the old number rather than taking a new one from next_unique.
        if (is_yes(unique) != (field->unique != 0)) field->unique = is_yes(unique) ? next_unique() : 0;
        field->titles = title_segments(title);
        field->picture = trimmed(picture);
        field->display_type = stored_type(display_type);
    }
    if (category.totals) field->total = is_yes(total);
    if (!category.input) return;
    field->type = stored_type(input_type);
    // An unchanged prompt is left alone, because it holds the stored text and not something typed
    // that has yet to be read.
    if (prompt != field->prompt) field->prompt = typed_text(prompt).value_or(field->prompt);
    // Both are empty for other types than texts, with which the runner refuses them.
    field->input_case = case_of_letter(input_case).value_or(letter_case::as_typed);
    field->justify = leading_number(justify);
}

void field_form::show() {
    constexpr int name_column = 10;
    const std::string& alias = field->alias_qualifier;
    // The old name is cleared first, since a shorter one would leave its end standing.
    disp_clear_area(window, 3, name_column, 1, DISP_COLS - name_column, di_clear_all);
    disp_text(window, 0, 3, name_column, (alias.empty() ? "" : alias + '.') + subscripted_name(*field));
    di_show_screen(window, main_fields);
    di_show_screen(window, second_fields);
    if (category.totals) show_breaks();
}

void field_form::show_breaks() const {
    constexpr int column = value_column + 2;
    // Clearing comes before the test for breaks, so that removing the last break also removes the
    // line that showed it.
    disp_clear_area(window, subtotal_row, column, 1, DISP_COLS - column, di_clear_all);
    if (field->breaks.empty()) return;
    std::string text = "With break on: ";
    for (const enq_field_ref& entry : field->breaks) text += subscripted_name(*entry.field) + ' ';
    disp_text_sz(window, 0, subtotal_row, column, text, DISP_COLS - column - 1);
}

field_verdict field_form::inputtype_form(std::string& value) {
    if (disptype_form(value) == field_verdict::refused) return field_verdict::refused;
    // takes_text looks at input_type, not at the parameter; is_sound passes that very string, so
    // the letter judged is the one just put in upper case.
    if (takes_text()) return field_verdict::accepted;
    input_case = "";
    justify = "";
    // Tells the caller that other entries than this one were emptied. is_sound doesn't count it as
    // a failure.
    return field_verdict::changed_others;
}

field_verdict field_form::inputcase_form(std::string& value) {
    value = upper_case(value);
    // Empty is what the form itself puts here for types other than texts, so it has to pass before
    // the type is tested.
    if (value.empty()) return field_verdict::accepted;
    if (!takes_text()) return refuse_entry(value, only_for_text_inputs);
    return case_of_letter(value) ? field_verdict::accepted : refuse_entry(value, case_letters);
}

field_verdict field_form::justify_form(std::string& value) {
    if (value.empty()) return field_verdict::accepted;
    if (!takes_text()) return refuse_entry(value, only_for_text_inputs);
    return justify_of(value) ? field_verdict::accepted : refuse_entry(value, invalid_length);
}

field_verdict field_form::subtotal_form(std::string& value) {
    if (!is_yes(value) && !value.empty() && upper_case(value) != "N")
        return refuse_entry(value, yes_or_no_only, yes_no(!field->breaks.empty()));
    // While sc_finished is set, a yes passes without opening the list, so the breaks stay as they
    // are.
    if (is_yes(value) && sc_finished) return field_verdict::accepted;
    if (is_yes(value) && !yields_number(*field)) return refuse_entry(value, only_numbers_add_up, "N");
    // A copy is needed because both branches below change the field's own list.
    const field_refs before = field->breaks;
    if (is_yes(value))
        mod_ordlist(list_kind::breaks, field->breaks, subscripted_name(*field));
    else
        field->breaks.clear();
    // The breaks decide, not the letter: a yes that ends with an empty list becomes a no, both in
    // the field and in the entry.
    field->subtotal = !field->breaks.empty();
    // Compares the fields in their order, so a mere change of order also resets the place.
    if (!std::ranges::equal(before, field->breaks, {}, &enq_field_ref::field, &enq_field_ref::field))
        field->subtotal_place = 0;
    value = yes_no(field->subtotal);
    show_breaks();
    return field_verdict::accepted;
}

field_verdict field_form::exp_form(std::string& value) {
    // An empty answer is refused too, and becomes a yes again.
    if (!is_yes(value))
        return upper_case(value) == "N" ? field_verdict::accepted : refuse_entry(value, yes_or_no_only, "Y");
    if (!sc_finished) mod_expression(*field);
    return field_verdict::accepted;
}

void field_form::run_second_form() {
    // Reads the field again, which drops entries of the main form that were not accepted and shows
    // the stored ones otherwise. The second form's result isn't needed, because its checks have
    // already changed the field.
    set_field_val();
    show();
    if (!second_fields.empty()) di_get_screen(window, second_fields, false);
}

void field_form::run_plain() {
    bool accepted = false;
    // An unsound form is shown again with the entries as the user left them; the loop ends when it
    // is sound or is left without being accepted.
    do accepted = run_form(window, main_fields, button_row);
    while (accepted && !is_sound());
    if (accepted) back_field_val();
    run_second_form();
}

void field_form::run_array() {
    enum { correct, previous, next };
    // The buttons stand in the order of the enum above, whose values are compared with the chosen
    // index.
    std::array buttons{menu_entry(builder_text::correct_label, modify_field_help, button_row),
                       menu_entry(previous_field, previous_field_help, button_row),
                       menu_entry(next_field, next_field_help, button_row)};
    center_menu(window, buttons, 0);
    for (int choice = correct; choice != di_key_cancel && choice != di_key_finish;) {
        // The last button stays preselected, so that repeated Enter walks through the array. A
        // negative key that doesn't end the loop starts again at the first button.
        choice = di_get_mode(window, buttons, std::max(choice, 0), true, 0);
        if (choice == correct) {
            bool accepted = false;
            do accepted = is_accepted(di_get_screen(window, main_fields, false));
            while (accepted && !is_sound());
            if (accepted) back_field_val();
            run_second_form();
        } else if (choice == previous || choice == next) {
            // Going back is a step of count - 1, which keeps the sum from becoming negative. With
            // 3 occurrences, back from the first gives (0 + 2) % 3 + 1 = 3, and on from the third
            // (2 + 1) % 3 + 1 = 1.
            const int count = field->occurrences, step = choice == next ? 1 : count - 1;
            // When the occurrence isn't found the form stays at the present one.
            if (enq_field* other = occurrence_of(*field, (field->occurrence - 1 + step) % count + 1))
                field = other;
        }
        set_field_val();
        show();
    }
}

void mod_field(enq_field& field) {
    constexpr int last_row = 22;
    if (!field.selected) return;
    if (field.is_unnamed()) return mod_expression(field);
    const bool in_report = enq.format == output_format::report;
    // In a report just an input gets the form. A calculation there goes straight to its
    // expression, unless it has an alias qualifier.
    if (in_report && !field.is_input()) {
        if (!field.alias_qualifier.empty()) return tell_user(alias_in_report);
        return field.is_calculation() ? mod_expression(field) : tell_user(only_calculations_in_report);
    }
    const field_category category = in_report ? report_input : list_category(field);
    // Windows of any height end on row 22: 12 rows begin at 11, and 21 rows at 2.
    const window_owner window = open_wide_window(category.rows, last_row + 1 - category.rows);
    if (!window) return;
    field_form form(window.get(), category, field);
    field.occurrences > 1 ? form.run_array() : form.run_plain();
}

}  // namespace zorenq
