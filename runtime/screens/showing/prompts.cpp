// The prompts of fields and displays: labels beside them, headings above a review area, or the headings of a
// data grid's columns.
#include <algorithm>
#include <memory>
#include <utility>

#include "display/client/client_info.h"
#include "display/text_width.h"
#include "runtime/dispatch.h"
#include "runtime/field_addressing.h"
#include "runtime/program/table_access.h"
#include "runtime/screens/entry/field_input.h"
#include "runtime/screens/grids/grid_export.h"
#include "runtime/screens/showing/display_item.h"
#include "runtime/screens/steps/labels.h"
#include "runtime/select/select.h"

namespace {

// Gathered by the two label_of functions before it is decided whether the label becomes a text, a
// grid column or part of a control. Without a text, draw returns at once.
struct prompt {
    std::optional<std::string> text;
    window_place field;                     // where its value stands
    std::optional<window_place> own_place;  // none: beside or above that
    std::optional<double> heading;          // its row, for a list
    // In percent; 0 counts as 100. At 150, ten characters take up fifteen columns.
    int scale = 0;
};

struct drawn_title {
    op_link of;  // an ACCEPT, or the item of a DISPLAY
    std::string text;
    window_place field, place;
    // In columns of the window, after scaling. 0 stands for a title that is remembered but not
    // drawn, for lack of room or of a place.
    double length;
    std::uint32_t drawing;    // di_drawing_for then
    bool is_in_sight = true;  // no other title has taken its place
};

}  // namespace

// Titles are drawn before the DETAIL has run. Which of two fields comes at one place, where a field below a
// loop stands and what a title makes of the record shows only with the field.
struct drawn_titles {
    std::vector<drawn_title> list;
};

// Searches by the operation or display item and not by place, so a field that has moved still
// finds its old label. The pointer goes into the vector and may not outlive the next title added.
static drawn_title* last_title(op_link of) {
    if (!scr->titles) return nullptr;
    const auto at = std::ranges::find(scr->titles->list, of, &drawn_title::of);
    return at == scr->titles->list.end() ? nullptr : &*at;
}

static bool is_same(window_place one, window_place other) {
    return one.row == other.row && one.column == other.column;
}

// Marks the title as out of sight and clears its area just once. A second call finds the flag
// false, and so can't wipe out what has been drawn there since.
static void clear(drawn_title& title) {
    if (std::exchange(title.is_in_sight, false) && title.length > 0)
        disp_clear_area_fp(scr->window, title.place.row, title.place.column, 1, title.length, di_clear_texts,
                           0, 0);
}

// Clears what the title replaces: itself as it was, and those of other fields at the same place. Gives the
// title that is to be drawn, or null when it stands there.
static const drawn_title* make_room(drawn_title title, bool unless_there) {
    if (!scr->titles) scr->titles = std::make_shared<drawn_titles>();
    std::vector<drawn_title>& titles = scr->titles->list;
    drawn_title* last = last_title(title.of);
    if (last) {
        const bool stays = last->text == title.text && is_same(last->place, title.place);
        if (stays && last->is_in_sight && unless_there) return nullptr;
        // The old text goes before *last is overwritten, since clear takes the place and length
        // from there.
        if (!stays) clear(*last);
        // The title keeps the number of its first drawing. With that of the record that renews it,
        // it would count among the record's drawings, which remove_other_records takes away later.
        title.drawing = last->drawing;
        *last = title;
    } else {
        last = &titles.emplace_back(title);
    }
    // Just the row of the titles is compared, as their columns depend on their lengths: before a
    // field at column 20, "Item" starts at 15 and "Quantity" at 11. If the first field is renewed
    // later, its title is out of sight and so is drawn again, and the other one goes.
    for (drawn_title& other : titles)
        if (last->length > 0 && &other != last && is_same(other.field, title.field) &&
            other.place.row == title.place.row)
            clear(other);
    return last;
}

// No text differs from an empty one: an empty text still reaches make_room and clears an older
// title, whereas without a text draw returns before that.
static std::optional<std::string> compiled_text(op_link operand) {
    return operand ? std::optional(eval_text(operand)) : std::nullopt;
}

static std::optional<window_place> own_place(std::uint32_t row, std::uint32_t column,
                                             const cust_entry* custom) {
    // A customised place counts when both numbers are above 0: title_row 3 with title_col 0 leaves
    // the compiled pair in force.
    if (custom && custom->title_row > 0 && custom->title_col > 0) {
        row = static_cast<std::uint32_t>(custom->title_row);
        column = static_cast<std::uint32_t>(custom->title_col);
    }
    if (row == 0) return std::nullopt;
    return in_window(screen_row(row), screen_column(column));
}

