// Values that statements show: what DISPLAY, PRINT, MESSAGE and ACKNOWLEDGE have in common.
#pragma once

#include "compiler/output/emission.h"
#include "lib/values/column_type.h"
#include "lib/values/pictures.h"

struct value_to_show {
    code_link chain = 0;
    field_desc desc = 0;  // 0 for a text that is no field
    column_type type = column_type::numeric;
    bool alpha = false;
    code_link field = 0;  // the operation that pushes it, when the value is a plain field
};

// Compiles the next expression; literal texts become translatable ones of that kind. False after an error
// that skipped the statement.
bool read_shown_value(value_to_show& value, text_kind literal_kind);

// PICTURE behind a value; the keyword is the current word. A literal picture gives the type word and, for
// numbers, the mask; one that is computed at run time only its chain, also into `mask`.
enum class shown_picture { bad, literal, computed };
shown_picture read_shown_picture(const value_to_show& value, std::uint8_t* mask, picture_form& form);
