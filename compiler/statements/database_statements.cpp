// The statements that open files and read and write their records.
#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expressions.h"
#include "compiler/statements/key_clauses.h"
#include "compiler/statements/lock_levels.h"
#include "compiler/statements/object_operands.h"
#include "compiler/statements/statements.h"

// Compiles the statements that open, close, unlock and change files. Each emits its operation
// while its own keyword is still the current word, reads the object, gives up if there is none,
// and then fills in operands and reads what clauses it allows. OPEN and SERIAL keep their details
// in a separate record that the operation points to. Along the way the statements mark on the
// object what is done to it and pass its lock state to flag_lock; UPDATE and DELETE check the
// record lock before they reset that state.
static code_link emit_statement(int code) {
    gendeb(wordid);
    return genop(code);
}

// The end of most statements: nothing but ON ERROR.
static void read_on_error(code_link operation) {
    for (getword(); !ends_statement(); getword()) {
        if (wordid == kw_on)
            on_error(operation, true, error_codes::in_database_operation);
        else
            statement_fault(ce_clause_invalid);
    }
}

// --- OPEN, CLOSE ---

static void add_open_flags(code_link record, int flags) {
    add_bits(record, open_rec::flags, flags);
    constexpr int writing =
        open_rec::local | open_rec::temporary | open_rec::create | open_rec::truncate | open_rec::append;
    if (flags & writing) add_object_flags(get_code(record, open_rec::object), object_rec::inserts);
}

static void open_file_name(code_link record) {
    take_is();
    code_link name = 0;
    // When the value cannot be compiled no name is stored, and the steps at the end of do_open
    // treat the statement as one without FILE.
    if (value_chain(name) != 0) {
        nextstat();
        return;
    }
    if (!shape.alpha()) outerr(ce_alpha_literal_expected);
    put_code(record, open_rec::file, name);
}

// The conflicts tested here look back only, at what was read before this clause: TEMPORARY behind
// CREATE is reported, CREATE behind TEMPORARY is not. `permanent` comes by reference because
// PERMANENT sets no flag in the record.
static void open_clause(code_link operation, code_link record, bool& permanent) {
    const code_link object = get_code(record, open_rec::object);
    const int flags = get_code(record, open_rec::flags);
    switch (wordid) {
        case kw_file: return open_file_name(record);
        case kw_lock:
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
            conflict_if(permanent || (flags & (open_rec::read_only | open_rec::create | open_rec::append)));
            // TEMPORARY brings TRUNCATE with it, which is why PRIVATE TEMPORARY passes the test
            // for PRIVATE in do_open.
            return add_open_flags(record, open_rec::temporary | open_rec::truncate);
        case kw_permanent:
            conflict_if(flags & open_rec::temporary);
            if (file_type(object) == 'M') inform_msg("PERMANENT ignored for MEMORY files", word);
            permanent = true;
            return;
        case kw_on: on_error(operation, true, error_codes::in_database_operation); return;
        default: statement_fault(ce_clause_invalid);
    }
}

// A file that is truncated may be meant to vanish again. Without a word about that, its name decides.
static void settle_truncation(code_link record, bool permanent) {
    const int flags = get_code(record, open_rec::flags);
    const code_link object = get_code(record, open_rec::object);
    if (!(flags & open_rec::truncate) || (flags & open_rec::temporary) || permanent ||
        file_type(object) == 'M')
        return;
    const std::string_view name = code_text(get_code(object, object_rec::o_name));
    // With TRUNCATE FILE 'a' the flag is really added, and do_open goes on as if TEMPORARY had
    // been written. Without FILE the record stays as it is and there is only the message.
    if (get_code(record, open_rec::file) != 0) {
        add_open_flags(record, open_rec::temporary);
        inform_msg("TEMPORARY assumed for TRUNCATE with FILE IS", name);
    } else {
        inform_msg("PERMANENT assumed for TRUNCATE without FILE IS", name);
    }
}

void do_open() {
    const code_link operation = emit_statement(op_open);
    const code_link object = read_object();
    if (object == 0) return;
    const code_link record = getbss(open_rec::size);
    put_code(record, open_rec::object, object);
    put_code(operation, op_database_operands::record, record);
    bool permanent = false;
    for (getword(); !ends_statement(); getword()) open_clause(operation, record, permanent);

    const reports_behind end;
    const int flags = get_code(record, open_rec::flags);
    // Can be judged only when all the clauses are read, since CREATE or TRUNCATE may follow
    // PRIVATE.
    conflict_if((flags & open_rec::is_private) && !(flags & (open_rec::create | open_rec::truncate)));
    settle_truncation(record, permanent);
    // The flags are read from the record again, here and for flag_lock, because settle_truncation
    // may have added TEMPORARY, which `flags` does not show.
    const bool makes_name = get_code(record, open_rec::flags) & open_rec::temporary;
    if (makes_name || get_code(record, open_rec::file) != 0) note_opened_by_name(object);
    const int locking = open_rec::lock | open_rec::temporary;
    flag_lock(object, (get_code(record, open_rec::flags) & locking) != 0);
}

