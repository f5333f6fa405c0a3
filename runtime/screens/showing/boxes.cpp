// BOX, BOX-CHARACTER and DISPLAY BITMAP.
#include <algorithm>

#include "display/character/character.h"
#include "display/client/client_info.h"
#include "lib/program_hooks.h"
#include "runtime/dispatch.h"
#include "runtime/screens/screens.h"
#include "runtime/screens/showing/drawing.h"
#include "runtime/screens/shown_values.h"

// Takes corners counted from 1 on the display and turns them into places counted from 0 in the
// window. A top of 0 is a special case that is passed on as zeros, before any conversion and
// without looking for an override.
void do_draw_box(di_window* window, const box_form& box) {
    if (_batched) return;
    const std::uint32_t style = (box.flags & box_rec::is_double ? di_fld_double_line : 0) |
                                (box.flags & box_rec::absolute ? di_fld_absolute : 0);
    if (box.top == 0) return disp_box_ex(window, box.title, style, 0, 0, 0, 0);
    const auto corner = [&](double row, double column) {
        // In a window at row 2, row 5 becomes 2. Row 2 would become -1 and is held at 0, so a box
        // that starts above or left of the window is drawn from its edge.
        return window_place{std::max(row - window->row - 1, 0.0), std::max(column - window->col - 1, 0.0)};
    };
    const window_area area = between_corners(corner(box.top, box.left), corner(box.bottom, box.right));
    // The override is looked up by the display position, converted back from the area: 2 in a
    // window at row 2 is row 5 again. A corner that was held at the edge is therefore looked up at
    // the edge.
    const cust_entry* const custom =
        find_box_override(scr->customisation, static_cast<int>(area.row) + window->row + 1,
                          static_cast<int>(area.column) + window->col + 1);
    // An added box has had its own suppression tested by draw_added_box, and sets
    // even_if_suppressed so that an override found at the same position can't hide it.
    if (is_suppressed(custom) && !box.even_if_suppressed) return;
    // The customised title comes first, then the customised text, then the box's own title.
    const std::string title = custom ? custom->title.value_or(custom->text.value_or(box.title)) : box.title;
    disp_box_fp(window, title, style, area.row, area.column, area.height, area.width, box.look.foreground,
                box.look.background);
}

static box_form box_of_record(const std::uint8_t* record, int flags) {
    constexpr field_desc longest_title = 299;
    box_form box{.top = screen_row(get(record, box_rec::top)),
                 .bottom = screen_row(get(record, box_rec::bottom)),
                 .left = screen_column(get(record, box_rec::left)),
                 .right = screen_column(get(record, box_rec::right)),
                 .flags = flags};
    // The conversion to a display row may have changed a recorded 0, and do_draw_box recognises
    // its special case only by an exact 0.
    if (get(record, box_rec::top) == 0) box.top = 0;
    box.look.foreground = colour_operand(get(record, box_rec::foreground));
    // The background operand is evaluated only when the flag says that there is one.
    if (flags & box_rec::has_background)
        box.look.background = colour_operand(get(record, box_rec::background));
    if (const op_link title = get(record, box_rec::title))
        box.title = show_value({.chain = title,
                                .picture = 0,
                                .desc = 0,
                                .type = column_type::numeric,
                                .longest = longest_title})
                        .text;
    return box;
}

void box_statement(const std::uint8_t* op, bool refresh) {
    if (exporting() || _batched) return;
    const int flags = get(op, op_box_operands::flags);
    const op_link record = get(op, op_box_operands::box);
    // Holds for this statement only: box_no_cross must be set while do_draw_box runs, and gets its
    // old value back on return.
    const scoped_value ends(box_no_cross, (flags & box_rec::no_cross) != 0);
    do_draw_box(scr->window, record ? box_of_record(table_at(record), flags)
                                    : box_form{.flags = flags & box_rec::is_double});
    if (refresh) disp_refresh(scr->window);
}

void box_character_statement(const std::uint8_t* op, bool refresh) {
    using statement = op_box_character_operands;
    if (exporting() || _batched || !scr->window->body) return;  // the workstation client has no such cells
    const window_place place =
        in_window(screen_row(get(op, statement::row)), screen_column(get(op, statement::column)));
    di_curses_box_char(scr->window->body, static_cast<int>(place.row), static_cast<int>(place.column),
                       get_nexpr(get(op, statement::character), -1));
    if (refresh) disp_refresh(scr->window);
}

static window_place corner_of(op_link corner) {
    return in_window(screen_row(table_get(corner, coord_rec::row)),
                     screen_column(table_get(corner, coord_rec::column)));
}

// The text is cut to 259 characters. It is kept if identify_item has a text for the chain, or
// failing that if di_may_name_picture accepts it; otherwise the name is empty.
std::string bitmap_name(op_link chain) {
    constexpr std::size_t longest = 259;
    const std::string name(chain_text(chain).substr(0, longest));
    return !identify_item(nullptr, chain).text.empty() || di_may_name_picture(name) ? name : "";
}

void disp_bitmap(op_link from, op_link to, op_link file, int options) {
    using statement = op_area_operands;
    if (exporting() || _batched) return;
    const window_place first = corner_of(from);
    // Without a second corner the first one serves as both.
    window_area area = between_corners(first, to ? corner_of(to) : first);
    if (to && (options & statement::absolute)) {
        area.height -= 1;
        area.width -= 1;
    }
    const std::string name = bitmap_name(file);
    // A bitmap already at this corner is removed first, so that running the statement again
    // replaces the picture and doesn't stack fields. This happens even when the new name is empty.
    destroy_field(find_field_fp(scr->window, di_bitmap_field, 0, area.row, area.column, 0, 0, 0));
    const std::uint32_t flags = (options & statement::behind ? di_fld_background_bitmap : 0) |
                                (options & statement::no_aspect_ratio ? di_fld_stretched : 0);
    di_field* const field = define_field_fp(di_bitmap_field, scr->window, 0, flags, area.height, area.width,
                                            area.row, area.column);
    if (!field) return;
    // The image is put into the field before it is activated, and the flush then sends out the
    // result at once.
    field->images = {di_load_bitmap(name, name, 0)};
    activate_field(field, {});
    disp_flush();
}
