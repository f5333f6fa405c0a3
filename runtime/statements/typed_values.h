// What the user has typed on a screen or sees there, while its program or that of a screen which it has
// called goes through the screen's file: the records that a loop reads come into the same fields. A loop that
// runs to its end gives these back. One without statements, or that a BREAK ends, is a look-up: the fields
// keep what it has found.
#pragma once

#include "dbaccess/object_info.h"
#include "runtime/select/row_keeper.h"

// Begins with `typed` where the loop reads the file of a record that is being shown or worked on; else false.
bool keep_typed_values(row_keeper& typed, const object_info& read);
