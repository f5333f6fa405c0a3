// Fields: what a window shows. Callers redraw a screen by defining its fields again, so an equal field is
// used again and what a new one covers goes away.
#include "display/internal.h"
#include "lib/character_columns.h"
#include "lib/text.h"

namespace {

struct field_place {
    double row, col, height, width;
    int size_percent;

    double shown_width() const { return size_percent >= 1 ? width * size_percent / 100 : width; }
};

}  // namespace

static field_place place_of(const di_field& field) {
    return {field.row_fp, field.col_fp, field.height_fp, field.width_fp, field.size_percent};
}

static bool same_place(const field_place& a, const field_place& b) {
    return di_same(a.row, b.row) && di_same(a.col, b.col) && di_same(a.height, b.height) &&
           di_same(a.width, b.width) && a.size_percent == b.size_percent;
}

static bool overlap(const field_place& a, const field_place& b) {
    return di_cmp_fp(a.row, b.row + b.height) < 0 && di_cmp_fp(b.row, a.row + a.height) < 0 &&
           di_cmp_fp(a.col, b.col + b.shown_width()) < 0 && di_cmp_fp(b.col, a.col + a.shown_width()) < 0;
}

static void set_place(di_field& field, const field_place& place) {
    field.row_fp = place.row;
    field.col_fp = place.col;
    field.height_fp = place.height;
    field.width_fp = place.width;
    field.row = di_cells(place.row);
    field.col = di_cells(place.col);
    field.height = di_cells(place.height);
    field.width = di_cells(place.width);
    field.size_percent = static_cast<std::int16_t>(place.size_percent);
}

static void draw_again(di_field* field, di_text text) {
    if (auto activate = di_back_end().activate_field) activate(field, text, 0);
}

static auto find_owner(di_field* field) {
    return std::ranges::find(field->window->fields, field, &std::unique_ptr<di_field>::get);
}

// The searches run from the last field, so a field used again becomes the last.
static di_field* use_again(di_field* field, std::uint16_t foreground, std::uint16_t background) {
    auto& fields = field->window->fields;
    auto at = find_owner(field);
    std::rotate(at, at + 1, fields.end());
    if (foreground != field->foreground || background != field->background)
        update_field_fp(field, 0, 0, -1, -1, foreground ? foreground : di_default_colour,
                        background ? background : di_default_colour, {});
    return field;
}

// Blanks at the end of what a text shows take no place away: the field makes room, and what it shows stays.
static bool makes_room(di_field* field, const field_place& wanted) {
    const double kept = wanted.col - field->col_fp;
    if (!di_character_mode() || kept < 1 || field->height_fp > 1 || wanted.height > 1) return false;
    const std::string shown = di_get_field_text(field);
    const int used = text_columns(without_trailing_blanks(shown));
    if (used == 0 || used > kept) return false;
    const std::uint32_t flags = field->flags;
    di_tell(&di_back_end_operations::destroy_field, field, 0);
    field->flags = flags;
    field->width_fp = kept;
    field->width = di_cells(kept);
    draw_again(field, shown);
    return true;
}

// The text or input field that can serve as the new one; on the way, what the new one covers is destroyed.
static di_field* reuse_text_field(di_window* window, di_field_type type, std::uint32_t flags,
                                  const field_place& place) {
    for (std::size_t i = window->fields.size(); i-- > 0;) {
        di_field* field = window->fields[i].get();
        const field_place existing = place_of(*field);
        if (same_place(existing, place)) {
            const bool equal = field->type == type && !((field->flags ^ flags) & di_compared_flags(type));
            if (equal || (type == di_text_field && field->type == di_input_field)) return field;
        }
        if ((field->type == type || field->type == di_text_field) && overlap(existing, place) &&
            !makes_room(field, place))
            destroy_field(field);
    }
    return nullptr;
}

static di_field* reuse_other_field(di_window* window, di_field_type type, di_key key,
                                   const field_place& place) {
    for (std::size_t i = window->fields.size(); i-- > 0;) {
        di_field* field = window->fields[i].get();
        field_place existing = place_of(*field);
        existing.size_percent = place.size_percent;
        if (field->type != type || field->key != key || !same_place(existing, place)) continue;
        if (field->size_percent == place.size_percent) return field;
        destroy_field(field);
        return nullptr;
    }
    return nullptr;
}

