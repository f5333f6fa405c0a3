// Which word starts which statement, and what becomes of words that start none here.
#include <algorithm>

#include "compiler/clauses.h"
#include "compiler/statements/simple_statements.h"
#include "compiler/statements/statements.h"
#include "display/process/notifications.h"
#include "lib/program_hooks.h"

namespace {

// For `in_routine` and `in_routine_quiet`, `proc_stat` calls `stat_context` before it compiles the
// statement; for `anywhere` it does not.
enum statement_place : std::uint8_t {
    anywhere,
    in_routine,        // and a statement that nothing reaches gets a warning
    in_routine_quiet,  // without that warning
};

struct statement_row {
    word_id keyword;
    statement_place place;
    void (*compile)();
};

}  // namespace

// The error is a template argument so that each instance is a plain function without parameters,
// as the table's `compile` pointer requires.
template <int error>
static void misplaced() {
    statement_fault(error);
}

constexpr auto unopened_block = misplaced<ce_conditional_nesting>;

static void no_longer_supported() {
    err_msg("Statement no longer supported", word);
}

// Only a warning, so the compilation can still succeed; the operands are skipped so that they are
// not taken for statements.
static void ignored() {
    warn_msg("Statement ignored", word);
    nextstat();
}

static void stray_end_option() {
    if (in_routine_kind(screen_rec::menu))
        warn_msg("END-OPTION ignored in MENU");
    else
        unopened_block();
}

// Searched from the top, so the first row with a keyword decides. Functions that take an argument
// or return a value are wrapped in lambdas without captures, which convert to the pointer type.
// Where words share a function, it can tell them apart by `wordid`, as `do_break` does. The rows
// at the end are for words that are not accepted as statements of their own, such as END-IF or
// ELSE, which belong to an enclosing block.
constexpr statement_row rows[] = {
    {kw_screen, anywhere, doscreen},
    {kw_menu, anywhere, doscreen},
    {kw_procedure, anywhere, doscreen},
    {kw_api, anywhere, doscreen},
    {kw_mode, anywhere, domode},
    {kw_object, anywhere, doobject},
    {kw_field, anywhere, dofield},
    {kw_version_number, anywhere, do_version_number},
    {kw_link, anywhere, do_link},

    {kw_set, in_routine, [] { doset(false); }},
    {kw_if, in_routine, doif},
    {kw_while, in_routine, dowhile},
    {kw_repeat, in_routine, dorepuntil},
    {kw_for, in_routine, dofor},
    {kw_switch, in_routine, doswitch},
    {kw_extract, in_routine, doextract},
    {kw_select, in_routine, do_sel_loop},
    {kw_re_select, in_routine, do_re_select},
    {kw_string, in_routine, dostring},
    {kw_break, in_routine, do_break},
    {kw_continue, in_routine, do_break},
    {kw_continue_entry, in_routine, do_continue_entry},
    {kw_pause, in_routine, do_pause},
    {kw_back_to_detail, in_routine, do_back_to_detail},
    {kw_re_enter, in_routine, do_re_enter},
    {kw_exit, in_routine, do_exit},
    {kw_confirm, in_routine_quiet, do_confirm},

    {kw_display, in_routine, dodisplay},
    {kw_print, in_routine, dodisplay},
    {kw_box, in_routine, dobox},
    {kw_box_char, in_routine, do_box_char},
    {kw_clear, in_routine, doclear},
    {kw_refresh, in_routine, dorefresh},
    {kw_message, in_routine, domessage},
    {kw_abort, in_routine, domessage},
    {kw_acknowledge, in_routine, doack},
    {kw_accept, in_routine, doaccept},
    {kw_check_box, in_routine_quiet, do_check_box},
    {kw_radio_button, in_routine_quiet, do_radio_button},
    {kw_option, in_routine_quiet, option_statement},

    {kw_report, in_routine, doreport},
    {kw_skip, in_routine, doskip},
    {kw_need, in_routine, doneed},
    {kw_page, in_routine, dopage},

    {kw_open, in_routine, do_open},
    {kw_close, in_routine, do_close},
    {kw_position, in_routine, do_position},
    {kw_get, in_routine, do_get},
    {kw_insert, in_routine, do_insert},
    {kw_update, in_routine, do_update},
    {kw_delete, in_routine, do_delete},
    {kw_unlock, in_routine, do_unlock},
    {kw_serial, in_routine, do_serial},
    {kw_save, in_routine, do_save},
    {kw_push, in_routine, do_save},
    {kw_restore, in_routine, do_restore},
    {kw_pop, in_routine, do_restore},
    {kw_initialise, in_routine, do_initialise},
    {kw_begin, in_routine, [] { do_begin(true); }},
    {kw_commit, in_routine, [] { do_commit(true); }},
    {kw_roll_back, in_routine, [] { do_rollback(true); }},
    {kw_transaction, in_routine, do_transaction},
    {kw_locking_method, in_routine, do_lock_method},
    {kw_audit, in_routine, do_audit},

    {kw_do, in_routine, do_statement},
    {kw_call, in_routine, run_statement},
    {kw_spl, in_routine, run_statement},
    {kw_command, in_routine, run_statement},
    {kw_enquire, in_routine, run_statement},  // also ENQUIRY, QUERY and SQL

    {kw_go_to, anywhere, no_longer_supported},
    {kw_label, anywhere, no_longer_supported},
    {kw_image, anywhere, ignored},
    {kw_end_option, anywhere, stray_end_option},
    {kw_case, anywhere, misplaced<ce_switch_not_active>},
    {kw_until, anywhere, misplaced<ce_repeat_not_active>},
    {kw_after, anywhere, misplaced<ce_command_group_invalid>},
    {kw_before, anywhere, misplaced<ce_command_group_invalid>},
    {kw_detail, anywhere, misplaced<ce_command_group_invalid>},
    {kw_else, anywhere, unopened_block},
    {kw_else_if, anywhere, unopened_block},
    {kw_end, anywhere, unopened_block},
    {kw_end_if, anywhere, unopened_block},
    {kw_end_for, anywhere, unopened_block},
    {kw_end_repeat, anywhere, unopened_block},
    {kw_end_switch, anywhere, unopened_block},
    {kw_end_while, anywhere, unopened_block},
    {kw_end_api, anywhere, unopened_block},
    {kw_end_check_box, anywhere, unopened_block},
    {kw_end_confirm, anywhere, unopened_block},
    {kw_end_extract, anywhere, unopened_block},
    {kw_end_menu, anywhere, unopened_block},
    {kw_end_on, anywhere, unopened_block},
    {kw_end_radio_button, anywhere, unopened_block},
    {kw_end_procedure, anywhere, unopened_block},
    {kw_end_record, anywhere, unopened_block},
    {kw_end_screen, anywhere, unopened_block},
    {kw_end_validation, anywhere, unopened_block},
};

