// The small windows in which the wizard asks for one thing.
#include "enquiry/builder/wizards/questions.h"

#include <cstdint>

#include "enquiry/builder/files/files.h"
#include "enquiry/builder/wizards/screen_parts.h"
#include "enquiry/common/moment_literal.h"
#include "enquiry/common/picking/answers.h"
#include "lib/text.h"
#include "lib/values/dates.h"

namespace zorenq {

// Asks for one choice, one literal or one field in a small window and returns it without touching
// the wizard's steps. select_menus shows the choices; ask_literal opens a box and leaves the
// asking to ask_literal_at, which repeats until literal_of accepts the text; pick_field lists the
// fields that fit the type. literal_of does the checking and gives its own messages, so that loop
// just asks again.
choice select_menus(const std::vector<choice>& offered, int row, int column, int width) {
    const window_owner window = open_builder_window(static_cast<int>(offered.size()) + 4, width, row, column);
    if (!window) return choice::go_back;
    disp_text(window.get(), title_look, 1, width / 2 - 3, text_of(builder_text::select_menu_title));
    std::vector<menu_button> buttons;
    for (const choice id : offered) {
        buttons.push_back(button(entry_of(id).label, 3 + static_cast<int>(buttons.size()), 2));
        buttons.back().help_number = static_cast<int>(entry_of(id).help);
    }
    for (int current = 0;;) {
        const int key = di_get_option(window.get(), buttons, current, true, 0);
        if (key == di_key_cancel || key == di_key_timeout) return choice::go_back;
        if (key < 0) continue;
        // `current` keeps the place, so after an unconfirmed Cancel the menu is on that line
        // again.
        const choice id = offered[static_cast<std::size_t>(current = key)];
        if (id != choice::cancel || confirm(text_of(builder_text::exit_expression), true) == confirm_yes)
            return id;
    }
}

// Blanks may stand behind its sign.
static bool is_whole_number(std::string_view text) {
    if (text.starts_with('+') || text.starts_with('-')) text = trimmed(text.substr(1));
    return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
}

// The returned nullopt fits any optional, so a caller can complain and return in one statement.
static std::nullopt_t refuse(builder_text complaint) {
    tell_user(complaint);
    return std::nullopt;
}

// None when the text is no moment of the type.
static std::optional<std::string> typed_moment(const std::string& text, column_type type) {
    if (text.empty()) return std::nullopt;
    const bool has_both = has_date_and_time(type), is_date = type == column_type::date;
    if (has_both && text.starts_with("{ts '") && text.ends_with("'}")) return text;  // offered by Go Back
    // The three checks share one convention: a negative result means that the text is no valid
    // moment.
    const std::int64_t value = has_both ? check_date_time(text) : is_date ? checkdate(text) : checktime(text);
    return value < 0 ? std::nullopt : std::optional(moment_literal(value, type));
}

std::optional<std::string> literal_of(std::string_view typed, column_type type, literal_place place) {
    std::string text(trimmed(typed));
    if (is_text_type(type)) {
        const std::optional<std::string> bare = typed_text(text);
        if (!bare) return refuse(builder_text::both_quotes);
        return quoted(bare->empty() ? " " : *bare);  // the language has no empty string
    }
    // Must come before the moment check, or 29 in a calculation would be read as a date. "- 5" is
    // accepted and becomes "-5".
    if (is_whole_number(text) && (!is_moment(type) || place == literal_place::in_calculation)) {
        std::erase(text, ' ');
        return text;
    }
    if (is_moment(type)) {
        if (std::optional<std::string> moment = typed_moment(text, type)) return moment;
        return refuse(type == column_type::time ? builder_text::enter_time : builder_text::enter_date);
    }
    if (type == column_type::numeric) return refuse(builder_text::enter_number);
    // Other types take the text as it stands. Empty text gives none without a message, so the
    // question is simply repeated.
    return text.empty() ? std::nullopt : std::optional(text);
}

std::optional<std::string> ask_literal_at(di_window* window, int row, int column, column_type type,
                                          std::string text, literal_place place) {
    for (;;) {
        const answer_series alone;
        // The default is a copy, because the answer is written to `text`; a refused answer is then
        // offered for correction in the next round.
        if (getanswer(window, row, column, 0, std::string(text), text) < 0) return std::nullopt;
        if (std::optional<std::string> literal = literal_of(text, type, place)) return literal;
    }
}

std::optional<std::string> ask_literal(column_type type, const std::string& default_text,
                                       literal_place place) {
    const window_owner window = open_wide_window(5, 18);
    if (!window) return std::nullopt;
    disp_text(window.get(), title_look, 1, 35, text_of(builder_text::input_value_title));
    return ask_literal_at(window.get(), 3, 1, type, default_text, place);
}

picked_field pick_field(const wanted_value& wanted, picker_place place) {
    const field_table fields = fields_of_type(wanted.fields, wanted.type);
    if (fields.empty()) {
        tell_user(builder_text::no_fields_to_offer);
        // No fields at all count as Cancel, which makes `ask` end the wizard; if just none of this
        // type exist, the user is back at the menu.
        return {.name = {}, .cancelled = wanted.fields.empty()};
    }
    const bool in_wizard = place == picker_place::wizard;
    const window_owner window =
        in_wizard ? open_builder_window(19, 33, 4, 0) : open_builder_window(20, 38, 3, 35);
    if (!window) return {};
    list_review list{.view = {.row = 2, .column = in_wizard ? 1 : 4, .lines = 15},
                     .width = 30,
                     .count = static_cast<int>(fields.size()),
                     .title = text_of(builder_text::field_list_title),
                     .title_column = 14};
    show_texts_in(window.get(), list, [&](int item) { return fields[item].marked_name(); });
    enum { select, back, cancel };
    menu_button buttons[] = {button(builder_text::select_label, 18, in_wizard ? 6 : 10),
                             button(builder_text::picker_back), button(builder_text::picker_cancel)};
    const int key = pick_from_list(window.get(), list, buttons);
    // A double click counts as Select. `current` is an index into the filtered `fields`, not into
    // wanted.fields.
    if (key == select || key == di_key_lookup) return {fields[list.view.current].name};
    // Only the Cancel button sets this; the cancel key counts as just leaving.
    return {.name = {}, .cancelled = key == cancel};
}

}  // namespace zorenq
