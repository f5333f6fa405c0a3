// What field entry calls and this runtime has no code for yet.
#include "runtime/program/errors.h"
#include "runtime/screens/custom/triggers.h"
#include "runtime/screens/help/help.h"
#include "runtime/screens/lists/find.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/forms.h"
#include "runtime/screens/steps/options.h"

// clang-format off
#define PENDING(function) [[gnu::weak]] function { not_available("ACCEPT"); }

// steps, lists
PENDING(bool option_hidden(op_link))
PENDING(bool option_available(op_link))
PENDING(found_option find_option(op_link, op_link, int, bool))
PENDING(void refresh_whens(op_link))
PENDING(int keyfield(op_link, op_link))
