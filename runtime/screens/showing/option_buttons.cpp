// The OPTIONs of menus and screens as buttons, with a text or with bitmaps.
#include <algorithm>
#include <cctype>

#include "display/client/client_info.h"
#include "display/widgets/menus.h"
#include "lib/site/paths.h"
#include "runtime/dispatch.h"
#include "runtime/screens/showing/drawing.h"
#include "runtime/screens/steps/labels.h"
#include "runtime/screens/steps/options.h"

namespace {

// Reads an option's record in the program's tables. It holds only the link, so it is passed by
// value.
struct compiled_option {
    op_link option;

    bool has(int flag) const { return (table_get(option, option_rec::flags) & flag) != 0; }
    bool has_more(int flag) const { return has_more_flag(option, flag); }
    // An operand that the record has only with the flag.
    int operand(int flag, be24_at place, int maximum = 0) const {
        // Without its flag the place isn't read at all, because something else may stand there in
        // a shorter record. 0 therefore means "not given" as well as a result of 0.
        return has(flag) ? get_nexpr(table_get(option, place), maximum) : 0;
    }
    // A scale that is calculated goes before the literal one, unless it comes to 0.
    int scale() const {
        if (const int percent = operand(option_rec::has_layout, option_rec::scale)) return percent;
        return has(option_rec::has_literal_scale) ? table_get(option, option_rec::literal_scale) : 0;
    }
    std::uint16_t colour(int flag, be24_at place) const {
        return static_cast<std::uint16_t>(operand(flag, place));
    }
};

}  // namespace

// --- any button ---

static std::uint32_t flags_of(const button_form& button) {
    // option_not_allowed is tested before the sign of the state, so that it isn't taken for a
    // highlighted one. Below 0 a button is highlighted and chosen, above 0 only highlighted.
    std::uint32_t flags = button.state == option_not_allowed ? di_fld_disabled
                          : button.state < 0                 ? di_fld_highlighted | di_fld_chosen
                          : button.state > 0                 ? di_fld_highlighted
                                                             : 0;
    if (button.style != option_as_button)
        flags |=
            di_fld_centred | (button.style == option_second_style ? di_fld_second_style : di_fld_ok_button);
    if (is_kind(scr->routine, screen_rec::screen)) flags |= di_fld_screen_button;
    return flags | button.flags;
}

// Where the '&' before the hot letter stands, from `start` on; "&&" is a plain '&'.
static std::size_t hot_letter_mark(std::string_view text, std::size_t start = 0) {
    // Pairs are skipped as a whole: in "R&&D &Go" the search passes 1 and 2 and returns 5. An '&'
    // before a blank or at the very end marks nothing.
    for (std::size_t at = text.find('&', start); at != text.npos && at + 1 < text.size();
         at = text.find('&', at + 2))
        if (text[at + 1] != '&' && static_cast<unsigned char>(text[at + 1]) > ' ') return at;
    return text.npos;
}

// The buttons of a screen have no hot letters, for letters go into its fields. All others have one.
static void settle_hot_letter(std::string& text, int style) {
    constexpr std::size_t longest = 255;
    if (is_kind(scr->routine, screen_rec::screen) && style <= option_as_button) {
        // Each search starts where the last mark was erased, so "&Save &All" becomes "Save All". A
        // "&&" stays, as it is no mark.
        for (std::size_t at = 0; text.size() <= longest && (at = hot_letter_mark(text, at)) != text.npos;)
            text.erase(at, 1);
        return;
    }
    const std::size_t first = text.find_first_not_of(' ');
    // A blank text, one with a mark and one that begins with '&' stay as they are. So does one of
    // 255 or more, since the mark would make it longer still.
    if (first == text.npos || text.size() >= longest || hot_letter_mark(text) != text.npos ||
        text[first] == '&')
        return;
    text[first] = static_cast<char>(std::toupper(static_cast<unsigned char>(text[first])));
    // "  save" becomes "  &Save": the leading blanks stay in front of the mark.
    text.insert(first, "&");
}

static di_field* find_button(di_key key) {
    // The key alone decides, so a button is also found after its place has changed; update_button
    // then moves it.
    return find_field(scr->window, di_button_field, key, -1, -1);
}

