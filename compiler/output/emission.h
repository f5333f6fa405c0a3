// The operations table of the source that is being compiled: space in its code and data areas, its
// translatable texts, and the chains of operations that statements and expressions append to.
//
// The code area never moves, so a pointer from `code_at` stays good until the space is given back with
// setbss.
#pragma once

#include <array>
#include <string_view>
#include <vector>

#include "language/keywords.h"
#include "lib/table/operations.h"
#include "lib/table/table_format.h"
#include "lib/values/field_desc.h"

using code_link = std::uint32_t;    // offset in the code area; 0 is the table's header and means "none"
using data_offset = std::uint32_t;  // offset in the data area; its first two bytes are never given out

inline constexpr std::uint32_t code_area_size = 4 << 20, data_area_size = 256 << 10;
extern std::uint8_t code_area[code_area_size];
extern std::uint8_t data_area[data_area_size];

inline std::uint8_t* code_at(code_link link) {
    return code_area + link;
}
// The place of a 24-bit operand, for the functions that fill in numeric operands.
inline std::uint8_t* code_at(code_link link, be24_at field) {
    return code_area + link + field.at;
}
template <class Field>
auto get_code(code_link link, Field field) {
    return get(code_at(link), field);
}
template <class Field>
void put_code(code_link link, Field field, auto value) {
    put(code_at(link), field, value);
}

// Records of a kind are numbered from 0 by a count in the header, or in another record. Gives the next
// number.
inline int take_number(be16_at count, code_link holder = 0) {
    const int number = get_code(holder, count);
    put_code(holder, count, number + 1);
    return number;
}
std::string_view code_text(code_link link);  // up to its NUL; empty for link 0

// --- space ---

// Zeroed bytes at the end of the code area. Too little space left ends the source.
code_link getbss(std::uint32_t bytes);
code_link putlit(const_bytes bytes);
code_link putlit(std::string_view text);  // without a NUL
code_link putstr(std::string_view text);  // with a NUL
// Gives back everything from the link on; 0 gives back all.
void setbss(code_link new_break);
std::uint32_t code_length();  // bytes in use

// The same in the data area; blocks of an even size start at a multiple of four.
data_offset dgetbss(std::uint32_t bytes);
data_offset dputlit(const_bytes bytes);
data_offset dputstr(std::string_view text);
void dsetbss(data_offset new_break);
std::uint32_t data_length();

// Adds a record to the end of a list. `head` is the place of the list's first link, `next` the link in the
// records.
void append_record(std::uint8_t* head, be24_at next, code_link record);
void prepend_record(std::uint8_t* head, be24_at next, code_link record);
void remove_record(std::uint8_t* head, be24_at next, code_link record);  // one that is in the list
std::vector<code_link> code_list(code_link first, be24_at next);         // the records of a list as it is now

// The same for lists of list_rec, which get a new entry for the item. They return the entry.
code_link append_item(std::uint8_t* head, code_link item);
code_link prepend_item(std::uint8_t* head, code_link item);

// --- translatable texts ---

enum text_kind : char {
    text_display = 'D',  // displays, prompts, titles, boxes, confirmations
    text_print = 'P',
    text_help = 'H',
    text_mode = 'N',
    text_literal = 'G',
    text_message = 'M',
    text_option = 'O',
};

// Registers a text and returns its number, from 1.
int ti_put_item(code_link text, char type, int length = 0);  // length 0: up to the text's NUL
int ti_putstr(std::string_view text, char type);
// Makes a translatable text of an operation that pushes a literal; returns the operation.
code_link ti_conv_op(code_link operation, char type);
code_link ti_str_offs(int number);
void ti_reset(int count = 0);
int ti_count();
const_bytes ti_table();  // as it is written, entry 0 included

// --- chains ---

// What an expression has met at its level.
enum expression_flag : std::uint32_t {
    ex_between = 0x0008,     // BETWEEN read, its AND not yet
    ex_set_next = 0x0010,    // IN read: the next operand is a set
    ex_not = 0x0020,         // conditions emitted now are inverted
    ex_plain = 0x0040,       // the value compiled last needs a test if it ends up as a condition
    ex_condition = 0x0080,   // holds a condition
    ex_behind_set = 0x0100,  // the set of an IN ends the comparison
    ex_arithmetic = 0x0200,  // holds an arithmetic operator, LIKE or a set
    ex_ascii = 0x4000,       // comparisons in plain character order
    ex_collate = 0x8000,     // comparisons in collating order
};

// One level for each chain being built: a procedure's body, a branch, a condition, an argument.
struct procedure_level {
    code_link procstart = 0;  // the chain's first operation, 0 while it is empty
    code_link procop = 0;     // its last one
    code_link proc_cond = 0;  // conditions that no AND or OR has taken yet, the latest first
    int opsub = -1;           // the operators above this one belong to the level
    std::uint32_t expr_flags = 0;
};
inline constexpr int most_levels = 200;
extern std::array<procedure_level, most_levels> levels;
extern int proclevel;  // -1 outside any routine

inline procedure_level& level() {
    return levels[proclevel];
}

void startproc();
code_link endproc();  // closes the level and returns its chain's first operation
void reset_levels();  // forgets all levels and operators

// Appends an operation to the level's chain and returns it. op_no_operation is only emitted into an empty
// chain; otherwise the result is 0.
code_link genop(int code);
void gendeb(word_id keyword);  // marks a statement, when compiling with debug information

extern code_link procdeb;                     // the latest mark of the current routine
extern std::array<std::uint32_t, 255> opcnt;  // operations emitted by code, for the whole run

// --- operators ---

inline constexpr word_id op_word_negate = 4510, op_word_between_and = 360, op_word_in_or = 2210;

int putop(word_id operator_word);  // 0, or 1 after an error, which also skips the statement
int flushop();                     // ends the level's expression: 0, or not 0 after an error
void flip_level_flag(std::uint32_t flag);
