// How the enquiry programs end: their exit status after a compilation, and a signal.
#pragma once

#include "language/compile_messages.h"

// 0, or the line of the first error as far as a status can tell it: line 256 must not look like success.
inline int error_status() {
    constexpr int failed = 255;
    return errflg < 0 || errflg > failed ? failed : errflg;
}

// For so long the message about a signal waits for a user, who may be gone.
inline constexpr int seconds_to_read = 10;
