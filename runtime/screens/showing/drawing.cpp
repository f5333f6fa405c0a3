/*
 * Turns the operands and attributes of screen items into places, colours and flags of window
 * fields. A place takes two steps: screen_row() and screen_column() add the running frame's offset
 * and count from 1, then in_window() subtracts the window's and counts from 0. For a routine
 * called from a list's line, the callers are followed up to the list, and its rows move to the
 * current line. Results depend on scr, so they hold only while that frame runs. The setters for
 * existing fields send just what differs.
 */
#include "runtime/screens/showing/drawing.h"

#include <algorithm>
#include <cmath>

#include "display/client/client_info.h"
#include "runtime/dispatch.h"
#include "runtime/screens/modes/modes.h"

void refresh_window() {
    disp_refresh(scr->window);
    if (scr->has_modes()) disp_flush();
}

// --- places ---

// A procedure, or a screen that is shown or runs in its caller's mode: part of the caller's record. It may be
// a library's: each frame has its own program's table.
static bool continues_record(const scr_frame& frame) {
    // A routine in a window of its own starts afresh, whatever its kind. This also ends the walk
    // up the callers at a frame that has none.
    if (!frame.caller || frame.caller->window != frame.window) return false;
    const int kind = get(frame.record(), screen_rec::s_flags) & screen_rec::kind;
    if (kind == screen_rec::procedure) return true;
    if (kind != screen_rec::screen || get(frame.record(), screen_rec::s_review) & screen_rec::has_review)
        return false;
    const mode_entry* const mode = frame_with_mode(*frame.caller).mode;
    // A screen with no modes of its own, or with just the one its caller is in, continues the
    // record; one that offers two modes doesn't.
    return frame.own_modes.empty() ||
           (frame.own_modes.size() == 1 && mode && mode->mode == frame.own_modes.front().mode);
}

namespace {

// The rows of a list, without those of its frame.
struct list_rows {
    // The defaults below read frame, so it has to stay the first member.
    const scr_frame* frame;
    int first = get(frame->record(), screen_rec::s_base);
    // At least 1, as a line of 0 rows would contain no row at all in the tests below.
    int per_line = std::max<int>(get(frame->record(), screen_rec::s_lines), 1);
};

}  // namespace

// Of the list whose DETAIL has called the running routine.
static std::optional<list_rows> rows_of_calling_list() {
    const scr_frame* frame = scr;
    while (continues_record(*frame)) frame = frame->caller;
    const bool is_list = get(frame->record(), screen_rec::s_review) & screen_rec::has_review;
    // When the walk ends where it began, no list has called the running routine; a list's own rows
    // are placed by get_rev_row() instead.
    if (frame == scr || !is_list || di_drawing_for <= frame->drawn_before) return {};
    return list_rows{frame};
}

// What such a routine draws at the list's first line belongs to the current one.
static double rows_above_line(double row) {
    // With a first row of 5, 2 rows per line and review_line 3, row 6 moves down by 6 to 12, while
    // row 8 lies outside the first line and stays.
    const auto list = rows_of_calling_list();
    const bool is_in_line = list && row >= list->first && row < list->first + list->per_line;
    return is_in_line ? list->frame->review_line * list->per_line : 0;
}

// The row just above the list's first line, or nothing for a row outside a list; field_flags()
// uses only whether there is one. With the first line at 5 and the frame's offset 2, rows from 7
// on give 6.
std::optional<double> heading_row(double row) {
    if (in_rev_area(row)) return screen_row(get(scr->record(), screen_rec::s_base)) - 1;
    const auto list = rows_of_calling_list();
    if (!list) return {};
    const double top = list->first + list->frame->row;
    const int lines = get(list->frame->record(), screen_rec::s_occurs);
    return row >= top && row < top + lines * list->per_line ? std::optional(top - 1) : std::nullopt;
}

// The shift is found from the row before scr->row is added, because it is compared with the list's
// base, an operand without offset too.
double screen_row(std::uint32_t operand) {
    const double row = row_col_fp(operand);
    return row + scr->row + rows_above_line(row);
}

double screen_column(std::uint32_t operand) {
    return row_col_fp(operand) + scr->column;
}

// With the window at row 4, screen row 5 becomes row 0. A place above or left of the window comes
// out negative, which the users of the result have to test.
window_place in_window(double screen_row, double screen_column) {
    return {screen_row - scr->window->row - 1, screen_column - scr->window->col - 1};
}

// A full-size window takes any place that isn't negative, even beyond its width and height.
bool fits_window(const di_window* window, window_place place) {
    if (place.row < 0 || place.column < 0) return false;
    return (window->style & di_win_full_size) || (place.column < window->width && place.row < window->height);
}

// Both corners belong to the area, in either order: rows 3 and 7 give a height of 5.
window_area between_corners(window_place one, window_place other) {
    return {std::min(one.row, other.row), std::min(one.column, other.column),
            std::fabs(one.row - other.row) + 1, std::fabs(one.column - other.column) + 1};
}

