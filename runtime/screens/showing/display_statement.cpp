// DISPLAY: one value as a text at its place. In a batch run it goes to standard output.
#include <algorithm>
#include <cmath>

#include "display/text_width.h"
#include "lib/text.h"
#include "runtime/dispatch.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/grids/grid_export.h"
#include "runtime/screens/showing/display_item.h"
#include "runtime/statements/statements.h"

using rec = display_item_rec;

// Where a DISPLAY without a row or column goes, on the screen: behind the last one.
static double last_row = 1, next_column = 1;

// The place is one of the screen, not of the window. CLEAR calls this for items it only passes
// over, so that later items without a place of their own are found where DISPLAY would have put
// them.
void next_display_follows(double row, double column) {
    last_row = row;
    next_column = column;
}

// --- the item ---

display_item get_disp_print(op_link link) {
    display_item item;
    const std::uint8_t* const record = table_at(link);
    // A short record has fewer bytes than the image, and copying the full size would read past its
    // end. The fields it lacks stay 0, which counts as not given.
    std::copy_n(record, get(record, rec::flags) & rec::is_long ? rec::display_size : rec::short_size,
                item.image.begin());
    item.custom = find_disp_override(scr->customisation, link);
    if (!item.custom) return item;
    // An override of 0 or less keeps the program's operand. The others are written into the image,
    // so that row(), column() and the colours need not know of the customisation.
    const auto replace = [&](be24_at operand, int value) {
        if (value > 0) put(item.image.data(), operand, static_cast<std::uint32_t>(value));
    };
    replace(rec::row, item.custom->row);
    replace(rec::column, item.custom->col);
    replace(rec::scale, item.custom->scale);
    replace(rec::foreground, item.custom->foreground);
    replace(rec::background, item.custom->background);
    return item;
}

// Customised attributes replace the program's as a whole, except for in_section: that one tells
// whether the item belongs to a list's line, which a changed look must not alter.
int display_item::attributes() const {
    const int own = get(rec::flags);
    return custom && custom->attributes ? custom->attributes | (own & rec::in_section) : own;
}

int display_item::scale() const {
    return get_nexpr(get(rec::scale), 0);
}

shown_value display_item::value() const {
    return show_value({.chain = get(rec::value),
                       .picture = get(rec::mask),
                       .desc = get(rec::desc),
                       .type = type(),
                       .custom = custom});
}

const std::uint8_t* display_item::plain_value(op_code code) const {
    return only_operation(get(rec::value), code);
}

// The size that came with the value goes before the width in the record, and the text is measured
// only when both are 0.
int display_item::width(const shown_value& value) const {
    if (value.size != 0) return value.size;
    return get(rec::width) != 0 ? get(rec::width) : text_width(value.text);
}

// last_row is already a row of the screen and is returned as it is; passing it through screen_row
// would add the frame's offset a second time.
double display_item::row() const {
    if (get(rec::row) == 0) return last_row;
    const bool follows_line = has_review(scr->routine) && (get(rec::flags) & rec::in_section);
    return follows_line ? get_rev_row(scr->routine, get(rec::row)) : screen_row(get(rec::row));
}

double display_item::column() const {
    return get(rec::column) == 0 ? next_column : screen_column(get(rec::column));
}

// --- its layout ---

namespace {

// Starts with what the record says and is then adjusted by the cutting and aligning steps. While
// width is 0, used_width() measures the text anew, so stripping the text also narrows the item.
struct laid_out {
    std::string text;
    double width;  // 0: the text's
    int scale;
    window_place place = {};
    std::uint32_t flags = 0;

    double used_width() const { return width > 0 ? width : text_width(text); }
};

}  // namespace

// Nothing is drawn beyond the window's right edge, unless the text is placed by its end or scaled.
static void cut_to_window(laid_out& shown, field_desc desc) {
    // In a window 80 wide, a text 15 wide at column 70 has a space of 10 and is cut to that.
    const double space = scr->window->width - shown.place.column;
    if (shown.place.column < 0 || shown.used_width() < space || (shown.flags & di_fld_aligned) ||
        shown.scale != 0)
        return;
    // Without any space left the width stays, and draw() turns the item down unless the window has
    // the full-size style.
    if (space > 0) shown.width = space;
    // For a text the description is its length: with a space of 10 and a description of 6, the
    // width becomes 6.
    if (!is_numeric(desc) && desc != 0 && desc < shown.width) shown.width = desc;
}