static void draw(const prompt& label, op_link of, bool unless_there = false) {
    if (!label.text || exporting()) return;
    const double size = label.scale > 0 ? label.scale / 100.0 : 1;
    double length = text_width(*label.text);
    std::uint32_t flags = di_fld_dim;
    window_place place = label.field;
    if (label.own_place) {
        place = *label.own_place;
    } else if (label.heading) {
        place.row = in_window(*label.heading, 0).row;
    } else {
        flags |= di_fld_right;
        // The label ends one column before its field: ten characters at normal size before column
        // 20 start at 20 - 10 - 1 = 9. Too near the left edge it starts at 0 and is shortened
        // below.
        place.column = std::max(place.column - length * size - 1, 0.0);
    }
    const double space = label.field.column - place.column;
    // On the field's row one column stays free before the value. Ten characters from column 0 to a
    // field at 5 are cut to (5 - 1) / 1 = 4; at 200 percent with the field at 15, to (15 - 1) / 2
    // = 7. A place of its own at or behind the field's column isn't cut.
    if (place.row == label.field.row && (space > 0 || !label.own_place) && length * size > space)
        length = (space - 1) / size;
    if (length < 1 || place.row < 0 || place.column < 0) length = 0;  // it may come with the record
    scoped_value<std::uint32_t> drawing(di_drawing_for);
    if (!label.heading) {
        // A title of length 0 is passed on too: its older text is cleared, and renew_title can
        // find it once the record is there.
        const drawn_title* const title =
            make_room({of, *label.text, label.field, place, length * size, di_drawing_for}, unless_there);
        if (!title) return;
        di_drawing_for = title->drawing;
    }
    if (length == 0) return;
    disp_text_fp(scr->window, flags, place.row, place.column, *label.text, length, label.scale);
}

static void make_heading(const prompt& label, const column_form& form, bool right_justified,
                         std::string_view name) {
    if (exporting())
        export_column(static_cast<int>(form.column), label.text.value_or(""), form.type, right_justified,
                      name);
    else
        grid_column(label.text ? di_text(*label.text) : di_text(), form);
}

// --- of inputs ---

static void heading_of_input(const prompt& label, const accept_desc& input, op_link routine) {
    using look = display_item_rec;
    int attributes =
        static_cast<int>(input.attributes) & (look::italic | look::fixed_width | look::dim | look::left);
    if (input.has(accept_rec::in_detail)) attributes |= look::in_section;
    const op_link select = table_get(routine, screen_rec::s_select);
    // A control, an input with a subscript or a field that in_select doesn't find gets no sortable
    // column.
    const bool sortable = !input.is_control() && input.get(accept_rec::subscript) == 0 && select &&
                          in_select(select, input.field());
    // look::left serves as the mask of the justification bits, so the test holds when just those
    // of look::right are set among them. Filling up with blanks on the left counts as
    // right-justified too.
    const bool right_justified = (attributes & look::left) == look::right ||
                                 (input.has(accept_rec::fill_left) && input.get(accept_rec::fill) == ' ');
    make_heading(label,
                 {.key = static_cast<di_key>(input.key),
                  .column = label.field.column,
                  .type = type_letter(input.field()),
                  .flags = field_flags(attributes, true, input.row) | accept_attr(input) |
                           (sortable ? di_fld_sortable : 0),
                  .desc = descriptor(input.field()),
                  .width = input.width,
                  .help = input.help ? di_text(*input.help) : di_text()},
                 right_justified, field_name(input.field()));
}

// A control has its prompt as its own label, in which '&' would mark a hot letter.
static void label_control(const accept_desc& input, std::string_view text) {
    constexpr std::size_t longest = 1023;
    std::string label;
    // "R&D" becomes "R&&D". The limit applies after the doubling.
    for (const char c : text) label.append(c == '&' ? 2 : 1, c);
    label.resize(std::min(label.size(), longest));
    if (input.check_box != 0)
        show_check_box(input, false, value_blank, label);
    else
        show_radio_button(input, false, value_blank, label);
}

// A customised title comes before a customised text, and both before the compiled title, which
// then isn't evaluated. input.custom is used without a test and so must be set.
static prompt label_of(const accept_desc& input, bool in_detail) {
    const cust_entry& custom = *input.custom;
    return {.text = custom.title  ? custom.title
                    : custom.text ? custom.text
                                  : compiled_text(input.get(accept_rec::title)),
            .field = in_window(input.row, input.column),
            .own_place =
                own_place(input.get(accept_rec::title_row), input.get(accept_rec::title_column), &custom),
            .heading = in_detail ? heading_row(input.row) : std::nullopt,
            .scale = input.size_percent};
}

