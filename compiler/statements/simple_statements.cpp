/*
 * Compiles short statements that leave or restart parts of a routine, and those that record a
 * version or a library for the whole program. The flow statements check their surroundings in
 * `compiling`, then generate an operation, mostly even after a context error. Those that let
 * nothing run on behind them set `no_path`, which `stat_context` turns into a warning at the next
 * statement. Versions and libraries become records in lists that start in the operation header.
 */
#include "compiler/statements/simple_statements.h"

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/expressions/expression_parts.h"
#include "compiler/screens/inputs.h"
#include "compiler/statements/lock_levels.h"
#include "compiler/statements/statements.h"
#include "lib/text.h"

// --- leaving blocks, routines and entries ---

void do_break() {
    const word_id keyword = wordid;
    if (compiling.in_loop == 0) outerr(ce_not_in_loop);
    gendeb(keyword);
    genop(keyword == kw_break ? op_break : op_continue);
    compiling.no_path = true;
    clear_sub_lock_level(true);
}

// Only one of the two errors is given, the missing loop first. Unlike BREAK, this leaves `no_path`
// alone.
void do_continue_entry() {
    if (compiling.in_loop == 0)
        outerr(ce_not_in_loop);
    else if (!in_routine_kind(screen_rec::screen) || compiling.in_detail != detail_section)
        outerr(ce_only_in_screen_detail);
    gendeb(kw_continue_entry);
    genop(op_continue_entry);
    clear_sub_lock_level(true);
}

void do_pause() {
    gendeb(kw_pause);
    genop(op_pause);
}

void do_back_to_detail() {
    if (compiling.in_detail != after_section)
        err_msg("Statement only valid in AFTER section of SCREEN/MENU", word);
    gendeb(kw_back_to_detail);
    genop(op_back_to_detail);
    compiling.no_path = true;
}

// An operand of 0 says that no value was given, so the value 0 is a chain.
static code_link zero_chain() {
    // The literal is compiled as a small expression of its own between `startproc` and `endproc`;
    // the added bit marks the link as a chain and not a plain number.
    startproc();
    push_number_literal(0, small_number_desc);
    return endproc() | numeric_is_chain;
}

void do_exit() {
    compiling.no_path = true;
    gendeb(kw_exit);
    code_link operation = genop(op_exit);
    if (!(getword() & endstat)) {
        // The word just tested belongs to the expression, so it goes back for `put_nexpr` to read.
        put_back();
        if (put_nexpr(code_at(operation, op_exit_operands::value), chain_large)) nextstat();
        // EXIT 5 keeps its 5, and EXIT without a value never gets here and keeps 0. EXIT 0 would
        // look the same as that, so its 0 is replaced by a chain that yields 0.
        if (get_code(operation, op_exit_operands::value) == 0)
            put_code(operation, op_exit_operands::value, zero_chain());
    }
    clear_sub_lock_level(true);
}

// The operation before another one in the chains that are still open; 0 when it is in none.
static code_link predecessor(code_link operation) {
    for (int depth = 0; depth <= proclevel; depth++)
        for (code_link at = levels[depth].procstart; at != 0; at = get_code(at, op_record::next))
            if (get_code(at, op_record::next) == operation) return at;
    return 0;
}

void do_re_enter() {
    if (compiling.no_jump > 0) outerr(ce_leaves_extract_loop);
    code_link field = 0, object = 0;
    if (getword() == w_name) {
        field = get_fld(word, &object);
        if (field == 0) {
            nextstat();
            return;
        }
        getword();
    }
    int mode = 0;
    if (wordid == kw_optional || wordid == kw_auto) {
        mode = wordid == kw_optional ? op_re_enter_operands::optional : op_re_enter_operands::automatic;
        getword();
    }
    if (!ends_statement()) {
        statement_fault(ce_syntax);
    }
    gendeb(kw_re_enter);
    // Generated before the ACCEPT is searched for, so the operation remains in the code even when
    // none is found.
    code_link operation = genop(op_re_enter);
    compiling.no_path = true;
    put_code(operation, op_re_enter_operands::mode, mode);
    const code_link target = find_accept(compiling.procaccept, field, object, false);
    if (target == 0) {
        outerr(ce_no_previous_accept);
        return;
    }
    const code_link before = predecessor(target);
    if (before == 0) abort_msg("Internal compiler error - re-enter");
    // The operand is the operation in front of the ACCEPT, so the ACCEPT itself is reached through
    // that one's `next`.
    put_code(operation, op_re_enter_operands::before, before);
}

// --- about the program ---

void do_version_number() {
    gwflag = w_raw;
    if (getword() == kw_is) {
        // The word behind IS has to be read raw as well, so the flag is set a second time.
        gwflag = w_raw;
        getword();
    }
    if (wordid != w_raw && wordid != w_string && wordid != w_number) {
        statement_fault(ce_version_invalid);
        return;
    }
    // Only unquoted versions are held to digits and dots: 1.2.3 passes, 1.2b gets a warning but is
    // still stored, and a quoted string may contain anything.
    if (wordid != w_string && word.find_first_not_of("0123456789.") != std::string::npos)
        warning(ce_version_invalid);
    std::string_view source = gw_source;
    // The size test keeps a lone quote from counting as both the opening and the closing one.
    if (source.size() >= 2 && source.front() == '"' && source.back() == '"')
        source = source.substr(1, source.size() - 2);
    code_link entry = getbss(version_rec::size);
    put_code(entry, version_rec::version, putstr(word));
    put_code(entry, version_rec::what, putstr(source));
    // Appended, so versions stay in source order, whereas `add_link` puts the newest library
    // first.
    append_record(code_at(0, op_header::h_versions), version_rec::next, entry);
}

code_link add_link(std::string_view library) {
    const code_link newest = get_code(0, op_header::h_libraries);
    for (const code_link entry : code_list(newest, library_rec::next))
        if (code_text(get_code(entry, library_rec::name)) == library) return entry;
    code_link entry = getbss(library_rec::size);
    // The head of the list is the newest library and has the highest ordinal, so adding one to it
    // numbers the next.
    if (newest != 0) put_code(entry, library_rec::ordinal, get_code(newest, library_rec::ordinal) + 1);
    put_code(entry, library_rec::name, putstr(library));
    prepend_record(code_at(0, op_header::h_libraries), library_rec::next, entry);
    max_opt_ver(6);
    return entry;
}

void do_link() {
    skip_word(kw_to);
    getword();
    do {
        if (wordid != w_string) {
            statement_fault(ce_alpha_literal_expected);
            return;
        }
        std::string library = word;
        // Slashes are unified before the lookup, so that a\b and a/b share one record in
        // `add_link`.
        for (char& c : library)
            if (c == '\\') c = '/';
        add_link(remove_ext(library));
    } while (!(getword() & endstat));
}
