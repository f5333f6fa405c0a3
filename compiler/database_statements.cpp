// The statements that open files and read and write their records.
#include "compiler/clauses.h"
#include "compiler/expressions.h"
#include "compiler/fields.h"
#include "compiler/key_clauses.h"
#include "compiler/lock_levels.h"
#include "compiler/object_operands.h"
#include "compiler/objects.h"
#include "compiler/statements.h"

namespace {

// Must run before another word is read, because gendeb takes wordid while it still holds the
// statement's own word. The link returned is the operation into which the callers put their
// operands.
code_link emit_statement(int code) {
    gendeb(wordid);
    return genop(code);
}

// Adds to the stored value instead of replacing it, so bits set by earlier clauses stay.
void add_bits(code_link record, be16_at place, int bits) {
    put_code(record, place, get_code(record, place) | bits);
}

// Looks one word ahead. The word is put back and will be read again, but wordid already holds it,
// so a caller that still needs the old wordid must save it first.
bool next_is(word_id id) {
    getword();
    put_back();
    return wordid == id;
}

// ON: an index, or statements for an error.
void on_clause(code_link operation, std::uint8_t* spec) {
    // This only peeks, so the word after ON is still unread when on_index or on_error takes over.
    // get_clause may have peeked at the same word before, which changes nothing.
    if (next_is(kw_index))
        on_index(spec);
    else
        on_error(operation, true, error_codes::in_database_operation);
}

// The end of most statements: nothing but ON ERROR.
void read_on_error(code_link operation) {
    // The loop begins by reading, so a caller must leave the first word of the next clause unread.
    for (getword(); !ends_statement(); getword()) {
        if (wordid == kw_on)
            on_error(operation, true, error_codes::in_database_operation);
        else
            statement_fault(ce_clause_invalid);
    }
}

}  // namespace

// --- OPEN, CLOSE ---

static void add_open_flags(code_link record, int flags) {
    // Needs the object to be in the record already, since the object is looked up there below.
    add_bits(record, open_rec::flags, flags);
    // Opening a file in one of these ways marks its object with the same flag that INSERT sets.
    // APPEND does so, for example, while LOCK or READ-ONLY alone doesn't.
    constexpr int writing =
        open_rec::local | open_rec::temporary | open_rec::create | open_rec::truncate | open_rec::append;
    if (flags & writing) add_object_flags(get_code(record, open_rec::object), object_rec::inserts);
}

// If value_chain fails, no name is stored and nextstat is called. A name that isn't alpha is
// reported but stored all the same, so settle_truncation still sees that FILE was given.
static void open_file_name(code_link record) {
    take_is();
    code_link name = 0;
    if (value_chain(name) != 0) {
        nextstat();
        return;
    }
    if (!shape.alpha()) outerr(ce_alpha_literal_expected);
    put_code(record, open_rec::file, name);
}

// Handles the clause whose first word is in wordid. PERMANENT has no bit in the record: it lives
// only in the caller's variable, which is why that is passed by reference.
static void open_clause(code_link operation, code_link record, bool& permanent) {
    const code_link object = get_code(record, open_rec::object);
    // These are the flags from before this clause, so the conflict checks below compare it with
    // the clauses to its left.
    const int flags = get_code(record, open_rec::flags);
    switch (wordid) {
        case kw_file: return open_file_name(record);
        case kw_lock:
            // A file type other than I, M or S draws only a warning here; the lock flags are set
            // regardless.
            add_object_flags(object, object_rec::open_lock);
            if (!has_file_type(object, "IMS")) warning(ce_operation_invalid_for_file_type);
            return add_open_flags(record, open_rec::lock);
        case kw_read_only: return add_open_flags(record, open_rec::read_only);
        case kw_private: return add_open_flags(record, open_rec::is_private);
        case kw_index_on_close: return add_open_flags(record, open_rec::index_on_close);
        case kw_local: return add_open_flags(record, open_rec::local);
        case kw_create: return add_open_flags(record, open_rec::create);
        case kw_truncate: return add_open_flags(record, open_rec::truncate);
        case kw_append: return add_open_flags(record, open_rec::append);
        case kw_temporary:
            // TRUNCATE isn't among the conflicts, because TEMPORARY sets that flag itself.
            if (permanent || (flags & (open_rec::read_only | open_rec::create | open_rec::append)))
                outerr(ce_clause_duplicate);
            return add_open_flags(record, open_rec::temporary | open_rec::truncate);
        case kw_permanent:
            if (flags & open_rec::temporary) outerr(ce_clause_duplicate);
            // The message doesn't end the clause: permanent is set for MEMORY files too. That has
            // no effect in settle_truncation, which leaves type M alone anyway.
            if (file_type(object) == 'M') inform_msg("PERMANENT ignored for MEMORY files", word);
            permanent = true;
            return;
        case kw_on: on_error(operation, true, error_codes::in_database_operation); return;
        default: statement_fault(ce_clause_invalid);
    }
}

