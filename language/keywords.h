// The reserved words of the 4GL and enquiry languages and their ids. One table serves every tool that reads
// sources; the class bits of an id say, for each of its four languages, where statements and clauses end.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

using word_id = std::uint32_t;

// kw_accept, kw_end_if and so on. Words that mean the same share one id.
enum keyword : word_id {
#define KEYWORD(name, text, id) kw_##name = id,
#include "language/keywords.inc"
#undef KEYWORD
};

inline constexpr word_id word_number = 0x0000FFFF;       // what aggregates and tables keep of an id
inline constexpr word_id word_starts_unit = 0x40000000;  // SCREEN, MENU, PROCEDURE, API

// Which bits of an id end a statement, end a clause and mark special words (functions and system words).
struct word_classes {
    word_id endstat, endclause, special;
};
inline constexpr word_classes spl_classes{0x20000000, 0x10000000, 0x08000000};      // 4GL programs
inline constexpr word_classes enquiry_classes{0x04000000, 0x02000000, 0x01000000};  // enquiry statements
inline constexpr word_classes report_classes{0x00400000, 0x00200000, 0x00100000};   // reports of enquiries
inline constexpr word_classes list_classes{0x00080000, 0x00040000, 0x00020000};     // lists of enquiries

struct verb_entry {
    const char* text;
    word_id id;
};

// Sorted by verbcmp; the last entry, text "\x7F" and id 0, lies above every word.
extern const std::span<const verb_entry> verb_table;

// The id of the keyword that a lower-case word matches, 0 when it is none.
word_id getverb(std::string_view word);

// The text of the first keyword with the id's number, nullptr when there is none.
const char* getwid(word_id id);

// Below 0, 0 or above 0 as the word sorts before, equal to or after the keyword. Hyphens of the word and
// underscores of the keyword may be left out: END-IF, ENDIF and END_IF all match end_if.
int verbcmp(std::string_view word, std::string_view keyword);

// The first keyword that is out of order, nullptr when the table is sound.
const char* ck_verbs(std::span<const verb_entry> table = verb_table);
