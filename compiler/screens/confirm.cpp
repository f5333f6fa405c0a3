// CONFIRM: the question at the end of a screen, and what happens after each answer.
#include "compiler/clauses.h"
#include "compiler/expressions/expressions.h"
#include "compiler/screens/inputs.h"
#include "compiler/statements/lock_levels.h"
#include "compiler/statements/simple_statements.h"
#include "compiler/statements/statements.h"

// Compiles the statements of one section into a chain of their own and returns its link, which
// confirm_sections stores in the record. The stop words include the four section words as well as
// the end words, so a section ends where the next one begins and needs no END of its own.
static code_link con_proc(word_id keyword) {
    pop_all_lock_levels();
    startproc();
    gendeb(keyword);
    statements_until({kw_before, kw_confirmed, kw_not_confirmed, kw_after, kw_end, kw_end_confirm,
                      kw_end_screen, kw_end_menu, kw_end_procedure, kw_end_api});
    // A section may end in a statement that leaves the routine. What follows is reached by another
    // way, so it must not be reported as having no path.
    compiling.no_path = false;
    return endproc();
}

namespace {

// Holds nothing but the link to a confirm_rec; the state itself is in that record. Functions that
// take this by const reference can therefore still store clauses.
struct confirmation {
    code_link record;

    // True when at least one of the given bits is set, so one call can test for several clauses.
    bool has(int flags) const { return get_code(record, confirm_rec::flags) & flags; }
    // An incompatible clause is reported and holds all the same.
    void set_flag(int flag, bool incompatible) {
        conflict_if(incompatible);
        put_code(record, confirm_rec::flags, get_code(record, confirm_rec::flags) | flag);
    }
    bool has_prompt() const { return get_code(record, confirm_rec::prompt) != 0; }
    bool has_place() const {
        return get_code(record, confirm_rec::row) != 0 || get_code(record, confirm_rec::column) != 0;
    }
};

}  // namespace

static void default_answer(const confirmation& confirm) {
    skip_word(kw_is);
    char answer = 0;
    switch (getword()) {
        case kw_yes:
        case kw_local_yes: answer = 'Y'; break;
        case kw_no:
        case kw_local_no: answer = 'N'; break;
        // Nothing is stored for any other word, but confirm_clause still returns true and the
        // clauses after it are read.
        default: outerr(ce_syntax); return;
    }
    // Must run before the store below, which would make the first DEFAULT look like a repeat. The
    // answer is kept as the letter 'Y' or 'N', so 0 means that none was given.
    conflict_if(confirm.has(confirm_rec::is_auto) ||
                get_code(confirm.record, confirm_rec::default_answer) != 0);
    put_code(confirm.record, confirm_rec::default_answer, answer);
}

// False when the rest of the statement was skipped.
static bool prompt_text(const confirmation& confirm) {
    conflict_if(confirm.has(confirm_rec::no_prompt | confirm_rec::is_auto) || confirm.has_prompt());
    skip_word(kw_is);
    if (getword() != w_string) {
        statement_fault(ce_alpha_literal_expected);
        return false;
    }
    put_code(confirm.record, confirm_rec::prompt, ti_putstr(word, text_display));
    return true;
}

// One clause, whose keyword is the current word; false when the rest of the statement was skipped.
static bool confirm_clause(confirmation& confirm) {
    constexpr int no_prompt = confirm_rec::no_prompt, is_auto = confirm_rec::is_auto;
    switch (wordid) {
        case kw_default: default_answer(confirm); return true;
        case kw_when: condition_clause(once(confirm.record, confirm_rec::when)); return true;
        case kw_prompt: return prompt_text(confirm);
        case kw_window: confirm.set_flag(confirm_rec::window, false); return true;
        case kw_no_window: confirm.set_flag(confirm_rec::no_window, false); return true;
        case kw_no_prompt:
            // The conflict is worked out before set_flag adds the bit, so a first NO-PROMPT does
            // not clash with itself while a second one does.
            confirm.set_flag(no_prompt, confirm.has(is_auto | no_prompt) || confirm.has_prompt());
            return true;
        case kw_auto:
            confirm.set_flag(is_auto,
                             confirm.has(is_auto | no_prompt) || confirm.has_prompt() || confirm.has_place());
            return true;
        case kw_at_sign:
            conflict_if(confirm.has(is_auto) || confirm.has_place());
            // get_coords gets one address and fills in both numbers, so row and column must lie in
            // confirm_rec as they do in a coord_rec.
            get_coords(code_at(confirm.record, confirm_rec::row), true);
            return true;
        default: statement_fault(ce_clause_invalid); return false;
    }
}

static be24_at section_place(word_id keyword) {
    switch (keyword) {
        case kw_before: return confirm_rec::before;
        case kw_not_confirmed: return confirm_rec::not_confirmed;
        case kw_after: return confirm_rec::after;
        default: return confirm_rec::confirmed;
    }
}

static bool at_end() {
    return wordid == kw_end || wordid == kw_end_confirm;
}

// The end of the routine also ends a CONFIRM that has no end of its own.
static bool at_end_of_routine() {
    return starts_unit() || wordid == kw_end_screen || wordid == kw_end_menu || wordid == kw_end_procedure ||
           wordid == kw_end_api;
}

// The sections; false when there are none.
static bool confirm_sections(const confirmation& confirm) {
    bool any = false;
    for (;;) {
        getword();
        if (at_end() || at_end_of_routine()) break;
        // Kept in a variable of its own because con_proc reads on and changes wordid.
        word_id keyword = wordid;
        if (keyword == kw_before || keyword == kw_confirmed || keyword == kw_not_confirmed ||
            keyword == kw_after)
            consume();
        else
            keyword = kw_confirmed;  // its statements may stand without the word
        const be24_at place = section_place(keyword);
        // Checked while the place still holds what an earlier section left there. Statements
        // without a section word share the place of CONFIRMED, so the two together count as a
        // repeat.
        once(confirm.record, place);
        put_code(confirm.record, place, con_proc(keyword));
        any = true;
    }
    return any;
}

void do_confirm() {
    if (compiling.in_if > 0) outerr(ce_statement_not_conditional);
    // The link in the screen record shows that a CONFIRM came before. Compilation goes on after
    // the error, and the new operation takes over that link.
    if (get_code(compiling.scr, screen_rec::s_confirm) != 0) outerr(ce_multiple_confirms);
    confirmation confirm{getbss(confirm_rec::size)};
    gendeb(kw_confirm);
    code_link operation = genop(op_confirm);
    put_code(operation, op_confirm_operands::record, confirm.record);
    put_code(compiling.scr, screen_rec::s_confirm, operation);
    put_code(confirm.record, confirm_rec::input, compiling.procaccept);

    while (!(getword() & endstat) && confirm_clause(confirm)) {
    }
    const bool any = confirm_sections(confirm);
    // confirm_sections stops without consuming the word that ended it, so that word is still
    // current here. A missing end is an error after sections, but a mere warning when CONFIRM has
    // clauses alone.
    if (at_end())
        consume();
    else if (any)
        outerr(ce_end_missing);
    else
        warn_msg("END-CONFIRM missing from CONFIRM");
}
