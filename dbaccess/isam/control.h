// The control file PATH.lok: what the processes that share an indexed file tell each other, mapped into all
// of them. It belongs to one boot of one machine and is made anew whenever nobody can vouch for it.
//
// Rules, on which everything else rests:
//  1. A process is known by its row, a number whose byte of the control file it keeps locked as long as it
//     lives, and by the row's generation. The lock belongs to its own open file description: nothing that
//     other code does with the files can drop it, and the system drops it whenever the process ends.
//  2. `owner` holds the identity of the one process that may change files, journals and lock table. Whoever
//     finds the identity of a dead process there takes its place.
//  3. A change is prepared as whole new pages in journal 1, where nobody looks. One store into `state` makes
//     it valid. From then on readers take these pages from the journal, and whoever owns the files finishes
//     the change, as often as needed. A second store ends that, once all stands in the files.
//  4. Index pages and records are written through a map where the file system allows that and room was set
//     aside for them: a process that dies halfway leaves half of them, which rule 3 mends. Everything else is
//     written with pwrite, which can report an error.
//  5. A change that cannot be written is taken back in the same way: journal 2, filled with the old pages,
//     becomes valid in place of journal 1.
//  6. Control files look like leftovers, and get deleted while they are in use. So whoever may change the
//     files also keeps a lock on the index file; who finds that held does not begin anew with another control
//     file. Machines that share a file system do not share memory: the second one is refused.
//  7. `state` is never the same twice. What a reader found between two equal looks at it belongs together.
//  8. Whoever may use the files can write anything here, at any moment. Numbers that lead somewhere are
//     loaded once and checked: at worst data is spoiled, but no process touches memory or files that it
//     shouldn't.
//  9. Of those who wait for the owner one is `next`. He lets a busy owner go on for a turn of a millisecond,
//     then takes his place, so that the files seldom change hands; he also looks whether the owner lives. The
//     others sleep in a line until his place is free: in a crowd they would keep all processors busy. The
//     place gives no right to anything. Whoever finds its holder dead, or sees others pass him by because he
//     was stopped, takes it.
// 10. One of a crowd comes to most pages only once or twice. He reads and writes them with calls of the
//     system, which cost less than a page's first use through a map.
// 11. Whoever may only read the files can keep shared locks on any byte of them and of the control file, so
//     that nobody gets a lock alone. Hence a shared lock proves nothing. Where one alone can't be had, the
//     byte is locked shared, and alone in the gate, PATH.lok.gate, which only those can open who may change
//     the files. It is made when it is needed, and removed by the next one who has the files to himself.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <vector>

#include "dbaccess/isam/format.h"
#include "dbaccess/isam/storage.h"

inline constexpr std::uint32_t journal_pages = 1000;  // both journals together
inline constexpr std::uint32_t max_rows = 4096;

struct journal_data {
    std::uint64_t data_at;  // where data_length bytes of the data image go in the data file
    std::uint32_t data_length;
    std::uint32_t pages;
    std::uint32_t page[journal_pages];
};

template <class number>
number load_once(const number& shared) {
    return __atomic_load_n(&shared, __ATOMIC_RELAXED);
}

inline std::uint32_t pages_of(const journal_data& journal) {
    return std::min(load_once(journal.pages), journal_pages);
}

// What taking changes back may need at worst. See undo_room.h.
struct undo_room {
    std::uint64_t key_pages = 0;  // if every entry that comes back splits all the nodes above it
    std::uint64_t inserts = 0;    // their numbers go back into the tree of free ones
    std::uint64_t deletes = 0;    // their numbers may be taken by then
};

inline constexpr std::uint32_t named_rows = 900;  // as many as have room on the first page

inline constexpr char control_mark[8] = "keys lk";

// Lives in memory shared by processes of one machine, so it is a plain structure of native numbers.
struct control_block {
    char mark[8];
    char boot[40];
    std::atomic<std::uint32_t> owner;  // identity, and the bit `has_waiters`
    std::uint32_t blocks;              // pages of the control file in use
    std::atomic<std::uint64_t> state;  // count * 4 + valid journal (0: none)
    std::uint64_t number;              // the change number in page 1 of the index file
    std::uint64_t index_reserved, data_reserved, control_reserved;  // bytes that surely can be written
    std::uint64_t lock_table;                                       // first block * 256 + log2 of its words
    std::uint32_t locks;                                            // words in use, at least
    std::uint32_t journal_slots;                                    // pages that the journals have room for
    std::uint32_t value_locks;        // those of the locks that are on key values, at least
    undo_room kept;                   // for all processes, at least
    std::atomic<std::uint32_t> next;  // identity of who waits for the owner, and the bit `has_waiters`
    std::uint64_t guarded;            // inode of the index file
    // Whose rows the first ones are, for who waits for their locks. Below 0: his row is locked in the gate.
    std::int32_t processes[named_rows];
    std::uint64_t born;  // when the index file was made, in nanoseconds; 0: unknown
};