// Makes the field but doesn't show it yet, so that disp_bitmap_button can add the pictures before
// activate_button. The result is null if no field could be made.
static di_field* define_button(const button_form& button) {
    const window_place place = in_window(button.row, button.column);
    di_field* const field = define_field_fp(di_button_field, scr->window, button.key, flags_of(button),
                                            button.height, button.width, place.row, place.column,
                                            button.scale, button.foreground, button.background);
    if (!field) return nullptr;
    field->extra_value = button.text_position;
    field->extra_byte = static_cast<std::uint8_t>(button.icon);
    return field;
}

static void activate_button(di_field* field, const button_form& button) {
    activate_field(field, button.text, button.state != option_plain && button.state != option_not_allowed);
    if (button.help.given()) di_field_help(field, button.help);
}

// Changes a button in place instead of making it anew: state, colours, place, text and help, but
// not its size.
static void update_button(di_field* field, const button_form& button) {
    const std::uint32_t flags = flags_of(button);
    std::uint32_t state = di_fld_disabled | di_fld_highlighted | di_fld_chosen;
    // The focus is only ever taken away here: a button that is no longer highlighted loses it,
    // while a highlighted one keeps what it has.
    if (!(flags & di_fld_highlighted)) state |= di_fld_focused;
    set_field_flags(field, state, flags);
    set_colours(field, {button.foreground, button.background});
    const window_place place = in_window(button.row, button.column);
    const bool moved = di_cmp_fp(field->row_fp, place.row) || di_cmp_fp(field->col_fp, place.column);
    // For a coordinate, -1 stands for no change, so a button that hasn't moved isn't given its
    // place again.
    update_field_fp(field, 0, 0, moved ? place.row : -1, moved ? place.column : -1, 0, 0, button.text);
    if (button.help.given()) di_field_help(field, button.help);
}

// Takes a copy because it settles text and width itself. A button with the same key is updated,
// otherwise a new one is made.
void disp_option(button_form button) {
    const window_place place = in_window(button.row, button.column);
    // Has to come before the width is measured, since it may add or remove a character of the
    // text.
    settle_hot_letter(button.text, button.style);
    if (button.width == 0) {
        button.width = buttonlen(button.text);
        // Only a positive common width limits the button; a negative one means that options are
        // shown as text.
        if (scr->option_width > 0) button.width = std::min<double>(button.width, scr->option_width);
    }
    // Without the workstation client a button ends at the window's edge: at column 70 of 80 it
    // gets at most 10. Beyond the edge nothing is left, and the next line gives up.
    if (!zorclient_mode) button.width = std::min(button.width, scr->window->width - place.column);
    if (exporting() || button.width <= 0 || place.row < 0 || place.column < 0) return;
    if (di_field* const field = find_button(button.key))
        update_button(field, button);
    else
        activate_button(define_button(button), button);
}

// --- one option ---

// A button that a customisation moves keeps its size.
static void place_button(button_form& button, compiled_option record, const cust_entry* custom) {
    const auto corner = [&](be24_at row, be24_at column) {
        return window_place{screen_row(table_get(record.option, row)),
                            screen_column(table_get(record.option, column))};
    };
    const window_place own = corner(option_rec::row, option_rec::column);
    // The width 0 is the sign for "not given": disp_option then measures the text, and
    // disp_bitmap_button takes 1.
    window_area area{own.row, own.column, 1, 0};
    if (record.has(option_rec::has_end)) {
        window_place end = corner(option_rec::to_row, option_rec::to_column);
        // An absolute end is moved back by one, but not below 1, because between_corners counts
        // both corners in. An end at row 10 thus makes row 9 the last one.
        if (record.has_more(option_rec::absolute))
            end = {std::max(end.row - 1, 1.0), std::max(end.column - 1, 1.0)};
        area = between_corners(own, end);
    }
    // A customised row counts from the screen's own start: row 3 where scr->row is 4 gives 7.
    // Since 0 means unchanged, row and column can be moved separately.
    button.row = custom && custom->row != 0 ? custom->row + scr->row : area.row;
    button.column = custom && custom->col != 0 ? custom->col + scr->column : area.column;
    button.height = area.height;
    button.width = area.width;
}

