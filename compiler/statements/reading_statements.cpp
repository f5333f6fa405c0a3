// POSITION and GET: the statements that go to a record and read it.
#include "compiler/clauses.h"
#include "compiler/definitions/objects.h"
#include "compiler/statements/key_clauses.h"
#include "compiler/statements/lock_levels.h"
#include "compiler/statements/object_operands.h"
#include "compiler/statements/statements.h"

// The record that says how the operation reaches its object, ready for the clauses.
static std::uint8_t* spec_of_operation(code_link operation, code_link object) {
    // The callers keep the returned address through their clauses, the statements of an ON ERROR
    // block included, so the record must not move while code is added.
    const code_link spec = new_index_spec(object);
    put_code(operation, op_database_operands::record, spec);
    return code_at(spec);
}

// --- POSITION ---

namespace {

// AFTER and BEFORE stand ahead of the object and are known before the first clause; end and quiet
// are set by the clauses as they come.
struct position_statement {
    code_link object = 0;
    std::uint8_t* spec = nullptr;
    bool after = false, before = false;
    int end = 0;         // FIRST or LAST
    bool quiet = false;  // NO-WARNINGS stood before the current clause
};

}  // namespace

// FIRST and LAST name a place by themselves, so they conflict with each other, with AFTER or
// BEFORE, and with key values that were given earlier.
static void position_at_end(position_statement& statement) {
    conflict_if(statement.end != 0 || statement.after || statement.before ||
                get(statement.spec, index_spec::values) != 0);
    statement.end = wordid == kw_first ? index_spec::first : index_spec::last;
    if (wordid == kw_last && file_type(statement.object) == 'I' && !statement.quiet)
        warning(ce_clause_not_relational);
}

static void position_clause(position_statement& statement) {
    switch (wordid) {
        case kw_first:
        case kw_last: return position_at_end(statement);
        case kw_key: keyis(statement.spec); return;
        case kw_on: on_index(statement.spec); return;
        case kw_no_warnings: return;
        default: statement_fault(ce_clause_invalid);
    }
}

// The flags of the spec are settled at the end: FIRST or LAST if one was given, after for AFTER,
// and next otherwise. BEFORE thus gives the same flag as no word at all.
void do_position() {
    gendeb(kw_position);
    const code_link operation = genop(op_position);
    position_statement statement;
    statement.after = skip_word(kw_after);
    statement.before = !statement.after && skip_word(kw_before);
    statement.object = read_object();
    if (statement.object == 0) return;
    statement.spec = spec_of_operation(operation, statement.object);
    flag_lock(statement.object, false);
    for (getword(); !ends_statement(); getword()) {
        const bool is_quiet = wordid == kw_no_warnings;
        position_clause(statement);
        // Set after the clause has run, so that NO-WARNINGS holds for just the clause behind it:
        // NO-WARNINGS LAST is silent, but with a KEY clause between the two LAST warns again.
        statement.quiet = is_quiet;
    }
    const reports_behind end;
    fin_index(statement.spec, {});
    int flags = statement.end;
    if (flags == 0) {
        // Going to a place by key or by order needs one of these two file types; FIRST and LAST
        // don't ask for them.
        require_file_type(statement.object, "IM");
        flags = statement.after ? index_spec::after : index_spec::next;
    }
    // The flags are written anew below, and of the old ones partial_key alone is carried over.
    // They have to be read after fin_index, which completes the spec.
    const int partial = get(statement.spec, index_spec::flags) & index_spec::partial_key;
    put(statement.spec, index_spec::flags, flags | partial | index_spec::always);
}

// --- GET ---

namespace {

constexpr int relative_reads = index_spec::next | index_spec::prev;
constexpr int end_reads = index_spec::first | index_spec::last;
// With none of these flags set, the statement has not said by a word which record it wants.
constexpr int read_kinds = relative_reads | end_reads | index_spec::current;

// The flags are kept in the spec and not here, because key_clauses functions such as keyis and
// get_direct work on the spec as well. flags() therefore reads them each time, and a copy is out
// of date after the next clause.
struct get_statement {
    code_link operation = 0, object = 0;
    std::uint8_t* spec = nullptr;
    lock_state lock_before = lock_state::locked;
    std::vector<code_link> same_fields{};
    bool index_given = false;
    bool quiet = false;  // NO-WARNINGS stood before the current clause

    int flags() const { return get(spec, index_spec::flags); }
    bool has_values() const { return get(spec, index_spec::values) != 0; }
    void add(int flag) { put(spec, index_spec::flags, flags() | flag); }
};

}  // namespace

// Relational databases read backwards badly. Screens that have to do so aren't warned.
static bool warns_of_previous(const get_statement& statement) {
    // The screen is tested first, as there is none to read a primary object from when scr is 0.
    const bool primary =
        compiling.scr != 0 && get_code(compiling.scr, screen_rec::s_primary) == statement.object;
    return file_type(statement.object) == 'I' && !statement.quiet && !compiling.in_up_left_arrow && !primary;
}

// same_fields is handed to get_direct here and to fin_index once the clauses are read, so it has
// to live as long as the statement.
static void next_or_previous(get_statement& statement) {
    conflict_if(statement.has_values() || (statement.flags() & index_spec::look_up));
    if (wordid == kw_prev && warns_of_previous(statement)) warning(ce_clause_not_relational);
    get_direct(statement.spec, statement.same_fields);
}