// A file that is truncated may be meant to vanish again. Without a word about that, its name decides.
static void settle_truncation(code_link record, bool permanent) {
    // Works on the finished clauses, so it must run after the last one is read. TRUNCATE FILE IS
    // "x" becomes temporary; TRUNCATE alone stays as it is and only draws a message. TEMPORARY,
    // PERMANENT or a missing TRUNCATE leaves nothing to decide.
    const int flags = get_code(record, open_rec::flags);
    const code_link object = get_code(record, open_rec::object);
    if (!(flags & open_rec::truncate) || (flags & open_rec::temporary) || permanent ||
        file_type(object) == 'M')
        return;
    const std::string_view name = code_text(get_code(object, object_rec::o_name));
    if (get_code(record, open_rec::file) != 0) {
        // The flag goes into the record, where do_open reads it again to settle the lock state.
        add_open_flags(record, open_rec::temporary);
        inform_msg("TEMPORARY assumed for TRUNCATE with FILE IS", name);
    } else {
        inform_msg("PERMANENT assumed for TRUNCATE without FILE IS", name);
    }
}

// The operation is emitted first and its operands are filled in as they are read. If no object can
// be read, the operation stays without a record.
void do_open() {
    const code_link operation = emit_statement(op_open);
    const code_link object = read_object();
    if (object == 0) return;
    const code_link record = getbss(open_rec::size);
    // Has to precede the clauses, because open_clause and add_open_flags find the object through
    // the record.
    put_code(record, open_rec::object, object);
    put_code(operation, op_database_operands::record, record);
    bool permanent = false;
    for (getword(); !ends_statement(); getword()) open_clause(operation, record, permanent);

    const reports_behind end;
    // PRIVATE needs a file that this statement makes anew. PRIVATE TEMPORARY passes as well, since
    // TEMPORARY has set the truncate flag.
    const int flags = get_code(record, open_rec::flags);
    if ((flags & open_rec::is_private) && !(flags & (open_rec::create | open_rec::truncate)))
        outerr(ce_clause_duplicate);
    settle_truncation(record, permanent);
    const int locking = open_rec::lock | open_rec::temporary;
    // The flags are read afresh because settle_truncation may have added the temporary one. With
    // TRUNCATE FILE IS "x" the object therefore counts as locked, although neither LOCK nor
    // TEMPORARY was written.
    flag_lock(object, (get_code(record, open_rec::flags) & locking) != 0);
}

// CLOSE ALL and UNLOCK ALL, with LOCAL for the files on this computer.
static constexpr int all_local = 0x0002;

