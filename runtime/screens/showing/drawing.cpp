#include "runtime/screens/showing/drawing.h"

#include <algorithm>
#include <cmath>

#include "display/client/client_info.h"
#include "runtime/dispatch.h"

void refresh_window() {
    disp_refresh(scr->window);
    if (scr->has_modes()) disp_flush();
}

// --- places ---

// A procedure that a list's DETAIL calls draws in the current line, too. It may be a library's: each frame
// has its own program's table.
static double rows_above_line(double row) {
    const auto is_procedure = [](const scr_frame& frame) {
        return (get(frame.record(), screen_rec::s_flags) & screen_rec::kind) == screen_rec::procedure;
    };
    const scr_frame* frame = scr;
    while (is_procedure(*frame) && frame->caller && frame->caller->window == frame->window)
        frame = frame->caller;
    if (frame == scr || di_drawing_for <= frame->drawn_before) return 0;
    const std::uint8_t* const list = frame->record();
    const int first = get(list, screen_rec::s_base),
              per_line = std::max<int>(get(list, screen_rec::s_lines), 1);
    const bool is_list = (get(list, screen_rec::s_review) & screen_rec::has_review) != 0;
    return is_list && row >= first && row < first + per_line ? frame->review_line * per_line : 0;
}

double screen_row(std::uint32_t operand) {
    const double row = row_col_fp(operand);
    return row + scr->row + rows_above_line(row);
}

double screen_column(std::uint32_t operand) {
    return row_col_fp(operand) + scr->column;
}

window_place in_window(double screen_row, double screen_column) {
    return {screen_row - scr->window->row - 1, screen_column - scr->window->col - 1};
}

bool fits_window(const di_window* window, window_place place) {
    if (place.row < 0 || place.column < 0) return false;
    return (window->style & di_win_full_size) || (place.column < window->width && place.row < window->height);
}

window_area between_corners(window_place one, window_place other) {
    return {std::min(one.row, other.row), std::min(one.column, other.column),
            std::fabs(one.row - other.row) + 1, std::fabs(one.column - other.column) + 1};
}

di_field* data_field_at(window_place place, di_field_type type) {
    if (place.row < 0 || place.column < 0) return nullptr;
    di_field* const field = find_field_fp(scr->window, type, 0, place.row, place.column, 0, 0, 0);
    return field || type == di_input_field ? field : data_field_at(place, di_input_field);
}

// --- colours and flags ---

std::uint16_t colour_operand(std::uint32_t operand) {
    return static_cast<std::uint16_t>(get_nexpr(operand, 0));
}

colours first_colours(std::uint32_t field_flags) {
    if (!(field_flags & di_fld_permanent)) return {};
    return {colour_operand(get(scr->record(), screen_rec::s_rcolour)),
            colour_operand(get(scr->record(), screen_rec::s_rbackground))};
}

void set_colours(di_field* field, colours wanted) {
    if (field->foreground == wanted.foreground && field->background == wanted.background) return;
    if (!is_on_client(field)) {
        field->foreground = wanted.foreground;
        field->background = wanted.background;
        return;
    }
    update_field_ex(field, 0, 0, -1, -1, wanted.foreground ? wanted.foreground : di_default_colour,
                    wanted.background ? wanted.background : di_default_colour, {});
}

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

bool is_label(std::uint32_t flags, std::uint32_t alignment) {
    constexpr std::uint32_t telling = di_fld_left | di_fld_right | di_fld_centred | di_fld_blink |
                                      di_fld_reverse | di_fld_dim | di_fld_flat_frame;
    return (flags & telling) == (di_fld_dim | alignment);
}

static std::uint32_t alignment_flags(int attributes) {
    constexpr int at_the_column = look::right_coordinate & ~look::right;
    const int side = attributes & look::left;
    if (side == 0) return 0;
    if (side == look::left) return di_fld_left;
    return (side == look::right ? di_fld_right : di_fld_centred) |
           (attributes & at_the_column ? di_fld_aligned : 0);
}

// Data stands in a frame, except in the lines of a review area.
static bool is_framed(int attributes, bool on_review_line) {
    if (on_review_line) return false;
    if (attributes & (look::prompt | look::data)) return (attributes & look::data) != 0;
    return (attributes & look::in_section) && !(attributes & look::dim);
}

std::uint32_t conv_disp_attr(int attributes, int review_flags, bool for_accept, bool in_review_area) {
    static constexpr struct {
        int attribute;
        std::uint32_t flag;
        bool of_inputs;
    } styles[] = {{look::bold, di_fld_bold, true},           {look::dim, di_fld_dim, true},
                  {look::inverse, di_fld_reverse, true},     {look::fixed_width, di_fld_fixed_pitch, true},
                  {look::italic, di_fld_italic, true},       {look::blink, di_fld_blink, false},
                  {look::underline, di_fld_underline, false}};
    const bool on_review_line =
        (review_flags & screen_rec::has_review) && (attributes & look::in_section) && in_review_area;
    std::uint32_t flags = alignment_flags(attributes) | (on_review_line ? di_fld_permanent : 0);
    for (const auto& style : styles)
        if ((attributes & style.attribute) && (style.of_inputs || !for_accept)) flags |= style.flag;
    if (for_accept) return flags;
    if (is_framed(attributes, on_review_line)) flags |= data_frame();
    return is_label(flags, 0) ? flags | di_fld_right : flags;
}

std::uint32_t field_flags(int attributes, bool for_accept, double screen_row) {
    return conv_disp_attr(attributes, get(scr->record(), screen_rec::s_review), for_accept,
                          in_rev_area(screen_row));
}
