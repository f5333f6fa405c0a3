// Adds and changes the expressions that a screen displays.
#include <optional>
#include <string>

#include "painter/common/text/splicing.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/editors/editors.h"
#include "painter/screen/editors/value_inputs.h"
#include "painter/screen/reading/parser.h"
#include "painter/screen/rewriting/insertion.h"

namespace painter::screen {

// What follows an expression may be the user's own clauses, so it only gets a warning.
static bool exprval(form_input& input) {
    // Fails without a message. Past this point, text without a single term is refused, while text
    // with something left over after the expression passes with a warning.
    if (input.text().empty()) return false;
    const typed_expression expression = read_typed_expression(input.text());
    if (expression.terms == 0) return refuse(screen_text::must_be_expression);
    if (!expression.whole) message_str(text_of(screen_text::errors_in_expression));
    return true;
}

namespace {

// Ties the look of an expression to what is typed: look asks value() for the type, which is read
// anew from the input because the text can change while the form is open. The function given to
// look captures this, so the object must stay where it was built; look in a copy would go on
// asking the first one.
struct expression_form {
    form_input expression;
    value_inputs look;
    form dialog;

    expression_form(screen_text title, const pnt_expr& item)
        : expression(47, item.text),
          look(item, item.clauses.bits, [this] { return value(); }),
          dialog(title, 10, 77) {
        expression.check = exprval;
        dialog.line(1, screen_text::expression_label, value_column, expression);
        dialog.line(2, screen_text::attributes_label, value_column, look.attributes);
        dialog.line(3, screen_text::picture_label, value_column, look.picture);
        dialog.line(4, screen_text::blank_when_zero_label, value_column, look.blank_when_zero);
        dialog.line(5, screen_text::blank_decimals_label, value_column, look.blank_decimals);
    }

    std::optional<shown_value> value() const {
        // Without text there is no type to tell.
        if (expression.text().empty()) return std::nullopt;
        const typed_expression typed = read_typed_expression(expression.text());
        return shown_value{typed.desc, typed.type, expression.changed()};
    }
};

}  // namespace

void add_expr(std::string_view preset) {
    // Starts with no clauses, so only the preset, if there is one, fills the form.
    pnt_expr fresh;
    fresh.text = preset;
    expression_form answers(screen_text::expression_addition, fresh);
    // What stands in the detail section of a menu runs only when an option is chosen.
    form_input section(answer_length, curr_scr->kind & menu_unit ? "B" : "D");
    // Other letters than D and B are refused, so the test for "B" further down leaves just "D" for
    // the other branch.
    section.check = [](form_input& input) { return is_either_letter(input, 'D', 'B'); };
    section.help_line = text_of(screen_text::section_help);
    section.help = [] { show_help_window(text_of(screen_text::section_help)); };
    answers.dialog.line(6, screen_text::section_label, value_column, section);
    // The empty case is tested here as well, since a display statement without a value must not be
    // written.
    if (!answers.dialog.run() || answers.expression.text().empty()) return;
    rewrite([&] {
        const std::string value = painter::with_comment_closed(answers.expression.text());
        const std::string line = "\tdisplay " + value + " " + coord_of(cursor_position()) + "\n";
        // The bare statement goes in first, to the before section for B and the detail section for
        // D. The position that comes back is what the look's clauses are then attached to.
        const text_position item = section.text() == "B" ? end_before(line) : end_detail(line);
        answers.look.write_picture(item);
        answers.look.write_attributes(item);
        answers.look.write_blanks(item);
    });
}

void mod_expr() {
    const canvas_cell object = cell_at_cursor();
    const pnt_item* const found = find(object);
    if (!found) return;
    // The cast takes the object at the cursor to be an expression; the caller must see to that.
    expression_form answers(screen_text::expression_modify, static_cast<const pnt_expr&>(*found));
    if (!answers.dialog.run()) return;
    rewrite([&] {
        const text_position item = place_of(object);
        answers.look.write_attributes(item);
        answers.look.write_picture(item);
        answers.look.write_blanks(item);
        // Last, because the item may no longer be read as one after it.
        if (answers.expression.changed()) rep_expr(item, answers.expression.text());
    });
}

}  // namespace painter::screen