static std::uint32_t font_of(compiled_option record) {
    return (record.has_more(option_rec::underline) ? di_fld_underline : 0) |
           (record.has_more(option_rec::bold) ? di_fld_bold : 0) |
           (record.has_more(option_rec::italic) ? di_fld_italic : 0);
}

static std::string bitmap_file_name(op_link chain) {
    const std::string name = bitmap_name(chain);
    const std::string found = findfile(name, environment_text("ZORPATH"));
    // A file that isn't found on the path keeps its plain name, so the caller has a name either
    // way.
    return found.empty() ? name : found;
}

// The file's name, its picture, and the pictures of the button pushed, focused, greyed and under the mouse.
static std::vector<std::string> images_of(compiled_option record, const std::string& file) {
    // Gives six entries in a fixed order, with an empty one for a state that has no picture. The
    // name must stay first, as disp_bitmap_button compares it to see whether the bitmap has
    // changed.
    std::vector<std::string> images{file, di_load_bitmap(file, file, 0)};
    for (const be24_at state : {option_rec::bitmap_pushed, option_rec::bitmap_focus,
                                option_rec::bitmap_grayed, option_rec::bitmap_hover}) {
        // The record has the place for the mouse picture only with has_hover, so it isn't read
        // without that flag. The other three are there in any bitmap record.
        const bool present =
            state.at != option_rec::bitmap_hover.at || record.has_more(option_rec::has_hover);
        const op_link chain = present ? table_get(record.option, state) : 0;
        const std::string name = chain ? bitmap_file_name(chain) : std::string();
        images.push_back(chain ? di_load_bitmap(name, name, 0) : std::string());
    }
    return images;
}

static void disp_bitmap_button(button_form& button, compiled_option record) {
    const op_link bitmap = table_get(record.option, option_rec::bitmap);
    if (bitmap == 0) return;
    const std::string file = bitmap_file_name(bitmap);
    if (record.has_more(option_rec::no_aspect_ratio)) button.flags |= di_fld_stretched;
    if (button.width == 0) button.width = 1;
    if (button.text.empty()) button.text_position = 0;
    // A bitmap button takes its foreground from the layout operands, not from the text colours
    // that disp_button reads for the others.
    button.foreground = record.colour(option_rec::has_layout, option_rec::foreground);
    di_field* field = find_button(button.key);
    // With the same file the button is only updated, which saves loading its pictures again.
    // Another file needs a new field.
    if (field && !field->images.empty() && field->images[0] == file) return update_button(field, button);
    destroy_field(field);
    field = define_button(button);
    // The pictures must be in place before the button is activated.
    if (field) field->images = images_of(record, file);
    activate_button(field, button);
}

// Gathers what the record and the customisation say about one option, then leaves the drawing to
// disp_bitmap_button or disp_option. The option's link serves as the key, by which later calls
// find the button again.
void disp_button(op_link option, int state, int style, di_text help) {
    constexpr int last_icon = 255;
    if (exporting() || option_hidden(option)) return;
    const compiled_option record{option};
    const cust_entry* const custom = find_menu_override(scr->customisation, option);
    const bool with_bitmap = record.has(option_rec::has_bitmap);
    const bool text_is_placed =
        record.has(option_rec::has_layout) && table_get(option, option_rec::text_position) != 0;
    button_form button{.key = static_cast<di_key>(option),
                       .text = option_text(option, custom, with_bitmap || text_is_placed),
                       .state = state,
                       .style = style,
                       .help = help,
                       .flags = font_of(record),
                       .scale = record.scale(),
                       .text_position = record.operand(option_rec::has_layout, option_rec::text_position)};
    place_button(button, record, custom);
    if (with_bitmap) return disp_bitmap_button(button, record);
    // A greyed button without any text would show nothing, so it isn't made. Bitmap buttons have
    // already left above.
    if (state == option_not_allowed && button.text.find_first_not_of(' ') == button.text.npos) return;
    // At most 255, since define_button keeps the icon in one byte.
    button.icon = record.operand(option_rec::has_icon, option_rec::icon, last_icon);
    button.foreground = record.colour(option_rec::has_colours, option_rec::text_foreground);
    button.background = record.colour(option_rec::has_colours, option_rec::text_background);
    disp_option(std::move(button));
}

