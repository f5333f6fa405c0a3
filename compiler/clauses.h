// The small steps with which statement compilers read their clauses, and the ways out after an error.
#pragma once

#include <string_view>

#include "compiler/statements/blocks.h"
#include "language/compile_messages.h"
#include "language/scanner.h"
#include "lib/scoped_value.h"

inline bool ends_statement() {
    return (wordid & endstat) != 0;
}
inline bool starts_unit() {
    return (wordid & word_starts_unit) != 0;
}
inline bool is_clause_word() {
    return (wordid & endclause) != 0;
}

// Leaves the current word for the next getword.
inline void put_back() {
    gwflag |= gw_again;
}
// Takes a word that would otherwise come back because it also starts statements.
inline void consume() {
    gwflag = 0;
}

// The next word, which stays to be read.
inline word_id peek_word() {
    getword();
    put_back();
    return wordid;
}
inline bool next_is(word_id id) {
    return peek_word() == id;
}
inline void take_is() {
    skip_word(kw_is);  // also ARE
}

// Reports a clause that was given before or can't go with another one. It is read all the same.
inline void conflict_if(bool conflict) {
    if (conflict) outerr(ce_clause_duplicate);
}
// The place of a clause's operand, which may be given once.
inline std::uint8_t* once(std::uint8_t* operand) {
    conflict_if(get_be24(operand) != 0);
    return operand;
}
inline std::uint8_t* once(code_link record, be24_at place) {
    return once(code_at(record, place));
}

// Reports an error and skips the rest of the clause, which starts behind the current word.
inline int clause_fault(int error) {
    outerr(error);
    return nextclause();
}
// The same when the current word isn't what had to follow, so that it may start the next clause itself.
inline int missing_fault(int error) {
    outerr(error);
    put_back();
    return nextclause();
}
// Whether the current word is a whole number from `lowest` to `highest`; if not, after an error.
inline bool is_whole_number(int lowest, int highest, int missing) {
    if (wordid != w_number)
        missing_fault(missing);
    else if (decimals(word_desc) != 0 || word_num < lowest || word_num > highest)
        outerr(ce_numeric_value_invalid);
    else
        return true;
    return false;
}
inline int statement_fault(int error) {
    outerr(error);
    return nextstat();
}
// The same for a word that skip_word left because it should have been another.
inline int unexpected_word(int error) {
    getword();
    return statement_fault(error);
}

inline void add_bits(code_link record, be16_at place, int bits) {
    put_code(record, place, get_code(record, place) | bits);
}
inline void clear_bits(code_link record, be16_at place, int bits) {
    put_code(record, place, get_code(record, place) & ~bits);
}

// While it lives, reports name this line.
struct reports_at {
    const int saved_line = lineno;
    explicit reports_at(int line) { lineno = line; }
    ~reports_at() { lineno = saved_line; }
    reports_at(const reports_at&) = delete;
};
// The line of what was read before a word that waits to be read again. For checks at the end of a statement,
// when the word that ended it may stand lines below.
struct reports_behind : reports_at {
    const scoped_value<std::string> source;
    reports_behind()
        : reports_at(gwflag & gw_again ? prev_lineno : lineno),
          source(gw_source, gwflag & gw_again ? prev_source : gw_source) {}
};

// What reports name when they name `word`.
inline const std::string& last_word() {
    return gwflag & gw_again ? prev_word : word;
}

// Names of objects, fields, modes and routines are told apart by their first characters.
inline constexpr std::size_t name_length = 30;
inline std::string_view short_name(std::string_view name) {
    return name.substr(0, name_length);
}
inline bool same_name(std::string_view a, std::string_view b) {
    return short_name(a) == short_name(b);
}