// The two forms use the operands differently: CLOSE ALL names no object and at most sets a flag,
// while CLOSE of one object puts the object's own link where OPEN puts an open_rec.
void do_close() {
    constexpr int removes = 0x0001;
    const code_link operation = emit_statement(op_close);
    if (skip_word(kw_all)) {
        // Whatever locks were noted for any object no longer count for the statements that follow.
        flag_unlock_all();
        if (skip_word(kw_local)) {
            max_opt_ver(5);
            put_code(operation, op_database_operands::flags, all_local);
        }
        // ALL takes nothing but LOCAL, so the next word must already end the statement.
        getword();
        if (!ends_statement()) statement_fault(ce_clause_duplicate);
        return;
    }
    const code_link object = read_object();
    if (object == 0) return;
    put_code(operation, op_database_operands::record, object);
    flag_lock(object, false);
    for (getword(); !ends_statement(); getword()) {
        // AND is remembered because it may only introduce REMOVE. REMOVE and AND REMOVE are equal,
        // whereas AND ON is a syntax fault: that test comes before the one for ON.
        const bool and_given = wordid == kw_and;
        if (and_given) getword();
        if (wordid == kw_remove)
            put_code(operation, op_database_operands::flags, removes);
        else if (and_given)
            statement_fault(ce_syntax);
        else if (wordid == kw_on)
            on_error(operation, true, error_codes::in_database_operation);
        else
            statement_fault(ce_clause_invalid);
    }
}

// Works like CLOSE but writes through op_object_operands, a different operand layout, so the two
// functions can't share their put_code calls.
void do_unlock() {
    const code_link operation = emit_statement(op_unlock);
    if (skip_word(kw_all)) {
        flag_unlock_all();
        if (skip_word(kw_local)) put_code(operation, op_object_operands::flags, all_local);
        return;
    }
    const code_link object = read_object();
    if (object == 0) return;
    put_code(operation, op_object_operands::object, object);
    flag_lock(object, false);
}

// --- POSITION ---

void do_position() {
    const code_link operation = emit_statement(op_position);
    // direction comes from AFTER or BEFORE ahead of the object, end from FIRST or LAST behind it.
    // They exclude each other, and a single flag made from them goes into the record at the end.
    int direction = 0, end = 0;
    if (skip_word(kw_after))
        direction = index_spec::next;
    else if (skip_word(kw_before))
        direction = index_spec::prev;
    const code_link object = read_object();
    if (object == 0) return;
    const code_link record = getbss(index_spec::size);
    // spec points straight into the record that getbss has just supplied, so what put writes
    // through it becomes part of the program.
    std::uint8_t* spec = code_at(record);
    put_code(operation, op_database_operands::record, record);
    put(spec, index_spec::object, object);
    init_index(spec);
    flag_lock(object, false);

    bool quiet = false;
    for (getword(); !ends_statement(); getword()) {
        // Saved before the switch, since keyis and on_index read further words and so may change
        // wordid.
        const bool is_quiet = wordid == kw_no_warnings;
        switch (wordid) {
            case kw_first:
            case kw_last:
                // FIRST and LAST each stand alone: a second one, AFTER, BEFORE or key values given
                // earlier are conflicts.
                if (end != 0 || direction != 0 || get(spec, index_spec::values) != 0)
                    outerr(ce_clause_duplicate);
                end = wordid == kw_first ? index_spec::first : index_spec::last;
                if (wordid == kw_last && file_type(object) == 'I' && !quiet)
                    warning(ce_clause_not_relational);
                break;
            case kw_key: keyis(spec); break;
            case kw_on: on_index(spec); break;
            case kw_no_warnings: break;
            default: statement_fault(ce_clause_invalid);
        }
        // NO-WARNINGS covers only the clause right behind it. In NO-WARNINGS LAST the warning is
        // dropped; with a KEY clause between the two it comes back.
        quiet = is_quiet;
    }
    const reports_behind statement;
    // Comes before the flags are picked apart below, so that they are read in their final state.
    fin_index(spec, {});
    if (end == 0) {
        require_file_type(object, "IM");
        end = direction == index_spec::next ? index_spec::after : index_spec::next;
    }
    // The flags are replaced, not added to. Of those collected so far only partial_key survives,
    // so any other flag that must last has to be named here.
    const int partial = get(spec, index_spec::flags) & index_spec::partial_key;
    put(spec, index_spec::flags, end | partial | index_spec::always);
}

// --- GET ---

