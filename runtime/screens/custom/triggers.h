// Triggers: outside programs that a customisation runs at defined points of a screen.
#pragma once

#include <string>

#include "runtime/screens/custom/customisation.h"

// Null when there is none, or when it has no command. `point` is one of the trigger_... points.
cust_entry* find_trigger(scr_cust* screen, cust_flag point, std::string_view name = {},
                         std::string_view orig_text = {}, int tag = 0);
cust_entry* find_accept_trigger(scr_cust* screen, const accept_desc& field, cust_flag point);

// These run the trigger if there is one, and give false when it refuses. A `text` goes to the trigger as its
// last argument. Where a 4GL program answers, `text` becomes that answer, at most `length` characters of it.
bool call_trigger(scr_cust* screen, cust_flag point, std::string_view name = {},
                  std::string_view orig_text = {}, int tag = 0, std::string* text = nullptr,
                  std::size_t length = 0);
// As a user would type it; a text is filled to the field's length.
bool call_accept_trigger(scr_cust* screen, const accept_desc& field, cust_flag point,
                         std::string* text = nullptr);
bool call_menu_trigger(scr_cust* screen, op_link option, cust_flag point);  // option_rec
