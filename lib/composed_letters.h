// Some systems, Macs before all, write "ü" as two letters: u, and an accent that combines with it. Keyboards
// give one, and only that is found by it.
#pragma once

#include <string>
#include <string_view>

// The one letter for a letter and the mark behind it, by their codes in Unicode; 0 when there is none.
unsigned composed_letter(unsigned letter, unsigned mark);

// Pasted text has marks that nobody sees or types: a blank that doesn't break is an ordinary one here, and
// marks of direction give 0. A letter that has two codes gets the usual one.
unsigned typed_letter(unsigned letter);

std::string composed_utf8(std::string_view text);  // with typed letters only
