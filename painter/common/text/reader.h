// Lets `getword` read the line store, from any place in it, and says where the words stand.
#pragma once

#include "language/scanner.h"
#include "painter/common/text/directives.h"
#include "painter/common/text/line_store.h"

namespace painter {

// Once at start-up: the word rules and the language (spl_classes, or report_classes for a report enquiry).
// The scanner's errors go to `merror` from then on.
void use_language(const scanner_dialect& dialect, const word_classes& classes);
void name_in_reports(const std::string& source_path);
bool reading_enquiry();

// The next `getword` reads from there. After a splice the reader must be set anew. `lineno` counts source
// lines, see `line_store::first_line`.
void set_text(text_position place);
void text_start();
// Makes the word that starts there the current one, which reports are about.
word_id read_word_at(text_position start);

// Where the current word stands. At the end of the text it is empty and stands at `atext.end()`.
text_span word_span();

inline void put_back() {  // the next `getword` gives the current word again
    gwflag |= gw_again;
}
inline void consume() {  // it doesn't, even if that word starts a statement
    gwflag = 0;
}
word_id peek_word();               // the next word, put back
bool take_word(word_id optional);  // consumes the next word if it is this one
word_id get_picture_word();        // the next word read raw, behind an optional IS

inline bool is_name(word_id id) {
    return id == w_name || id == w_macro;
}

// They skip to the next statement word, or the next clause or statement word, put it back and return 0. For
// recovery after an error: where a statement really ends, the walker says.
int nextstat();
int nextclause();

// Steps over the argument list behind a macro's name, if there is one.
void skip_macro_func();

}  // namespace painter