// Blocks of the control file, in this order.
inline constexpr std::uint32_t rows_block = 1, journal_block = 5, slots_block = 7, data_block = 8;
static_assert(sizeof(journal_data) <= page_size && sizeof(control_block) <= page_size);
static_assert(std::atomic<std::uint64_t>::is_always_lock_free);

inline constexpr std::uint32_t has_waiters = 0x80000000;

struct shared_control {
    mapped_file file, gate;
    control_block* block = nullptr;
    std::uint32_t me = 0;           // this process: row * 2^19 + generation
    std::uint32_t data_blocks = 0;  // size of one data image
    std::uint32_t first_slots = 0;  // enough for nearly every change
    std::uint64_t left = 0;         // the state in which this process left the files last
    std::chrono::steady_clock::time_point turn_began = {};
    int guest_changes = 0;                                    // so many are made without maps: rule 10
    std::uint64_t stale = ~std::uint64_t{0};                  // a state whose journal must not be trusted
    std::chrono::steady_clock::time_point ending_since = {};  // as `control_go_on` has seen it

    // Blocks up to the data images, which every control file in use has, and others after `holds`.
    std::uint8_t* at(std::uint32_t number) const { return file.bytes + std::size_t{number} * page_size; }
    bool holds(std::uint32_t number, std::size_t count = 1) {
        return covers(file, (std::size_t{number} + count) * page_size);
    }
    std::uint32_t* rows() const { return reinterpret_cast<std::uint32_t*>(at(rows_block)); }
    journal_data* journal(int which) const {
        return reinterpret_cast<journal_data*>(at(journal_block + static_cast<std::uint32_t>(which) - 1));
    }
    std::uint32_t* slots() const { return reinterpret_cast<std::uint32_t*>(at(slots_block)); }
    std::uint32_t journal_slots() const { return std::min(load_once(block->journal_slots), journal_pages); }
    // Journal 1 uses the slots from the first on, journal 2 from the last on down.
    std::uint8_t* page_image(int which, std::uint32_t slot) {
        const std::uint32_t place = which == 1 ? slot : journal_slots() - 1 - slot;
        const std::uint32_t number = load_once(slots()[place % (page_size / sizeof place)]);
        return holds(number) ? at(number) : nowhere();
    }
    std::uint8_t* data_image(int which) const {
        return at(data_block + (static_cast<std::uint32_t>(which) - 1) * data_blocks);
    }
    static std::uint8_t* nowhere();  // a page for what leads to none
};

// Bytes of the control file that processes lock; they lie far behind its end.
enum class control_byte : std::int64_t {
    setup = 1,    // while a process comes, goes through a repair, builds or erases
    writers = 2,  // shared: has the file open; alone: nobody else has
    readers = 3,  // the same for processes that may only read the control file
    rows = 0x1000
};
enum class byte_mode { free, shared, alone };

// False when another process's lock is in the way.
bool lock_byte(const mapped_file& file, control_byte byte, byte_mode mode, std::uint32_t row = 0);
inline bool lock_byte(shared_control& control, control_byte byte, byte_mode mode, std::uint32_t row = 0) {
    return lock_byte(control.file, byte, mode, row);
}
// Does another process's lock keep this one from locking it so?
bool byte_is_taken(const mapped_file& file, control_byte byte, std::uint32_t row = 0,
                   byte_mode mode = byte_mode::alone);
inline bool byte_is_taken(shared_control& control, control_byte byte, std::uint32_t row = 0,
                          byte_mode mode = byte_mode::alone) {
    return byte_is_taken(control.file, byte, row, mode);
}
// Has another process locked any byte for itself alone? Only who may write the file can.
bool is_kept_alone(const mapped_file& file);
// The byte `writers` of the index file itself. False when another process has it, with whichever control
// file, for so many milliseconds.
inline constexpr int index_patience = 500;
bool lock_index(const mapped_file& index, byte_mode mode, int patience = index_patience);
// The same for who can't write the control file, or has none: keeps out whoever would change the files. False
// when somebody may be at it.
bool keep_unchanged(const mapped_file& index);
bool is_used_for_changes(const mapped_file& index);  // by another process, with whichever control file
// The process whose lock keeps this one from coming to the file, where the system tells; else 0.
std::int32_t process_in_the_way(const mapped_file& file);
// Waits until `take` gives true, as long as those who come make progress.
bool wait_with_progress(const shared_control& control, const std::function<bool()>& take);
bool wait_for_setup(shared_control& control, byte_mode mode);