// Falls back to an input field at the same place when the wanted type isn't there. The search for
// an input field itself doesn't recurse again, which ends it.
di_field* data_field_at(window_place place, di_field_type type) {
    if (place.row < 0 || place.column < 0) return nullptr;
    di_field* const field = find_field_fp(scr->window, type, 0, place.row, place.column, 0, 0, 0);
    return field || type == di_input_field ? field : data_field_at(place, di_input_field);
}

// --- colours and flags ---

std::uint16_t colour_operand(std::uint32_t operand) {
    return static_cast<std::uint16_t>(get_nexpr(operand, 0));
}

// di_fld_permanent marks the items in a list's lines, and only these start with the review area's
// colours.
colours first_colours(std::uint32_t field_flags) {
    if (!(field_flags & di_fld_permanent)) return {};
    return {colour_operand(get(scr->record(), screen_rec::s_rcolour)),
            colour_operand(get(scr->record(), screen_rec::s_rbackground))};
}

void set_colours(di_field* field, colours wanted) {
    if (field->foreground == wanted.foreground && field->background == wanted.background) return;
    // A field not yet on the client just remembers its colours. For one that is there, 0 is sent
    // as the default colour, so that an earlier colour is taken back.
    if (!is_on_client(field)) {
        field->foreground = wanted.foreground;
        field->background = wanted.background;
        return;
    }
    update_field_ex(field, 0, 0, -1, -1, wanted.foreground ? wanted.foreground : di_default_colour,
                    wanted.background ? wanted.background : di_default_colour, {});
}

// Bits outside `which` stay. If a chosen control is to be only disabled, the first call clears
// di_fld_chosen and the second sets di_fld_disabled; without a difference nothing is called.
void set_field_flags(di_field* field, std::uint32_t which, std::uint32_t wanted) {
    const std::uint32_t changed = (field->flags ^ wanted) & which;
    if (changed & ~wanted) update_field(field, di_upd_clear_bits, changed & ~wanted, -1, -1, {});
    if (changed & wanted) update_field(field, 0, changed & wanted, -1, -1, {});
}

// --- attributes ---

using look = display_item_rec;

std::uint32_t data_frame() {
    return di_3d_static ? di_fld_3d_frame : di_fld_flat_frame;
}

std::uint32_t number_alignment(column_type type) {
    return is_moment(type) ? di_fld_centred : di_fld_right;
}

// A label is dim and has exactly the given alignment, with 0 for none. Bold, italic and underline
// don't matter.
bool is_label(std::uint32_t flags, std::uint32_t alignment) {
    constexpr std::uint32_t telling = di_fld_left | di_fld_right | di_fld_centred | di_fld_blink |
                                      di_fld_reverse | di_fld_dim | di_fld_flat_frame;
    return (flags & telling) == (di_fld_dim | alignment);
}

static std::uint32_t alignment_flags(int attributes) {
    constexpr int at_the_column = look::right_coordinate & ~look::right;
    // look::left also serves as the mask, as its bits include right's. So it is compared as a
    // whole before the others.
    const int side = attributes & look::left;
    if (side == 0) return 0;
    if (side == look::left) return di_fld_left;
    return (side == look::right ? di_fld_right : di_fld_centred) |
           (attributes & at_the_column ? di_fld_aligned : 0);
}

// Data stands in a frame, except in the lines of a review area.
static bool is_framed(int attributes, bool on_review_line) {
    if (on_review_line) return false;
    // An explicit prompt or data attribute decides, and data wins if both are set. Without either,
    // what stands in the section and isn't dim counts as data.
    if (attributes & (look::prompt | look::data)) return (attributes & look::data) != 0;
    return (attributes & look::in_section) && !(attributes & look::dim);
}

std::uint32_t field_flags(int attributes, bool for_accept, double screen_row) {
    static constexpr struct {
        int attribute;
        std::uint32_t flag;
        bool of_inputs;
    } styles[] = {{look::bold, di_fld_bold, true},           {look::dim, di_fld_dim, true},
                  {look::inverse, di_fld_reverse, true},     {look::fixed_width, di_fld_fixed_pitch, true},
                  {look::italic, di_fld_italic, true},       {look::blink, di_fld_blink, false},
                  {look::underline, di_fld_underline, false}};
    const bool on_review_line = (attributes & look::in_section) && heading_row(screen_row);
    std::uint32_t flags = alignment_flags(attributes) | (on_review_line ? di_fld_permanent : 0);
    for (const auto& style : styles)
        if ((attributes & style.attribute) && (style.of_inputs || !for_accept)) flags |= style.flag;
    if (for_accept) return flags;
    // The frame comes before the label test, because a flat frame keeps an item from being a
    // label. The right alignment added last is provisional: align_text() drops it when the text
    // has no colon.
    if (is_framed(attributes, on_review_line)) flags |= data_frame();
    return is_label(flags, 0) ? flags | di_fld_right : flags;
}
