// Draws the canvas into the painter's window: how each kind of object looks under the display options. An
// object is highlighted, in reverse, where it isn't seen whole or runs into another.
#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "curses/curses.h"
#include "display/client/client_info.h"
#include "display/client/client_styles.h"
#include "display/display.h"
#include "display/widgets/review_list.h"
#include "lib/character_columns.h"
#include "lib/letter_case.h"
#include "painter/common/picture_text.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/canvas/layers.h"

namespace painter::screen {

di_window* full_win;

// The display interface takes the row behind the main window for the message line.
static int row_or_message_line(int row) {
    // Without a message window the row is returned as it is, even beyond the end of `full_win`.
    return row >= full_win->height && _msg_win ? main_win->height : row;
}

int status_row() {
    return row_or_message_line(last_row + 1);
}

int hint_row() {
    return row_or_message_line(last_row + 2);
}

int display_width() {
    return wide_mode ? canvas_columns : DISP_COLS;
}

std::uint32_t conv_attr(int attributes) {
    // Dim and background share one look, so the display can't tell them apart. An object without
    // attributes gets 0.
    constexpr std::pair<int, std::uint32_t> looks[] = {
        {attr_bold, di_fld_bold},           {attr_dim, di_fld_dim},         {attr_flash, di_fld_blink},
        {attr_underline, di_fld_underline}, {attr_inverse, di_fld_reverse}, {attr_background, di_fld_dim},
    };
    std::uint32_t flags = 0;
    for (const auto& [attribute, look] : looks)
        if (attributes & attribute) flags |= look;
    return flags;
}

// --- what the display holds already ---

static char first_character_at(int row, int column) {
    // The first character of the whole text of the field found there. Column -1, asked for by an
    // object at the left edge, gives '\0' just as a cell without a field does.
    di_field* const field = column < 0 ? nullptr : find_field(full_win, di_any_type, 0, row, column);
    return field ? di_get_field_text(field).c_str()[0] : '\0';
}

// Small letters, digits, blanks and most signs have this bit.
static bool follows_one_character(int row, int column) {
    // 'a' (0x61) has it, 'A' (0x41) and '_' (0x5F) don't, nor does the '\0' for no field. So
    // capitals and the underscores of background fields are not taken for a neighbour.
    constexpr char small_bit = 0x20;
    return (first_character_at(row, column - 1) & small_bit) != 0;
}

// A blank at the cell itself separates the two, but a cell without a field doesn't. It reads the
// display, so the answer depends on what has been drawn so far.
bool runs_into_neighbour(int row, int column) {
    return follows_one_character(row, column) && first_character_at(row, column) != ' ';
}

// --- pieces ---

static int visible_width(int column, int width) {
    // With 80 columns, a text of 7 at column 77 keeps 3. Behind the edge the result is 0, never
    // negative.
    return std::clamp(display_width() - column, 0, width);
}

static void draw_text(std::uint32_t flags, int row, int column, std::string_view text) {
    disp_text(full_win, flags, row, column, text_in_columns(text, visible_width(column, text_columns(text))));
}

static void draw_field(di_field_type type, std::uint32_t flags, const object_run& run, int width,
                       std::string_view text) {
    width = visible_width(run.column, width);
    // Nothing to define for a field that lies wholly beyond the display.
    if (width == 0) return;
    if (di_field* const field = define_field(type, full_win, 0, flags, 1, width, run.row, run.column))
        activate_field(field, std::string(text_in_columns(text, width)));
}

static std::uint32_t data_look() {
    return di_3d_static ? di_fld_3d_frame : di_fld_flat_frame;
}

void draw_box(const box_outline& box) {
    // A box that is too wide is closed at the last column of the display; one that starts behind
    // it is left out below, as its width isn't positive.
    const int right = std::min(box.right, display_width() - 1);
    const int rows = box.bottom - box.top + 1, columns = right - box.left + 1;
    if (columns > 0) disp_box(full_win, 0, box.top, box.left, rows, columns);
}

// --- texts ---

// Drops the blanks before a trailing colon; the text starts that much later, so that the colon stays.
static int trailing_colon(std::string& text, int column) {
    // Needs a text with a colon, which `is_trailing_colon` has made sure of. "Name   :" has it at
    // 7 and its first blank at 4, so 3 blanks go and the start moves from 9 to 12; the colon stays
    // in column 16.
    const std::size_t colon = text.rfind(':');
    std::size_t first_blank = colon;
    while (first_blank > 0 && text[first_blank - 1] == ' ') --first_blank;
    text.erase(first_blank, colon - first_blank);
    return column + static_cast<int>(colon - first_blank);
}

static void draw_line(const object_run& run, std::string text, bool highlighted) {
    const int attributes = painted.item(run.object).attributes;
    const bool is_label = is_trailing_colon(text);
    std::uint32_t look = 0;
    bool compact = is_label, right = is_label;
    if (attr_on) {
        look = conv_attr(attributes);
        // With attributes on, a label is only drawn as one if it has none, or is dim or
        // background. Others keep their blanks and place.
        compact = right = is_label && (attributes == 0 || (attributes & (attr_dim | attr_background)));
    } else if (highlighted || length_on) {
        look = highlighted ? di_fld_reverse : data_look();
        // The blanks have to stay here, since the point is to show all the cells that the text
        // takes up.
        compact = false;
    }
    const int column = compact ? trailing_colon(text, run.column) : run.column;
    draw_text(look | (right ? di_fld_right : di_fld_left), run.row, column, text);
}

static bool is_concat(std::string_view text) {
    // Expects the text with a blank before the parenthesis. Such an option is left out of the
    // longest, as the length of the call says nothing about the length of its result.
    constexpr std::string_view call = "concat (";
    return lower_case(text.substr(0, call.size())) == call;
}

// Looks only at options that show. The result is 0 if none of them counts, and each then has the
// width of its own text.
static int find_longest_menu(const std::vector<object_run>& runs) {
    int longest = 0;
    for (const object_run& run : runs) {
        if (run.object.kind != option_object) continue;
        const pnt_option& option = painted.sopt.at(run.object.number);
        // A translated option is measured by its other text, though the text drawn is still
        // `object_text`.
        const std::string text = convert_to_string(option.translated ? option.other_text : option.text);
        if (!is_concat(text)) longest = std::max(longest, text_columns(text));
    }
    return longest;
}

// 0 when each option is as wide as its text.
static int option_width(const std::vector<object_run>& runs) {
    // A positive size holds for all options, `own_button_sizes` leaves each its own, and the rest
    // follow the longest. A unit that isn't a menu gets 0.
    if (!(curr_scr->kind & menu_unit) || curr_scr->button_size == own_button_sizes) return 0;
    return curr_scr->button_size > 0 ? curr_scr->button_size : find_longest_menu(runs);
}

static void draw_text_object(const object_run& run, int width_of_options) {
    const std::string text = object_text(run.object);
    const int length = text_columns(text);
    // Read before the object itself is drawn, so it is what the background or an earlier object
    // left there.
    const char beneath = first_character_at(run.row, run.column);
    // Cut off at the canvas edge or by a button size, on top of something visible, or overlapping
    // another object.
    const bool highlighted = run.length < length || (beneath != 0 && beneath != ' ') || run.overlaid;
    const std::uint32_t own_look = conv_attr(painted.item(run.object).attributes);
    // Reverse is meant for highlighted objects only; the cases below replace it for plain ones.
    std::uint32_t look = attr_on ? own_look : di_fld_reverse;
    const bool plain = !attr_on && !highlighted;
    switch (run.object.kind) {
        case line_object: return draw_line(run, text, highlighted);
        case option_object:
            // May be wider than the run, since the cells of an option don't include the padding to
            // the longest.
            return draw_field(di_text_field, (plain ? di_fld_bold : look) | di_fld_left, run,
                              width_of_options > 0 ? width_of_options : length, text);
        case confirm_object:
            if (verbose && run.row == canvas_rows - 1) return;  // the status line is there
            if (plain) look = length_on ? data_look() : 0;
            return draw_text(look | di_fld_left, run.row, run.column, text);
        // What is left are prompts, which have no look of their own, so attributes leave them
        // plain.
        default: return draw_text(plain || attr_on ? 0 : look | di_fld_left, run.row, run.column, text);
    }
}

// --- fields and expressions ---

static std::string picture_of(canvas_cell object) {
    if (object.kind == expression_object) {
        const pnt_expr& item = painted.sexpr.at(object.number);
        return expandpic(item.desc, item.type, item.clauses.picture, picture_style::spelled_out);
    }
    const pnt_field& field = painted.sfld.at(object.number);
    // The description of the picture goes before that of the field, if there is one.
    return expandpic(field.picture_desc != 0 ? field.picture_desc : field.desc, field.type,
                     field.clauses.picture, picture_style::spelled_out);
}

static void draw_picture(const object_run& run) {
    const pnt_item& item = painted.item(run.object);
    const int width = object_length(run.object);
    // Cut to the object's width, so that a longer picture doesn't cover its neighbours.
    const std::string picture = upper_case(picture_of(run.object)).substr(0, width);
    const bool highlighted = follows_one_character(run.row, run.column) || run.length < width || run.overlaid;
    const std::uint32_t look = highlighted ? di_fld_reverse : 0;
    // With attributes on, their look replaces the highlighting.
    draw_text(attr_on ? conv_attr(item.attributes) | di_fld_left : look, run.row, run.column, picture);
    // Starts at 1, as the first entry has just been drawn. With two lines to an entry, the second
    // is two rows lower. Only the first one shows a field's picture; its repeats are underscores.
    for (int entry = 1; in_review_area(item) && entry < curr_scr->review_count; ++entry) {
        const int row = run.row + entry * curr_scr->lines_per_entry();
        if (row > last_row) break;
        if (run.object.kind == field_object)
            draw_text(di_fld_fixed_pitch, row, run.column, std::string(width, '_'));
        else
            draw_text(0, row, run.column, picture);
    }
}

// The look is chosen before anything is cleared, because `runs_into_neighbour` has to read what
// the display still holds.
static void draw_data(const object_run& run) {
    const int width = object_length(run.object);
    const bool is_field = run.object.kind == field_object;
    std::uint32_t look = is_field ? 0 : data_look();
    if (attr_on)
        look = conv_attr(painted.item(run.object).attributes);
    else if (runs_into_neighbour(run.row, run.column) || run.length < width || run.overlaid)
        look = di_fld_reverse | (is_field ? 0 : di_fld_left);
    // An empty field would not be seen at all on a terminal that draws no borders.
    if (is_field && look == 0 && !_draw_data_borders) look = di_fld_underline;
    // Takes away what the background or another object has in these cells, which would otherwise
    // be seen beside or through the data.
    disp_clear_area(full_win, run.row, run.column, 1, visible_width(run.column, width), di_clear_all);
    draw_field(is_field ? di_input_field : di_text_field, look, run, width, object_text(run.object));
}

// --- the review area ---

static bool is_review_column(const object_run& run) {
    return shows_data(run.object) && in_review_area(painted.item(run.object));
}

// One field for the whole area, across the unit's window, with a mark for each of its columns.
static void draw_review_area(const std::vector<object_run>& runs) {
    // Without a column that shows there is no area at all, whatever the unit's review count.
    const auto first = std::ranges::find_if(runs, is_review_column);
    if (first == runs.end()) return;
    const pnt_screen& unit = *curr_scr;
    int left = 0, end = display_width();
    // A unit without a window gets the whole width of the display. The corners may be in either
    // order, hence the minimum and maximum.
    if (unit.window_first.column > 0) {
        const auto [low, high] = std::minmax(unit.window_first.column, unit.window_last.column);
        // `left` is the first cell and `end` the one behind the last: columns 5 to 30 with an
        // origin of 0 give 4 and 30, so 26 cells.
        left = low + unit.origin_column - 1;
        end = std::min(high + unit.origin_column, end);
    }
    const int top = unit.first_detail_row + unit.origin_row - 1;
    // Entries that would go below the last row are cut off.
    const int rows = std::min(unit.review_count * unit.lines_per_entry(), last_row + 1 - top);
    di_field* const area =
        left < end ? define_field(di_review_area, full_win, 0, 0, rows, end - left, top, left) : nullptr;
    if (!area) return;
    // The marks are collected first and then stored with the area, so old ones have to go before
    // and the area is activated only after. They count from the left edge of the area, not of the
    // display.
    clear_rev_marks();
    for (const object_run& run : runs)
        if (is_review_column(run)) set_rev_mark(run.column - left, run.length);
    store_rev_marks(area);
    activate_field(area, {});
}

static void draw_review_column(const object_run& run) {
    // Drawn on top of the area. An underline shows where the column is, and reverse takes its
    // place where it overlaps another object.
    const std::uint32_t look = run.overlaid ? di_fld_reverse : di_fld_underline;
    draw_field(di_input_field, di_fld_permanent | look, run, run.length, object_text(run.object));
}

// --- the whole ---

void show_scr() {
    // The order matters: first what lies behind, then the review area and the boxes, and the
    // objects last, row by row from the left. Each object looks at what is beneath it and to its
    // left to decide whether it is highlighted.
    disp_clear(full_win);
    clrs = false;
    draw_background();
    const std::vector<object_run> runs = shown_objects(last_col);
    // With pictures shown, `draw_picture` writes out the entries itself and no area is needed.
    if (!show_pic) draw_review_area(runs);
    for (const box_outline& box : shown_boxes())
        if (box.left <= last_col) draw_box(box);
    // Worked out once from all runs, because an option's width can depend on the others.
    const int width_of_options = option_width(runs);
    for (const object_run& run : runs) {
        if (!shows_data(run.object))
            draw_text_object(run, width_of_options);
        else if (show_pic)
            draw_picture(run);
        else if (is_review_column(run))
            draw_review_column(run);
        else
            draw_data(run);
    }
    disp_refresh(full_win);
    recomm = remode = true;
}

void show_yx(int row, int column) {
    constexpr int before_last_column = 21;
    // Three digits each keep the text at 9 characters, as in "(005:012)", so a new position covers
    // the old one completely.
    disp_textf(full_win, 0, status_row(), view_last_col - before_last_column, "(%03d:%03d)", row, column);
}

}  // namespace painter::screen