// See rule 11. `guarded` is the index file.
inline constexpr char gate_ending[] = ".gate";
extern int gate_patience;  // milliseconds for readers to leave `setup`, which they need while they come
// Takes `setup` alone. Where readers have kept it for so many milliseconds, who comes for changes takes it in
// the gate.
bool wait_for_setup_or_gate(shared_control& control, mapped_file& guarded, int patience, bool for_changes);
// Under it: comes in beside other writers, or as the first. False when somebody has the files for himself.
bool join_writers(shared_control& control, bool exclusive, bool& first);
// Who may only read the guarded file can keep the byte `writers` shared, too. So whoever may change it also
// locks there the byte of his row, for himself alone, which others can't; or in the gate, where readers keep
// that byte as well.
void show_use(shared_control& control, mapped_file& guarded);
// There another byte tells by which control file. Do others use it by this very one?
void show_control(const shared_control& control, const mapped_file& guarded);
bool is_used_with(const shared_control& control, const mapped_file& guarded);
// Is the first one also the first with another control file, which was perhaps deleted? See rule 6.
bool is_first_at(const shared_control& control, const mapped_file& guarded, int patience = index_patience);
void leave_setup(shared_control& control);
bool others_change_files(const shared_control& control);  // asked under `setup`
bool claim_row_in_gate(shared_control& control, mapped_file& guarded, std::uint32_t& row);
bool has_row_in_gate(const shared_control& control, std::uint32_t row);
// Gates look like leftovers, too. Was one deleted under a process that is known by it? Then nobody may come
// in.
bool gate_is_lost(const shared_control& control);
void leave_gate(shared_control& control);           // when the file is closed
void remove_gate(const std::string& control_name);  // by who has the files to himself

// Opens the control file of the file `guarded`, or makes it. Whoever may use that file may use this one.
int control_open(shared_control& control, const std::string& name, mapped_file& guarded);
int control_open_gate(shared_control& control, mapped_file& guarded);
bool clear_wrong_gate(const std::string& name);  // which shuts out somebody who may change the guarded file
// Whoever may rename files in the folder can give a control file's name to another user's private one, or to
// one of his own, to read there what is changed in `guarded`. So what isn't known as one, or belongs to
// somebody who may not change that file, or can be open to people who have no right to that while nobody else
// changes it, loses the name, unread and unwritten, and the caller begins anew; and one that is opened to
// more users is emptied first but for `state`, unless what it holds surely belongs to `guarded`. Both only
// under the byte `setup`, the second without other writers.
int control_refuse_stranger(shared_control& control, mapped_file& guarded, bool& refused);
void control_share_rights(shared_control& control, mapped_file& guarded, bool keeps_content);

// He can also put another user's private records under an index file of his own, which would get their keys,
// or one part that is open to him beside a private other one. Two files whose owners could not read both
// never meet, nor do two of which one is closed to others, where these could have put the other one there;
// and an index is made anew only where nobody can read it who can't read the records.
bool parts_may_meet(mapped_file& index, mapped_file& data);
bool index_has_no_other_readers(mapped_file& index, mapped_file& data);

void control_stamp(shared_control& control);  // as a file of this boot, without an owner
void control_format(shared_control& control);
void control_plan(shared_control& control, int record_length, std::size_t keys);
std::size_t control_first_size(const shared_control& control);  // in bytes, as planned
std::size_t control_least_size(const shared_control& control);  // one that is smaller was never in use
int control_add_blocks(shared_control& control, std::uint32_t count, std::uint32_t& first);
int control_add_journal_slots(shared_control& control);
bool control_is_of_this_boot(const shared_control& control);
bool control_is_of_another_machine(const shared_control& control);           // once it is known to be in use
std::vector<std::int32_t> control_processes(const shared_control& control);  // of this boot, from the file
void control_show_progress(shared_control& control);                         // to those who wait for `setup`

// The same for work that goes through a whole file, however long somebody has made that. A program that is to
// end soon gives it up, and `work_given_up` is thrown.
struct work_given_up {};
void control_go_on(shared_control& control);

bool control_claim_row(shared_control& control, mapped_file* guarded = nullptr);  // with it, by rule 11
std::uint32_t control_row(const shared_control& control);                         // the lowest that was free
void control_drop_locks(shared_control& control);  // all of this process, without the right to change
bool control_lives(shared_control& control, std::uint32_t identity);
std::int32_t control_process(const shared_control& control, std::uint32_t identity);  // 0: unknown

// The right to change the files. False after `control_patience` seconds without any progress: the owner was
// stopped, and waiting for it could take for ever.
bool control_own(shared_control& control);
void control_disown(shared_control& control);
extern double control_patience;