namespace {

// These masks serve to find clauses that can't stand together.
constexpr int relative_reads = index_spec::next | index_spec::prev;
constexpr int end_reads = index_spec::first | index_spec::last;
// LOOK-UP and LOCK are left out because they can accompany a kind of read, as in FIRST LOCK.
constexpr int read_kinds = relative_reads | end_reads | index_spec::current;

// What the clause functions of one GET share. The flags and key values live in the record behind
// spec, not in this struct, so spec must be set before any method is called.
struct get_statement {
    code_link operation = 0, object = 0;
    std::uint8_t* spec = nullptr;
    // The state from before this GET, kept so that LOOK-UP can bring it back.
    lock_state lock_before = lock_state::locked;
    std::vector<code_link> same_fields{};
    bool index_given = false;
    bool quiet = false;  // NO-WARNINGS stood before the current clause

    int flags() const { return get(spec, index_spec::flags); }
    bool has_values() const { return get(spec, index_spec::values) != 0; }
    void add(int flag) { put(spec, index_spec::flags, flags() | flag); }
    // Reports a conflict but doesn't stop: the caller goes on and applies the clause.
    void exclude(bool conflict) const {
        if (conflict) outerr(ce_clause_duplicate);
    }
};

// Relational databases read backwards badly. Screens that have to do so aren't warned.
bool warns_of_previous(const get_statement& statement) {
    // scr can be 0, so it is tested before the screen's primary object is read through it.
    const bool primary =
        compiling.scr != 0 && get_code(compiling.scr, screen_rec::s_primary) == statement.object;
    return file_type(statement.object) == 'I' && !statement.quiet && !compiling.in_up_left_arrow && !primary;
}

void next_or_previous(get_statement& statement) {
    // A relative read takes its place from an earlier read, so neither key values nor LOOK-UP fit.
    // An earlier FIRST isn't caught here but at the end of do_get.
    statement.exclude(statement.has_values() || (statement.flags() & index_spec::look_up));
    if (wordid == kw_prev && warns_of_previous(statement)) warning(ce_clause_not_relational);
    get_direct(statement.spec, statement.same_fields);
}

void look_up(get_statement& statement) {
    // LOOK-UP delivers no record, so it can neither lock one nor have a list of fields.
    statement.exclude((statement.flags() & index_spec::lock) || get(statement.spec, index_spec::fields) != 0);
    statement.add(index_spec::look_up);
    require_file_type(statement.object, "IM");
    // do_get noted the object as unlocked before it read the clauses. A look-up leaves an earlier
    // lock alone, so that note is undone.
    restore_lock(statement.object, statement.lock_before);
}

void lock(get_statement& statement) {
    // The counterpart of the test in look_up; both are needed because the clauses may come in
    // either order.
    statement.exclude(statement.flags() & index_spec::look_up);
    statement.add(index_spec::lock);
    add_object_flags(statement.object, object_rec::locks);
    require_file_type(statement.object, "IMS");
    // Overrides the unlocked state that do_get noted at the start, so a later UPDATE or DELETE
    // finds the object locked.
    flag_lock(statement.object, true);
}

void get_clause(get_statement& statement) {
    switch (wordid) {
        case kw_first:
            statement.exclude((statement.flags() & read_kinds) || statement.has_values());
            return statement.add(index_spec::first);
        case kw_last:
            statement.exclude((statement.flags() & (read_kinds | index_spec::look_up)) ||
                              statement.has_values());
            return statement.add(index_spec::last);
        case kw_next:
        case kw_prev: return next_or_previous(statement);
        case kw_current:
            statement.exclude((statement.flags() & read_kinds) || statement.has_values());
            // Drops the index already in the record, unless ON INDEX came earlier in the
            // statement.
            if (!statement.index_given) put(statement.spec, index_spec::index, 0);
            return statement.add(index_spec::current);
        case kw_look_up: return look_up(statement);
        case kw_lock: return lock(statement);
        case kw_key:
            // LAST isn't in this mask, so LAST KEY passes here; settle_read looks at that pair
            // once the key is complete.
            statement.exclude(statement.flags() & (relative_reads | index_spec::first | index_spec::current));
            keyis(statement.spec);
            return;
        case kw_on:
            // Peeks before on_clause uses the word up. The result is added to the old one, so a
            // later ON ERROR doesn't erase an earlier ON INDEX.
            statement.index_given |= next_is(kw_index);
            return on_clause(statement.operation, statement.spec);
        case kw_no_warnings: return;
        default: statement_fault(ce_clause_invalid);
    }
}

void settle_read(get_statement& statement) {
    const int flags = statement.flags();
    if (!statement.has_values() && !(flags & read_kinds) && !has_file_type(statement.object, "IM"))
        statement.add(index_spec::next);
    const code_link last_part = last_key_field(statement.spec);
    if ((flags & index_spec::last) && (flags & index_spec::full_key) && last_part != 0 &&
        is_numeric(get_code(last_part, field_rec::f_desc)))
        err_msg("Cannot specify full key unless last field is alpha", word);
}

// LOOK-UP only tells whether a record is there, so it reads one field.
void read_first_key_field(get_statement& statement) {
    // An object without a key, or a key without parts, leaves the field list as it is.
    const code_link key = get_code(statement.object, object_rec::o_keylist);
    const code_link part = key == 0 ? 0 : get_code(key, key_rec::parts);
    if (part == 0) return;
    const code_link use = getbss(field_use_rec::size);
    put_code(use, field_use_rec::field, get_code(part, key_part_rec::field));
    // spec was obtained before the getbss above and is still used here, so this relies on getbss
    // not moving records that exist already.
    put(statement.spec, index_spec::fields, use);
}

}  // namespace

