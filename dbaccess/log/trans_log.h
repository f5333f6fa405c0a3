// The transaction log: the bytes of its records, which the utilities for roll-forward, mirroring and
// shipping read too, and the calls that append them and undo a transaction. How a permanent log is
// shared, and what its readers must do, stands in shared_log.h.
#pragma once

#include <sys/stat.h>

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "dbaccess/isam/isam.h"
#include "lib/records.h"

inline constexpr int tr_max_record = 4096;

// At the start of every record. The process id stands in two places, since it was once 16 bits wide.
struct tr_rec_head {
    static constexpr be16_at length{0};  // of the whole record
    static constexpr be16_at type{2};
    static constexpr be16_at pid{4};
    static constexpr be16_at uid{6};  // or no_user, for one above it
    static constexpr be32_at time{8};
    static constexpr byte_at by_recovery{12};  // 1 in an RW that is not the writer's own
    static constexpr byte_at notice{12};       // in a CP: see tr_notice
    static constexpr byte_at place_high{12};   // in changes of files without numbers: of 40 bits
    static constexpr byte_at zeros{12};        // in all others: see tr_note_zeros
    static constexpr be16_at pid_high{13};
    static constexpr byte_at previous_high{
        15};  // offset of the transaction's record before this one, 40 bits
    static constexpr be32_at previous{16};
    static constexpr be16_at previous_length{20};  // 0: not part of a transaction
    static constexpr int size = 22;
    static constexpr std::uint16_t no_user = 0xFFFF;
};
enum tr_notice : std::uint8_t {
    tr_says_nothing = 0,
    tr_makes_copies = 1,      // recovery, of deleted records of the transaction that begins at `previous`
    tr_changes_unlogged = 2,  // by its writer from here on, in the file whose path stands behind the head
    tr_end_was_lost = 3,      // of the log, here: files may have changes that nothing tells of
};
struct tr_file_record {  // opens and closes
    static constexpr be16_at handle{22};
    static constexpr int path = 24;  // ends in a zero byte
};
struct tr_path_record {
    static constexpr int path = 22;
};
// Behind the path where a file is made: what others may do with the new file. Older logs end before.
struct tr_new_file_mode {
    static constexpr be16_at mode{0};
    static constexpr int size = 2;
};
struct tr_build_record {  // the path follows the parts
    static constexpr be16_at mode{22};
    static constexpr be16_at record_length{24};
    static constexpr be16_at key_flags{26};
    static constexpr be16_at parts{28};
    static constexpr be16_at key_length{30};
    static constexpr int part = 32;
};
struct tr_index_record {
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
struct tr_image_record {
    static constexpr be16_at handle{22};
    // Of the record; its place in files without numbers, where a line ends. Older logs have 0 for each line.
    static constexpr be32_at number{24};
    static constexpr int image = 28;
};
struct tr_update_record {  // before and after image, or one of them
    static constexpr be16_at handle{22};
    static constexpr be32_at number{24};
    static constexpr be16_at image_length{28};
    static constexpr int image = 30;
};
// An update in a transaction has the record twice.
inline constexpr int tr_longest_updated = (tr_max_record - tr_update_record::image) / 2;
struct tr_map_record {  // the rest is reserved
    static constexpr be16_at handle{22};
    static constexpr be32_at old_number{24};
    static constexpr be32_at new_number{28};
    static constexpr int size = 54;
};

constexpr std::uint16_t tr_letters(char a, char b) {
    return static_cast<std::uint16_t>(a << 8 | b);
}
enum class tr_rec_type : std::uint16_t {
#define RECORD(name, a, b, ...) name = tr_letters(a, b),
#include "dbaccess/log/record_types.inc"
#undef RECORD
};

enum class tr_layout : std::uint8_t {
    none,
    head,
    file,
    path,
    build,
    index,
    image,
    one_image,
    two_images,
    map
};
// What a rollback does that finds a record in its transaction's chain: nothing, for most. `never`: it is bad.
enum class tr_chain : std::uint8_t { never, passed, undone, closes, ends };

struct tr_rec_rules {
    tr_layout layout = tr_layout::none;
    tr_chain chain = tr_chain::never;
};
constexpr tr_rec_rules tr_rules_of(tr_rec_type type) {
    switch (type) {
#define RECORD(name, a, b, layout, chain) \
    case tr_rec_type::name:               \
        return {tr_layout::layout, tr_chain::chain};
#include "dbaccess/log/record_types.inc"
#undef RECORD
    }
    return {};
}
// Where the fields of fixed length end; 0 for an unknown type.
constexpr std::size_t tr_fields_end(tr_rec_type type) {
    switch (tr_rules_of(type).layout) {
        case tr_layout::none: return 0;
        case tr_layout::head: return tr_rec_head::size;
        case tr_layout::file: return tr_file_record::path;
        case tr_layout::path: return tr_path_record::path;
        case tr_layout::build: return tr_build_record::part;
        case tr_layout::index: return tr_index_record::part;
        case tr_layout::image: return tr_image_record::image;
        case tr_layout::one_image:
        case tr_layout::two_images: return tr_update_record::image;
        case tr_layout::map: return tr_map_record::new_number.at + width_of(tr_map_record::new_number);
    }
    return 0;
}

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
bool tr_is_sound_head(const std::uint8_t* head);  // can a record begin like this?
// A power cut can leave zeros in place of a record's end. So each record notes in how many it ends by itself.
// Older logs have 0 there, and older programs pass over it. An RW or CP has no room for that: it gets a last
// byte that is none.
void tr_note_zeros(byte_span record);
// Whether this record, behind which the log has nothing but zeros, has lost its end to them.
bool tr_is_torn(const_bytes record, std::uint64_t offset);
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
    bool has_spared = false;  // see cisam_spare_one
    bool temporary = false;   // a private log, good for the transaction that is open
    std::int32_t serial = 0;
    std::vector<tr_moved_record> moved;
    std::vector<std::uint64_t> marks;  // of its records in a permanent log, oldest first: see rollback.cpp
    // The open files that a permanent log knows by their handles, and the type of each. Indexed files have
    // handles of their own.
    struct known_file {
        std::string path;
        char type;
    };
    std::map<std::pair<int, bool>, known_file> files;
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
int tr_cindex(int handle, const is_key_desc& key);  // nothing here calls this and the next two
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
