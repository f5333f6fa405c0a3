// What the report painter knows: the outline of the source, the objects of the painted range, and the state
// of the session. The text in `atext` is the model. The objects are read from it anew after every change, so
// a reference to one, and its number, hold only until the next edit.
#pragma once

#include <string>
#include <vector>

#include "lib/values/column_type.h"
#include "painter/common/definitions.h"
#include "painter/common/overlap_queue.h"
#include "painter/common/text/items.h"

struct di_window;

namespace painter::report {

// --- the source, as `init_parse` found it ---

inline constexpr int no_default_font = -1, last_font = 15;
inline constexpr std::size_t longest_heading = 502;  // `ssect` has no more of one

struct page_options {  // 0: not given
    int width = 0, depth = 0, length = 0, margin = 0;
    int dfont = no_default_font;
};

enum class unit_kind { command_group, screen, menu, procedure };

struct rpt_section {
    std::string heading;
    int line = 0;  // of its heading in the source, from 1
    unit_kind kind = unit_kind::command_group;
    bool marked = false;  // to be shown behind the painted one
};

extern page_options options;
extern int noncomm_lineno;  // the line behind FORMAT IS RPT; 1 in a program
extern std::vector<rpt_section> ssect;
extern field_list groupby, orderby, sorton;  // the select list and the defined fields are in `scal`

// --- the objects of the painted range ---

enum object_kind { expression_kind = 0x1000, literal_kind = 0x2000, skip_kind = 0x4000 };
enum item_attribute { attr_underline = 0x100, attr_bold = 0x800 };

inline constexpr int canvas_rows = 176, canvas_columns = 180;
inline constexpr int last_report_column = 300, longest_skip = 999;  // that the compilers take
inline constexpr int most_text_lines = 499, longest_literal = 180;
inline constexpr int most_expressions = 100, most_literals = 100, most_skips = 200;

// A PRINT or SKIP. Rows count from 0.
struct row_statement {
    text_span span;
    int row = 0;               // on which it starts
    int next_row = 0;          // on which the next one starts
    bool leaves_open = false;  // NO-NEW-LINE
    std::string report;        // " on NAME" when it names its report
    std::vector<item> items;   // of a PRINT, also those that can't be painted
};

// A print item whose place is known. Its column on the canvas counts from 0 and includes the margin.
struct placed_item {
    int row = 0, column = 0, width = 0;
    int attributes = 0;
    int statement = 0, index = 0;  // in `painted.statements`, and among the items of that
};

struct pnt_expr : placed_item {
    std::string text;  // for the mode line: evenly spaced, and cut
    field_desc desc = 0;
    column_type type = column_type::numeric;
};

struct pnt_line : placed_item {
    std::string text;
    text_span word;
    char quote = '"';
    bool repeated = false;  // written as 10"-"
};

// A skip whose count is written as a number. Behind NO-NEW-LINE its first line only ends the open one.
struct rpt_skip {
    int row = 0, rows = 0;  // the empty rows that it makes; perhaps none
    int count = 1;          // as written: lines, or the line to skip to
    bool to_line = false;
    bool ends_open_row = false;
    text_span number;  // empty, behind SKIP, when it has none
    int statement = 0;
};

struct layout {  // all in text order
    std::vector<row_statement> statements;
    std::vector<pnt_expr> sexpr;
    std::vector<pnt_line> sline;
    std::vector<rpt_skip> sskip;
    int next_row = 0;  // behind the last statement
};
extern layout painted;

inline bool is_item(canvas_cell object) {
    return object.kind == expression_kind || object.kind == literal_kind;
}
const placed_item& placed(canvas_cell object);  // an expression or a literal
const item& words_of(const placed_item& object);
std::vector<canvas_cell> all_items();  // expressions and literals, in text order

// --- the session ---

enum class paint_mode { view_only = 2, alone = 3, over_background = 4, into_background = 5 };
enum class redraw { none, canvas, from_scratch };

inline constexpr int narrow_window = 80, wide_window = 132;
inline constexpr int view_rows = 22, mode_row = 22;  // of the paint window

struct session_state {
    di_window* window = nullptr;  // the paint window, while `paint` runs
    paint_mode mode = paint_mode::alone;
    int screensize = narrow_window;
    bool changesize = false;  // `screensize` has changed: the window is to be made anew
    bool changed = false;     // the text has been changed; whoever loads a range clears it
    bool mm = false;          // branches are laid out one below the other, not over one another

    int row = 0, col = 0;            // the cursor on the canvas
    int from_row = 0, from_col = 0;  // the view's corner
    canvas_cell carried;             // the object of a transfer or a swap that is under way
    bool swap = false;
    redraw clrs = redraw::none;
    bool verbose = true;  // help texts on the message line
    bool msg = false;     // a command's message stands there
};
extern session_state session;

}  // namespace painter::report
