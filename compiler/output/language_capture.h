// The texts of programs and their translations, kept per installation in the language directory: compiling a
// program enters it there, and the painters show and store translations. Works only while ZORLANGDIR and
// ZORLANGUAGE name a directory and a language.
#pragma once

#include <string>
#include <string_view>

extern bool language_mapping;      // the files are open and usable
extern bool language_text_mapped;  // the latest look-up found a translation
extern bool language_local_text;   // and the program's own, not one common to all programs

int open_language();  // 1 open, 0 not wanted, -1 after an error
void close_language();

// Makes a program current, entering it when it is new. Without a system name the source's directory names it.
void lang_set_sys_prog(std::string_view system, std::string_view program_path);

// The text to show for a text of the program: its translation, else the text itself.
std::string map_language(std::string_view text, char type);
// Stores the translation of a text that map_language was just asked for: 0, or -1.
int upd_lang_map(std::string_view text, std::string_view translation, char type);
