#pragma once

void install_function_hooks();  // what the built-in functions ask of the running program
// Tells the workstation the names that the program has set: a child has told its own.
void send_program_codes();
