// Goes through a log record by record and keeps track of its sessions. With `redo` it also does to the files
// what the records tell, and undoes each transaction where the log says that it was undone.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "dbutil/roll/log_records.h"
#include "dbutil/roll/record_holders.h"
#include "dbutil/roll/sessions.h"
#include "dbutil/roll/untold_undo.h"

struct unlogged_file {
    std::string path;
    std::uint32_t time;  // of the first change
};

class log_follower {
  public:
    explicit log_follower(shared_log& followed) : log(followed), reader(followed) {}

    bool follow_next(std::uint64_t end);  // false at `end`; throws `log_damage`
    void restart();                       // the log has been emptied
    std::uint64_t position() const { return reader.position(); }

    bool redo = false;
    long records = 0;    // followed so far
    bool ended = false;  // the last of them was an EN
    session_list sessions;
    record_holders holders;
    // By their processes: the files that programs in other directories change, and the log doesn't get it.
    std::map<std::uint32_t, unlogged_file> unlogged;

  private:
    void follow(const log_record& record, session& writer);
    void follow_commit(session& writer);
    void follow_change(const log_record& record, session& writer, file_kind kind);
    void follow_name(const log_record& record, file_kind kind, bool builds);
    void follow_roll_back(const log_record& record, session& writer);
    void follow_renumbering(const log_record& record, session& writer);
    void follow_filler(const log_record& record, session& writer);
    void forget_transactions();

    shared_log& log;
    log_reader reader;
    untold_undo dead{log, sessions, holders};
};