// The exclusion of LOCK is tested here for LOCK LOOK-UP and in lock() for LOOK-UP LOCK. A list of
// fields in front of the object conflicts too.
static void look_up(get_statement& statement) {
    conflict_if((statement.flags() & index_spec::lock) || get(statement.spec, index_spec::fields) != 0);
    statement.add(index_spec::look_up);
    require_file_type(statement.object, "IM");
    // do_get has already marked the object as read without a lock. LOOK-UP takes that back to the
    // state from before the statement.
    restore_lock(statement.object, statement.lock_before);
}

// Replaces the unlocked state that do_get noted for the object, and marks the object itself as one
// that gets locked somewhere.
static void lock(get_statement& statement) {
    conflict_if(statement.flags() & index_spec::look_up);
    statement.add(index_spec::lock);
    add_object_flags(statement.object, object_rec::locks);
    require_file_type(statement.object, "IMS");
    flag_lock(statement.object, true);
}

// A clause is checked against those before it, so the order of the words matters. Clashes that
// show only when the statement is complete are left to do_get.
static void get_clause(get_statement& statement) {
    switch (wordid) {
        case kw_first:
            conflict_if((statement.flags() & read_kinds) || statement.has_values());
            return statement.add(index_spec::first);
        case kw_last:
            conflict_if((statement.flags() & (read_kinds | index_spec::look_up)) || statement.has_values());
            return statement.add(index_spec::last);
        case kw_next:
        case kw_prev: return next_or_previous(statement);
        case kw_current:
            conflict_if((statement.flags() & read_kinds) || statement.has_values());
            // CURRENT by itself uses no index. One that was named by ON INDEX before it stays.
            if (!statement.index_given) put(statement.spec, index_spec::index, 0);
            return statement.add(index_spec::current);
        case kw_look_up: return look_up(statement);
        case kw_lock: return lock(statement);
        case kw_key:
            // LAST is not in this mask: LAST may be followed by KEY, whereas LAST behind key
            // values conflicts above.
            conflict_if(statement.flags() & (relative_reads | index_spec::first | index_spec::current));
            keyis(statement.spec);
            return;
        case kw_on:
            // Noted before on_clause reads on, while INDEX is still the next word.
            statement.index_given |= next_is(kw_index);
            return on_clause(statement.operation, statement.spec);
        case kw_no_warnings: return;
        default: statement_fault(ce_clause_invalid);
    }
}

// Needs the spec as fin_index left it, since it looks at the last key field and the full_key flag.
static void settle_read(get_statement& statement) {
    const int flags = statement.flags();
    // A plain GET on a file type other than these two becomes GET NEXT.
    if (!statement.has_values() && !(flags & read_kinds) && !has_file_type(statement.object, "IM"))
        statement.add(index_spec::next);
    const code_link last_part = last_key_field(statement.spec);
    if ((flags & index_spec::last) && (flags & index_spec::full_key) && last_part != 0 &&
        is_numeric(get_code(last_part, field_rec::f_desc)))
        err_msg("Cannot specify full key unless last field is alpha", word);
}

// After an error in the object the statement ends before there is a spec; the clauses and the
// settling below can rely on having one.
void do_get() {
    gendeb(kw_get);
    get_statement statement{.operation = genop(op_get)};
    // Kept so that the conflict test behind the clauses stays silent when something in this
    // statement was already reported.
    const int errors = error_cnt;
    const object_operand operand = read_object_or_fields(kw_from);
    if (operand.object == 0) return;
    statement.object = operand.object;
    statement.spec = spec_of_operation(statement.operation, operand.object);
    put(statement.spec, index_spec::fields, operand.fields);
    statement.lock_before = flag_lock(operand.object, false);
    for (getword(); !ends_statement(); getword()) {
        const bool is_quiet = wordid == kw_no_warnings;
        get_clause(statement);
        statement.quiet = is_quiet;
    }
    const reports_behind end;
    fin_index(statement.spec, statement.same_fields);
    const int flags = statement.flags();
    // FIRST NEXT is an example for the second case: next_or_previous tests key values and LOOK-UP
    // but not FIRST, so the pair is caught here.
    const bool conflict = statement.has_values()
                              ? flags & (relative_reads | index_spec::first | index_spec::current)
                              : (flags & end_reads) && (flags & relative_reads);
    conflict_if(conflict && error_cnt == errors);
    settle_read(statement);
    // A LOOK-UP doesn't make the object a source of field values. Other reads do, and the warnings
    // about unselected fields in SELECT loops rely on that list.
    if (!(flags & index_spec::look_up)) {
        compiling.sources.push_back({.object = operand.object});
        note_key_values(operand.object, get(statement.spec, index_spec::values));
        const bool by_key = statement.has_values() || (flags & index_spec::current);
        // A list of fields has named what it wants, so the warning is for reads of the whole
        // record.
        if (operand.fields == 0)
            warn_of_hidden_fields(operand.object, by_key ? record_use::found_by_key : record_use::other);
        return;
    }
    // It goes by a key, also where CURRENT alone needs none.
    if (get(statement.spec, index_spec::index) == 0) put(statement.spec, index_spec::index, 1);
    // The index is at least 1 by now. The warning is for a LOOK-UP without key values, which takes
    // the key from the record's own fields.
    if (!statement.has_values()) warn_of_hidden_key(operand.object, get(statement.spec, index_spec::index));
    read_one_key_field(statement.spec);
}
