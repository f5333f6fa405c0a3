// What the files of the record layer share among each other.
#pragma once

#include <algorithm>
#include <vector>

#include "dbaccess/dbaccess.h"

// Reads whose record nobody wants.
std::uint8_t* scratch_record();

// The driver of the object's file type, which is decided at the first call. A letter without driver ends
// the program. Counts as a question: see plain_files.h.
io_driver file_type_driver(object_info& object);
io_mode obj_io_mode(const object_info& object);
std::string expanded_file_name(std::string_view stated);  // without a version
// The same for all objects on one file, whichever way their programs write its name.
std::string file_identity(const object_info& object);
// The file's name where it lies; notes in the object on which server that is.
std::string vername_server(object_info& object);
void rdbms_state(object_info& object);
// The keys that the indexed-file kit needs, made at the first call.
void need_keys(object_info& object);

bool is_local(const object_info& object);
int refuse_locked();                    // the end of a change while the database is locked or read-only
int check_folder(object_info& object);  // whether the one of an open file lets this program change it

// What an object remembers of the flags of its open.
inline constexpr std::uint32_t ob_manner_of_open = ob_exclusive | ob_read_only | ob_local | ob_temporary;
inline constexpr std::uint32_t kept_open_flags = ob_manner_of_open | ob_in_trans;

void restore_position(object_info& object);  // to the place that `save_place` has noted

// Opens the file when it is closed.
inline int need_open(object_info& object, std::uint32_t list = 0) {
    if (object.o_fd >= 0) {
        object.is_open = true;  // also where a transaction has kept a closed file
        if (object.away_on != 0) restore_position(object);
        return 0;
    }
    return open_file_ex(object, std::nullopt, object.o_flags & kept_open_flags, list, true) < 0 ? -1 : 0;
}

// Closes the file for other work. close_file leaves one of the open transaction open with its object; its
// changes can be taken back either way.
int leave_file(object_info& object, bool keep_position);
// The file as `lookup` has it open. Where it can't be opened, lookup ends the run, unless the caller has
// tried before.
int open_lookup(object_info& object);
bool close_lookup(object_info& object);  // false when it isn't open
void start_anew(
    object_info& object);  // reading on begins at the file's start, and loops have lost their place

// A driver call for the object's open file.
int object_io(object_info& object, io_op op, io_mode mode, std::uint8_t* record,
              std::span<const io_range> fields = {});
// The same again for as long as the record is locked and the user wants to wait.
int waiting_io(object_info& object, io_op op, io_mode mode, std::uint8_t* record,
               std::span<const io_range> fields = {});
void end_lock_wait();  // clears what lock_wait has shown

// The fields that a list names, none for 0. Statements run often, so each list is decoded once.
const field_choice& chosen_fields(object_info& object, std::uint32_t list);

// The current record as the program last read it: from then on in `known`. False when it never read it.
bool keep_known(object_info& object);
// Notes in the object where its file stands, and goes back there: at the current record, or beside the one
// that would be read next.
void save_place(object_info& object);
// What seeks a place of its own needs none to go back to.
inline void forget_saved_place(object_info& object) {
    if (object.o_fd < 0) object.rowid = {};
    object.away_on = 0;
}
// The same where the program has no record, but the file still stands where one was. False where it doesn't.
bool save_passed(object_info& object);
// The record at which the file stood is gone, or its key is another now: the file goes to where it was.
void stand_at_gone(object_info& object, bool forwards);
// Whether reading goes on from a record, be it gone.
bool stands_where_record_was(object_info& object);
// The noted record is not what it was: reading goes on behind it.
void pass_saved_record(object_info& object);
inline void forget_place(object_info& object) {
    object.place = object_info::at_record;
    object.known.clear();
    object.taken_numbers.clear();
}
// Of a record that has changed since the file came to it, `known` holds two copies: the one that the program
// has, and behind it the one with the keys at which it stood.
inline const std::uint8_t* record_at_place(const object_info& object,
                                           const std::vector<std::uint8_t>& known) {
    const auto size = static_cast<std::size_t>(object.layout.record_size);
    return known.data() + (known.size() > size ? size : 0);
}

// Reads the current record again as long as it is the one that the program knows: its number may have come
// back with another. The program goes on to know what it knew.
int reread_known(object_info& object, std::uint32_t options, std::uint8_t* record);
// The record that was read is none for the program: nobody shall wait for it.
int give_up_record(object_info& object, int error);
// Whether others can have changed the current record since it was read.
bool is_open_to_others(const object_info& object);

// Whether two records have the same value in key `number`.
bool same_key(const object_info& object, int number, const std::uint8_t* a, const std::uint8_t* b);
// A record's number can come back with another one. The first key tells, and where that takes equal values,
// also the first UNIQUE one.
bool is_same_record(const object_info& object, const std::uint8_t* a, const std::uint8_t* b);

// The object is about to change its file: it takes part in the transaction, unless the file doesn't.
void join_transaction(object_info& object);
// Whether ON has named them: they stay so with another file.
bool only_listed_take_part();
// It leaves its file to the transaction, which goes on to have a part there.
void note_left_part(const object_info& object);
// It ends. The running loops know its deleted records again when they are back.
void settle_deletions(bool undone);
// Whether locks are given back now: not inside a transaction that keeps them.
bool may_release(const object_info& object);
void release_previous_lock(object_info& object);

io_mode io_lock_mode(std::uint32_t options);
// Fields outside the list of the last keyed read can't be read on or updated: -1 and `err_not_selected`.
int check_fields(object_info& object, std::uint32_t list, bool for_update);
inline int check_selected(object_info& object, std::uint32_t list, bool for_update) {
    return object.selected ? check_fields(object, list, for_update) : 0;
}

// The object was used: its file is the last to be closed when descriptors run out.
inline void count_use(object_info& object, std::int32_t io_counters::*counter) {
    object.stamp = io_sequence++;
    ++(object.count.*counter);
    if (object.program->screen) ++(object.program->screen->*counter);
}
// A record was changed or read; what the screen shows may be out of date.
inline void note_change(object_info& object, std::uint32_t what) {
    object.o_flags |= object.o_flags & ob_any_change ? std::uint32_t{ob_moved} : what;
}
inline bool has_no_record(const object_info& object) {
    return (object.o_flags & ob_no_record) != 0;
}
