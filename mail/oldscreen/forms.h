// Forms: tables of fields that are shown together and edited one after the other.
#pragma once

#include <functional>
#include <span>
#include <string>

#include "display/widgets/field_verdict.h"
#include "mail/oldscreen/input.h"

namespace oldscreen {

struct wscreen_field {
    int row = 0, col = 0;  // on the terminal, from 1
    std::string* text = nullptr;
    int width = 0;  // one more than the characters that are shown and taken
    // In a sequential form a field without one is mandatory.
    field_check validate = {};
    std::string help = {};
    const int* enable = nullptr;  // none or above 0: edited; 0: only shown; below 0: hidden
    // For the help key and a mouse click. 0 and -1 stay in the field, anything else has it validated.
    std::function<int(int index)> pick = {};
};
using field_table = std::span<wscreen_field>;

void wshow_screen(WINDOW* window, field_table fields);
// 0 when the last field was passed, `key_finish`, or `key_escape` when the form was abandoned; accepted
// fields keep their text even then. Sequential: up and left go back one field, and no key skips one.
int wget_screen(WINDOW* window, field_table fields, bool sequential);

}  // namespace oldscreen
