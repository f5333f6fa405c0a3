// The transaction log: the bytes of its records, which the utilities for roll-forward, mirroring and
// shipping read too, and the calls that append them and undo a transaction. How a permanent log is
// shared, and what its readers must do, stands in shared_log.h.
#pragma once

#include <sys/stat.h>

#include <chrono>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "dbaccess/isam/isam.h"
#include "lib/records.h"

inline constexpr int tr_max_record = 4096;

// At the start of every record. The process id stands in two places, since it was once 16 bits wide.
struct tr_rec_head {
    static constexpr be16_at length{0};  // of the whole record
    static constexpr be16_at type{2};
    static constexpr be16_at pid{4};
    static constexpr be16_at uid{6};
    static constexpr be32_at time{8};
    static constexpr byte_at by_recovery{12};  // 1 in an RW or CP that is not the writer's own
    static constexpr be16_at pid_high{13};
    static constexpr byte_at previous_high{
        15};  // offset of the transaction's record before this one, 40 bits
    static constexpr be32_at previous{16};
    static constexpr be16_at previous_length{20};  // 0: not part of a transaction
    static constexpr int size = 22;
};
struct tr_file_record {  // FO SO TO, FC TC
    static constexpr be16_at handle{22};
    static constexpr int path = 24;  // ends in a zero byte
};
struct tr_path_record {  // TB ER TE
    static constexpr int path = 22;
};
// Behind the path of BU and TB: what others may do with the new file. Older logs end before.
struct tr_new_file_mode {
    static constexpr be16_at mode{0};
    static constexpr int size = 2;
};
struct tr_build_record {  // BU; the path follows the parts
    static constexpr be16_at mode{22};
    static constexpr be16_at record_length{24};
    static constexpr be16_at key_flags{26};
    static constexpr be16_at parts{28};
    static constexpr be16_at key_length{30};
    static constexpr int part = 32;
};
struct tr_index_record {  // CI DI
    static constexpr be16_at handle{22};
    static constexpr be16_at key_flags{24};
    static constexpr be16_at parts{26};
    static constexpr be16_at key_length{28};
    static constexpr int part = 30;
};
struct tr_part {  // start, length and type of a key part
    static constexpr be16_at start{0};
    static constexpr be16_at length{2};
    static constexpr be16_at type{4};
    static constexpr int size = 6;
};
struct tr_image_record {  // IN DE TI TU
    static constexpr be16_at handle{22};
    static constexpr be32_at number{24};  // of the record; its offset in files without numbers
    static constexpr int image = 28;
};
struct tr_update_record {  // UP UR; before and after image, or one of them
    static constexpr be16_at handle{22};
    static constexpr be32_at number{24};
    static constexpr be16_at image_length{28};
    static constexpr int image = 30;
};
struct tr_map_record {  // MR; the rest is reserved
    static constexpr be16_at handle{22};
    static constexpr be32_at old_number{24};
    static constexpr be32_at new_number{28};
    static constexpr int size = 54;
};

constexpr std::uint16_t tr_letters(char a, char b) {
    return static_cast<std::uint16_t>(a << 8 | b);
}
enum class tr_rec_type : std::uint16_t {
    begin = tr_letters('B', 'W'),
    commit = tr_letters('C', 'W'),
    roll_back = tr_letters('R', 'W'),
    open = tr_letters('F', 'O'),
    open_fixed = tr_letters('S', 'O'),
    open_text = tr_letters('T', 'O'),
    close = tr_letters('F', 'C'),
    close_text = tr_letters('T', 'C'),
    build = tr_letters('B', 'U'),
    build_text = tr_letters('T', 'B'),
    add_index = tr_letters('C', 'I'),
    drop_index = tr_letters('D', 'I'),
    erase = tr_letters('E', 'R'),
    erase_text = tr_letters('T', 'E'),
    insert = tr_letters('I', 'N'),
    insert_text = tr_letters('T', 'I'),
    remove = tr_letters('D', 'E'),
    update = tr_letters('U', 'P'),        // inside a transaction
    update_alone = tr_letters('U', 'R'),  // outside
    update_text = tr_letters('T', 'U'),
    map_number = tr_letters('M', 'R'),
    // Says nothing: it covers a record that was torn. One by recovery tells that this may bring records of
    // the transaction that begins at `previous` back under other numbers.
    filler = tr_letters('C', 'P'),
    end = tr_letters('E', 'N'),  // appended by the roll-back utility; the ones below are never written
    other_gi = tr_letters('G', 'I'),
    other_re = tr_letters('R', 'E'),
    other_rf = tr_letters('R', 'F'),
    other_rs = tr_letters('R', 'S'),
    other_si = tr_letters('S', 'I'),
    other_sp = tr_letters('S', 'P'),
    other_ve = tr_letters('V', 'E'),
};

