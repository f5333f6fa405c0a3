// Says where the items of a statement and their clauses begin and end, by the rules of the compilers. Every
// clause that the compilers know is known here with its operands, whether or not the painters edit it.
#pragma once

#include <vector>

#include "painter/common/text/walker.h"

namespace painter {

struct clause {
    word_id keyword = 0;  // its first word; but kw_col for IN COL, and kw_no_new_line for NO NEW-LINE
    text_span span;       // all of it, with its block if it has one
    // What follows the clause's own words and IS, LEVEL or WITH. Empty, at `span.end`, when there is nothing.
    // The position behind a PROMPT's or TITLE's text belongs to that clause.
    text_span operands;
    // The single values among the operands: the row and the column of `@`; a prompt's text, row and column;
    // each value of an ALLOW list. Small words such as TO and `@` are not among them.
    std::vector<text_span> values;
};

struct item {
    // The expression that is shown, the field that is accepted with its subscript, the option's text or the
    // word BOX. Empty for CONFIRM, which has only clauses.
    text_span value;
    std::vector<clause> clauses;  // a box has two of keyword kw_at_sign; TO lies between them
    text_span span;               // value and clauses, without the statement's word unless that is BOX
    bool is_box = false;

    const clause* find(word_id keyword) const;  // the first, or nullptr
};

// For DISPLAY, PRINT and BOX their items; for ACCEPT, CHECK-BOX, RADIO-BUTTON, OPTION and CONFIRM one item,
// without the statements of an option or a confirm; else none.
std::vector<item> items_of(const outline& text, int statement_index);

// The index of the first word behind the expression that starts at this one; the same when none starts there.
int skip_expression(const outline& text, int word_index);

}  // namespace painter