// --- all options of a routine ---

static std::vector<op_link> options_of(op_link routine) {
    std::vector<op_link> options = option_operations(table_get(routine, screen_rec::s_detail));
    // Turns the links of the operations into those of their option records, in the same vector and
    // order.
    std::ranges::transform(options, options.begin(), option_of);
    return options;
}

static int common_width(op_link routine, const std::vector<op_link>& options) {
    constexpr int widest = 80;
    int width = get_nexpr(table_get(routine, screen_rec::s_button), -1);
    // A width given by the routine is used as it is, even a negative one. The options of a screen
    // aren't measured, so there the result stays 0.
    if (width != 0 || is_kind(routine, screen_rec::screen)) return width;
    for (const op_link option : options) {
        const cust_entry* const custom = find_menu_override(scr->customisation, option);
        // Options that aren't shown don't count, or an invisible long text would widen all others.
        if (!is_suppressed(custom) && !option_hidden(option))
            width = std::max(width, buttonlen(option_text(option, custom, true)));
    }
    return std::min(width, widest);
}

// Tells the client which function keys the options use, once for each window, as the style flag
// set at the end shows.
static void announce_function_keys(const std::vector<op_link>& options) {
    constexpr int last_key = 24;
    if (scr->window->style & di_win_function_keys_sent) return;
    std::uint32_t keys = 0;
    bool any = false;
    for (const op_link option : options) {
        if (!compiled_option{option}.has_more(option_rec::has_hot_key)) continue;
        any = true;
        const int key = get_nexpr(table_get(option, option_rec::hot_key), last_key);
        // Key 1 has the lowest bit, so key 3 sets the value 4. A result outside 1 to 24 sets none.
        if (key > 0 && key <= last_key) keys |= 1u << (key - 1);
    }
    if (keys != 0) di_win_fn_key_mask(scr->window, keys);
    // Marks the window also when no key was valid, so the expressions aren't evaluated again.
    // Without any hot key operand the window stays unmarked.
    if (any) update_window(scr->window, 0, di_win_function_keys_sent);
}

static std::string help_of(op_link option) {
    constexpr std::size_t longest = 199;
    // The style is set by show_options, which must therefore do that before it asks for the help.
    if (scr->window->style & di_win_tree_menu) return {};
    const cust_entry* const custom = find_menu_override(scr->customisation, option);
    if (custom && custom->helpline) return *custom->helpline;
    // Only the compiled help is cut to 199; one from a customisation is taken whole.
    return eval_text(table_get(option, option_rec::help)).substr(0, longest);
}

// Draws or renews all options of a routine. It can be called again for the same window, because
// buttons are found by their keys and the window's style and common width are kept.
void show_options(op_link routine) {
    if (exporting()) return;
    if (is_kind(routine, screen_rec::menu) && !(scr->window->style & di_win_menu)) {
        const bool is_tree = (table_get(routine, screen_rec::s_flags) & screen_rec::tree_view) != 0;
        update_window(scr->window, 0, di_win_menu | (is_tree ? di_win_tree_menu : 0));
    }
    const std::vector<op_link> options = options_of(routine);
    // 0 means not yet measured. For a screen without a width of its own the result is 0 again, so
    // its expression is evaluated at each call.
    if (scr->option_width == 0) scr->option_width = static_cast<std::int16_t>(common_width(routine, options));
    const bool as_text = scr->option_width < 0 || is_kind(routine, screen_rec::screen);
    for (const op_link option : options) {
        if (option_hidden(option)) continue;
        const bool available = option_available(option);
        // The client shows an option that isn't available greyed. Elsewhere its button is removed,
        // in case it was available at an earlier call.
        if (available || zorclient_mode)
            disp_button(option, available ? option_plain : option_not_allowed,
                        as_text ? option_as_text : option_as_button, help_of(option));
        else
            destroy_field(find_button(static_cast<di_key>(option)));
    }
    announce_function_keys(options);
    disp_refresh(scr->window);
}
