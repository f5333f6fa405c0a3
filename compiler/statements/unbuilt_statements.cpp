// Statements that the language has and this compiler does not compile yet. Each is an error at its line, so
// that no program runs without them.
#include "compiler/screens/inputs.h"
#include "compiler/select/selects.h"
#include "compiler/statements/statements.h"
#include "language/compile_messages.h"
#include "language/scanner.h"

static void not_compiled_yet() {
    err_msg("Statement can't be compiled yet", word);
    nextstat();
}

void doaccept() {
    not_compiled_yet();
}
void do_check_box() {
    not_compiled_yet();
}
void do_radio_button() {
    not_compiled_yet();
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
void do_re_select() {
    not_compiled_yet();
}

void dictionary_validations(accept_in_progress&) {}
void finish_accept(accept_in_progress&) {}

code_link current_select;
std::int32_t aggr_context = -1;

code_link parse_select(bool, bool, code_link, code_link) {
    not_compiled_yet();
    return 0;
}
void conv_primary() {}
bool conv_primary_when(bool) {
    return false;
}
void finish_conv_primary() {}
int put_sel_field(std::string_view) {
    return nextstat();
}
code_link put_aggr(word_id, bool, code_link) {
    if (errflg == 0) err_msg("Internal error in put_aggr");
    return 0;
}
code_link resolve_select_field(std::string_view, bool) {
    return 0;
}
bool was_field_selected(code_link, code_link, code_link) {
    return false;
}
code_link add_object(std::string_view, int) {
    return 0;
}
code_link add_field(code_link, std::string_view) {
    return 0;
}