di_field* define_field(di_field_type type, di_window* window, di_key key, std::uint32_t flags, int height,
                       int width, int row, int col) {
    return define_field_fp(type, window, key, flags, height, width, row, col);
}

di_field* define_field_ex(di_field_type type, di_window* window, di_key key, std::uint32_t flags, int height,
                          int width, int row, int col, int size_percent, std::uint16_t foreground,
                          std::uint16_t background) {
    return define_field_fp(type, window, key, flags, height, width, row, col, size_percent, foreground,
                           background);
}

// Where a new field goes: centred, aligned and cut as its arguments ask.
static field_place settle_place(const di_window& window, std::uint32_t& flags, field_place place) {
    place.width = std::min(place.width, 255.0);
    place.row = std::min(place.row, 255.0);
    place.col = std::min(place.col, 255.0);
    if (place.row < 0) place.row = std::max((window.height_fp - place.height) / 2, 0.0);
    if (place.col < 0) place.col = std::max((window.width_fp - place.width) / 2, 0.0);
    if (!zorclient_mode) {
        place.row = static_cast<int>(place.row);
        place.col = static_cast<int>(place.col);
    }
    const double shown_width = place.shown_width();
    place.col = di_aligned_col(flags, place.col, shown_width);
    flags &= ~di_fld_aligned;
    if (place.col < 0) {
        if (di_same(shown_width, place.width)) place.width += place.col;
        place.col = 0;
    }
    if (place.size_percent == 100) place.size_percent = 0;
    if (place.height <= 0) place.height = 1;
    return place;
}

di_field* define_field_fp(di_field_type type, di_window* window, di_key key, std::uint32_t flags,
                          double height, double width, double row, double col, int size_percent,
                          std::uint16_t foreground, std::uint16_t background) {
    if (!window && !(window = di_get_std_win())) return nullptr;
    if (di_goes_to_message_line(window, row)) {
        window = _msg_win;
        row = 0;
        height = 1;
    }
    const field_place place = settle_place(*window, flags, {row, col, height, width, size_percent});
    const bool holds_text = type == di_input_field || type == di_text_field;
    if (di_field* field = holds_text ? reuse_text_field(window, type, flags, place)
                                     : reuse_other_field(window, type, key, place)) {
        if (field->type == di_input_field) update_field_attr(field, flags);
        if (type == di_input_field && key != 0) field->key = key;  // of two inputs that take turns there
        return use_again(field, foreground, background);
    }
    auto field = std::make_unique<di_field>();
    field->window = window;
    field->key = key;
    field->flags = flags;
    field->type = type;
    field->foreground = foreground;
    field->background = background;
    set_place(*field, place);
    return window->fields.emplace_back(std::move(field)).get();
}

std::uint32_t di_drawing_for;

static void note_drawn(di_field* field, di_text text) {
    if (di_drawing_for != 0) field->drawn_for = di_drawing_for;
    if (text.given()) field->source.reset();
}

di_field* activate_field(di_field* field, di_text text, int focus) {
    if (!field) return nullptr;
    note_drawn(field, text);
    if (_batched) {
        di_batch_text(field->window, field->row_fp, field->col_fp, text);
        return field;
    }
    auto activate = di_back_end().activate_field;
    return activate ? activate(field, text, focus) : field;
}

di_field* update_field(di_field* field, int mode, std::uint32_t bits, int row, int col, di_text text) {
    return update_field_fp(field, mode, bits, row, col, 0, 0, text);
}

di_field* update_field_ex(di_field* field, int mode, std::uint32_t bits, int row, int col,
                          std::uint16_t foreground, std::uint16_t background, di_text text) {
    return update_field_fp(field, mode, bits, row, col, foreground, background, text);
}

// Stores a colour that was given; the result is what the back end must be told, 0 for nothing.
static std::uint16_t change_colour(const di_field& field, std::uint16_t& stored, std::uint16_t colour) {
    if (!colour || (colour == stored && field.type != di_grid_column)) return 0;
    stored = colour == di_default_colour ? 0 : colour;
    return colour;
}

