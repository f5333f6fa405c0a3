/*
 * Walks from the running step outward through the steps that called it, and starts the keeper on
 * the row of the first one whose record lies on the file being read.
 */
#include "runtime/statements/typed_values.h"

#include "dbaccess/dbaccess.h"
#include "runtime/field_addressing.h"
#include "runtime/screens/steps/step_record.h"

static bool are_on_one_file(const object_info& a, const object_info& b) {
    // Different objects match only within one program.
    return &a == &b || (a.program == b.program && vername(a) == vername(b));
}

bool keep_typed_values(row_keeper& typed, const object_info& read) {
    for (const step_record* step = running_step; step; step = step->outer) {
        const object_info* const entered = step->own.place.object;
        if (!entered || !are_on_one_file(read, *entered)) continue;
        typed.start(fields_of_row(*entered));
        return true;
    }
    return false;
}
