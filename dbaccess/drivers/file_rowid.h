// The row identifiers of the drivers. Those of files without keys are the offset just behind the record, and
// the information on such files comes from the system.
#pragma once

#include "dbaccess/drivers/drivers.h"

// The low word of the offset stands first, its high word behind it: files below 4 GiB have always had only
// the low one.
void put_file_rowid(std::int64_t offset);
int get_file_rowid(int fd);  // the file's place into isrowid
int set_file_rowid(int fd);  // and back

// Those of keyed files are the record's number, by which `answer` goes.
int keyed_file_call(const io_call& call, int (*answer)(const io_call&));

std::string identity_text(int file);  // what no other file has while this one exists

// Answers an information call; `slot` is what a record takes in the file, 0 when that varies.
int file_info(const io_call& call, int slot);
