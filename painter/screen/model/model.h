// What the screen painter knows of a source: its units, and the objects of the one being painted. The text is
// the model. Objects are only read from it, so whoever changes the text reads it again (reading/parser.h).
#pragma once

#include <algorithm>
#include <list>
#include <string>
#include <string_view>
#include <vector>

#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"
#include "painter/common/definitions.h"
#include "painter/common/overlap_queue.h"

namespace painter::screen {

// --- units ---

enum unit_kind { screen_unit = 1, menu_unit = 2, procedure_unit = 4, review_unit = 8 };

// From 1. A row of 0 stands for "none".
struct position {
    int row = 0, column = 0;
    bool operator==(const position&) const = default;
};

inline constexpr int own_button_sizes = -1;  // each option is as wide as its text

// A screen, menu, procedure or API routine.
struct pnt_screen {
    std::string name = {};
    int line = 0;    // of its first word in the source, from 1
    int column = 0;  // from 0
    int kind = 0;    // unit_kind bits
    painter::field_list locals = {};
    std::vector<std::string> objects = {};  // of PRIMARY or FROM
    std::vector<std::string> select_fields = {};
    position window_first = {}, window_last = {};  // its corners as written
    int origin_row = 0, origin_column = 0;  // added to written positions: 4 and 9 for RELATIVE TO @5,10
    int button_size = 0;                    // 0: as wide as the longest option
    int review_count = 0, review_lines = 0;
    bool is_data_grid = false;
    int first_detail_row = 0;  // as written; the first row of the review area

    int lines_per_entry() const { return review_lines > 0 ? review_lines : 1; }
    bool in_review_rows(int written_row) const {
        return review_count > 1 && first_detail_row > 0 && written_row >= first_detail_row &&
               written_row < first_detail_row + review_count * lines_per_entry();
    }
    int left_edge() const { return window_first.column > 0 ? window_first.column + origin_column : 1; }
    position on_canvas(position written) const {
        return {written.row + origin_row, written.column + origin_column};
    }
    position as_written(position shown) const {
        return {shown.row - origin_row, shown.column - origin_column};
    }
};

extern std::vector<painter::pnt_object> pobj;  // the objects that the source defines
extern std::list<pnt_screen> sscr;             // in the order of the source
extern pnt_screen* curr_scr;                   // the one being painted

// --- objects ---

enum object_kind {
    no_object,
    prompt_object,  // of a field or a displayed item
    option_object,
    box_object,
    expression_object,
    line_object,  // a literal text
    field_object,
    confirm_object,  // its number is 0
};

// Names an object by its kind and its index in that table. The numbers hold until the next parse.
using painter::canvas_cell;

enum section_bit {
    before_section = 0x1,
    detail_section = 0x2,
    after_section = 0x4,
};

enum attribute_bit {
    attr_foreground = 0x10,
    attr_background = 0x20,
    attr_bell = 0x40,
    attr_inverse = 0x80,
    attr_underline = 0x100,
    attr_flash = 0x200,
    attr_dim = 0x400,
    attr_bold = 0x800,
};

enum clause_bit {
    clause_optional = 0x1,
    clause_lower_case = 0x2,
    clause_upper_case = 0x4,
    clause_auto_return = 0x8,
    clause_blank_when_zero = 0x10,
    clause_blank_decimals = 0x20,
    clause_no_prompt = 0x800,  // these two of a confirm
    clause_auto = 0x1000,
};

// What a statement's clauses say, uncut. Expressions are their words with one blank between them and their
// strings in quotes, so that they can be written back.
struct clause_values {
    int bits = 0;  // clause_bit
    bool own_help = false;
    std::string help, when, default_value, allow, disallow;
    std::string look_up;  // all behind the keyword: "not in stock key is code on index by_code"
    std::string time_out, security;
    std::string log;  // without quotes
    std::string picture;
};

// Which cell of an item stands at its position: RIGHT-COORDINATE and CENTRE-COORDINATE choose.
enum class anchor_cell { first, middle, last };

// What every object has.
struct pnt_item {
    position at;  // its `@` on the canvas, the origin added
    anchor_cell anchor = anchor_cell::first;
    // Where its statement starts in the unit's text, from 0; for a later item of a DISPLAY, where that
    // starts.
    int text_line = 0, text_column = 0;
    int order = 0;       // among those of its kind in its section, from 1
    int section = 0;     // a section_bit
    int attributes = 0;  // attribute_bit
    clause_values clauses;
};

inline constexpr int no_subscript = -1, computed_subscript = 0;

struct pnt_field : pnt_item {
    std::string name;
    int subscript = no_subscript;
    std::string subscript_text;  // "[i + 1]"
    int width = 0;
    column_type type = column_type::numeric;
    field_desc desc = 0, picture_desc = 0;  // the latter is 0 without a valid picture
    bool like = false;                      // described by a dictionary
};

struct pnt_expr : pnt_item {
    std::string text;
    int width = 0;
    column_type type = column_type::numeric;
    field_desc desc = 0, picture_desc = 0;
};

// The PROMPT or TITLE of an ACCEPT, or the TITLE of a DISPLAY's item.
struct pnt_prompt {
    canvas_cell owner;
    std::string text;           // as much of it as shows, without quotes
    position at;                // on the canvas
    bool has_position = false;  // else it follows its owner
};

// An object whose text can be shown in another language.
struct pnt_text : pnt_item {
    std::string text;
    std::string other_text;  // while `translated`, the source's
    bool translated = false, local_translation = false;
};

struct pnt_line : pnt_text {};    // its text has no quotes
struct pnt_option : pnt_text {};  // its text is an expression as written, quotes included

struct pnt_confirm : pnt_text {  // its text is the prompt, the standard one when none is written
    bool exists = false;
    bool has_position = false, has_prompt = false;
    char default_answer = 0;  // 'Y', 'N' or none

