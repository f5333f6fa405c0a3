// Checks what was entered into a field, and stores it: first the form of the value, then the edit checks
// (lists of values, look-ups). Whatever fails is explained to the user here.
#pragma once

#include "runtime/screens/entry/accept_desc.h"

enum check_result : int {
    check_overruled = -1,  // stored although the edit checks failed; only with `store_anyway`
    check_refused = 0,
    check_passed = 1,
};

// With `store_anyway` the edit checks give no messages.
check_result valid(const accept_desc& input, std::string text, bool store_anyway);
// The same for a default, which may have more decimals than the picture shows.
check_result valid_default(accept_desc input, const std::string& text, bool store_anyway);
// The same for the value that the field holds, which its picture may not show in full.
check_result valid_as_stored(const accept_desc& input, bool store_anyway);

bool edits(const accept_desc& input, const checked_value& value, bool report);

// A look-up failed on a field that offers help, and its file stands at the value that was typed.
extern bool look_up_wants_help;
