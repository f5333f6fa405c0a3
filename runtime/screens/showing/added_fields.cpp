// The fields, texts and boxes that a customisation adds to a screen.
#include "display/text_width.h"
#include "display/widgets/review_list.h"
#include "lib/values/pictures.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/field_addressing.h"
#include "runtime/screens/custom/triggers.h"
#include "runtime/screens/grids/grid_export.h"
#include "runtime/screens/showing/drawing.h"

constexpr std::size_t longest_text = 511;

namespace {

// A value ready to be drawn: the text is already formatted, while the descriptor and type still
// decide its alignment and its grid column.
struct added_value {
    std::string text;
    field_desc desc;
    column_type type = column_type::alpha;
    int width = 0;  // 0: the text's

    int used_width() const { return width > 0 ? width : text_width(text); }
};

}  // namespace

// A size of 0 when it has none that can be used.
static picture_form picture_of(const cust_entry& entry) {
    picture_form form;
    // When the picture can't be parsed, whatever the attempt left in form is dropped, so callers
    // need only test the size.
    return !entry.picture.empty() && picture(entry.picture, form) >= 0 ? form : picture_form{};
}

// A numeric picture is ignored for text. With a text picture of size 5, "ABCDEFG" becomes "ABCDE",
// and "AB" still takes up a width of 5. Without one, the text is cut at longest_text and its own
// width counts.
static added_value text_value(std::string_view text, const picture_form& form) {
    const int width = is_numeric(form.desc) ? 0 : form.size;
    text = text.substr(0, width > 0 ? width : longest_text);
    const int length = static_cast<int>(text.size());
    return {.text = fmt_alpha(text, length), .desc = static_cast<field_desc>(length), .width = width};
}

// Without a numeric picture the number is formatted by its own descriptor and is as wide as its
// text. With one, the picture's descriptor, size and any edit mask take over.
static added_value number_value(double number, field_desc desc, column_type type, const picture_form& form) {
    if (form.size == 0 || !is_numeric(form.desc)) return {fmt_val(number, desc, type), desc, type};
    return {form.edit_mask.empty() ? fmt_val(number, form.desc, type)
                                   : fmt_numed_ex(number, form.desc, form.edit_mask, type),
            form.desc, type, form.size};
}

// An unknown name or a field without storage gives no value at all, so show_added_field leaves the
// place untouched instead of blanking it.
static std::optional<added_value> value_of_field(const cust_entry& entry) {
    const named_field named = find_field_by_name(entry.name);
    const std::uint8_t* const storage = named ? named.storage() : nullptr;
    if (!storage) return std::nullopt;
    const field_desc desc = descriptor(named.field);
    if (!is_numeric(desc)) return text_value(text_view(storage, desc), picture_of(entry));
    double number = 0;
    get_val(storage, desc, number);
    return number_value(number, desc, type_letter(named.field), picture_of(entry));
}

// The trigger is a program of its own, so it runs only where its answer is shown.
static added_value value_of_trigger(scr_cust* screen, const cust_entry& entry, bool run) {
    constexpr int usual_width = 10;
    const picture_form form = picture_of(entry);
    std::string text;
    if (run) call_trigger(screen, trigger_display, {}, {}, entry.tag, &text, longest_text);
    double number = 0;
    field_desc desc;
    // The answer is text, and is formatted as a number only if the picture is numeric and the
    // whole conversion succeeds. With such a picture "12.5" goes through number_value, while an
    // answer like "n/a" is shown as it stands.
    if (is_numeric(form.desc) && !text.empty() && get_num(text, number, desc) == 0)
        return number_value(number, desc, column_type::numeric, form);
    added_value value = text_value(text, form);
    // Blanks and review marks need a width although the trigger hasn't run: the picture's size, or
    // 10 without a usable picture.
    if (text.empty()) value.width = form.size > 0 ? form.size : usual_width;
    return value;
}

// A field name comes before a fixed text, and that before a trigger. A name that can't be resolved
// doesn't fall back to the other two. The trigger runs in the prompts part for a prompt and in the
// data part for other entries; elsewhere its value is empty but has a width.
static std::optional<added_value> value_of(scr_cust* screen, const cust_entry& entry, added_part part) {
    if (!entry.name.empty()) return value_of_field(entry);
    if (entry.text) return text_value(*entry.text, picture_of(entry));
    if (!(entry.flags & trigger_display) || entry.tag == 0) return std::nullopt;
    const bool is_prompt = (entry.attributes & display_item_rec::prompt) != 0;
    return value_of_trigger(screen, entry, part == (is_prompt ? added_prompts : added_data));
}

