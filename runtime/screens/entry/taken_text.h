// A field may hold more than its picture shows: letters, a century, seconds. These stay when the user types
// over a part of the value and leaves the one that hides them.
#pragma once

#include "runtime/screens/entry/accept_desc.h"

// A time typed into a field that shows minutes and seconds, with its hours.
std::string with_hours(const accept_desc& input, std::string_view text);

// What the field is to hold for a typed text, of whose end so much was taken over from what the field has
// shown. Of a number only the digits shown count.
std::string with_hidden_parts(const accept_desc& input, std::string text, std::size_t taken);
