#include "compiler/compiler.h"

compiler_options cmp_options;
std::string filename;
volatile std::sig_atomic_t stop_signal = 0;
