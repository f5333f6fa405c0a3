// REFRESH may name a field whose ACCEPT comes later. Such statements wait until the screen ends.
#pragma once

#include "compiler/output/emission.h"

// A section's last input operation. It begins the search for the fields of statements that still wait.
void note_section_inputs(code_link last_input);
void resolve_refreshes();
