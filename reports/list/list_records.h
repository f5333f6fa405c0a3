// The records of the list, in the order of the extract or sorted. A record is that of the extract with the
// calculated columns behind it.
#pragma once

#include <cstdint>
#include <vector>

using list_record = std::vector<std::uint8_t>;

// Opens the extract and makes its columns. A fault ends the program with a message.
void recfields();

// Gives the calculated columns their places, and sorts the extract if that is asked for.
void start_records();

list_record empty_record();  // of blanks and zeros

// Reads the next record and calculates its columns, going on from the values that they have in `previous`.
// False, with `record` untouched, at the end and after a failure.
bool getdatarec(list_record& record, const list_record& previous);
bool reading_failed();
