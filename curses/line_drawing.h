// Sets the line-drawing characters (ACS_HLINE and its kin) from the terminal's description.
#pragma once

void set_line_drawing();