void do_get() {
    get_statement statement{.operation = emit_statement(op_get)};
    // Remembered so that the final check for conflicts stays silent if a clause has already been
    // reported.
    const int errors = error_cnt;
    const object_operand operand = read_object_or_fields(kw_from);
    if (operand.object == 0) return;
    const code_link record = getbss(index_spec::size);
    put_code(statement.operation, op_database_operands::record, record);
    statement.object = operand.object;
    statement.spec = code_at(record);
    put(statement.spec, index_spec::object, operand.object);
    put(statement.spec, index_spec::fields, operand.fields);
    init_index(statement.spec);
    // Noted as unlocked up front; LOCK and LOOK-UP change that when they turn up among the
    // clauses.
    statement.lock_before = flag_lock(operand.object, false);
    for (getword(); !ends_statement(); getword()) {
        const bool is_quiet = wordid == kw_no_warnings;
        get_clause(statement);
        statement.quiet = is_quiet;
    }
    const reports_behind end;
    fin_index(statement.spec, statement.same_fields);
    const int flags = statement.flags();
    // Catches what the single clauses let pass. KEY with NEXT is reported by its clause already,
    // so the error count keeps it from being reported twice. FIRST followed by NEXT passes both
    // clauses and is found here, by one flag from each group.
    const bool conflict = statement.has_values()
                              ? flags & (relative_reads | index_spec::first | index_spec::current)
                              : (flags & end_reads) && (flags & relative_reads);
    if (conflict && error_cnt == errors) outerr(ce_clause_duplicate);
    settle_read(statement);
    if (flags & index_spec::look_up) read_first_key_field(statement);
}

// --- INSERT, UPDATE, DELETE ---

void do_insert() {
    const code_link operation = emit_statement(op_insert);
    skip_word(kw_into);
    const code_link object = read_object();
    if (object == 0) return;
    put_code(operation, op_database_operands::record, object);
    if (file_type(object) == 'C') outerr(ce_operation_invalid_for_file_type);
    flag_lock(object, false);
    add_object_flags(object, object_rec::inserts);
    // LOCK is taken here so that it gets a message of its own rather than the general one from
    // read_on_error.
    if (skip_word(kw_lock)) outerr(ce_get_needed_for_locks);
    read_on_error(operation);
}

