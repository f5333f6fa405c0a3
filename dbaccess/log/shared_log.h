// A permanent transaction log as all its writers and readers share it, through the control file LOG.lok.
//
// Whenever a process dies, and whatever the disk refuses: a change is in its file if and only if it is in the
// log, in the file's order, and the log can be read to its end by the lengths alone. The rules that keep
// this:
//
//  1. The log has one owner at a time, known and succeeded like that of an indexed file (isam/control.h). Who
//     needs both takes the data file first, then the log.
//  2. The control file has one slot for records that are not in the log yet. One word says where they belong
//     and what they are, so each step below is a single store:
//
//         empty --stage--> staged --the change is valid--> due --written--> empty
//                            '--it has failed--> empty
//
//  3. The records of a change are staged before anything changes, with evidence by which it can be seen in
//     the file. Room in the log is made sure of before that: what the log refuses is not done.
//  4. Every new owner settles the slot first. Records that are due he writes, over whatever part of them is
//     there. For staged ones he looks at the file: they become due, or are dropped. No other logged change
//     can have come in between.
//  5. Room for the end of a transaction is set aside for every process that has the log open. Ends queue up
//     in the slot when they can't be written even so. Nothing else is taken before the slot is empty.
//  6. Writers never shorten the log. Where the slot is lost, with the control file or in a power cut, they
//     find the end by the lengths, and cover a torn record there with one that tells of the loss.
//  7. A log that was emptied or replaced does not get the slot of the old one. While the control file is in
//     use, a lock on the log keeps out whoever comes with another one.
//  8. Locks of who may only read the log stop nobody, by rule 11 of isam/control.h.
//
// A reader calls `settle` and reads up to the end that it tells. `own` holds all writers off, and lets the
// caller `append`. All calls return 0 or a system error, and leave `iserrno` alone.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "dbaccess/isam/control.h"
#include "dbaccess/log/log_evidence.h"

class file_writers;
struct log_block;

class shared_log {
  public:
    shared_log();
    ~shared_log();
    shared_log(const shared_log&) = delete;
    shared_log& operator=(const shared_log&) = delete;

    // The log must exist, and the caller needs the right to write it. After a fork it stays with the parent.
    // EPERM when not all of those who could name it may write it.
    int open(const std::string& path, const file_writers* namers = nullptr);
    void close();
    int descriptor() const { return file.descriptor; }  // for pread; -1: closed
    // The process that kept the log when a call gave EBUSY; 0: unknown.
    std::int32_t who_held() const { return holder; }

    // Writes what dead or hindered writers have left. Up to `end` the log then has whole records, which stay
    // as they are, unless it was damaged. What may stand behind is being written, or torn for good (rule 6).
    int settle(std::uint64_t& end);
    // The bytes of a record, also one that is still due in the slot. EILSEQ when there are not so many.
    int read(std::uint64_t offset, byte_span to);

    // Holds all other writers off until `disown`; pairs of the two can be nested. Settles the slot as far as
    // the disk allows. EBUSY when its owner has kept the log for `control_patience` seconds: try again.
    int own();
    void disown();

    // --- for the owner

    // Whether somebody has emptied the log since this process has noted its start: it knows nothing any more.
    bool has_lost_start() const;
    void note_start();
    std::uint64_t end() const;          // where the next record will stand, once `make_room` has succeeded
    int make_room(std::size_t length);  // ENOSPC, EDQUOT and EFBIG tell of a full log
    // Whole records, all or none of them; `log_slot_size` bytes at most.
    int append(const_bytes records);
    // The same for those that end a transaction (rule 5).
    int append_end(const_bytes records);
    // For recovery, which is no writer: of what is torn, only such a cover stays.
    int cut_torn_end();
    // For a mirror, whose log starts anew with its master's: takes away all records.
    int empty();

    // The records of a change, after `make_room`. One of the three calls below follows.
    int stage(const_bytes records, const log_evidence& evidence);
    void confirm();
    void withdraw();
    // The change has failed halfway perhaps. Who has staged it says so again, as the slot may tell by now
    // what another writer of the log has put there.
    int judge(const_bytes records, const log_evidence& evidence);

  private:
    int join(const std::string& path, const file_writers* namers, bool& again);
    void adopt();
    void note_holder();
    int catch_up();
    int judge_slot();
    int is_same_log(std::uint64_t size, bool& same);
    int find_end(std::uint64_t from, std::uint64_t size);
    int cover_torn_end();
    int reserve(std::uint64_t end);
    int flush(bool untried = false);

    mapped_file file;
    shared_control control;
    log_block* block = nullptr;
    int depth = 0;                 // of `own`
    std::int32_t holder = 0;       // see `who_held`
    bool recognised = false;       // the control file was seen to speak of this log
    std::int64_t agreed_at = 0;    // tick in which the log was seen to end where the slot says
    std::uint64_t torn = 0;        // bytes behind the last whole record
    std::uint64_t size_limit = 0;  // of this process's files
    // See `has_lost_start`.
    std::array<std::uint8_t, 22> known_start{};
};

// Has it neither a record nor a control file? Then it may be any file. A control file would vouch for it, so
// recovery opens such a one only as programs do.
bool was_never_a_log(const std::string& path);

inline constexpr std::size_t log_slot_size = 0x8000;
