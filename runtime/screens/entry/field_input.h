// Reads one field from the user, with its help line, its default and its padding.
#pragma once

#include "runtime/screens/entry/accept_desc.h"
#include "runtime/screens/entry/field_checks.h"

// How the input of a field has ended. di_key_help also means that a look-up failed where there is help.
enum accept_result : int {
    accept_unchanged,
    accept_stored,
    accept_failed,  // for the ON ERROR block: the checks failed, or the time ran out
    accept_by_key,
};
struct input_end {
    constexpr input_end(accept_result result) : how(result) {}
    constexpr explicit input_end(int ended_by) : how(accept_by_key), key(ended_by) {}

    accept_result how;
    int key = 0;  // of `accept_by_key`: below 0
};
// `mode` is 0 where an empty input keeps the field's value; otherwise it asks for the default.
input_end accept_field(accept_desc& input, int mode, bool has_error_block, bool by_mouse, bool redisplay);

// Whether the program or a customisation answers the help key in this field.
bool has_own_help(const accept_desc& input);
// Runs the customisation's help trigger, and puts its answer into the field whatever the edit checks say.
// False without a good answer, none when there is no trigger.
std::optional<bool> help_by_trigger(const accept_desc& input);
std::uint32_t accept_attr(const accept_desc& input);  // the flags of its display field

inline constexpr std::size_t longest_input = 1024;
int input_length(const accept_desc& input);  // may be more than is shown

// Defaults as the user would have typed them, at most size - 1 characters. A customised default that names an
// unknown field is reported and empty.
std::string put_default(const accept_desc& input, std::size_t size = longest_input + 1);
std::string put_co_default(const cust_entry& custom, std::size_t size, op_link field);
// Pads the text to the field's length when the input has a fill character.
void put_fill(const accept_desc& input, std::string& text);
// Stores the default unasked: padded, perhaps replaced by the before-accept trigger, and whatever the edit
// checks say. The result is that of `valid`.
check_result store_default(const accept_desc& input);

bool when(op_link chain);  // a WHEN condition; a missing one holds
