// Statements that the language has and this compiler does not compile yet. Each is an error at its line, so
// that no program runs without them.
#include "compiler/statements/statements.h"
#include "language/compile_messages.h"
#include "language/scanner.h"

static void not_compiled_yet() {
    err_msg("Statement can't be compiled yet", word);
    nextstat();
}

void doreport() {
    not_compiled_yet();
}
void doskip() {
    not_compiled_yet();
}
void doneed() {
    not_compiled_yet();
}
void dopage() {
    not_compiled_yet();
}
