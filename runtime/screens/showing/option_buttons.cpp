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

struct button_form {
    op_link option;
    const cust_entry* custom;
    int state;
    window_area area = {};  // width 0: the text's
    std::uint32_t flags = 0;
    std::string text = {};

    bool has(int flag) const { return (table_get(option, option_rec::flags) & flag) != 0; }
    bool has_more(int flag) const {
        return has(option_rec::has_more_flags) && (table_get(option, option_rec::more_flags) & flag);
    }
    // An operand that the record has only with the flag.
    int operand(int flag, be24_at place, int maximum = 0) const {
        return has(flag) ? get_nexpr(table_get(option, place), maximum) : 0;
    }
    int scale() const {
        if (const int percent = operand(option_rec::has_layout, option_rec::scale)) return percent;
        return has(option_rec::has_literal_scale) ? table_get(option, option_rec::literal_scale) : 0;
    }
    bool takes_focus() const { return state != option_plain && state != option_not_allowed; }
};

}  // namespace

// --- form ---

// A button that a customisation moves keeps its size.
static window_area area_of(const button_form& button) {
    const auto corner = [&](be24_at row, be24_at column) {
        return in_window(screen_row(table_get(button.option, row)), screen_column(table_get(button.option, column)));
    };
    const window_place own = corner(option_rec::row, option_rec::column);
    window_area area{own.row, own.column, 1, 0};
    if (button.has(option_rec::has_end)) {
        window_place end = corner(option_rec::to_row, option_rec::to_column);
        if (button.has_more(option_rec::absolute)) end = {std::max(end.row - 1, 0.0), std::max(end.column - 1, 0.0)};
        area = between_corners(own, end);
    }
    if (!button.custom) return area;
    const window_place moved = in_window(button.custom->row + scr->row, button.custom->col + scr->column);
    if (button.custom->row != 0) area.row = moved.row;
    if (button.custom->col != 0) area.column = moved.column;
    return area;
}

static std::uint32_t flags_of(const button_form& button, int style) {
    std::uint32_t flags = button.state == option_not_allowed ? di_fld_disabled
                          : button.state < 0                 ? di_fld_highlighted | di_fld_chosen
                          : button.state > 0                 ? di_fld_highlighted
                                                             : 0;
    if (style != option_as_button)
        flags |= di_fld_centred | (style == option_second_style ? di_fld_second_style : di_fld_ok_button);
    if (is_kind(scr->routine, screen_rec::screen)) flags |= di_fld_screen_button;
    if (button.has_more(option_rec::underline)) flags |= di_fld_underline;
    if (button.has_more(option_rec::bold)) flags |= di_fld_bold;
    if (button.has_more(option_rec::italic)) flags |= di_fld_italic;
    return flags;
}

// Where the '&' before the hot letter stands, from `start` on; "&&" is a plain '&'.
static std::size_t hot_letter_mark(std::string_view text, std::size_t start = 0) {
    for (std::size_t at = text.find('&', start); at != text.npos && at + 1 < text.size(); at = text.find('&', at + 2))
        if (text[at + 1] != '&' && static_cast<unsigned char>(text[at + 1]) > ' ') return at;
    return text.npos;
}

// The buttons of a screen have no hot letters, for letters go into its fields. All others have one.
static void settle_hot_letter(std::string& text, int style) {
    constexpr std::size_t longest = 255;
    if (is_kind(scr->routine, screen_rec::screen) && style <= option_as_button) {
        for (std::size_t at = 0; text.size() <= longest && (at = hot_letter_mark(text, at)) != text.npos;)
            text.erase(at, 1);
        return;
    }
    const std::size_t first = text.find_first_not_of(' ');
    if (first == text.npos || text.size() >= longest || hot_letter_mark(text) != text.npos || text[first] == '&') return;
    text[first] = static_cast<char>(std::toupper(static_cast<unsigned char>(text[first])));
    text.insert(first, "&");
}

// --- fields ---

