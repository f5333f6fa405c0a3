// The screen on which the where condition is typed, put together from a list of fields, or handed to the
// grid.
#pragma once

namespace zorenq {

// Changes `enq.where` and sets `viewchange` when the user accepts. A condition that its nine lines can't hold
// gives a warning, and the editor doesn't open.
void auto_help();

}  // namespace zorenq
