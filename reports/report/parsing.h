// What the files that compile a report source share. A statement's compiler is called with its first word
// consumed, and leaves the word behind the statement to be read again.
#pragma once

#include <initializer_list>
#include <optional>

#include "compiler/clauses.h"
#include "lib/values/pictures.h"
#include "reports/report/report_program.h"
#include "reports/report/report_texts.h"

namespace rpt {

extern section* open_section;  // null among the options
inline bool in_page_section() {
    return open_section == &report.page_header || open_section == &report.page_footer;
}
extern bool in_title;  // in the report header, before a PAGE

// The options and the section heads. False when the current word starts none.
bool compile_option();
bool starts_section();

// Statements up to a section head, the end of the text or one of these words, which stays current.
void compile_block(statements& block, std::initializer_list<word_id> ends);
void doprint(statements& block);

inline void text_fault(report_text text) {
    err_msg(text_of(text), word);
}
// The next word as a number without sign and decimals. Otherwise an error, and the statement is skipped.
std::optional<int> get_whole_number(int lowest = 0);
// The field that the current word names. Otherwise likewise.
const rpt_column* named_column();
bool get_picture(picture_form& form);  // behind its keyword

}  // namespace rpt
