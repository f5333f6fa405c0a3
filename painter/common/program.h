// What the two painters do alike when they start and when they end.
#pragma once

#include <functional>
#include <string>

namespace painter {

inline constexpr int status_failed = -1;  // for `tidy_up`

// Runs a painter on the display and gives its exit status; above 0 that is a signal. `hooks.texts` is set
// before. While `work` runs, `tidy_up` throws, so that a work copy and the windows go by scope.
int run_painter(int (*give_help)(), const std::function<int()>& work);

// Reads the site's settings and the user's, and enters the session into the table.
void begin_session(const std::string& program);
bool dictionary_is_named();

}  // namespace painter
