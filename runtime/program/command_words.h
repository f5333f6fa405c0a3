// Values as the words of a command line: what programs pass each other when they don't share a table.
#pragma once

#include <span>
#include <string>

#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"
#include "runtime/program/program_state.h"

// Takes the value of a chain (0: the one on the stack) as a text: numbers without needless zeros, dates and
// times as shown, texts up to their first control character and without trailing blanks.
std::string cmd_move(op_link chain);

struct passed_word {
    std::string text;
    bool is_value;  // of a number, date or time; a text that looks like one is read as if a user had typed it
};
passed_word passed_move(op_link chain);  // as `cmd_move`
std::vector<std::string> texts_of(const std::vector<passed_word>& words);

// A program that CALL runs in this process: each one with a caller.
struct child_program : main_program {
    std::vector<passed_word> parameters, results;
};
inline child_program* called_program() {
    return prg_main->caller ? static_cast<child_program*>(prg_main) : nullptr;
}

// Pushes a word as the value of a field: what is no number, date or time counts as 0.
void push_word(const std::string& word, field_desc desc, column_type type);
// Where the value of a number meets the field of a date or time, or one of these that of a number, it stays
// the same, as between the routines of a program: pushes that. Nothing and false for other words.
bool push_other_kind(const passed_word& word, field_desc desc, column_type type);
// Whether it goes into the field whole: a cut text would be another customer's number. Where the field holds
// a number, date or time, it must be one, with all digits, those behind the point too unless it may be
// rounded, and its sign. Nothing stands for 0.
bool fits_field(const std::string& word, op_link field, bool is_rounded = false);

// The parameters of a run_rec. An array field gives one word for each element; against the statement's limit
// it counts as one, or each element does.
enum class array_counts { as_one, by_element };
std::vector<passed_word> parameter_words(op_link run_record, array_counts arrays);

// Stores what a program has returned into the fields of a RETURNING list.
void take_words(op_link returning, const std::vector<passed_word>& words);

// " 1) first  2) second", ending in " ..." where the rest doesn't fit into `size` characters.
std::string fmt_param_list(std::span<const std::string> parameters, std::size_t size);