inline std::uint32_t tr_get_pid(const std::uint8_t* head) {
    return std::uint32_t{get(head, tr_rec_head::pid_high)} << 16 | get(head, tr_rec_head::pid);
}
inline void tr_put_writer(std::uint8_t* head, std::uint32_t pid, std::uint32_t uid) {
    put(head, tr_rec_head::pid, pid & 0xFFFF);
    put(head, tr_rec_head::pid_high, pid >> 16);
    put(head, tr_rec_head::uid, uid & 0xFFFF);
}
inline std::uint64_t tr_prev_offset(const std::uint8_t* head) {
    return std::uint64_t{get(head, tr_rec_head::previous_high)} << 32 | get(head, tr_rec_head::previous);
}
inline void tr_put_offset(std::uint8_t* head, std::uint64_t offset) {
    put(head, tr_rec_head::previous_high, static_cast<std::uint8_t>(offset >> 32));
    put(head, tr_rec_head::previous, static_cast<std::uint32_t>(offset));
}
// Where the fields of fixed length end; 0 for an unknown type.
std::size_t tr_fields_end(tr_rec_type type);
bool tr_is_sound_head(const std::uint8_t* head);  // can a record begin like this?
// The head of a record that this process writes now, outside any transaction.
void tr_fill_head(std::uint8_t* head, tr_rec_type type, std::size_t length);
// Packs the parts of a key behind each other and returns the sum of their lengths.
int tr_put_keyparts(std::uint8_t* to, const is_key_desc& key);

// A record that a rollback inserted again under a new number; older log records name the old one.
struct tr_moved_record {
    int handle;
    std::int32_t logged;
    std::int32_t current;
};

enum {  // errors
    tr_bad_record = 119,
    tr_cannot_open = 120,
    tr_cannot_write = 121,
    tr_no_transaction = 122,
    tr_record_too_long = 132,
    tr_in_progress = 10006,
};

class shared_log;

// The control file that names a log, and its folder, as they were when it was read.
struct log_namer {
    std::string path;
    struct stat file {};
    struct stat folder {};
};

struct trans_def {
    std::string path;
    std::string directory;               // from which a relative path counts
    log_namer namer;                     // of a permanent one
    std::uint64_t last_offset = 0;       // of the open transaction's newest record
    std::int16_t last_length = 0;        // its length; 0: no transaction is open
    int fd = -1;                         // -1: closed
    std::shared_ptr<shared_log> shared;  // a permanent log; `fd` is its descriptor
    std::uint64_t temporary_size = 0;
    bool rolling_back = false;
    bool temporary = false;  // a private log, good for the transaction that is open
    std::int32_t serial = 0;
    std::vector<tr_moved_record> moved;
};
extern std::unique_ptr<trans_def> _trans_def;        // none: no log and no transaction
extern int trans_errno;                              // the system's reason for errors 120 and 121
extern std::chrono::milliseconds tr_full_disk_wait;  // for room in the log: a minute

std::unique_ptr<trans_def> new_trans_def(std::string_view path);
// Ends the definition in use; -1 when a transaction was open, which is reported.
int free_trans_def();
inline bool tr_permanent() {
    return _trans_def && !_trans_def->temporary;
}
inline bool tr_is_open() {
    return _trans_def && _trans_def->last_length != 0;
}

// All return 0, or -1 with `iserrno`; a failed write has rolled the transaction back. The records of changes
// are written by the calls of logged_changes.h.
int tr_fopen(int handle, std::string_view path, char file_type);
int tr_fclose(int handle, char file_type);
int tr_cindex(int handle, const is_key_desc& key);
int tr_dindex(int handle, const is_key_desc& key);
int tr_maprecno(int handle, std::int32_t old_number, std::int32_t new_number);

int tr_begin();
int tr_commit();
int tr_rollback();
int tr_abort();  // -1
int tr_log_open();
// Whether all who may write the control file, or exchange it, may write the open log, too.
bool tr_may_be_named_by(const log_namer& namer);
int tr_log_close();
bool tr_close_unused();  // gives up the descriptor of a temporary log between transactions
