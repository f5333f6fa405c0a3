// The lists that the screen painter's user picks from: the units of the source, and fields.
#pragma once

namespace painter::screen {

// Paints, edits and prints units until the user leaves their list.
void showscreens();

// Lets the user pick a field, or define a new one, and adds it at the cursor as an input or an expression.
void get_a_field();

}  // namespace painter::screen