int stat_context(bool quiet) {
    if (proclevel < 0) {
        outerr(ce_no_current_unit);
        // Without a routine the statements that follow would each fail in the same way, so
        // everything up to the next word that starts a unit is skipped. That word is put back to
        // be compiled normally.
        do consume();
        while (!(getword() & word_starts_unit));
        put_back();
        return -1;
    }
    if (!quiet && compiling.no_path) warn_msg("No path to statement", word);
    // Cleared even when `quiet` held the warning back, so one gap is reported at most once: of two
    // statements behind an EXIT, only the first is warned about.
    compiling.no_path = false;
    return 0;
}

namespace {

// Statements inside statements, each compiled by calls inside the calls for the outer one.
struct statement_depth {
    static constexpr int most = 1000;
    static inline int depth = 0;

    statement_depth() {
        if (++depth <= most) return;
        // A constructor that is left by an exception gets no destructor call, so the level is
        // taken back before `aborterr`. The 1000th level is still accepted; the 1001st raises the
        // count to 1001, returns it to 1000 and aborts.
        --depth;
        aborterr(ce_operations_too_deep);
    }
    ~statement_depth() { --depth; }
    // A copy would lower the count a second time when it is destroyed.
    statement_depth(const statement_depth&) = delete;
};

}  // namespace

// Compiles one statement whose first word is already in `wordid`. Statements with a body come back
// here through their own functions, which is what the depth guard counts.
void proc_stat() {
    const statement_depth depth;
    // Tested once for each statement, so an interrupt is acted on between statements and not in
    // the middle of one.
    if (stop_signal != 0) tidy_up(stop_signal);
    consume();
    const auto row = std::find_if(std::begin(rows), std::end(rows),
                                  [](const statement_row& candidate) { return candidate.keyword == wordid; });
    if (row == std::end(rows)) return misplaced<ce_statement_unknown>();
    // Has to come before `compile`, which may generate operations and needs an open routine for
    // them. After a failure the words up to the next unit are already skipped, so nothing is left
    // to compile. Rows marked `anywhere` neither warn about `no_path` nor clear it here.
    if (row->place != anywhere && stat_context(row->place == in_routine_quiet) != 0) return;
    row->compile();
}

// Skips to the end of the clause or statement and puts the word found there back, so that the
// caller's own loop sees it. The result is -1 in every case, which lets a caller pass it on as a
// failure.
int nextclause() {
    while (!(getword() & (endstat | endclause))) {
    }
    put_back();
    return -1;
}

// The end of the statement is put back like a name, so a caller must test which of the two comes
// next.
void nextunident() {
    while (getword() != w_name && !ends_statement()) {
    }
    put_back();
}
