// Reads source texts word by word and says what each word is. Compiler, painters, enquiry builder and SQL
// server share it: a dialect sets the word rules, a line source says where the text comes from.
//
// getword returns a word again when bit gw_again of `gwflag` is set, and it sets that bit itself for every
// word that ends a statement: such a word comes back until somebody sets `gwflag` to 0.
#pragma once

#include <climits>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "language/keywords.h"
#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"

// What `wordid` is for words that are no keywords.
inline constexpr word_id w_name = 0;
inline constexpr word_id w_string = 1;
inline constexpr word_id w_number = 2;  // in the tools' dialects also dates and times
inline constexpr word_id w_date = 3;
inline constexpr word_id w_time = 4;
inline constexpr word_id w_raw = 5;  // only when asked for
inline constexpr word_id w_repeat = 8;
inline constexpr word_id w_comment = 9;
inline constexpr word_id w_macro = 16;
inline constexpr word_id w_end = INT_MAX;  // end of the text; `word` is "[EOF]"

inline constexpr word_id gw_again = 0x80000000;
inline constexpr word_id gw_translate = 0x00010000;  // TRANSLATE stood before the current string

inline constexpr int longest_word = 511;

extern std::string word;
extern word_id wordid;
extern std::uint16_t word_desc;  // a string's length, or the field type word of a number, date or time
extern double word_num;          // the value of a number, date or time
extern column_type word_type;    // tells these apart, where `wordid` is w_number for all
extern word_id gwflag;           // the last id with the bits above; set it to w_raw to read a raw word next
extern bool word_had_capitals;   // a plain word was written with a capital letter

extern int lineno;                 // line of the current word, from 1; 0 at the end of the text
extern int word_column, word_end;  // its place in the line, from 0; `word_end` lies behind it
extern std::string prev_word;
extern int prev_lineno, prev_column, prev_end;

// The name that messages show, taken from the latest line mark, and that of the word before.
extern std::string gw_source, prev_source;
extern int line_cnt, word_cnt;

// The class bits of the language being read; spl_classes unless a program sets others.
extern word_id endstat, endclause, special;
void set_word_classes(const word_classes& classes);

extern bool gw_return_comma;        // a comma is a word, not a separator
extern bool gw_separate_operators;  // = < > ! - + / * % need no blanks around them
extern bool gw_allow_ctrl;          // control characters are part of words
extern bool put_quote;              // strings keep their quotes

// The texts for words like $1. `gw_argc` is the highest parameter, or one of these.
inline constexpr int gw_refuse_parameters = -1, gw_keep_parameters = -2;
extern int gw_argc;
extern int gw_used_parameters;  // the highest that the source has named
extern std::vector<std::string> gw_argv;

word_id getword();
int nextstat();    // skips to the word that ends the statement, for recovery; -1
void gw_reread();  // the next getword reads the current word once more, raw text as an ordinary word

// The file to read. `open_spec` also clears the counts and returns 0, or -1 when the file can't be read.
int open_spec(const std::string& path);
int close_spec(int value);

// Reads from a text in memory as from a file.
void open_text(std::string_view source_name, std::string text);

// A line source of the caller's own. Lines may carry their line end.
enum class next_line { read, end };
using line_source = next_line (*)(std::string& line);
extern line_source gw_nextline;
next_line next_text_line(std::string& line);  // the one that reads what open_spec and open_text opened

// Around the reading of another source in the middle of this one: the current word and line source come back.
void gw_save();
void gw_restore();

// The words from here to the first that `ends` accepts, that one and texts in quotes left out. They are all
// still to be read, and what is wrong in them is reported then. Only for the sources of open_spec and
// open_text.
std::vector<std::string> gw_words_ahead(bool (*ends)());

// The word rules in which the programs differ.
struct scanner_dialect {
    bool comment_words = false;      // "//" comments are words
    bool comments_in_words = false;  // "//" ends a word too, and /* comments */ exist
    bool continued_lines = false;    // a backslash at the end of a line joins the next one
    bool directives = false;         // a word in column 0 that begins with '#' makes its line a directive
    bool parameters = true;          // $1 and its kind, and TRANSLATE
    bool backquotes = false;         // are part of words
    bool plain_digits = false;       // numbers keep leading and trailing zeros in their type word
    bool whole_numbers = false;      // the value of a number leaves the decimal point out
    bool constants = false;          // yes, no, space, true, false and zero are literals
    word_id date = w_date, time = w_time;
    field_desc date_desc = float_desc(4);
    bool date_errors = false;    // report dates and times that are malformed only in their values
    bool expand_repeats = true;  // 5'*' becomes five characters
    word_id repeat = w_string;
    int repeat_limit = 512;
    word_id raw = w_raw;
};
extern const scanner_dialect compiler_dialect, builder_dialect, painter_dialect, report_painter_dialect;
extern const scanner_dialect* gw_dialect;

// Hooks of the painters: a directive's whole line, and whether a name is a macro's. Errors go through
// `gw_outerr`, which is outerr unless a program sets its own.
extern void (*gw_directive)(std::string_view line);
extern bool (*gw_is_macro)(std::string_view name);
extern int (*gw_outerr)(int number);
