// Changes together with their log records: both or neither. The drivers hand in the call that makes the
// change, which is repeated while the log's disk is full; in between others can use the file.
//
// All return what that call returns, or -1 with `iserrno` when the log has refused the change, which has
// rolled the transaction back. Changes that no log wants are just made.
#pragma once

#include <functional>

#include "dbaccess/log/trans_log.h"

// A call of the indexed-file kit. Records of files give ISERR_LOCKED while the log's owner seems to be
// stopped.
using tr_kit_call = std::function<int(is_witness* witness)>;
int tr_insert(int handle, const_bytes record, bool in_trans, const tr_kit_call& call);
int tr_delete(int handle, std::size_t length, bool in_trans, const tr_kit_call& call);
int tr_update(int handle, const_bytes after, bool in_trans, const tr_kit_call& call);
// The log is told of an open, the further keys and a close, under a handle that is not in use.
int tr_build(int handle, int record_length, std::span<const is_key_desc> keys, std::string_view path,
             mode_t mode, const tr_kit_call& call);
int tr_erase(std::string_view path, const tr_kit_call& call);

// Has a dead writer's change finished or taken back, for a driver that has met what may be half of one.
int tr_settle();

// A call of the system on a plain file; the log is held meanwhile. `full_path` is where the next owner of the
// log finds the file. It is empty for devices and pipes, which can make a call wait: they are logged
// afterwards.
struct tr_plain_file {
    int handle = -1;
    std::string_view full_path;
};
using tr_file_call = std::function<int()>;
int tr_tbuild(std::string_view path, mode_t mode, const tr_plain_file& file, const tr_file_call& call);
int tr_terase(std::string_view path, const tr_plain_file& file, const tr_file_call& call);
// The next three leave the transaction alone when the data is too long for a log record.
int tr_tinsert_line(const tr_plain_file& file, const_bytes without_line_feed, const tr_file_call& call);
int tr_tinsert(const tr_plain_file& file, std::int64_t position, const_bytes data, const tr_file_call& call);
int tr_tupdate(const tr_plain_file& file, std::int64_t position, const_bytes data, const tr_file_call& call);