    // The run time leaves a written column blank, and its standard prompt starts with another blank.
    int indent_when_placed() const { return has_prompt ? 1 : 2; }
    // Where its text starts when that column is written. Column 1 has no room for the question's window.
    int first_column_at(int column) const { return std::max(column, 2) + indent_when_placed(); }
    // One without a position runs left of the place that it is offered.
    int first_column() const {
        return has_position ? first_column_at(at.column) : std::max(at.column - 1, 1);
    }
};

// Where a confirm stands unless it says otherwise: at the right end of the bottom row.
position usual_confirm_place(std::string_view prompt);

struct pnt_box : pnt_item {
    position first, second;  // its corners as written
    bool of_window = false;  // it has no corners of its own
};

// The objects of a unit, each kind in the order of the text.
struct unit_objects {
    std::vector<pnt_field> sfld;
    std::vector<pnt_expr> sexpr;
    std::vector<pnt_line> sline;
    std::vector<pnt_option> sopt;
    std::vector<pnt_box> sbox;
    std::vector<pnt_prompt> prompts;
    pnt_confirm sconf;
    std::vector<canvas_cell> in_text_order;  // all of them, without prompts

    canvas_cell owner_of(canvas_cell object) const;  // itself, unless it is a prompt
    pnt_item& item(canvas_cell object);              // a prompt gives its owner's
    pnt_text* text_item(canvas_cell object);         // null for kinds that aren't translated
};

extern unit_objects painted;  // of `curr_scr`

// --- the state of a paint run ---

struct canvas_cursor {
    int row = 0, col = 0;  // from 0
};
extern canvas_cursor cursor;

extern int last_row, last_col;  // of the canvas as shown, from 0
extern int view_last_col;       // anchors the status line
extern bool wide_mode, verbose;
extern bool attr_on, show_pic, length_on, trans_lang_flag;
extern bool second;          // a unit is being read only to stand behind the painted one
extern bool changed;         // the unit's text, in this paint run
extern bool clrs;            // the canvas must be drawn again
extern bool recomm, remode;  // so must the status line's command word, its kind word

}  // namespace painter::screen