void do_update() {
    // Set when LOCK is given, which keeps the record locked after the update.
    constexpr int locks_again = 0x0040;
    const code_link operation = emit_statement(op_update);
    const object_operand operand = read_object_or_fields(kw_in);
    const code_link object = operand.object;
    if (object == 0) return;
    put_code(operation, op_update_operands::object, object);
    put_code(operation, op_update_operands::fields, operand.fields);
    require_file_type(object, "IMSD");
    // Must come before flag_lock, which overwrites the lock state of the object. NO-WARNINGS works
    // only directly behind the operand; later it is an invalid clause.
    if (!skip_word(kw_no_warnings)) check_record_lock(object);
    flag_lock(object, false);
    add_object_flags(object, object_rec::updates);
    for (getword(); !ends_statement(); getword()) {
        if (wordid == kw_lock) {
            put_code(operation, op_update_operands::flags, locks_again);
            flag_lock(object, true);
        } else if (wordid == kw_on) {
            // UPDATE has its own error code, so it can't leave its clauses to read_on_error.
            on_error(operation, true, error_codes::in_update);
        } else {
            statement_fault(ce_clause_invalid);
        }
    }
}

void do_delete() {
    const code_link operation = emit_statement(op_delete);
    skip_word(kw_from);
    const code_link object = read_object();
    if (object == 0) return;
    put_code(operation, op_database_operands::record, object);
    require_file_type(object, "IM");
    // As in UPDATE, the lock is checked before flag_lock changes its state.
    if (!skip_word(kw_no_warnings)) check_record_lock(object);
    flag_lock(object, false);
    add_object_flags(object, object_rec::deletes);
    read_on_error(operation);
}

// --- SERIAL ---

// The numeric field that receives the number.
static bool serial_field(code_link object, code_link record) {
    if (getword() != w_name) {
        statement_fault(ce_object_name_expected);
        return false;
    }
    code_link prefix = 0;
    // prefix stays 0 unless the field was written with an object in front of it.
    const code_link field = get_fld(word, &prefix);
    if (field == 0) {
        nextstat();
        return false;
    }
    if (!is_numeric(get_code(field, field_rec::f_desc))) outerr(ce_field_must_be_numeric);
    // A written prefix must be this very object; without one it is enough that the object contains
    // the field. This error and the one above don't stop the statement from being read on.
    if ((prefix != 0 && prefix != object) || !in_object(object, field)) outerr(ce_field_not_in_object);
    put_code(record, serial_rec::field, field);
    put_code(record, serial_rec::subscript, subscript(get_code(field, field_rec::f_occurs)));
    return true;
}

// Builds two records: a serial_rec with the receiving field, and an index_spec that tells how to
// find the record holding the number. The operation points to the first, and that one to the
// second.
void do_serial() {
    const code_link operation = emit_statement(op_serial);
    const code_link object = read_object();
    if (object == 0) return;
    require_file_type(object, "IM");
    const code_link record = getbss(serial_rec::size);
    put_code(operation, op_database_operands::record, record);
    if (!serial_field(object, record)) return;
    const code_link spec_record = getbss(index_spec::size);
    std::uint8_t* spec = code_at(spec_record);
    put_code(record, serial_rec::spec, spec_record);
    put(spec, index_spec::object, object);
    init_index(spec);
    flag_lock(object, false);
    for (getword(); !ends_statement(); getword()) {
        if (wordid == kw_on)
            on_clause(operation, spec);
        else if (wordid == kw_key)
            keyis(spec);
        else
            statement_fault(ce_clause_invalid);
    }
    fin_index(spec, {});
    // SERIAL sets LOOK-UP and LOCK together, a pair that GET refuses. Both are added to the flags,
    // so what the KEY and ON INDEX clauses have set is kept.
    put(spec, index_spec::flags, get(spec, index_spec::flags) | index_spec::look_up | index_spec::lock);
    // The program is marked as locking and updating the object although it contains neither
    // statement.
    add_object_flags(object, object_rec::locks | object_rec::updates);
}
