// What the compilers of ACCEPT, CHECK-BOX and RADIO-BUTTON share.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "compiler/screens/inputs.h"

extern std::vector<accept_in_progress*> accepts_in_progress;  // the innermost last
extern code_link val_f;  // the field whose validations from the dictionary are being compiled, else 0

// The field that an input statement names.
struct input_target {
    code_link field = 0, object = 0, subscript = 0;
};
// None after an error, which skips the statement.
std::optional<input_target> read_input_target();

// An ACCEPT of that field, linked behind the routine's latest input.
accept_in_progress new_accept(code_link operation, const input_target& target);
void push_input_field(const input_target& target);  // emits the operation that pushes its value

// A value in a chain of its own; one of the wrong kind for the field is `error`. False when it didn't
// compile.
bool field_value_chain(code_link field, code_link& chain, int error);

// Statements up to END or `end`, in a chain of their own; the current word opens the block. Inside it
// `latest_input` counts as the input before.
void input_block(std::uint8_t* operand, word_id end, std::string_view missing, code_link latest_input);

// --- clauses of ACCEPT; each starts with its keyword as the current word ---

void accept_clauses(accept_in_progress& accept);  // all of them, up to the end of the statement
void on_key_clause(accept_in_progress& accept);
void look_up_clause(accept_in_progress& accept);
void finish_look_up(accept_in_progress& accept);
void help_screen_clause(accept_in_progress& accept);

// Whether the program has given a clause already. That is an error, unless the dictionary repeats it.
bool already_given(std::uint32_t operand);
