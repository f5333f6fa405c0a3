// What the log's writers and its undoing share: records in the making, and their way into the log of this
// process, be it a shared or a temporary one.
#pragma once

#include <chrono>
#include <functional>
#include <span>
#include <vector>

#include "dbaccess/log/log_evidence.h"
#include "dbaccess/log/trans_log.h"

// Records that go into the log together or not at all.
struct tr_records {
    std::vector<std::uint8_t> bytes;
    std::size_t last = 0;   // where the last one starts
    bool chained = false;   // that one belongs to the open transaction
    bool too_long = false;  // one of them is

    // A record with its head, room for fields up to `fields_end`, and what follows them. The pointer is good
    // until the next one is added.
    std::uint8_t* add(tr_rec_type type, std::size_t fields_end, const_bytes first = {},
                      const_bytes second = {});
    std::uint8_t* add_with_path(tr_rec_type type, std::size_t fields_end, std::string_view path);
    std::uint8_t* add_new_file(tr_rec_type type, std::size_t fields_end, std::string_view path, mode_t mode);

    void note_zeros();  // once they are complete

    void add_open(int handle, std::string_view path, char file_type);
    void add_close(int handle, char file_type);
    void add_index(tr_rec_type type, int handle, const is_key_desc& key);
    void add_map(int handle, std::int32_t old_number, std::int32_t new_number);
};

// What tells the log that the transaction with this newest record is undone, and under which numbers deleted
// records have come back: in batches that the log takes at once. `sign` may change the head of each record.
std::vector<tr_records> tr_roll_back_records(std::uint64_t offset, int length,
                                             std::span<const tr_moved_record> moved,
                                             const std::function<void(std::uint8_t* head)>& sign = {});

// One try to get records into the log, which is held from `take` to the end. Calls return 0 or a system
// error.
class tr_turn {
  public:
    explicit tr_turn(trans_def& definition) : log(definition) {}
    ~tr_turn() { release(); }
    tr_turn(const tr_turn&) = delete;
    tr_turn& operator=(const tr_turn&) = delete;

    int take();
    int write(tr_records& records);
    int write_end(tr_records& records);
    // Around a change: `stage`, then one of the other two.
    int stage(tr_records& records, const log_evidence& evidence);
    void confirm(const tr_records& records);
    void withdraw(const tr_records& records, const log_evidence& evidence);
    void release();

  private:
    int tell_files();
    int place(tr_records& records);
    void advance(const tr_records& records);

    trans_def& log;
    bool held = false;
    std::uint64_t offset = 0;  // of the records
};

// By which this process knows a record again that it has written. Nobody else can find another record with
// the same mark.
std::uint64_t tr_mark_of(const_bytes record);

// Whether to try again after the log has refused records: for `tr_full_disk_wait` while another holds it or
// its disk is full. Pauses first. Who has just waited in vain does not wait again.
class tr_patience {
  public:
    bool try_again(int error);

  private:
    std::chrono::steady_clock::time_point deadline{};
    int other_tries = 0;
};

enum class tr_writing { record, end };
// The program may have gone to another directory since the definition was made.
inline std::string path_of_log(const trans_def& log) {
    return log.path.starts_with('/') ? log.path : log.directory + '/' + log.path;
}
// Writes records that belong to no change; -1 with `iserrno` and no further consequence.
int wr_tr_head(tr_records& records, tr_writing what = tr_writing::record);
// Writes one into a log that isn't this process's own: 0 or a system error. Waits for nobody.
int tr_tell_other_log(trans_def& other, tr_records& records);
int tr_refused(int reason);          // -1 with error 121
extern std::int32_t trans_holder;    // the process that had the log when `trans_errno` is EBUSY; 0: unknown
void tr_end_temporary();             // the next transaction writes over a log that isn't long
bool tr_free_descriptor(int error);  // makes room when descriptors were missing: another try is worth it
std::uint32_t tr_own_pid();
