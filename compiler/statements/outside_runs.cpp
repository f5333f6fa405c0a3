// Statements that run something outside the program: CALL and SPL another program, COMMAND a command of the
// system, ENQUIRE and its other names an enquiry.
#include "compiler/clauses.h"
#include "compiler/expressions/expressions.h"
#include "compiler/screens/display_clauses.h"
#include "compiler/statements/calls.h"
#include "compiler/statements/key_clauses.h"
#include "compiler/statements/lock_levels.h"
#include "compiler/statements/statements.h"

namespace {

// One bit for each form, so that a row of run_clauses can allow several: program | command is 1 |
// 2 = 3, which CALL and COMMAND match and an enquiry (4) does not.
enum run_form { program = 1, command = 2, enquiry = 4, every_form = 7 };

// The clauses get this as const and write into the record instead. flags() and has() read the
// record afresh, so a clause sees what the clauses before it have stored.
struct run_statement_state {
    run_form form;
    code_link operation, record;

    int flags() const { return get_code(record, run_rec::flags); }
    bool has(be24_at place) const { return get_code(record, place) != 0; }
};

// A row of the table: the word, the flag it sets, the forms of statement that may have it, and the
// flags that must not be set before it.
struct run_clause {
    word_id keyword;
    int flag, forms;
    int excluded = 0;
    bool excludes_results = false;  // nobody waits for them
};
// The rows for BACKGROUND, NO-WAIT, BATCH and WAIT exclude this whole mask, their own flag
// included. A second one of them conflicts, even the same word twice.
constexpr int waiting = run_rec::wait | run_rec::background | run_rec::batch;
constexpr int no_display = run_rec::no_refresh | run_rec::no_xterm;
// A row is tested just when its own word is read, against the flags set so far. An exclusion must
// therefore stand in both rows to hold in either order, as it does for PAUSE and NO-REFRESH. SPOOL
// excludes nothing, so a repeated SPOOL sets the same bit again.
constexpr run_clause run_clauses[] = {
    {kw_background, run_rec::background, every_form, waiting, true},
    {kw_no_wait, run_rec::background, every_form, waiting, true},
    {kw_batch, run_rec::batch, every_form, waiting, true},
    {kw_wait, run_rec::wait, every_form, waiting},
    {kw_spool, run_rec::spool, enquiry},
    {kw_no_pause, run_rec::no_pause, enquiry},
    {kw_pause, run_rec::pause, command, no_display},
    {kw_no_refresh, run_rec::no_refresh, command, run_rec::pause},
    {kw_no_xterm, run_rec::no_xterm, command, run_rec::pause},
    {kw_leave_files_open, run_rec::leave_files_open, program},
    {kw_external, run_rec::external, program | command},
};

}  // namespace

// False means that the word is in no row, and run_clause_of then tries the clauses that have
// operands.
static bool flag_clause(const run_statement_state& run) {
    for (const run_clause& clause : run_clauses) {
        if (clause.keyword != wordid) continue;
        consume();  // PAUSE also starts a statement
        // SPOOL behind COMMAND conflicts by its form: 4 & 2 is 0.
        conflict_if(!(clause.forms & run.form) || (run.flags() & clause.excluded) ||
                    (clause.excludes_results && run.has(run_rec::returning)));
        put_code(run.record, run_rec::flags, run.flags() | clause.flag);
        return true;
    }
    return false;
}

// WAIT is tested by itself beside is_clause_word, so that it ends a list of parameters or results
// and is then read as a clause.
static bool ends_list() {
    return ends_statement() || is_clause_word() || wordid == kw_wait;
}

// Arguments are appended, so the record holds them in the order in which they were written. A
// second PARAMETERS clause conflicts because the list is no longer empty.
static void parameters_clause(const run_statement_state& run) {
    conflict_if(run.has(run_rec::params));
    take_is();
    for (getword(); !ends_list(); getword()) {
        put_back();
        call_argument argument;
        if (!read_argument(argument)) break;
        append_item(code_at(run.record, run_rec::params), argument.chain);
    }
    // The word that ended the list goes back, since the loop in run_statement starts its next turn
    // with getword.
    put_back();
}

static void returning_clause(const run_statement_state& run) {
    conflict_if(run.form != program || run.has(run_rec::returning));
    take_is();
    for (getword(); !ends_list(); getword()) {
        code_link entry = 0;
        call_argument result;
        if (!read_result_field(entry, result)) return;
        append_record(code_at(run.record, run_rec::returning), returning_rec::next, entry);
    }
    put_back();
}

// The table goes first; what is left are the clauses that read something behind their word.
static void run_clause_of(const run_statement_state& run) {
    constexpr int most_parameters = 999;
    if (flag_clause(run)) return;
    switch (wordid) {
        case kw_parameters: return parameters_clause(run);
        case kw_returning: return returning_clause(run);
        case kw_home:
            conflict_if(run.has(run_rec::home));
            text_clause(code_at(run.record, run_rec::home), text_untranslated, ce_alpha_expression_required);
            return;
        case kw_max_parameters:
            conflict_if(run.has(run_rec::maximum_params));
            take_is();
            put_nexpr(code_at(run.record, run_rec::maximum_params), most_parameters);
            return;
        // No list of numbers is read for these statements, so what follows ERROR is already the
        // first statement of the block.
        case kw_on: return on_error(run.operation, true, error_codes::none);
        default: statement_fault(ce_clause_invalid);
    }
}

// The keyword must still be the current word, because the form is taken from it. Whatever is
// neither COMMAND nor CALL is compiled as an enquiry.
void run_statement() {
    run_statement_state run{};
    run.form = wordid == kw_command ? command : wordid == kw_call ? program : enquiry;
    run.record = getbss(run_rec::size);
    gendeb(wordid);
    run.operation = genop(run.form == command ? op_command : run.form == program ? op_call : op_enquire);
    put_code(run.operation, op_run_operands::record, run.record);
    text_clause(code_at(run.record, run_rec::name), text_untranslated, ce_alpha_expression_required);
    // PAUSE would end the statement, as it can start one. Behind COMMAND it is let through as a
    // clause; behind CALL it begins the next statement.
    for (getword(); !ends_statement() || (wordid == kw_pause && run.form == command); getword())
        run_clause_of(run);
    if (run.form != program) return;
    // This waits until the clauses are read, so that LEAVE-FILES-OPEN takes away the external flag
    // in whichever order the two stood. A CALL without it counts as giving up the locks held so
    // far, while COMMAND and the enquiries leave the lock levels as they are.
    if (run.flags() & run_rec::leave_files_open)
        put_code(run.record, run_rec::flags, run.flags() & ~run_rec::external);
    else
        flag_unlock_all();
}
