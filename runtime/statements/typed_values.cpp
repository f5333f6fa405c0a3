#include "runtime/statements/typed_values.h"

#include "dbaccess/dbaccess.h"
#include "runtime/field_addressing.h"
#include "runtime/screens/steps/steps.h"

bool keep_typed_values(row_keeper& typed, const object_info& read) {
    const object_info* const entered = begun_at.place.object;
    if (!entered || entered->program != read.program || (begun_at.frame->flags & frame_stored)) return false;
    if (&read != entered && vername(read) != vername(*entered)) return false;
    typed.start(fields_of_row(*entered));
    return true;
}