di_field* update_field_fp(di_field* field, int mode, std::uint32_t bits, double row, double col,
                          std::uint16_t foreground, std::uint16_t background, di_text text) {
    if (!field) return nullptr;
    if (text.given()) note_drawn(field, text);
    const bool moves = row >= 0 && col >= 0 && !(di_same(row, field->row_fp) && di_same(col, field->col_fp));
    if ((mode & di_upd_move) && moves) {
        const std::string shown(text);  // the text may be this field's, which the new one can cover
        di_field* moved = define_field_fp(
            field->type, field->window, field->key, field->flags, field->height_fp, field->width_fp, row, col,
            0, foreground ? foreground : field->foreground, background ? background : field->background);
        return activate_field(moved, text.given() ? di_text(shown) : text);
    }
    mode &= ~di_upd_move;
    if (row < 0 && col >= 0) row = field->row_fp;
    if (col < 0 && row >= 0) col = field->col_fp;
    field->flags = mode & di_upd_clear_bits ? field->flags & ~bits : field->flags | bits;
    foreground = change_colour(*field, field->foreground, foreground);
    background = change_colour(*field, field->background, background);
    if (col >= 0) {
        col = std::max(di_aligned_col(field->flags, col, field->width_fp), 0.0);
        field->flags &= ~di_fld_aligned;
    }
    if (_batched) {
        if (row >= 0) set_place(*field, {row, col, field->height_fp, field->width_fp, field->size_percent});
        di_batch_text(field->window, field->row_fp, field->col_fp, text);
        return field;
    }
    auto update = di_back_end().update_field;
    return update ? update(field, mode, bits, row, col, foreground, background, text) : field;
}

void update_field_attr(di_field* field, std::uint32_t flags) {
    const std::uint32_t has = field->flags & di_fld_attributes, wanted = flags & di_fld_attributes;
    if (has == wanted) return;
    const std::uint32_t surplus = has & ~wanted;
    if (surplus) {
        update_field(field, di_upd_clear_bits, surplus, -1, -1, {});
    } else {
        update_field(field, 0, wanted, -1, -1, {});
    }
}

static std::vector<const di_field*> held_fields;

di_held_field::di_held_field(const di_field* field) {
    held_fields.push_back(field);
}

di_held_field::~di_held_field() {
    held_fields.pop_back();
}

static bool lies_inside(const field_place& place, const field_place& box) {
    return di_cmp_fp(place.row, box.row) > 0 &&
           di_cmp_fp(place.row + place.height, box.row + box.height) < 0 &&
           di_cmp_fp(place.col, box.col) > 0 && di_cmp_fp(place.col + place.width, box.col + box.width) < 0;
}

namespace {

struct shown_text {
    di_field* field;
    std::string text;
};

}  // namespace

// On a terminal a field shares its cells with the texts that were drawn over it later.
static std::vector<shown_text> texts_over(const di_field& field, auto behind, auto end) {
    std::vector<shown_text> texts;
    if (!di_character_mode() || (field.type != di_input_field && field.type != di_box_field)) return texts;
    const field_place place = place_of(field);
    for (; behind != end; ++behind) {
        di_field* const other = behind->get();
        const field_place own = place_of(*other);
        if (other->type != di_text_field || !overlap(own, place)) continue;
        if (field.type != di_box_field || !lies_inside(own, place))
            texts.push_back({other, di_get_field_text(other)});
    }
    return texts;
}

void destroy_field(di_field* field, int flag) {
    if (!field || (field->window == _msg_win && std::ranges::count(held_fields, field) > 0)) return;
    di_window* window = field->window;
    auto at = find_owner(field);
    const auto stay =
        flag == 0 ? texts_over(*field, at + 1, window->fields.end()) : std::vector<shown_text>();
    const std::unique_ptr<di_field> owner = std::move(*at);
    window->fields.erase(at);
    if (window->current_field == field) window->current_field = nullptr;
    di_tell(&di_back_end_operations::destroy_field, field, flag);
    for (const shown_text& over : stay) draw_again(over.field, over.text);
}

int di_field_help(di_field* field, di_text text) {
    if (!field || text == field->help) return 0;
    field->help = text;
    if (_batched || !di_back_end().field_help) return 0;
    return di_back_end().field_help(field, text);
}
