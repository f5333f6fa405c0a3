/*
 * Defines the compiler's options and source file name, shared as globals.
 */
#include "compiler/compiler.h"

compiler_options cmp_options;
std::string filename;
