// Gives the SELECT engine the interpreter's evaluator, fields and running screen.
#pragma once

void install_select_hooks();
