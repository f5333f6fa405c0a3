/*
 * Lets a form edit a text in a character buffer while the original is kept beside it. `set`
 * remembers what the field shows, and `text` compares the buffer with that to tell whether the
 * user typed.
 */
#include "enquiry/common/form_text.h"

#include <algorithm>

#include "display/character/character.h"
#include "lib/letter_case.h"

form_text::form_text(int width, std::string_view text)
    : columns(std::max(width, 1) + 1), buffer(std::max<std::size_t>(columns, text.size() + 1)) {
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
    // An untouched field gives back the original with its tabs, trailing blanks and cut end.
    return typed == shown ? whole : std::string(typed);
}

bool form_text::is_yes() const {
    return upper_case(text()) == "Y";
}

screen_field form_text::field(int row, int column, check validate) {
    screen_field entry{.row = row, .col = column, .value = buffer, .width = columns};
    // Captures `this`, and the entry refers to `buffer`, so the object must outlive the form.
    if (validate) entry.validate = [this, validate = std::move(validate)](char*) { return validate(*this); };
    return entry;
}