void do_close() {
    const code_link operation = emit_statement(op_close);
    if (skip_word(kw_all)) {
        flag_unlock_all();
        if (skip_word(kw_local)) {
            max_opt_ver(5);
            put_code(operation, op_database_operands::flags, op_database_operands::all_local);
        }
        getword();
        // CLOSE ALL takes nothing but LOCAL; even ON ERROR is reported here.
        if (!ends_statement()) statement_fault(ce_clause_duplicate);
        return;
    }
    const code_link object = read_object();
    if (object == 0) return;
    // The operand holds the object itself here, while OPEN stores its open_rec in the same place.
    put_code(operation, op_database_operands::record, object);
    flag_lock(object, false);
    for (getword(); !ends_statement(); getword()) {
        // AND may stand before REMOVE and nowhere else: CLOSE cust REMOVE and CLOSE cust AND
        // REMOVE set the same flag, but AND ON ERROR is a syntax error.
        const bool and_given = wordid == kw_and;
        if (and_given) getword();
        if (wordid == kw_remove)
            put_code(operation, op_database_operands::flags, op_database_operands::and_remove);
        else if (and_given)
            statement_fault(ce_syntax);
        else if (wordid == kw_on)
            on_error(operation, true, error_codes::in_database_operation);
        else
            statement_fault(ce_clause_invalid);
    }
}

void do_unlock() {
    const code_link operation = emit_statement(op_unlock);
    if (skip_word(kw_all)) {
        flag_unlock_all();
        if (skip_word(kw_local))
            put_code(operation, op_object_operands::flags, op_object_operands::all_local);
        return;
    }
    // Without ALL, the object is the last thing UNLOCK reads; there is no loop for clauses, and so
    // no ON ERROR.
    const code_link object = read_object();
    if (object == 0) return;
    put_code(operation, op_object_operands::object, object);
    flag_lock(object, false);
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
    warn_of_hidden_fields(object, record_use::other);
    // LOCK is looked for only to give it an error of its own; read_on_error would call it an
    // invalid clause.
    if (skip_word(kw_lock)) outerr(ce_get_needed_for_locks);
    read_on_error(operation);
}

void do_update() {
    const code_link operation = emit_statement(op_update);
    const object_operand operand = read_object_or_fields(kw_in);
    const code_link object = operand.object;
    if (object == 0) return;
    put_code(operation, op_update_operands::object, object);
    put_code(operation, op_update_operands::fields, operand.fields);
    require_file_type(object, "IMSD");
    // NO-WARNINGS counts only directly behind the operand; in the clause loop it would be invalid.
    // The check stands before flag_lock(object, false), so that it is made on the state from
    // before this UPDATE.
    if (!skip_word(kw_no_warnings)) check_record_lock(object);
    flag_lock(object, false);
    add_object_flags(object, object_rec::updates);
    // Asked only when no fields were named, that is, when the whole record is written.
    if (operand.fields == 0) {
        const reports_behind end;
        warn_of_hidden_fields(object, record_use::found_by_key);
    }
    for (getword(); !ends_statement(); getword()) {
        if (wordid == kw_lock) {
            put_code(operation, op_update_operands::flags, op_update_operands::locks_again);
            // Replaces the false passed to flag_lock above: with LOCK the object counts as locked
            // behind the UPDATE.
            flag_lock(object, true);
        } else if (wordid == kw_on) {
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
    const code_link field = field_of_object(object);
    if (field == 0) return false;
    if (!is_numeric(get_code(field, field_rec::f_desc))) outerr(ce_field_must_be_numeric);
    put_code(record, serial_rec::field, field);
    put_code(record, serial_rec::subscript, subscript(get_code(field, field_rec::f_occurs)));
    return true;
}

void do_serial() {
    const code_link operation = emit_statement(op_serial);
    const code_link object = read_object();
    if (object == 0) return;
    require_file_type(object, "IM");
    const code_link record = getbss(serial_rec::size);
    put_code(operation, op_database_operands::record, record);
    if (!serial_field(object, record)) return;
    const code_link spec_record = new_index_spec(object);
    std::uint8_t* spec = code_at(spec_record);
    put_code(record, serial_rec::spec, spec_record);
    flag_lock(object, false);
    for (getword(); !ends_statement(); getword()) {
        // ON is handed over with both the operation and the index spec, whereas the other
        // statements here pass it straight to on_error.
        if (wordid == kw_on)
            on_clause(operation, spec);
        else if (wordid == kw_key)
            keyis(spec);
        else
            statement_fault(ce_clause_invalid);
    }
    fin_index(spec, {});
    // Added to the flags already in the spec, whatever the clauses were: SERIAL looks up and locks
    // without a LOCK word. The object is marked with locks and updates to match.
    put(spec, index_spec::flags, get(spec, index_spec::flags) | index_spec::look_up | index_spec::lock);
    add_object_flags(object, object_rec::locks | object_rec::updates);
}
