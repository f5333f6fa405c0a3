// Adds and changes the options of a menu.
#include <algorithm>
#include <array>
#include <string>

#include "painter/common/text/splicing.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/editors/editors.h"
#include "painter/screen/editors/form.h"
#include "painter/screen/editors/literals.h"
#include "painter/screen/reading/parser.h"
#include "painter/screen/rewriting/insertion.h"

namespace painter::screen {

constexpr int form_columns = 80, input_column = 12;

// fmt_expr_lit has a value whenever is_text_or_function holds, so it can be dereferenced. An
// option needs a text: nothing, only spaces or quotes around nothing is refused without a message.
static bool strval(form_input& input) {
    return is_text_or_function(input) && !fmt_expr_lit(input.text())->empty();
}

static bool secuval(form_input& input) {
    const std::string level = input.text();
    // Spaces don't count as wrong characters. 0 and 12 consist of digits but fail on the range,
    // and an empty input passes.
    const bool only_digits = level.find_first_not_of(" 0123456789") == level.npos;
    const int number = leading_number(level);
    return level.empty() || (only_digits && number >= 1 && number <= 9) ||
           refuse(screen_text::security_out_of_range);
}

namespace {

// What the forms for adding and for changing share.
struct option_inputs {
    form_input text, help, when, security, log;

    // An option text wider than 60 columns can't be edited, so it stays unchanged and
    // change_option leaves it alone. The same holds for the other inputs at their own widths.
    option_inputs(const pnt_option& option, int line_length)
        : text(60, option.text),
          help(line_length, option.clauses.help),
          when(line_length, option.clauses.when),
          security(2, option.clauses.security),
          log(38, option.clauses.log) {
        text.check = strval;
        help.check = is_text_or_function;
        security.check = secuval;
        log.check = [](form_input& input) {
            // A text that starts with a quote needs no trial, because log_literal closes it at the
            // next such quote or at its end.
            return starts_with_quote(input.text()) || fits_in_quotes(input);
        };
    }

    // These inputs take rows 1 to 7 and add_opt puts its statements right below, from row 8, so a
    // further row here has to move those too.
    void place_in(form& dialog, int label_column) {
        dialog.label(1, label_column, screen_text::option_label);
        dialog.place(1, input_column, text);
        dialog.label(2, label_column, screen_text::help_label);
        dialog.place(3, 0, help);
        dialog.label(4, label_column, screen_text::when_label);
        dialog.place(5, 0, when);
        dialog.label(6, label_column, screen_text::security_label);
        dialog.place(6, input_column, security);
        dialog.label(7, label_column, screen_text::log_label);
        dialog.place(7, input_column, log);
    }
};

}  // namespace

static std::string clause_line(word_id keyword, const std::string& value) {
    return value.empty() ? "" : std::string("\t\t") + getwid(keyword) + " " + value + "\n";
}

// The dereferences need inputs that have passed their checks. The clauses follow in the order
// when, help, security, log, and clause_line leaves out the empty ones.
static std::string option_lines(const option_inputs& inputs) {
    return "\toption " + *fmt_expr_lit(inputs.text.text()) + " " + coord_of(cursor_position()) + "\n" +
           clause_line(kw_when, painter::with_comment_closed(inputs.when.text())) +
           clause_line(kw_help, *fmt_expr_lit(inputs.help.text())) +
           clause_line(kw_security, inputs.security.text()) +
           clause_line(kw_log, *log_literal(inputs.log.text()));
}

static void change_option(text_position option, const option_inputs& inputs) {
    // Only what the user changed is replaced, so an untouched clause is not written anew.
    if (inputs.text.changed()) rep_string(option, *fmt_expr_lit(inputs.text.text()));
    if (inputs.help.changed()) replace_as_typed(option, kw_help, *fmt_expr_lit(inputs.help.text()));
    if (inputs.when.changed()) replace(option, kw_when, inputs.when.text());
    if (inputs.security.changed()) replace(option, kw_security, inputs.security.text());
    const std::string log = inputs.log.text();  // without quotes of its own it keeps those of the source
    // A typed "abc is closed to "abc" first, while a bare abc is handed on without quotes.
    if (inputs.log.changed()) replace(option, kw_log, starts_with_quote(log) ? *log_literal(log) : log);
}

void add_opt() {
    constexpr int first_statement_row = 8, length = 64;
    option_inputs inputs({}, form_columns);
    // A form_input can't be copied, so each element is built in place within the braces.
    std::array statements{form_input(length), form_input(length), form_input(length), form_input(length),
                          form_input(length)};
    form dialog(screen_text::option_addition, 15, form_columns);
    inputs.place_in(dialog, 1);
    dialog.label(first_statement_row, 1, screen_text::statement_label);
    for (int row = first_statement_row; form_input & statement : statements)
        dialog.place(row++, input_column, statement);
    // A form accepted without an option text adds nothing, just like a cancelled one.
    if (!dialog.run_with_buttons() || inputs.text.text().empty()) return;
    rewrite([&] {
        std::string lines = option_lines(inputs);
        for (const form_input& statement : statements) {
            // The first empty statement ends the list: with the first and third filled in, only
            // the first is written.
            if (statement.text().empty()) break;
            lines += "\t\t" + statement.text() + "\n";
        }
        end_detail(lines);
    });
}

void mod_opt() {
    const canvas_cell object = cell_at_cursor();
    const pnt_item* const option = find(object);
    if (!option) return;
    // The cast isn't checked: whatever find gives here must be an option.
    option_inputs inputs(static_cast<const pnt_option&>(*option), form_columns - 1);
    form dialog(screen_text::option_modify, 10, form_columns);
    inputs.place_in(dialog, 0);
    // The option's place is looked up inside the rewrite, from the object noted before the form
    // was shown.
    if (dialog.run_with_buttons()) rewrite([&] { change_option(place_of(object), inputs); });
}

}  // namespace painter::screen
