// One item of a DISPLAY or PRINT statement: a value, where it stands and how it looks.
#pragma once

#include <array>
#include <optional>

#include "compiler/expressions/shown_values.h"

struct item_to_show {
    std::array<std::uint8_t, display_item_rec::print_size> record{};
    value_to_show value;
    std::optional<bool> background;  // shown dimmed, as what belongs to the screen and not to its data
    bool no_title = false;
    bool blank_when_zero = false, blank_decimals = false;

    template <class Field>
    auto get(Field field) const {
        return ::get(record.data(), field);
    }
    template <class Field>
    void put(Field field, auto value_to_put) {
        ::put(record.data(), field, value_to_put);
    }
    std::uint8_t* at(be24_at field) { return record.data() + field.at; }
    void add_flags(int flags) { put(display_item_rec::flags, get(display_item_rec::flags) | flags); }
    void add_long_flags(int flags = 0) { add_flags(flags | display_item_rec::is_long); }
    bool has_flag(int flag) const { return (get(display_item_rec::flags) & flag) != 0; }
};

// What the items of one statement share.
struct display_statement {
    bool printing = false;
    bool newline = false;      // a new line follows the last item
    bool have_coords = false;  // an item has said where it stands; others follow on from it
    code_link report = 0;      // PRINT ... ON
    code_link section = 0;     // PRINT ... SECTION
    std::uint32_t widest = 0, largest_row = 0, column = 1;  // how far the items reach
};

// Compiles the item that starts with the next word. False after an error that skipped the statement.
bool read_display_item(display_statement& statement, item_to_show& item);

// The dictionary's title for a field in the repeated part of a data grid, as a chain; 0 when there is none.
code_link dictionary_title(code_link field, std::uint32_t row);

// A DISPLAY of a selected field in a data grid becomes an input that can't be entered, so that the grid knows
// its column. False when the item stays what it is.
bool conv_disp_to_accept(const item_to_show& item);

void do_display_bitmap();  // DISPLAY BITMAP; the second word is the current one
