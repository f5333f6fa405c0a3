// A session of the screen painter on one source, and what it does with a unit: paint, edit and print it.
#pragma once

#include "painter/common/program.h"
#include "painter/screen/model/messages.h"
#include "painter/screen/model/model.h"

namespace painter::screen {

// Paints the source that `names` tells of. Gives the program's exit status.
int paint_source(bool skip_include_files);

// They work on `curr_scr`. When they have changed the text, `sscr` is new and `curr_scr` null.
void dopaint();
bool put_behind();  // into the background; false when it can't be read
void doed();
void doprint();

}  // namespace painter::screen
