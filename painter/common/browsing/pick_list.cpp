// Draws a pick list: its title, its entries, and the two panels below them.
#include "painter/common/browsing/pick_list.h"

#include <utility>

#include "curses/curses.h"
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "display/client/client_styles.h"
#include "enquiry/common/picking/dictionary_lists.h"
#include "lib/character_columns.h"
#include "lib/letter_case.h"
#include "lib/text.h"
#include "painter/common/browsing/browser_texts.h"
#include "painter/common/picture_text.h"

namespace painter {

// Rows and columns count from the window's corner, and `panel_end` is the row behind the last: the
// usual panel covers rows 14 to 22, that of the units rows 17 to 22.
constexpr int panel_row = 14, unit_panel_row = 17, panel_end = 23, panel_columns = 80;
constexpr int description_row = 15, picture_row = 16, button_row = 18, keys_row = 20, hint_row = 21;
// The back arrow and its blank fill columns 68 to 70, so that the word "more" starts at 71 with or
// without it. Being four letters, the word ends at 74, and after a blank the forward arrow stands
// at 76 and 77, where `steer` looks for clicks.
constexpr int markers_column = 68, lone_forward_column = 71, back_arrow_end = 70, forward_arrow_column = 76;

static void show_value(di_window* window, int row, int column, int width, std::string_view value) {
    disp_text_sz(window, di_fld_left, row, column, value, width);
}

static void show_label(di_window* window, int row, int column, browser_text label) {
    disp_text(window, di_fld_dim, row, column, text_of(label));
}

static void s_comm(di_window* window, const list_style& style, const browsed_dictionary& dictionary) {
    if (style.kind == listed::units) {
        disp_text(window, 0, keys_row, 6, style.keys_line);
        disp_text(window, 0, hint_row, 16, text_of(browser_text::units_hint));
        return;
    }
    // Both dictionaries are listed with their paths, the global one in row 15 and the local one in
    // row 16. The star stands before the one that is browsed.
    for (const bool local : {false, true}) {
        const int row = panel_row + (local ? 2 : 1);
        if (local == dictionary.local) disp_text(window, 0, row, 2, "*");
        show_label(window, row, 3, local ? browser_text::local_dictionary : browser_text::global_dictionary);
        show_value(window, row, 23, 53, browsed_dictionary{local}.path());
    }
    disp_text(window, 0, keys_row, 2, style.keys_line);
    disp_text(
        window, 0, hint_row, 19,
        text_of(style.kind == listed::objects ? browser_text::objects_hint : browser_text::fields_hint));
}

// Draws just the labels; `help_o` writes the values beside them once an entry has been looked up.
// Objects have no picture or type, and their documentation starts in the picture's row instead.
static void s_help(di_window* window, const list_style& style) {
    show_label(window, description_row, 2, browser_text::description);
    if (style.kind == listed::objects) return;
    show_label(window, picture_row, 2,
               style.for_reports ? browser_text::report_picture : browser_text::picture);
    show_label(window, picture_row, 57, browser_text::type);
}

static std::string type_name(column_type type) {
    switch (type) {
        case column_type::alpha: return text_of(browser_text::alpha);
        case column_type::string: return text_of(browser_text::string);
        case column_type::numeric: return text_of(browser_text::numeric);
        case column_type::zoned: return text_of(browser_text::zoned);
        case column_type::floating: return text_of(browser_text::floating);
        case column_type::date: return text_of(browser_text::date);
        case column_type::time: return text_of(browser_text::time);
        // Types without a word of their own leave the place of the type empty.
        default: return {};
    }
}

namespace {

struct information {
    std::string description{}, picture{}, type{};
    std::vector<std::string> documentation{};
};

}  // namespace

// An object of the painted unit may lie in another dictionary than the one that is browsed.
static information information_on(const std::string& name, const list_style& style, int dictionary) {
    const bool is_object = style.kind == listed::objects;
    const auto read = is_object ? read_object : read_field;
    // The browsed dictionary is tried first, then any (-1). The number of the one that has the
    // entry replaces the parameter, since the documentation below has to come from the same
    // dictionary.
    if (read(dictionary, name) < 0 && (dictionary = read(-1, name)) < 0) {
        message("%s '%s'",
                text_of(is_object ? browser_text::cant_access_object : browser_text::cant_access_field),
                name.c_str());
        // Empty information is still shown, which blanks whatever the panel said about the
        // previous entry.
        return {};
    }
    information found;
    if (is_object) {
        found.description = get(dict.obj.data(), dict_object::obj_doc);
    } else {
        // `read_field` has left the field's record in `dict.fld`; everything needed is copied out
        // here, before the documentation is loaded.
        const auto desc = static_cast<field_desc>(get(dict.fld.data(), dict_field::fld_desc));
        const auto type = get(dict.fld.data(), dict_field::fld_type);
        found.description = get(dict.fld.data(), dict_field::fld_doc);
        found.picture = style.for_reports ? upper_case(descriptor_picture(desc, picture_style::short_form))
                                          : expandpic(desc, type, {}, picture_style::short_form);
        found.type = type_name(type);
    }
    const auto kind = is_object ? documentation_kind::object : documentation_kind::field;
    // An entry without documentation gets an empty list, not an error.
    found.documentation = load_documentation(dictionary, kind, name).value_or(std::vector<std::string>());
    return found;
}

static void help_o(di_window* window, const list_style& style, const information& about) {
    const bool is_object = style.kind == listed::objects;
    show_value(window, description_row, 15, 40, about.description);
    if (!is_object) {
        show_value(window, picture_row, 12, 40, about.picture);
        show_value(window, picture_row, style.for_reports ? 63 : 64, 13, about.type);
    }
    auto line = about.documentation.begin();
    // The documentation begins in row 17 for fields and in row 16 for objects, and runs to row 20.
    // For reports it runs to row 21 but leaves out row 18, the row of the buttons. Rows beyond the
    // last line are written empty, so that no longer text from before shows through.
    for (int row = picture_row + !is_object; row <= (style.for_reports ? hint_row : keys_row); ++row)
        if (!style.for_reports || row != button_row)
            show_value(window, row, 2, 75, line == about.documentation.end() ? "" : *line++);
}

// Only a reference to the dictionary is kept, so `source` must outlive the list. The body reads
// `style` and not `look`, which has been moved from by then.
pick_list::pick_list(di_window* in, list_style look, const browsed_dictionary& source, browse_entries all)
    : pick_screen(in), entries(std::move(all)), style(std::move(look)), dictionary(source) {
    for (const list_command& button : style.commands)
        menu.push_back({.label = button.label, .help = button.help});
    // For reports a page turn moves on by one column of entries instead of a whole page.
    if (style.for_reports) grid.page_step = pick_grid::rows;
    has_information = style.kind != listed::units;
    keeps_buttons = style.for_reports;
}

// The pointer leads into `entries`, so a change of that vector can make it invalid.
const browse_entry* pick_list::current() const {
    return entries.empty() ? nullptr : &entries[grid.current];
}

bool pick_list::go_near(std::string_view text) {
    std::vector<std::string> names;
    for (const browse_entry& entry : entries) names.push_back(lower_case(entry.name));
    const std::string wanted = lower_case(text);
    grid.go_to(nearest_name(names, wanted));
    // Both sides are in small letters, so that CUST matches `cust`. The test for an empty list
    // must come first, as there is no current name to index then.
    return !names.empty() && names[grid.current] == wanted;
}

void pick_list::show_title() {
    disp_text(window, di_fld_reverse, 0, 1, style.title);
    // Without a subject the columns behind the title may be unset, so nothing more is drawn.
    if (style.subject.empty()) return;
    disp_text(window, 0, 0, style.dash_column, "-");
    // Of a long path the end says most.
    disp_text(window, 0, 0, style.subject_column,
              end_in_columns(style.subject, markers_column - 1 - style.subject_column));
}

void pick_list::show_markers() {
    if (style.for_reports) return show_page_markers(window, grid);
    // The markers differ in length from page to page, so the old ones are wiped first, from column
    // 68 to the end of the row.
    disp_clear_area(window, 0, markers_column, 1, panel_columns - markers_column, di_clear_all);
    const bool back = grid.has_page_before(), forward = grid.has_page_after();
    if (back || forward)
        disp_textf(window, di_fld_reverse, 0, back ? markers_column : lone_forward_column, "%s%s%s",
                   back ? "<- " : "", text_of(browser_text::more), forward ? " ->" : "");
}

// Returns whether the key was used up here. In the screen painter, the finish key and clicks on
// the title row turn pages; other keys go to the grid.
bool pick_list::steer(int key) {
    if (style.for_reports) return steer_grid(window, grid, key);
    const bool is_title_click = key == di_key_mouse_select && x_mouse_row == window->row;
    // The mouse reports places on the screen, while the markers are placed by window columns.
    const int column = x_mouse_col - window->col;
    if (!is_title_click && key != di_key_finish) return steer_grid(window, grid, key);
    if (!is_title_click || column == forward_arrow_column || column == forward_arrow_column + 1) {
        // On the last page the finish key gives false, so that it can still be handled elsewhere.
        // A click on the title row counts as used even if nothing moves.
        if (!grid.has_page_after()) return is_title_click;
        grid.turn_page(1);
    } else if (column >= markers_column && column <= back_arrow_end && grid.has_page_before()) {
        grid.turn_page(-1);
    }
    return true;
}

void pick_list::show_cell(int item, bool is_current) {
    const browse_entry& entry = entries[item];
    const int row = grid.row_of(item), column = grid.column_of(item);
    // An entry of the unit `main` with occurrence 2 of `total` reads `main.total[2]`.
    const std::string text = (entry.unit.empty() ? "" : entry.unit + ".") + entry.subscripted();
    // The cursor's look wins over that of a key, so a key field under the cursor is reversed and
    // not dim.
    const std::uint32_t look = is_current ? di_fld_reverse : entry.is_key ? di_fld_dim : 0;
    // The mark stands two columns before the text, which leaves a blank between them.
    disp_text(window, 0, row, column - 2, std::string(1, entry.mark));
    disp_text_sz(window, di_fld_left | look, row, column, text, grid.cell_width);
}

void pick_list::show_panel(bool informing) {
    const int top = style.kind == listed::units ? unit_panel_row : panel_row;
    // The whole area from row 14 is cleared even for units, whose box begins at row 17.
    disp_clear_area(window, panel_row, 0, panel_end - panel_row, window->width, di_clear_all);
    disp_box(window, 0, top, 0, panel_end - top, panel_columns);
    informing ? s_help(window, style) : s_comm(window, style, dictionary);
}

void pick_list::show_information(int item) {
    // The look-up takes the plain name, so all occurrences of a field show the same information.
    help_o(window, style, information_on(entries[item].name, style, dictionary.number()));
}

}  // namespace painter
