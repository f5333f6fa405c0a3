// The routines behind the statement operations, called by the dispatch loop. All arguments are links of the
// current table unless they say otherwise. Errors that no ON ERROR takes are reported and end the run.
#pragma once

#include "dbaccess/dbaccess.h"
#include "runtime/program/walk_stop.h"

// --- records ---

// GET. `error_end` is not 0 when the statement has an ON ERROR clause. 0, or the error that the clause takes.
int get(op_link spec, int error_end, op_link error_codes);
int position(op_link spec);
// SERIAL: 0, or the error that the ON ERROR clause takes.
int serial(op_link record, op_link error_end, op_link error_codes);

void init_record(op_link object, op_link leaving);                      // INITIALISE
void save_record(op_link object, std::uint16_t push);                   // SAVE, PUSH
void rest_record(op_link object, op_link fields, std::uint16_t flags);  // RESTORE, POP

void proc_string(op_link field, op_link subscript, op_link clauses, std::uint16_t object_low);  // STRING
void set_corr(op_link target, op_link source);  // SET of all fields that two objects share

// Loops over records: as `proc`, `walk_ended` or what is to be passed on.
walk_stop extract(op_link record);
walk_stop select_loop(op_link select, op_link detail, op_link before, op_link after);

void audit_on(op_link objects, op_link file);  // file: chain of the name, 0 to keep it
void audit_off(op_link objects);               // 0: all objects
void audit_get(object_info* object, const std::uint8_t* record);
void audit_log(object_info* object, const std::uint8_t* record, int kind);

// --- messages and display ---

void disp(op_link item, bool refresh);
void clr_data(op_link routine, int refresh);
void user_message(op_link items, int flags);  // flags: of the MESSAGE, 0 or one of message_item_rec
int acknowledge(op_link operation);           // the last operation consumed; 0: go on after the first
std::string proc_msg(op_link items, std::size_t columns);
void ref(op_link routine, bool with_review);

// --- programs ---

// COMMAND and ENQUIRE, and calls of other 4GL programs: 1 when the run succeeded.
int run_external(op_code operation, op_link record, op_link error_end);
int run_child_program(op_link record, op_link error_end);
