// Pictures: how a field is shown, such as "zz,zz9.99cr" or "dd/mm/yyyy". A picture is compiled once into an
// edit mask, under which values are then formatted.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"

struct picture_form {
    std::string
        edit_mask;  // one character per position, but one for each two-character date, time or credit field
    field_desc desc = 0;  // the field descriptor that the picture implies
    int size = 0;         // display width
    bool dr = false;      // the credit field is a debit field
};

// Compiles a lower-case picture. -1 when it is invalid, 0 when the plain formatter does for such a field
// (only 9 and a decimal point, or alpha), 1 when the mask is needed.
int picture(std::string_view text, picture_form& form);

// A value under a mask.
std::string fmt_numed_ex(double value, field_desc descriptor, std::string_view edit_mask, column_type type);
std::string fmt_numed(double value, field_desc descriptor, std::string_view edit_mask);
