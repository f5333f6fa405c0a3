// The form is a chain of questions. Each names the one that comes next; the up arrow and a click lead back.
#include "enquiry/builder/wizards/calculation_form.h"

#include <algorithm>

#include "compiler/definitions/name_checks.h"
#include "curses/curses.h"
#include "enquiry/builder/files/files.h"
#include "enquiry/builder/forms/input_rules.h"
#include "enquiry/builder/model/reader.h"
#include "enquiry/builder/where/typed_words.h"
#include "enquiry/builder/wizards/expression_wizard.h"
#include "enquiry/builder/wizards/screen_parts.h"
#include "enquiry/common/picking/answers.h"
#include "language/scanner.h"
#include "lib/character_columns.h"
#include "lib/letter_case.h"
#include "lib/scoped_value.h"

namespace zorenq {

namespace {

// Asks for the name, kind and details of a calculated or input field, and puts the answers into
// the enquiry. run() calls one method for the current step, and that method returns the step to go
// to next, so questions can be skipped, repeated or revisited. The answers live in
// calculation_form between steps, which lets a question offer the earlier answer again. ask()
// reads a reply and tells a normal answer from a wish to move elsewhere or leave. The field itself
// gets its new contents in store(), the last step.
enum class step { name, mode, dummy_name, expression, type, prompt, letter_case, justify, store, leave };

// Says where the answer to a question stands in the window, and how far along the form it comes.
// Several places share row 5, because the questions there belong to different paths through the
// form.
struct answer_place {
    step question;
    int row, column, width;
    int level;  // a click leads to an answer of the same level or a lower one
};
constexpr answer_place name_place{step::name, 3, 13, 30, 1}, mode_place{step::mode, 4, 65, 1, 2},
    calculation_name_place{step::dummy_name, 5, 49, 30, 3}, input_name_place{step::dummy_name, 5, 43, 30, 3},
    expression_place{step::expression, 5, 10, 67, 3}, type_place{step::type, 5, 12, 1, 4},
    prompt_place{step::prompt, 6, 12, 68, 4}, case_place{step::letter_case, 7, 12, 1, 5},
    justify_place{step::justify, 8, 12, 2, 5};
constexpr int form_rows = 10, label_column = 2;

}  // namespace

static bool is_insert() {
    return enq.kind == statement_kind::insert;
}

// An empty text doesn't count as digits. A name of digits asks for a generated name, which store()
// gets from nextname().
static bool is_digits(std::string_view text) {
    return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
}

// Any other name would make the enquiry unreadable.
static bool is_good_name(std::string name) {
    // The scanner must read the text as exactly one word, a name, and give it back unchanged. "a
    // b" fails because it makes two words. Words come back in lower case, so a typed name has to
    // be lowered before it is passed here.
    const std::vector<typed_word> words = words_of({name});
    return words.size() == 1 && words[0].id == w_name && words[0].text == name &&
           checkname(name) == name_good;
}

// Lets a method complain and choose the next step in one statement. With step::leave the complaint
// ends the form instead of repeating a question.
static step again(step question, builder_text complaint) {
    tell_user(complaint);
    return question;
}

namespace {

// Holds the state of the form between questions. `request` must stay declared before `name`, whose
// default is read from it, and must outlive the form, which keeps a reference.
struct calculation_form {
    di_window* window;
    const calculation_request& request;
    enq_field* field = nullptr;  // null for a new one
    // Starts as the default offered for the name question, and then holds what the user typed or
    // what the request fixed.
    std::string name = request.default_name;
    bool input = false;
    column_type type = any_type;
    std::string dummy_name{}, expression{}, prompt{}, case_letter{}, justify = "0";
    // Set when an insert's calculation from the wizard uses a target field. store() then clears
    // only_target of the first object.
    bool reads_target = false;