static di_field* find_button(op_link option) {
    return find_field(scr->window, di_button_field, static_cast<di_key>(option), -1, -1);
}

static di_field* define_button(const button_form& button, colours look) {
    const window_area& area = button.area;
    return define_field_fp(di_button_field, scr->window, static_cast<di_key>(button.option), button.flags,
                           area.height, area.width, area.row, area.column, button.scale(), look.foreground,
                           look.background);
}

static void update_button(di_field* field, const button_form& button) {
    std::uint32_t state = di_fld_disabled | di_fld_highlighted | di_fld_chosen;
    if (!(button.flags & di_fld_highlighted)) state |= di_fld_focused;
    set_field_flags(field, state, button.flags);
    const bool moved = di_cmp_fp(field->row_fp, button.area.row) || di_cmp_fp(field->col_fp, button.area.column);
    update_field_fp(field, 0, 0, moved ? button.area.row : -1, moved ? button.area.column : -1, 0, 0, button.text);
}

static di_field* disp_option(button_form& button, int style) {
    constexpr int last_icon = 255;
    if (button.state == option_not_allowed && button.text.find_first_not_of(' ') == button.text.npos) return nullptr;
    settle_hot_letter(button.text, style);
    if (button.area.width == 0) {
        button.area.width = buttonlen(button.text);
        if (scr->option_width > 0) button.area.width = std::min<double>(button.area.width, scr->option_width);
    }
    if (!zorclient_mode) button.area.width = std::min(button.area.width, scr->window->width - button.area.column);
    if (button.area.width <= 0) return nullptr;
    const auto colour = [&](be24_at place) {
        return static_cast<std::uint16_t>(button.operand(option_rec::has_colours, place));
    };
    const colours look{colour(option_rec::text_foreground), colour(option_rec::text_background)};
    if (di_field* const field = find_button(button.option)) {
        set_colours(field, look);
        update_button(field, button);
        return field;
    }
    di_field* const field = define_button(button, look);
    if (!field) return nullptr;
    field->extra_value = button.operand(option_rec::has_layout, option_rec::text_position);
    field->extra_byte = static_cast<std::uint8_t>(button.operand(option_rec::has_icon, option_rec::icon, last_icon));
    return activate_field(field, button.text, button.takes_focus());
}

static std::string bitmap_file_name(op_link chain) {
    const std::string name(chain_text(chain).substr(0, longest_bitmap_name));
    const std::string found = findfile(name, environment_text("ZORPATH"));
    return found.empty() ? name : found;
}

// The file's name, its picture, and the pictures of the button pushed, focused, greyed and under the mouse.
static std::vector<std::string> images_of(const button_form& button, const std::string& file) {
    std::vector<std::string> images{file, di_load_bitmap(file, file, 0)};
    for (const be24_at state :
         {option_rec::bitmap_pushed, option_rec::bitmap_focus, option_rec::bitmap_grayed, option_rec::bitmap_hover}) {
        const bool present = state.at != option_rec::bitmap_hover.at || button.has_more(option_rec::has_hover);
        const op_link chain = present ? table_get(button.option, state) : 0;
        const std::string name = chain ? bitmap_file_name(chain) : std::string();
        images.push_back(chain ? di_load_bitmap(name, name, 0) : std::string());
    }
    return images;
}

static di_field* disp_bitmap_button(button_form& button) {
    const op_link bitmap = table_get(button.option, option_rec::bitmap);
    if (bitmap == 0) return nullptr;
    const std::string file = bitmap_file_name(bitmap);
    if (button.has_more(option_rec::no_aspect_ratio)) button.flags |= di_fld_stretched;
    if (button.area.width == 0) button.area.width = 1;
    di_field* field = find_button(button.option);
    if (field && !field->images.empty() && field->images[0] == file) {
        update_button(field, button);
        return field;
    }
    destroy_field(field);
    field = define_button(
        button, {.foreground = static_cast<std::uint16_t>(button.operand(option_rec::has_layout, option_rec::foreground))});
    if (!field) return nullptr;
    field->images = images_of(button, file);
    if (!button.text.empty()) field->extra_value = button.operand(option_rec::has_layout, option_rec::text_position);
    return activate_field(field, button.text, button.takes_focus());
}

