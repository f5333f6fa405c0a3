/*
 * Compiles REFRESH and links each field it names to the input operation that accepts it. dorefresh
 * emits the operation at once and searches the inputs that the current section has so far; a field
 * not found there is queued with the place of its operation. resolve_refreshes later searches the
 * inputs noted for the sections, fills in the operand or reports the field, and empties both
 * lists.
 */
#include "compiler/screens/refreshes.h"

#include <vector>

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/screens/inputs.h"
#include "compiler/statements/statements.h"

namespace {

struct waiting_refresh {
    code_link operation, field, object;
    int line;
};

}  // namespace

static std::vector<waiting_refresh> waiting;
static std::vector<code_link> section_inputs;  // the last input of each section of the routine

void reset_refresh_list() {
    waiting.clear();
    section_inputs.clear();
}

void note_section_inputs(code_link last_input) {
    if (last_input != 0) section_inputs.push_back(last_input);
}

// REFRESH works on inputs of every kind but those that never show.
static bool find_input(const waiting_refresh& refresh, code_link last_input) {
    const code_link input = find_accept(last_input, refresh.field, refresh.object, true);
    if (input != 0) put_code(refresh.operation, op_refresh_operands::input, input);
    return input != 0;
}

void resolve_refreshes() {
    for (const waiting_refresh& refresh : waiting) {
        bool found = false;
        // The first section with a match wins: once found is true, find_input is not called again
        // and cannot overwrite the operand.
        for (code_link last_input : section_inputs) found = found || find_input(refresh, last_input);
        const reports_at statement(refresh.line);
        if (!found) err_msg("REFRESHed field not ACCEPTed", name_of_field(refresh.field));
    }
    // doscreen resolves at the end of a routine and endscreen again before the next one; with both
    // lists empty, the second call repeats no error.
    reset_refresh_list();
}

void dorefresh() {
    gendeb(kw_refresh);
    const code_link operation = genop(op_refresh);
    int kind = 0;  // a field, or everything
    getword();
    if (wordid == kw_data) {
        kind = op_refresh_operands::data;
    } else if (wordid == kw_prompt) {
        kind = op_refresh_operands::prompts;
    } else if (wordid == kw_review) {
        kind = op_refresh_operands::review;
        if (!(get_code(compiling.scr, screen_rec::s_review) & screen_rec::has_review))
            warn_msg("Not in a REVIEW screen");
    } else if (wordid == w_name) {
        waiting_refresh refresh{.operation = operation, .field = 0, .object = 0, .line = lineno};
        refresh.field = get_fld(word, &refresh.object);
        // An unknown field is not queued, so resolve_refreshes gives no second message for it.
        if (refresh.field == 0)
            nextstat();
        else if (!find_input(refresh, compiling.procaccept))
            waiting.push_back(refresh);
    } else if (!ends_statement()) {
        statement_fault(ce_syntax);
    }
    put_code(operation, op_refresh_operands::kind, kind);
}
