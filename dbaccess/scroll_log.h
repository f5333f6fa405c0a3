// Scroll logs: the rows that a review area or a selection has shown, in order, so that scrolling back brings
// exactly these again without a search. A log stays in memory while it is small and goes on in a temporary
// file.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "dbaccess/object_info.h"

struct scroll_log {
    db_program* program = nullptr;  // whose log it is
    int record_length = 0;
    bool reverse = false;  // next and previous are swapped
    int count = 0;
    int position = -1;  // of the current record; -1 before the first, `count` behind the last

    std::vector<std::uint8_t> memory;  // all records while there is no file
    std::string path;
    int fd = -1;
    spare_file file{spare_file::scroll, 0, false, {}};
};

scroll_log* open_scroll_log(int record_length);  // for the current program
void close_scroll_log(scroll_log* log);
void close_scroll_logs(db_program& program);  // at its end
void close_all_scroll_fds();                  // of the current program; they open again when they are used
void reset_scroll_log(scroll_log* log, bool reverse, bool truncate = false);

// 1 next, -1 previous, 0 current. Returns 0, 1 behind the last record, else -1.
int get_scroll_rec(scroll_log& log, std::uint8_t* record, int direction);
enum scroll_change { scroll_append, scroll_rewrite };
int add_scroll_rec(scroll_log& log, const std::uint8_t* record, scroll_change mode);

// The rest is for logs of row identifiers, where all zero bytes stand for a deleted row.

// Reads the next (get_next) or previous row of the object's log. get_lock locks the record.
int get_object_scroll(object_info& object, std::uint8_t* record, std::uint32_t options);
// Makes a row the object's current one, in its log, too, and reads it.
int set_scroll_rowid(object_info& object, const row_id& row);  // nothing here calls it
// Cuts the log behind a row, which becomes its current one; -1, and the log is empty, when it isn't there.
int sync_scroll_log(scroll_log& log, const row_id& row);

// How many fields a list names, each counted once. Only pos_review asks.
int count_dflist(const table_view& table, std::uint32_t list);