    // Clears down to the last row of the form. After going back to the mode on row 4, rows 4 to 9
    // are emptied, so later answers of the other path don't stay on the screen.
    void clear_from(int row) const {
        disp_clear_area(window, row, 0, form_rows - row, window->width, di_clear_all);
    }
    void label(int row, builder_text text) const {
        disp_text(window, di_fld_dim, row, label_column, text_of(text));
    }
    void show(const answer_place& place, std::string_view text) const {
        // Empties the whole width first, or a shorter answer would leave the end of a longer one
        // standing.
        disp_clear_area(window, place.row, place.column, 1, place.width, di_clear_all);
        disp_text_sz(window, 0, place.row, place.column, text, place.width);
    }

    step clicked(const answer_place& current) const;
    std::optional<step> ask(const answer_place& place, std::string& answer, step above) const;
    step look_up();
    step ask_name();
    step ask_mode();
    step ask_dummy_name();
    bool run_calculation_wizard();
    step ask_expression();
    step ask_type();
    step ask_prompt();
    step ask_case();
    step ask_justify();
    void store();
    bool run();
};

}  // namespace

step calculation_form::clicked(const answer_place& current) const {
    const int row = x_mouse_row - window->row, column = x_mouse_col - window->col;
    for (const answer_place& place :
         {name_place, mode_place, type_place, prompt_place, case_place, justify_place})
        if (place.level <= current.level && row == place.row && column >= place.column &&
            column < place.column + place.width)
            return place.question;
    return current.question;
}

// None when the question is answered, else where the user wants to go.
std::optional<step> calculation_form::ask(const answer_place& place, std::string& answer, step above) const {
    const scoped_value<bool> mouse(sel_mouse, true);
    const answer_series alone;
    // The default is passed as a copy, because the same string also receives the reply.
    const int key = getdanswer(window, place.row, place.column, place.width, std::string(answer), answer);
    // Callers that must check a reply first pass a local string and set the member afterwards.
    // Those that pass a member keep the reply even when it is refused, so the user can correct it.
    answer = std::string(trimmed(answer));
    switch (key) {
        case di_key_cancel: return step::leave;
        case di_key_up: return above;
        case di_key_mouse_select: return clicked(place);
        case di_key_previous: return place.question;
        default: return std::nullopt;
    }
}

step calculation_form::look_up() {
    // Decides between a new field and a known one. A known field fills the form with its present
    // contents, so that the next questions offer them as defaults.
    field = getfield(name);
    if (!field) {
        // An insert can't gain a field that it doesn't know, so the form ends. Other enquiries
        // take the name for a new field, which store() adds later.
        if (is_insert()) return again(step::leave, builder_text::not_in_insert_object);
        return is_digits(name) || is_good_name(name) ? step::mode
                                                     : again(step::name, builder_text::invalid_name);
    }
    if (field->is_input()) {
        input = true;
        type = field->type;
        prompt = field->prompt;
        case_letter = letter_of_case(field->input_case);
        justify = std::to_string(field->justify);
    } else if (field->is_calculation()) {
        input = false;
        expression = joined(field->expression);
    } else {
        message("%s '%s' %s", text_of(builder_text::field_word), name.c_str(),
                text_of(builder_text::no_calculation));
        return step::leave;
    }
    return step::mode;
}

step calculation_form::ask_name() {
    clear_from(name_place.row);
    label(name_place.row, builder_text::field_name_label);
    label(mode_place.row, builder_text::calculation_or_input);
    show_input_line(window, mode_place.row, mode_place.column, mode_place.width, {});
    // A field given by the request needs no name question. The up arrow at the mode question
    // therefore comes back here and leads straight to the mode again.
    if (request.field) {
        field = request.field;
        type = field->type;
        disp_text(window, 0, name_place.row, name_place.column, subscripted_name(*field));
        return step::mode;
    }
    if (!request.fixed_name.empty()) {
        show(name_place, name = request.fixed_name);
        const step next = look_up();
        // A fixed name that look_up() refuses can't be typed anew. Going back to step::name would
        // repeat the same complaint forever, so the form ends.
        return next == step::name ? step::leave : next;
    }
    if (const std::optional<step> moved = ask(name_place, name, step::name)) return *moved;
    // Lowered before look_up(), since is_good_name() compares it with the scanner's lower-case
    // word.
    name = lower_case(name);
    return name.empty() ? step::name : look_up();
}

step calculation_form::ask_mode() {
    clear_from(mode_place.row);
    label(mode_place.row, builder_text::calculation_or_input);
    std::string answer = input ? "I" : "C";
    if (const std::optional<step> moved = ask(mode_place, answer, step::name)) return *moved;
    answer = upper_case(answer);
    input = answer == "I";
    if (!input && answer != "C") return again(step::mode, builder_text::enter_c_or_i);
    show(mode_place, answer);
    // In an insert, a known field without a calculation name is asked for one first. Otherwise the
    // letter alone decides the path.
    if (is_insert() && field && field->calculation_name.empty()) return step::dummy_name;
    return input ? step::type : step::expression;
}

step calculation_form::ask_dummy_name() {
    const answer_place& place = input ? input_name_place : calculation_name_place;
    clear_from(place.row);
    label(place.row, input ? builder_text::input_name_label : builder_text::calculation_name_label);
    // Offers a generated name when there is none yet. A name typed earlier stays as the default.
    if (dummy_name.empty()) dummy_name = dummyname();
    if (const std::optional<step> moved = ask(place, dummy_name, step::mode)) return *moved;
    dummy_name = lower_case(dummy_name);
    // An empty answer is allowed here, and store() then leaves the field's calculation name as it
    // is.
    if (!dummy_name.empty() && !is_good_name(dummy_name))
        return again(step::dummy_name, builder_text::invalid_name);
    return input ? step::type : step::expression;
}

bool calculation_form::run_calculation_wizard() {
    // Inserts and updates offer the fields of the object shown, if there is one. Other cases offer
    // the fields of the enquiry.
    const bool of_shown =
        !request.shown_object.empty() && (is_insert() || enq.kind == statement_kind::update);
    const field_table fields = of_shown ? object_fields(request.shown_object) : enquiry_fields();
    expression = wiz_calculation(fields, type);
    // Looks for target fields only when the object shown is the insert's first one, because that
    // is the object whose only_target store() may change.
    if (of_shown && is_insert() && request.shown_object == enq.objects.front().dictionary_name()) {
        const auto is_target = [](const typed_word& next) {
            const enq_field* known = next.id == w_name ? getfield(next.text) : nullptr;
            return known && known->target;
        };
        reads_target = std::ranges::any_of(words_of({expression}), is_target);
    }
    return !expression.empty();
}

step calculation_form::ask_expression() {
    constexpr int longest_expression = 99;
    clear_from(expression_place.row);
    label(expression_place.row, builder_text::expression_label);
    // The wizard is offered only while there is no expression. One that exists, also one that
    // failed the check below, goes straight to the question for correction.
    const int wizard =
        expression.empty() ? confirm(text_of(builder_text::wizard_question), true) : confirm_no;
    if (wizard == confirm_cancel || (wizard == confirm_yes && !run_calculation_wizard())) return step::leave;
    // Asks until something is typed. The wizard's expression skips this question but passes
    // through the same two checks below.
    if (wizard == confirm_no) do {
            if (const std::optional<step> moved = ask(expression_place, expression, step::mode))
                return *moved;
        } while (expression.empty());
    // The answer place is 67 columns wide, but an expression from the wizard or the field can be
    // longer. One of 99 columns passes, one of 100 ends the form.
    if (text_columns(expression) > longest_expression)
        return again(step::leave, builder_text::expression_too_long);
    if (is_condition({expression}, error_reports::boxes)) return step::store;
    return again(step::expression, builder_text::errors_in_expression);
}

step calculation_form::ask_type() {
    clear_from(type_place.row);
    label(type_place.row, builder_text::input_type_label);
    label(prompt_place.row, builder_text::prompt_label);
    show(prompt_place, prompt);
    info_str(text_of(builder_text::type_letters));
    // Who says date beside a date-time is asked for both.
    std::string answer = letter_of_type(has_date_and_time(type) ? column_type::date : type);
    if (const std::optional<step> moved = ask(type_place, answer, step::mode)) return *moved;
    if (answer.empty()) return step::type;
    const std::optional<column_type> typed = type_of_letter(answer);
    if (!typed) return again(step::type, builder_text::type_not_allowed);
    show(type_place, letter_of_type(type = *typed));
    // Case and justification apply to text alone. For other types they are reset, so that values
    // entered while the type was text don't reach store().
    if (is_text_type(type)) {
        label(case_place.row, builder_text::case_label);
        show(case_place, case_letter);
        label(justify_place.row, builder_text::justify_label);
        show(justify_place, justify);
    } else {
        case_letter.clear();
        justify = "0";
    }
    return step::prompt;
}

step calculation_form::ask_prompt() {
    if (const std::optional<step> moved = ask(prompt_place, prompt, step::type)) return *moved;
    // The result is empty when the prompt holds both kinds of quotes, and the question is then
    // asked again.
    const std::optional<std::string> bare = typed_text(prompt);
    if (!bare) return again(step::prompt, builder_text::both_quotes);
    if ((prompt = *bare).empty()) return step::prompt;
    if (type == any_type) return step::type;  // a click has led past it
    return is_text_type(type) ? step::letter_case : step::store;
}

step calculation_form::ask_case() {
    label(case_place.row, builder_text::case_label);
    info_str(text_of(builder_text::case_help));
    std::string answer = case_letter;
    if (const std::optional<step> moved = ask(case_place, answer, step::prompt)) return *moved;
    // The reply is checked before case_letter takes it, so a wrong letter doesn't replace the
    // earlier one.
    if (!case_of_letter(answer)) return again(step::letter_case, builder_text::case_letters);
    show(case_place, case_letter = upper_case(answer));
    return step::justify;
}

step calculation_form::ask_justify() {
    label(justify_place.row, builder_text::justify_label);
    info_str(text_of(builder_text::justify_length_help));
    std::string answer = justify;
    if (const std::optional<step> moved = ask(justify_place, answer, step::letter_case)) return *moved;
    const std::optional<int> length = justify_of(answer);
    if (!length) return again(step::justify, builder_text::invalid_length);
    // Written back as a plain number, which is the form that store() reads with leading_number().
    justify = std::to_string(*length);
    return step::store;
}

void calculation_form::store() {
    // A new field is added only now, so leaving at an earlier question adds none.
    if (!field) field = &add_field(is_digits(name) ? nextname() : name, {}, true);
    field->selected = true;
    // Without a chosen type the field keeps the one it has.
    if (type != any_type) field->type = type;
    if (!dummy_name.empty()) field->calculation_name = dummy_name;
    if (input) {
        // A field is either an input or a calculation. Clearing the other kind's contents lets a
        // known field change from one to the other.
        field->expression.clear();
        field->prompt = prompt;
        field->input_case = case_of_letter(case_letter).value_or(letter_case::as_typed);
        field->justify = leading_number(justify);
    } else {
        field->expression = {expression};
        field->prompt.clear();
        if (reads_target) enq.objects.front().only_target = false;
    }
}

bool calculation_form::run() {
    disp_text(window, title_look, 1, 26, text_of(builder_text::calculation_form_title));
    // Runs until a step stores the answers or leaves. The result tells the caller whether the
    // field was stored.
    for (step next = step::name;;) {
        switch (next) {
            case step::name: next = ask_name(); break;
            case step::mode: next = ask_mode(); break;
            case step::dummy_name: next = ask_dummy_name(); break;
            case step::expression: next = ask_expression(); break;
            case step::type: next = ask_type(); break;
            case step::prompt: next = ask_prompt(); break;
            case step::letter_case: next = ask_case(); break;
            case step::justify: next = ask_justify(); break;
            case step::store: store(); return true;
            case step::leave: return false;
        }
    }
}

bool other_field(const calculation_request& request) {
    const window_owner window = open_wide_window(form_rows, 12);
    // Without a window no question is asked and the result is false, as when the user leaves.
    return window && calculation_form{window.get(), request}.run();
}

}  // namespace zorenq
