// The pictures that the painters show for an item: its own, or the one that its description stands for.
#pragma once

#include <string>
#include <string_view>

#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"

enum class picture_style {
    short_form,  // S9(3)V9(2), x(5)
    spelled_out  // S999.99, xxxxx
};

// The picture of a description; empty when there is none.
std::string descriptor_picture(field_desc desc, picture_style style);

// The picture of an item with a type letter and perhaps a picture of its own; "?" when that is invalid.
std::string expandpic(field_desc desc, column_type type, std::string_view own_picture, picture_style style);

// The picture with its repeat counts spelled out: 9(3)v9(2) gives 999.99.
std::string get_display_pic(std::string_view picture);