void disp_button(op_link option, int state, int style, di_text help) {
    if (exporting() || option_hidden(option)) return;
    button_form button{.option = option, .custom = find_menu_override(scr->customisation, option), .state = state};
    button.area = area_of(button);
    if (button.area.row < 0 || button.area.column < 0) return;
    button.flags = flags_of(button, style);
    const bool with_bitmap = button.has(option_rec::has_bitmap);
    const bool text_is_placed = button.has(option_rec::has_layout) && table_get(option, option_rec::text_position) != 0;
    button.text = option_text(option, button.custom, with_bitmap || text_is_placed);
    di_field* const field = with_bitmap ? disp_bitmap_button(button) : disp_option(button, style);
    if (help.given()) di_field_help(field, help);
}

// --- all options of a routine ---

static std::vector<op_link> options_of(op_link routine) {
    std::vector<op_link> options;
    for (const auto op : table_list(prg->table, table_get(routine, screen_rec::s_detail), op_record::next))
        if (table_get(op, op_record::code) == op_option) options.push_back(table_get(op, op_stored_operands::record));
    return options;
}

static int common_width(op_link routine, const std::vector<op_link>& options) {
    constexpr int widest = 80;
    int width = get_nexpr(table_get(routine, screen_rec::s_button), -1);
    if (width != 0 || is_kind(routine, screen_rec::screen)) return width;
    for (const op_link option : options) {
        const cust_entry* const custom = find_menu_override(scr->customisation, option);
        if (!is_suppressed(custom) && !option_hidden(option))
            width = std::max(width, buttonlen(option_text(option, custom, true)));
    }
    return std::min(width, widest);
}

static void announce_function_keys(const std::vector<op_link>& options) {
    constexpr int last_key = 24;
    if (scr->window->style & di_win_function_keys_sent) return;
    std::uint32_t keys = 0;
    bool any = false;
    for (const op_link option : options) {
        if (!button_form{option, nullptr, option_plain}.has_more(option_rec::has_hot_key)) continue;
        any = true;
        const int key = get_nexpr(table_get(option, option_rec::hot_key), last_key);
        if (key > 0 && key <= last_key) keys |= 1u << (key - 1);
    }
    if (keys != 0) di_win_fn_key_mask(scr->window, keys);
    if (any) update_window(scr->window, 0, di_win_function_keys_sent);
}

static std::string help_of(op_link option) {
    constexpr std::size_t longest = 199;
    if (scr->window->style & di_win_tree_menu) return {};
    const cust_entry* const custom = find_menu_override(scr->customisation, option);
    if (custom && custom->helpline) return *custom->helpline;
    return eval_text(table_get(option, option_rec::help)).substr(0, longest);
}

void show_options(op_link routine) {
    if (exporting()) return;
    if (is_kind(routine, screen_rec::menu) && !(scr->window->style & di_win_menu)) {
        const bool is_tree = (table_get(routine, screen_rec::s_flags) & screen_rec::tree_view) != 0;
        update_window(scr->window, 0, di_win_menu | (is_tree ? di_win_tree_menu : 0));
    }
    const std::vector<op_link> options = options_of(routine);
    if (scr->option_width == 0) scr->option_width = static_cast<std::int16_t>(common_width(routine, options));
    const bool as_text = scr->option_width < 0 || is_kind(routine, screen_rec::screen);
    for (const op_link option : options) {
        if (option_hidden(option)) continue;
        const bool available = option_available(option);
        if (available || zorclient_mode)
            disp_button(option, available ? option_plain : option_not_allowed,
                        as_text ? option_as_text : option_as_button, help_of(option));
        else
            destroy_field(find_button(option));
    }
    announce_function_keys(options);
    disp_refresh(scr->window);
}
