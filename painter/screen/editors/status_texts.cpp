// What the status line says about the field, expression or option at the cursor. In the translation view a
// letter tells where its help text comes from: H its own clause, L the dictionary.
#include <string>

#include "display/display.h"
#include "lib/character_columns.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/editors/editors.h"

namespace painter::screen {

static void show_status(int column, int width, std::string_view text) {
    disp_text(full_win, 0, status_row(), column, fitted_columns(text, width));
}

static void show_help_source(const char* letter) {
    constexpr int column = 56;
    if (trans_lang_flag) show_status(column, 1, letter);
}

void show_field(int number) {
    const pnt_field& field = painted.sfld.at(number);
    show_status(8, 30, field.name + field.subscript_text);
    show_help_source(field.clauses.own_help ? "H" : field.like ? "L" : "");
}

void show_expr(int number) {
    show_status(13, 43, painted.sexpr.at(number).text);
}

void show_opt(int number) {
    const pnt_option& option = painted.sopt.at(number);
    show_status(14, 42, option.text);
    show_help_source(option.clauses.help.empty() ? "" : "H");
}

}  // namespace painter::screen
