// A field may hold more than its picture shows: letters, a century, seconds. When the user types over its
// start and takes over the rest, these belong to it.
#pragma once

#include "runtime/screens/entry/accept_desc.h"

// `text`, whose last `taken` characters the field has shown of its value, with what it has hidden of these.
// Of a number only the digits shown count.
std::string with_hidden_parts(const accept_desc& input, std::string text, std::size_t taken);
