// Says where the units, sections, blocks and statements of the line store begin and end, by the rules of the
// compilers, for programs and for report enquiries. Parsing, finding, inserting, removing and sorting all go
// by this outline: a loop over its statements, with `set_text(it.span.start)` where one is to be read.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "language/keywords.h"
#include "painter/common/text/line_store.h"

namespace painter {

struct source_word {
    word_id id;  // YES, NO, ZERO and their kin are keywords here, and a literal picture is w_raw
    text_span span;
    word_id macro_start = 0;  // of a macro: the keyword that its text begins with
};

enum class statement_role : std::uint8_t {
    // SCREEN, MENU, PROCEDURE or API. Its head is the header, a screen's SELECT included.
    unit,
    // BEFORE, DETAIL or AFTER of a unit. In a report enquiry the heading of a command group: [REPORT] HEADER
    // or FOOTER, DETAIL, BEFORE or AFTER with their fields. A detail section without its word has no entry.
    section,
    // A statement, with or without blocks; also a definition, inside or outside a unit.
    statement,
    // A clause of its parent that holds statements: ON ERROR and the other ONs, VALIDATION, BEFORE-ACCEPT and
    // their kin. Its head is the clause's word or words.
    clause_block,
    // Divides its parent's block: ELSE, ELSE-IF, CASE, UNTIL, CONFIRMED, NOT-CONFIRMED, and BEFORE, DETAIL or
    // AFTER inside a loop or a CONFIRM. Its span runs to the last word before the next branch or the end
    // word.
    branch,
    end,        // the word that closes its parent, be that a block or a unit
    stray_end,  // an end word that closes nothing
};

enum class section_kind : std::uint8_t { none = 0, before = 1, detail = 2, after = 4 };

inline constexpr int no_statement = -1;

struct statement {
    word_id keyword = 0;  // its first word
    statement_role role = statement_role::statement;
    // From the first word to the last, with all that belongs to it: blocks, end word, the statements of a
    // section or of a menu's option. An option never takes its unit's end word.
    text_span span;
    text_position head_end;  // behind its last word before the first entry inside it; else `span.end`
    text_position next;      // the first word behind `span`, or the end of the text

    // Entries are in text order, so those inside this one are the next ones, up to before `behind`. The
    // statements of a branch have the block as their parent, those of a section the unit.
    int parent = no_statement, behind = 0;
    int unit = no_statement;
    int depth = 0;  // how many blocks lie around it; a branch and an end word count as inside theirs
    section_kind section = section_kind::none;  // of its unit; none outside units and in enquiries
    bool opens_block = false;                   // branches or an end word may follow inside it

    int first_word = 0, words_end = 0;  // its span in `outline::words`
};

// A stretch from #if, #ifdef or #ifndef to behind its #endif line, whole lines; only the outermost.
using conditional_lines = text_span;

struct outline {
    std::vector<source_word> words;  // a picture is one word; the last is w_end
    std::vector<statement> statements;
    std::vector<conditional_lines> conditionals;

    int size() const { return static_cast<int>(statements.size()); }
    const statement& operator[](int index) const { return statements[static_cast<std::size_t>(index)]; }

    int first_unit() const;                       // or no_statement
    int statement_at(text_position place) const;  // the innermost whose span holds it, or no_statement
    std::vector<int> children(int parent) const;  // of no_statement: what stands outside all units and blocks
    int end_word(int parent) const;               // its entry of role `end`, or no_statement
    std::span<const source_word> words_in(text_span span) const;
};

// Walks all of `atext`. It reports only what the scanner finds fault with, and leaves the reader at the end.
// The outline holds until the next splice.
//
// A menu's OPTION has no end word: the statements up to the next OPTION, section or end word lie inside it.
// In an enquiry, all that precedes the report's commands (SELECT up to FORMAT IS RPT) is one statement.
outline walk_text();

}  // namespace painter
