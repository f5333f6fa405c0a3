// What screens show without asking for input: fields, prompts, options and the review area. DISPLAY, CLEAR,
// MESSAGE and `ref` stand with the other statements in statements.h. `routine` is always a screen_rec.
#pragma once

#include <string>

#include "display/display.h"
#include "runtime/program/walk_stop.h"

struct accept_desc;

// Runs the statements and shows their fields instead of reading them. A BREAK, CONTINUE or EXIT among
// them ends it.
step_end show(op_link routine, op_link statements);

void show_prompts(op_link routine);  // of its fields, also of added ones; refreshes the window
void show_prompts_ex(op_link routine, op_link statements);

// --- fields ---

enum field_value {
    value_blank = -1,
    value_stored = 0,
    value_default = 1,
    value_triggered_default = 2,  // after the before_accept trigger has had its say
};

// `attributes` other than 0 stand in for the field's own. `resend` draws an unchanged text, too.
void show_field_ex(const accept_desc& field, bool refresh, int attributes, field_value value, bool resend);
inline void show_field(const accept_desc& field, bool refresh, int attributes = 0) {
    show_field_ex(field, refresh, attributes, value_stored, false);
}
inline void show_default(const accept_desc& field) {
    show_field_ex(field, true, 0, value_default, true);
}
// In place of what the field shows, at the next refresh.
void show_typed(const accept_desc& field, const std::string& text);
void clear_input(op_link operation, bool only_marks);  // whatever stands in its place
double width_in_window(const accept_desc& field);      // cut at the right edge
// The stored value as the field shows it, at most `limit` characters of a text. A date becomes `def_date`.
std::string put_field(const accept_desc& field, std::size_t limit = 1025);
// Of a form: reads its current record again and shows it, or clears the fields when there is none.
void show_current_record(op_link routine);

void show_check_box(const accept_desc& field, bool refresh, field_value value, di_text label = {});
void show_radio_button(const accept_desc& field, bool refresh, field_value value, di_text label = {});
void show_radio_button_group(const accept_desc& field);

// --- options ---

enum option_state { option_pressed = -1, option_plain = 0, option_current = 1, option_not_allowed = 99 };
enum button_style { option_as_text = -1, option_as_button = 0, option_as_mode = 1, option_second_style = 2 };

struct button_form {
    di_key key = 0;
    double row = 0, column = 0;  // of the screen, from 1
    std::string text = {};
    int state = option_plain;
    int style = option_as_button;
    int icon = 0;
    std::uint16_t foreground = 0, background = 0;
    di_text help = {};
    double height = 1, width = 0;  // width 0: the text's
    std::uint32_t flags = 0;       // besides those of its state and style
    int scale = 0, text_position = 0;
};
void disp_option(button_form button);  // draws it, or brings the one with its key up to date

void show_options(op_link routine);
void disp_button(op_link option, int state, int style, di_text help = {});  // option_rec, which is its key

// --- the review area ---

// The row of the screen that a row operand stands for: one of the review area moves to the current review
// line. -1: nothing is drawn there, for the screen is only being paged. A `routine` of 0 is the running one.
double get_rev_row(op_link routine, std::uint32_t row_operand);
bool in_rev_area(double row);  // a row of the screen, as get_rev_row gives it

void draw_review_area();
void scroll_up(op_link routine, bool from_current_line);
void scroll_dn(op_link routine);

// The caller key of the screen's review area or data grid.
inline di_key grid_key(op_link routine) {
    return table_get(routine, screen_rec::s_number) + 1;
}
