// Statements on the record that an object holds in memory, and those on transactions and locks.
#include "compiler/clauses.h"
#include "compiler/expressions/expressions.h"
#include "compiler/statements/key_clauses.h"
#include "compiler/statements/lock_levels.h"
#include "compiler/statements/object_operands.h"
#include "compiler/statements/statements.h"

// --- INITIALISE, SAVE, RESTORE ---

void do_initialise() {
    // The keyword is noted before read_object moves on to another word. The fields behind LEAVING
    // go straight into the operation, where an empty list means that none were named.
    gendeb(wordid);
    const code_link operation = genop(op_initialise);
    const code_link object = read_object();
    if (object == 0) return;
    put_code(operation, op_object_operands::object, object);
    if (skip_word(kw_leaving)) read_leaving_fields(object, code_at(operation, op_object_operands::fields));
}

void do_save() {
    // PUSH is compiled as a save with the pushed flag. It has to be asked for here, as reading the
    // object replaces the current word.
    const bool push = wordid == kw_push;
    gendeb(wordid);
    const code_link operation = genop(op_save);
    put_code(operation, op_object_operands::object, read_object());
    if (push) put_code(operation, op_object_operands::flags, op_object_operands::pushed);
}

// One operand holds two kinds of list, told apart by listed_fields. With the flag set, the fields
// are those in front of FROM; without it, they are those behind LEAVING. So POP customer LEAVING
// name has the flag pushed alone and name in its list.
void do_restore() {
    const bool pop = wordid == kw_pop;
    gendeb(wordid);
    const code_link operation = genop(op_restore);
    const object_operand operand = read_object_or_fields(kw_from);
    if (operand.object == 0) return;
    int flags = (pop ? op_object_operands::pushed : 0) |
                (operand.fields != 0 ? op_object_operands::listed_fields : 0);
    put_code(operation, op_object_operands::object, operand.object);
    put_code(operation, op_object_operands::fields, operand.fields);
    if (skip_word(kw_leaving)) {
        conflict_if(operand.fields != 0);
        if (skip_word(kw_all)) {
            // ALL behind LEAVING belongs to POP; RESTORE has to name its fields.
            conflict_if(!pop);
            flags |= op_object_operands::leaving_all;
        } else {
            // Fields in front of FROM were reported as a conflict above. They are dropped so that
            // the list behind LEAVING starts empty.
            put_code(operation, op_object_operands::fields, 0);
            read_leaving_fields(operand.object, code_at(operation, op_object_operands::fields));
        }
    }
    // Written last, because LEAVING ALL may have added to them.
    put_code(operation, op_object_operands::flags, flags);
}

// --- transactions ---

static bool read_work(bool with_work) {
    // The statements that start with TRANSACTION pass false and have no WORK to read; for the
    // others a missing WORK is an error.
    if (!with_work || skip_word(kw_work)) return true;
    unexpected_word(ce_syntax);
    return false;
}

static void read_on_error(code_link operation) {
    if (skip_word(kw_on)) on_error(operation, true, error_codes::in_database_operation);
}

// The objects behind ON or LEAVING.
static bool read_objects(std::uint8_t* head) {
    // At least one object is required, so the test comes behind the first. peek_word makes the
    // next word current for the test without using it up, and a clause word such as that of ON
    // ERROR is left for the caller.
    do {
        const code_link object = read_object();
        if (object == 0) return false;
        prepend_item(head, object);
        peek_word();
    } while (!ends_statement() && !is_clause_word());
    return true;
}

// FREE-LOCKS may stand in front of the objects or behind them, and ON can lead to objects or to
// ERROR. The flags are therefore gathered and written on whichever way ends the statement.
void do_begin(bool with_work) {
    gendeb(kw_begin);
    const code_link operation = genop(op_begin);
    if (!read_work(with_work)) return;
    int flags = skip_word(kw_free_locks) ? op_database_operands::free_locks : 0;
    const bool is_leaving = skip_word(kw_leaving);
    if (is_leaving || skip_word(kw_on)) {
        // ON is used up by now, so the next word has to decide. Behind LEAVING no error block can
        // begin, and ERROR would be read as an object.
        if (!is_leaving && next_is(kw_error)) {
            // The return below skips the common end, so the flags are stored here.
            put_code(operation, op_database_operands::flags, flags);
            on_error(operation, true, error_codes::in_database_operation);
            return;
        }
        if (is_leaving) flags |= op_database_operands::leaving;
        if (!read_objects(code_at(operation, op_database_operands::record))) return;
    }
    if (skip_word(kw_free_locks)) flags |= op_database_operands::free_locks;
    put_code(operation, op_database_operands::flags, flags);
    // Behind a list of objects there may still be an ON ERROR block.
    read_on_error(operation);
}

void do_commit(bool with_work) {
    gendeb(kw_commit);
    const code_link operation = genop(op_commit);
    if (read_work(with_work)) read_on_error(operation);
}

void do_rollback(bool with_work) {
    gendeb(kw_roll_back);
    const code_link operation = genop(op_roll_back);
    if (read_work(with_work)) read_on_error(operation);
}

void do_transaction() {
    // A transaction word counts as giving up the locks, whichever of the three follows.
    flag_unlock_all();
    if (skip_word(kw_begin))
        do_begin(false);
    else if (skip_word(kw_commit))
        do_commit(false);
    else if (skip_word(kw_roll_back))
        do_rollback(false);
    else
        unexpected_word(ce_syntax);
}

// --- LOCK-METHOD, AUDIT ---

void do_lock_method() {
    using methods = op_locking_method_operands;
    // Kept because take_is and the words behind it replace the current word.
    const word_id keyword = wordid;
    const code_link operation = genop(op_locking_method);
    gendeb(keyword);
    take_is();
    // This value stands when WAIT-WITH-TIMEOUT follows, where the last test merely reads the word,
    // and also after a wrong word was reported.
    int method = methods::wait_with_timeout;
    if (skip_word(kw_wait))
        method = methods::wait;
    else if (skip_word(kw_no_wait))
        method = methods::no_wait;
    else if (!skip_word(kw_wait_with_timeout))
        unexpected_word(ce_syntax);
    put_code(operation, op_locking_method_operands::method, method);
}

// ON may be left out. Turning auditing on needs at least one object, while OFF may stand alone.
void do_audit() {
    gendeb(wordid);
    const code_link operation = genop(op_audit);
    const bool is_off = skip_word(kw_off);
    if (is_off)
        put_code(operation, op_audit_operands::flags, op_audit_operands::off);
    else
        skip_word(kw_on);
    // The loop leaves the first word that is no name as the current one, and that is what the test
    // for TO looks at.
    for (getword(); wordid == w_name; getword()) {
        put_back();
        const code_link object = read_object();
        if (object == 0) return;
        prepend_item(code_at(operation, op_audit_operands::objects), object);
    }
    if (!is_off && get_code(operation, op_audit_operands::objects) == 0) outerr(ce_object_name_expected);
    if (wordid != kw_to) {
        // The word belongs to what comes next and has to be read again there.
        put_back();
        return;
    }
    // A destination makes sense just when auditing is turned on.
    if (is_off) {
        statement_fault(ce_clause_invalid);
        return;
    }
    code_link to = 0;
    // The shape describes the value that was just read, so it is looked at only if value_chain
    // succeeded. A failed value gets no second message about its type.
    if (value_chain(to) == 0 && !shape.alpha()) outerr(ce_alpha_literal_expected);
    put_code(operation, op_audit_operands::to, to);
}