// A label stands right-aligned before its field when it ends in a colon. A translated one keeps the place of
// the text that the program was written with.
static void align_text(laid_out& shown, const display_item& item) {
    // field_flags() has set di_fld_right for every label without an alignment, before the text was
    // known. Here it is kept for a colon and otherwise taken back, unless the attributes ask for
    // it.
    if (!is_label(shown.flags, di_fld_right)) return;
    const int whole = text_width(shown.text);
    if (!strip_trail(std::string_view(shown.text)).ends_with(':')) {
        if (!(item.attributes() & rec::right)) shown.flags &= ~di_fld_right;
        return;
    }
    // Blanks behind the colon would keep it away from the field. The width with them has been
    // measured above, for the clearing below.
    strip_trail(shown.text);
    if (prg->language && shown.width == 0 && item.plain_value(op_push_text)) {
        const int own = text_width(identify_item(nullptr, item.get(rec::value)).text);
        // If the program's text is 5 wide and the translation 7, the item still gets a width of 5.
        if (own != text_width(shown.text)) shown.width = own;
    }
    // The stripped text covers less than the whole one did, so older texts in the remaining
    // columns are cleared. With a set width the item covers its area anyway.
    if (text_width(shown.text) < whole && shown.width == 0 && !(shown.flags & di_fld_aligned) && !exporting())
        disp_clear_area_fp(scr->window, shown.place.row, shown.place.column, 1, whole, di_clear_texts, 0, 0);
}

// An alignment that was asked for stays. Otherwise di_fld_right, which may only come from the
// label rule, is removed first, since a date or time would end up both right-aligned and centred.
static void align_number(laid_out& shown, const display_item& item) {
    constexpr std::uint32_t placed = di_fld_aligned | di_fld_left | di_fld_centred;
    if ((shown.flags & placed) || (item.attributes() & rec::right)) return;
    shown.flags = (shown.flags & ~di_fld_right) | number_alignment(item.type());
}

// --- drawing ---

// In a grid a colour of 0 would leave the cell's as it is.
static colours colours_of(const display_item& item, std::uint32_t flags, bool for_grid) {
    colours look = first_colours(flags);
    const auto take = [&](be24_at place, std::uint16_t& colour) {
        // An operand of 0 means that no colour is given, and the review area's stays; an operand
        // whose value is 0 is a colour that was given.
        if (item.get(place) == 0) return;
        colour = colour_operand(item.get(place));
        if (colour == 0 && for_grid) colour = di_default_colour;
    };
    take(rec::foreground, look.foreground);
    take(rec::background, look.background);
    return look;
}

static void draw_in_grid(const display_item& item, const laid_out& shown) {
    if (exporting())
        return export_column(static_cast<int>(shown.place.column), shown.text, column_type::none, false);
    // The cell is told its field only when the value is that field alone; for an expression it
    // gets 0.
    const std::uint8_t* const field = item.plain_value(op_push_field);
    show_grid_cell(shown.place.column, shown.text, colours_of(item, shown.flags, true),
                   field ? get(field, op_push_field_operands::field) : 0);
}

static void draw(const display_item& item, const laid_out& shown) {
    if (exporting() || !fits_window(scr->window, shown.place) || shown.used_width() <= 0) return;
    const colours look = colours_of(item, shown.flags, false);
    disp_text_fp(scr->window, shown.flags, shown.place.row, shown.place.column, shown.text,
                 shown.used_width(), shown.scale, look.foreground, look.background);
    // Back from the window's columns, counted from 0, to the screen's, counted from 1: with the
    // window at 0, a start of 4 and a width of 10, the next item goes to column 15. An item that
    // isn't drawn doesn't move it.
    const double start = di_aligned_col(shown.flags, shown.place.column, shown.used_width());
    next_column = scr->window->col + start + shown.used_width() + 1;
}

void disp(op_link link, bool refresh) {
    const display_item item = get_disp_print(link);
    if (is_suppressed(item.custom)) return;
    shown_value value = item.value();
    const double row = item.row();
    if (row < 0) return;

    // Set only for an item that has a row now; a suppressed or hidden one leaves the place for the
    // next DISPLAY alone.
    last_row = row;
    laid_out shown{.text = std::move(value.text),
                   .width = static_cast<double>(value.size ? value.size : item.get(rec::width)),
                   .scale = item.scale(),
                   .place = in_window(row, std::trunc(item.column())),
                   .flags = field_flags(item.attributes(), false, row)};
    // The item's own description limits the width here, while the value's description below
    // decides between number and text. Cutting comes first because align_text() treats a width of
    // 0 as not set.
    cut_to_window(shown, item.get(rec::desc));
    if (is_numeric(value.desc))
        align_number(shown, item);
    else
        align_text(shown, item);
    renew_title(item, link);
    if (in_grid(row))
        draw_in_grid(item, shown);
    else
        draw(item, shown);
    if (!exporting()) {
        if (item.get(rec::flags) & rec::bell) disp_beep();
        if (refresh) refresh_window();
    }
}
