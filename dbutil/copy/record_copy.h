// One copy, from the opening of its files to the removal of the old one, with all that the user is told and
// asked on the way.
#pragma once

#include "dbutil/copy/copy_plan.h"

namespace zorcopy {

enum class copy_result {
    not_begun,  // a file could not be opened, or the user said no
    broken_off,
    whole
};

// The user may name another directory for the destination.
copy_result copy_file(copy_plan& plan);

}  // namespace zorcopy
