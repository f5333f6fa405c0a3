// The commands of the paint window that change the text. Each works at the cursor; `repeat` is the count that
// was typed before it.
#pragma once

namespace painter::report {

void scr_put_char(int repeat);  // asks for a text and types it
void type_again();              // the latest such text
void change_expression();
void pick_field();
void line_attr();

void delete_object();
void delete_character(int repeat);  // on a literal; elsewhere it closes up columns
void open_columns(int repeat);
void remove_row();
void open_rows_above(int repeat);
void open_rows_below(int repeat);

void transfer();      // picks an object up, or puts it down
void swap_objects();  // marks the first, or exchanges it with the second
void drop_carried();  // ends either without a change

void edit_in_editor();

}  // namespace painter::report