// The prompts part supplies the column headings, and the data and blanks parts the cells. An
// export writes nothing for blanks.
static void draw_in_grid(const cust_entry& entry, const added_value& value, const column_form& form,
                         added_part part) {
    if (part == added_review_marks) return;
    if (exporting()) {
        const bool right = (form.flags & di_fld_right) != 0;
        const int column = static_cast<int>(form.column);
        if (part == added_prompts) export_column(column, entry.title.value_or(""), form.type, right);
        if (part == added_data) export_column(column, value.text, column_type::none, right);
    } else if (part == added_prompts) {
        grid_column(entry.title ? di_text(*entry.title) : di_text(), form);
    } else {
        // belongs_to keeps an untitled data entry out of the prompts part, so its column has not
        // been set up there and must be before the cell is shown.
        if (!entry.title) grid_column({}, form);
        show_grid_cell(form.column, value.text, {entry.foreground, entry.background});
    }
}

static void show_added_field(scr_cust* screen, const cust_entry& entry, added_part part) {
    const bool is_data = part != added_prompts;
    const auto row_operand = static_cast<std::uint32_t>(entry.row);
    // A negative row means that there is nowhere to draw. It is tested before value_of, so no
    // trigger is run for such an entry.
    const double row = is_data ? get_rev_row(scr->routine, row_operand) : screen_row(row_operand);
    std::optional<added_value> value = row < 0 ? std::nullopt : value_of(screen, entry, part);
    if (!value) return;
    // Taken before blanks clear the text, as the width may have to be measured from it.
    const int width = value->used_width();
    if (part == added_blanks) value->text.clear();
    const window_place place = in_window(row, entry.col + scr->column);
    std::uint32_t flags =
        field_flags(entry.attributes | (is_data ? display_item_rec::in_section : 0), false, row);
    // The value's type decides the alignment of a number, so the bit that came from the entry's
    // attributes is removed first.
    if (is_numeric(value->desc))
        flags = (flags & ~di_fld_right) | number_alignment(value->type) |
                (value->type == column_type::date ? di_fld_date : 0);

    // The order matters: a grid handles its own export, so it comes before the test that drops
    // everything else while exporting. Marks come before the test for empty text, because a
    // trigger's value is empty in that part and must still be marked.
    if (in_grid(row)) {
        const column_form form{
            .column = place.column, .type = value->type, .flags = flags, .desc = value->desc, .width = width};
        draw_in_grid(entry, *value, form, part);
    } else if (exporting()) {
        return;
    } else if (part == added_review_marks) {
        if (in_rev_area(row)) set_rev_mark(static_cast<int>(place.column), width);
    } else if (value->text.empty()) {
        // An empty value clears the field at this place; nothing new is drawn.
        update_field(data_field_at(place, di_text_field), 0, 0, -1, -1, "");
    } else if (fits_window(scr->window, place)) {
        disp_text_fp(scr->window, flags, place.row, place.column, value->text, width, entry.scale,
                     entry.foreground, entry.background);
    }
}

// For a box, orig_row and orig_col are the top left corner and row and col the bottom right. All
// four must be above 0, and they are moved by the frame's origin: orig_row 3 in a frame at row 2
// gives 5.
static void draw_added_box(const cust_entry& entry) {
    if (entry.orig_row <= 0 || entry.orig_col <= 0 || entry.row <= 0 || entry.col <= 0 ||
        is_suppressed(&entry))
        return;
    const auto at = [](int position, int origin) { return static_cast<double>(position + origin); };
    do_draw_box(scr->window, {.title = entry.title.value_or(""),
                              .top = at(entry.orig_row, scr->row),
                              .bottom = at(entry.row, scr->row),
                              .left = at(entry.orig_col, scr->column),
                              .right = at(entry.col, scr->column),
                              .look = {entry.foreground, entry.background},
                              .even_if_suppressed = true});
}

// A titled entry that isn't a prompt takes part twice: in the prompts part for its title, and in
// the other parts for its value. A prompt belongs to the prompts part alone.
static bool belongs_to(const cust_entry& entry, added_part part) {
    if (entry.type != cust_accept && entry.type != cust_display) return false;
    if (!(entry.flags & cust_added) || is_suppressed(&entry) || entry.row <= 0 || entry.col <= 0)
        return false;
    const bool is_prompt = (entry.attributes & display_item_rec::prompt) != 0;
    return part == added_prompts ? is_prompt || entry.title : !is_prompt;
}

// Meant to be called once for each part. Boxes are drawn with the prompts, so the later parts
// don't repeat them, and the window is refreshed once after all entries.
void show_added_fields(scr_cust* screen, added_part part) {
    if (!screen) return;
    for (const cust_entry& entry : screen->entries) {
        if (belongs_to(entry, part)) show_added_field(screen, entry, part);
        if (entry.type == cust_box && part == added_prompts && !exporting()) draw_added_box(entry);
    }
    if (!exporting()) refresh_window();
}
