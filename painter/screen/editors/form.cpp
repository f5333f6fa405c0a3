/*
 * Collects labels and inputs, shows them in a window of their own and asks again until the inputs
 * are sound, the user cancels or must_backout is set. Each placed input becomes a display field
 * whose callbacks refer back to it, so the inputs must outlive the form. A check gets the input
 * itself, may rewrite its text and can complain through refuse, whose false then serves as its own
 * result.
 */
#include "painter/screen/editors/form.h"

#include <algorithm>

#include "display/widgets/field_forms.h"
#include "display/widgets/owned_window.h"
#include "lib/character_columns.h"
#include "lib/letter_case.h"
#include "painter/screen/editors/literals.h"
#include "painter/screen/model/messages.h"

namespace painter::screen {

// Widths are counted in columns, not bytes: with a length of 60, a start of 61 columns can't be
// edited.
form_input::form_input(int length, std::string_view start)
    : editable(text_columns(start) <= length), characters(length), typed(start), original(start) {}

bool form_input::passes() {
    // Worked out before the check, which may change the text. An input that starts empty doesn't
    // count as taken from the source, so its check runs even when nothing was typed.
    const bool as_in_source = !changed() && !original.empty();
    refused = check && (checks_others || !as_in_source) && !check(*this);
    return !refused;
}

form::form(screen_text its_title, int height, int width) : title(its_title), rows(height), columns(width) {}

void form::label(int row, int column, screen_text text, std::uint32_t look) {
    labels.push_back({.row = row, .col = column, .flags = look, .text = text_of(text)});
}

void form::place(int row, int column, form_input& input) {
    screen_field field = text_field(row, column, input.typed, input.characters, [&input](std::string&) {
        return input.passes() ? field_verdict::accepted : field_verdict::refused;
    });
    field.enabled = &input.editable;
    field.help = input.help_line;
    if (input.help)
        field.lookup = [&input] {
            input.help();
            return false;
        };
    fields.push_back(std::move(field));
    inputs.push_back(&input);
}

void form::line(int row, screen_text text, int input_column, form_input& input) {
    label(row, 1, text);
    place(row, input_column, input);
}

// The arrow keys leave an input without its check.
bool form::is_sound() {
    // Stops at the first failure, so the user gets one complaint at a time. passes also renews the
    // refused mark, so a corrected input no longer holds the form back.
    return std::ranges::all_of(inputs, [](form_input* input) {
        return !(input->refused || input->checks_others) || input->passes();
    });
}

bool form::show(bool with_buttons) {
    constexpr int first_row_with_title = 2;
    // With 24 lines, a form of 15 rows starts at row 4; one of 22 rows would start at 1 and is
    // moved down to 2.
    const int top = std::max((DISP_LINES - rows) / 2, first_row_with_title);
    const window_owner window = open_owned_window(0, rows, columns, top, -1, text_of(title));
    if (!window) return refuse(screen_text::no_form_window);
    print_screen_text(window.get(), labels);

    do {
        const int result = with_buttons ? di_get_screen_or_accept(window.get(), fields)
                                        : di_get_screen(window.get(), fields, false);
        // Cancelling skips is_sound and leaves what was typed in the inputs, so callers must look
        // at the result before they use them.
        if (!is_accepted(result)) return false;
    } while (!is_sound() && !must_backout);
    return !must_backout;
}

bool refuse(std::string_view complaint) {
    message_str(complaint);
    return false;
}

bool refuse(screen_text complaint) {
    return refuse(text_of(complaint));
}

bool is_either_letter(form_input& input, char one, char other) {
    const std::string letter = upper_case(input.text().substr(0, 1));
    if (!letter.empty() && letter[0] != one && letter[0] != other)
        return refuse(text_format("%s %c %s %c %s", text_of(screen_text::enter), one,
                                  text_of(screen_text::or_word), other, text_of(screen_text::only)));
    input.set(letter);
    return true;
}

bool yesnoval(form_input& input) {
    if (is_either_letter(input, 'Y', 'N')) return true;
    // The wrong letter gives way to Y but is still refused, so the new answer counts only when it
    // is accepted in turn.
    input.set("Y");
    return false;
}

bool fits_in_quotes(form_input& input) {
    return plain_literal(input.text()) || refuse(screen_text::both_quotes);
}

bool is_text_or_function(form_input& input) {
    return fmt_expr_lit(input.text()) || refuse(screen_text::both_quotes);
}

bit_input::bit_input(int length, int its_bit, std::optional<int> bits)
    : form_input(length, bits ? yes_no(*bits & its_bit) : ""), bit(its_bit) {
    check = yesnoval;
}

int bit_input::applied_to(int bits) const {
    if (text().empty()) return bits;
    // With bits 5 and bit 4, Y gives 5 and N gives 1.
    return is_yes() ? bits | bit : bits & ~bit;
}

bool agrees_to(screen_text question) {
    return ask_yes_no(question, yes) == yes;
}

void show_help_window(std::string_view text) {
    constexpr int rows = 3, columns = 80, key_row = 1, key_column = 70, key_width = 8;
    const window_owner window = open_owned_window(0, rows, columns, DISP_LINES - 1 - rows, 0, {});
    if (!window) return;
    disp_text(window.get(), 0, 0, 0, text);
    activate_field(define_field(di_button_field, window.get(), 0, 0, 1, key_width, key_row, key_column),
                   text_of(screen_text::enter_key));
    // Beeps once on opening and again after each other key that leaves it waiting.
    do disp_beep();
    while (di_input_char(window.get()) != di_key_enter && !must_backout);
}

}  // namespace painter::screen
