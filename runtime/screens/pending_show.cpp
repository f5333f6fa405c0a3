// What drawing calls and this runtime has no code for yet.
#include "runtime/program/errors.h"
#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/lists/user_filters.h"
#include "runtime/screens/modes/mode_bar.h"
#include "runtime/screens/steps/options.h"
#include "runtime/select/select.h"

// clang-format off
#define PENDING(function) [[gnu::weak]] function { not_available("SCREEN"); }

// steps, lists, modes
PENDING(void arrowon(op_link))
PENDING(void clr_rev(op_link, int, int))
[[gnu::weak]] void show_modes(op_link, bool) {}
PENDING(bool user_filter_in_range(user_filter&))
PENDING(std::string option_text(op_link, const cust_entry*, bool))

// select
