/*
 * Holds the state that the painter's parts share, and finds the table entry that a canvas cell
 * names by kind and number.
 */
#include "painter/screen/model/model.h"

#include <algorithm>

#include "lib/character_columns.h"

namespace painter::screen {

std::vector<painter::pnt_object> pobj;
std::list<pnt_screen> sscr;
// Points into `sscr`, so it is of no use once that unit has gone from the list.
pnt_screen* curr_scr;
unit_objects painted;
canvas_cursor cursor;

int last_row = 21, last_col = 79, view_last_col = 79;
bool wide_mode, verbose = true;
bool attr_on, show_pic, length_on, trans_lang_flag;
bool second, changed, clrs, recomm, remode;

position usual_confirm_place(std::string_view prompt) {
    constexpr int bottom_row = 23, behind_prompt = 3;
    // With the last column at 79 a prompt of 10 columns starts at 66; a very long one starts at 1.
    return {bottom_row, std::max(last_col - text_columns(prompt) - behind_prompt, 1)};
}

pnt_text* unit_objects::text_item(canvas_cell object) {
    switch (object.kind) {
        case line_object: return &sline.at(object.number);
        case option_object: return &sopt.at(object.number);
        case confirm_object: return &sconf;
        default: return nullptr;
    }
}

canvas_cell unit_objects::owner_of(canvas_cell object) const {
    return object.kind == prompt_object ? prompts.at(object.number).owner : object;
}

// Texts are tried first, and kinds without a case are looked up as fields. A number outside its
// table throws.
pnt_item& unit_objects::item(canvas_cell object) {
    object = owner_of(object);
    if (pnt_text* const text = text_item(object)) return *text;
    switch (object.kind) {
        case box_object: return sbox.at(object.number);
        case expression_object: return sexpr.at(object.number);
        default: return sfld.at(object.number);
    }
}

}  // namespace painter::screen
