#pragma once

void install_function_hooks();  // what the built-in functions ask of the running program