static void prompt_of_input(op_link operation, op_link routine, bool in_detail) {
    const accept_desc input = get_acc(operation, is_data_grid(routine));
    if (input.has(accept_rec::suppress)) return;
    const prompt label = label_of(input, in_detail);
    // In a data grid even a control gets a column when it has a heading row. Elsewhere its prompt
    // becomes its own label, unless there is none or it is empty.
    if (label.heading && is_data_grid(routine))
        heading_of_input(label, input, routine);
    else if (!input.is_control())
        draw(label, operation);
    else if (label.text && !label.text->empty())
        label_control(input, *label.text);
}

// An input without a remembered title is passed over, so no prompt appears here that
// show_prompts_ex hasn't dealt with. unless_there spares a label whose text and place are
// unchanged.
void renew_title(const accept_desc& input) {
    if (!last_title(input.operation)) return;
    const prompt label = label_of(input, true);
    if (!label.heading) draw(label, input.operation, true);
}

// --- of displays ---

static void heading_of_display(const prompt& label, const display_item& item, op_link link, double row) {
    column_form form{.key = static_cast<di_key>(link),
                     .column = label.field.column,
                     .type = item.type(),
                     .flags = field_flags(item.attributes(), false, row) | di_fld_disabled,
                     .desc = item.get(display_item_rec::desc),
                     .width = item.get(display_item_rec::width)};
    // Without a compiled width the value has to give it, though its record may not be there yet.
    // An empty value still gets a column of width 1.
    if (form.width == 0) {
        const scoped_value quiet(no_sub_error, 1);
        const shown_value value = item.value();
        form.width = std::max(item.width(value), 1);
        form.desc = value.desc;
    }
    make_heading(label, form,
                 (item.get(display_item_rec::flags) & display_item_rec::left) == display_item_rec::right, {});
}

static prompt label_of(const display_item& item, double row, bool in_detail) {
    using rec = display_item_rec;
    return {
        .text = item.custom && item.custom->title ? item.custom->title : compiled_text(item.get(rec::title)),
        .field = in_window(row, screen_column(item.get(rec::column))),
        .own_place = own_place(item.get(rec::title_row), item.get(rec::title_column), item.custom),
        .heading = in_detail ? heading_row(row) : std::nullopt,
        .scale = item.scale()};
}

static void prompt_of_display(op_link link, op_link routine, bool in_detail) {
    using rec = display_item_rec;
    const display_item item = get_disp_print(link);
    const bool renamed = item.custom && item.custom->title;
    // The place of a display without a prompt may depend on values that aren't there yet.
    if (is_suppressed(item.custom) || (!renamed && item.get(rec::title) == 0 && !is_data_grid(routine)))
        return;
    const double row = screen_row(item.get(rec::row));
    const prompt label = label_of(item, row, in_detail);
    // In a data grid a display without a title comes this far too, since its values still need a
    // column.
    if (label.heading && is_data_grid(routine))
        heading_of_display(label, item, link, row);
    else
        draw(label, link);
}

void renew_title(const display_item& item, op_link link) {
    if (!last_title(link)) return;
    const prompt label = label_of(item, screen_row(item.get(display_item_rec::row)), true);
    if (!label.heading) draw(label, link, true);
}

// Once a grid has its columns, the client puts them as the user had them last.
static void reveal_grid(op_link routine) {
    di_field* const grid = find_field(scr->window, di_data_grid, grid_key(routine), -1, -1);
    // A grid already in sight is left alone, so showing the prompts again doesn't fetch the user's
    // view a second time.
    if (!grid || !(grid->flags & di_fld_hidden)) return;
    di_get_user_view(scr->window);
    update_field(grid, di_upd_clear_bits, di_fld_hidden, -1, -1, {});
}

void show_prompts_ex(op_link routine, op_link statements) {
    // For statements other than the DETAIL no label gets a heading row, and so no grid columns are
    // made.
    const bool in_detail = statements == table_get(routine, screen_rec::s_detail);
    const on_review_line current(in_detail || (scr->flags & frame_review_line));
    for (const auto operation : table_list(prg->table, statements, op_record::next)) {
        const int code = table_get(operation, op_record::code);
        if (is_input_operation(code)) prompt_of_input(operation, routine, in_detail);
        if (code == op_display)
            prompt_of_display(table_get(operation, op_display_operands::item), routine, in_detail);
    }
    if (is_data_grid(routine)) reveal_grid(routine);
}

void show_prompts(op_link routine) {
    show_prompts_ex(routine, table_get(routine, screen_rec::s_detail));
    show_added_fields(scr->customisation, added_prompts);
    disp_refresh(scr->window);
}
