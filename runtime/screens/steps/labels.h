// The texts of options, modes, prompts and help lines. In a label '&' marks the hot letter.
#pragma once

#include <string>

#include "display/widgets/menus.h"
#include "runtime/program/program_state.h"

// The text of an operand, at most 511 characters; with a `width` above 0 padded to so many visible ones. The
// operand 0 is empty.
std::string eval_text(op_link operand, int width = 0);
