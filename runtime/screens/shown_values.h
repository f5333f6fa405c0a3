// The value of an expression as users see it, under the picture that the statement gives.
#pragma once

#include <string>

#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"
#include "runtime/program/program_state.h"

struct cust_entry;

struct value_item {
    op_link chain;
    std::uint32_t picture;  // place of an edit mask, or a chain that gives a picture
    field_desc desc;        // 0: the value's own
    column_type type;
    field_desc longest = 1025;           // texts are cut there
    const cust_entry* custom = nullptr;  // may have another picture, and another text for a text
    bool printed = false;                // texts keep their control bytes and fill their whole width
};

struct shown_value {
    std::string text;
    field_desc desc;
    int size = 0;   // that a computed picture gives
    int moved = 0;  // the columns by which letters of several bytes would end too early

    int printed_width() const { return static_cast<int>(text.size()) - moved; }
};

// A division by zero in the value shows '?' characters instead of ending the run.
shown_value show_value(const value_item& item);
