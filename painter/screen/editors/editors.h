// The editors of the screen painter: each asks in a form about the object at the cursor, or about a new one
// for that place, and changes the words of its statement. A cancelled form changes nothing.
#pragma once

#include <optional>
#include <string_view>

namespace painter::screen {

// --- display texts and menu options ---

void insert_option(bool change);  // adds a display text, or changes the one at the cursor
void add_opt();
void mod_opt();

// --- fields and expressions; a name carries its subscript: "total[3]" ---

void add_field(std::string_view name);
void mod_field();
bool valid_input_fld(std::string_view name);  // false for the types that can't be typed in

void add_expr(std::string_view preset = {});  // the field browser presets the field that was chosen
void mod_expr();

// Asks for attribute letters on the status line, starting from those of `attributes`. None when cancelled.
std::optional<int> getattr(int row, int column, int attributes);

// --- the confirm ---

void paint_conf();

// --- what the status line says about an object, by its number ---

void show_field(int number);
void show_expr(int number);
void show_opt(int number);

// --- translations ---

void translate_scr();  // brings the objects into the view that `trans_lang_flag` names
// Translates the text, option or confirm prompt at the cursor; true when the canvas must be drawn again.
bool language_option();
void field_help_option();
void menu_help_option();

}  // namespace painter::screen
