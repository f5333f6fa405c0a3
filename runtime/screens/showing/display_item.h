// The item of a DISPLAY, as its customisation leaves it.
#pragma once

#include "lib/values/column_type.h"
#include "runtime/screens/showing/drawing.h"
#include "runtime/screens/shown_values.h"

struct display_item {
    std::array<std::uint8_t, display_item_rec::display_size> image{};  // a short record ends in zeros
    const cust_entry* custom = nullptr;

    template <class Field>
    auto get(Field place) const {
        return ::get(image.data(), place);
    }
    int attributes() const;
    column_type type() const { return get(display_item_rec::type); }
    int scale() const;
    shown_value value() const;
    // The operation of a value that is nothing but a field or a text, by its code; else null.
    const std::uint8_t* plain_value(op_code code) const;
    int width(const shown_value& value) const;
    // Of the screen. The row is below 0 when the item isn't drawn now.
    double row() const;
    double column() const;
};

display_item get_disp_print(op_link item);
// Where an item goes that has no place of its own.
void next_display_follows(double row, double column);
