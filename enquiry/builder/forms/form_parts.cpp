// The texts of input fields, and the run of a form with Accept and Correct.
#include "enquiry/builder/forms/form_parts.h"

#include <algorithm>
#include <utility>

#include "display/character/character.h"
#include "lib/letter_case.h"

namespace zorenq {

form_text::form_text(int width, std::string_view text) : buffer(std::max(width, 1) + 1) {
    set(text);
}

void form_text::set(std::string_view text) {
    whole = text;
    shown = whole_characters(whole, buffer.size() - 1);
    std::ranges::replace(shown, '\t', ' ');
    strip_trail(shown);
    *std::ranges::copy(shown, buffer.begin()).out = '\0';
}

std::string form_text::text() const {
    const std::string_view typed = strip_trail(std::string_view(buffer.data()));
    return typed == shown ? whole : std::string(typed);
}

bool form_text::is_yes() const {
    return upper_case(text()) == "Y";
}

screen_field form_text::field(int row, int column, check validate, builder_text help) {
    screen_field entry{.row = row,
                       .col = column,
                       .value = buffer,
                       .width = static_cast<int>(buffer.size()),
                       .help_number = static_cast<int>(help)};
    if (validate) entry.validate = [this, validate = std::move(validate)](char*) { return validate(*this); };
    return entry;
}

int refuse_entry(form_text& value, builder_text complaint, std::string_view replacement) {
    tell_user(complaint);
    value.set(replacement);
    return field_refused;
}

int ynbool(form_text& value) {
    if (value.text().empty()) value.set("N");
    if (value.is_yes() || upper_case(value.text()) == "N") return field_accepted;
    return refuse_entry(value, builder_text::yes_or_no_only, "N");
}

bool run_form(di_window* window, std::span<screen_field> fields, int button_row) {
    auto buttons = accept_menu(window, button_row);
    return is_accepted(di_get_form(window, fields, buttons, 0, default_form_proc, 0));
}

}  // namespace zorenq
