// The wizard's menus, and its questions for a literal and for a field.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "display/display.h"
#include "enquiry/builder/where/field_table.h"
#include "enquiry/builder/wizards/wizard_steps.h"
#include "lib/values/column_type.h"

namespace zorenq {

// The value that is being built.
struct wanted_value {
    const field_table& fields;
    column_type type;

    bool alpha() const { return is_text_type(type); }
};

// The cancel key counts as Go Back; Cancel is only given when it was confirmed.
choice select_menus(const std::vector<choice>& offered, int row, int column, int width);

// In a calculation a whole number beside a date or a time counts days or seconds. Alone it is typed as on a
// screen: 29 is the 29th of this month, 12 is noon.
enum class literal_place { alone, in_calculation };

// What was typed as a literal of the type, or none after the message that says why it isn't one.
std::optional<std::string> literal_of(std::string_view typed, column_type type,
                                      literal_place place = literal_place::alone);
// Both ask until there is a literal; none when the user leaves. The second has a box of its own.
std::optional<std::string> ask_literal_at(di_window* window, int row, int column, column_type type,
                                          std::string text, literal_place place = literal_place::alone);
std::optional<std::string> ask_literal(column_type type, const std::string& default_text,
                                       literal_place place = literal_place::alone);

enum class picker_place { wizard, dialog };
struct picked_field {
    std::string name;        // empty when none was chosen
    bool cancelled = false;  // and not just left
};
picked_field pick_field(const wanted_value& wanted, picker_place place);

}  // namespace zorenq
