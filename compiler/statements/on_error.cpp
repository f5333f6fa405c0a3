// ON ERROR: statements for when the operation before them fails, and perhaps others for when it succeeds.
#include "compiler/clauses.h"
#include "compiler/expressions/expressions.h"
#include "compiler/statements/key_clauses.h"
#include "compiler/statements/lock_levels.h"

// The error numbers that the block is for.
static bool error_code_list(std::uint8_t* head) {
    // The word that was read to test for the end of the statement is the start of a number, so it
    // goes back for put_nexpr to read. The item is made with 0 first and then filled through the
    // address of its item field.
    for (getword(); !ends_statement(); getword()) {
        put_back();
        if (put_nexpr(code_at(prepend_item(head, 0), list_rec::item), chain_large) != 0) return false;
    }
    return true;
}

// ON is already read here and ERROR is not. The codes argument says where the list of numbers
// goes; with none, no list is read.
void on_error(code_link operation, bool else_allowed, error_codes codes) {
    if (getword() != kw_error) {
        statement_fault(ce_syntax);
        return;
    }
    // Two blocks would run one behind the other for the numbers of either.
    once(operation, op_database_operands::error_end);
    if (codes != error_codes::none) {
        const be24_at place = codes == error_codes::in_update ? op_update_operands::error_codes
                                                              : op_database_operands::error_codes;
        if (!error_code_list(code_at(operation, place))) {
            nextstat();
            return;
        }
    }
    {
        // This object's scope closes before clear_sub_lock_level runs.
        const conditional_code depth;
        gendeb(kw_on);
        branch({kw_else, kw_end, kw_end_on});
        depth.end_branch();
        // Without ELSE, error_end becomes procop as it was behind the error statements. With ELSE
        // it becomes the jump, whose target is procop behind the ELSE statements, so a failed
        // operation passes over them.
        code_link success_end = level().procop;
        if (wordid == kw_else) {
            // The ELSE statements are compiled even after this message, which keeps the reading in
            // step up to END-ON.
            if (!else_allowed) err_msg("ELSE not allowed here", word);
            consume();
            success_end = genop(op_jump);
            gendeb(kw_else);
            branch({kw_end, kw_end_on});
            put_code(success_end, op_jump_operands::target, level().procop);
        }
        put_code(operation, op_database_operands::error_end, success_end);
        if (wordid == kw_end || wordid == kw_end_on)
            consume();
        else
            err_msg("END-ON missing", word);
        gendeb(kw_end_on);
    }
    clear_sub_lock_level(false);
}

// The word behind ON decides, and it is looked at without being read, because on_error reads ERROR
// itself.
void on_clause(code_link operation, std::uint8_t* spec) {
    if (next_is(kw_index))
        on_index(spec);
    else
        on_error(operation, true, error_codes::in_database_operation);
}
