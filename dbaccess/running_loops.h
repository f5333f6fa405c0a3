// EXTRACT and SELECT loops whose bodies use the object that they read.
//
// 1. A loop goes on behind the record that it read last, whatever other loops, INSERTs, failed reads and
//    closed files have done with the object in between. The record itself may be gone by then, or have
//    another key.
// 2. Only a GET or POSITION of the program moves a loop. One that leads to the loop's own record is no move.
// 3. A SELECT can't be moved, and an INSERT moves it: it ends with an error, since its plan decides about
//    what would come.
// 4. Nothing is looked up before the loop reads on: what another loop has left current stays current.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <ranges>
#include <string>
#include <utility>
#include <vector>

#include "dbaccess/object_info.h"
#include "dbaccess/record_numbers.h"
#include "lib/bytes.h"

struct running_loop {
    enum place_t {
        here,   // the object stands where the loop has left it
        moved,  // the program has taken it to another place
        left,   // something else has used it: the loop goes back to the place noted below
        lost,   // its file was closed for good
    };
    place_t place = here;
    std::int32_t selection = 0;            // of a SELECT, as in object_info
    std::int16_t index = 0;                // that the loop reads along; 0: the file has none
    const std::uint8_t* record = nullptr;  // as the loop read it last
    row_id rowid{};                        // its identifier
    row_id shown{};                        // of the one that the program sees: the loop may have read ahead
    std::optional<std::size_t> renamed{};  // a digest of its first key, when the program has changed that
    running_loop* outer = nullptr;         // over the same object

    // Records that the loop passes over: those that its body has inserted, and those that a SELECT has met
    // before they got another key. A number can come back with another record, so each has a digest of its
    // first key.
    std::map<row_id, std::size_t> done;
    // The records that a SELECT has brought, and their file. Each comes once, wherever it is moved.
    record_numbers brought;
    bool brings = false;  // records: their file is known, and the loop is in the list of those that do
    std::array<std::uint64_t, 2> brought_from{};
    running_loop* next_bringing = nullptr;
    // Of that file, what the program has done to records since the loop has read them, through whichever
    // object: it has changed them, given them another first key, or deleted them, perhaps for a new one with
    // their number. Any may have changed behind a roll-back and until the loop reads on.
    bool any_noted = false;  // of all this
    record_numbers changed, renamed_records, gone;
    bool any_changed = false;
    // Those that the loop has read and may meet again. Of the fields that may decide which rows come, what
    // the program has changed there since is kept as the loop has met it: by the record and its offset.
    record_numbers met;
    std::vector<io_range> deciding;
    std::map<std::pair<std::uint32_t, std::uint16_t>, std::string> as_met;
    // What the open transaction has taken out of these sets by deleting it, or put into `gone`, and the
    // numbers of its new records.
    struct changed_record {
        row_id rowid;
        enum { inserted, was_brought, was_done, was_there } how;
        std::size_t digest = 0;  // in `done`
    };
    std::vector<changed_record> changed_records;
    // The body has deleted the record read last. What takes its place in the index, from whoever, isn't
    // behind it: a body that replaces records would meet its own without end. Once the loop was moved, what
    // lies ahead of its new place comes.
    bool deleted = false;
    std::size_t deleted_key = 0;  // a digest of its value in that index

    std::optional<object_info::way_t> way;  // while the object goes another one

    // As in object_info.
    row_id noted_rowid{};
    std::vector<std::uint8_t> noted_record;
    object_info::place_t noted_place = object_info::at_record;
    sought_place noted_sought;
    // A file in memory keeps equal keys in the order of their arrival, which no search finds again. There a
    // handle of the loop's own stands at that place; -1: none.
    int kept = -1;
};

// In a set of numbers. A file without keys begins at 0.
inline std::uint32_t place_number(const row_id& rowid) {
    return get_be32(rowid.data()) + 1;
}

void begin_loop(object_info& object, running_loop& loop);
void end_loop(object_info& object, running_loop& loop);

// The object has read a record: where another one had its number in a row, that row is gone.
void forget_replaced_rows(const object_info& object, running_loop* loops, const std::uint8_t* record);

void forget_changes(running_loop& loop);  // of the record that it has read just now
inline void note_loop_read(const object_info& object, running_loop& loop, const std::uint8_t* record) {
    if (loop.outer) forget_replaced_rows(object, loop.outer, record);
    loop.place = running_loop::here;
    loop.deleted = false;
    loop.renamed.reset();
    loop.record = record;
    loop.rowid = object.rowid;
    if (loop.any_noted) forget_changes(loop);
}
// Whether the object stands on the record that the program sees.
bool stands_on_row(const object_info& object, const running_loop& loop);
// Before a section, which has the row in its fields again: if the one before it has left the object on
// another record, there is no current one, since an UPDATE or a DELETE would meet that.
void leave_other_record(object_info& object);
void note_done(const object_info& object, running_loop& loop, const std::uint8_t* record);
bool is_among_done(const object_info& object, const running_loop& loop, const std::uint8_t* record);
inline bool is_done(const object_info& object, const running_loop& loop, const std::uint8_t* record) {
    return (loop.deleted || !loop.done.empty()) && is_among_done(object, loop, record);
}
void begin_bringing(const object_info& object, running_loop& loop);
// A SELECT is about to bring the record read last. False when it has done so before.
inline bool note_brought(const object_info& object, running_loop& loop) {
    if (!loop.brings) begin_bringing(object, loop);
    const bool has_numbers = object.state == 'M' || (object.state == 'I' && !(object.o_flags & ob_all_keys));
    return !has_numbers || add_number(loop.brought, get_be32(loop.rowid.data()));
}
// The loop has read a record that it may meet again.
inline void note_met(const object_info& object, running_loop& loop) {
    if (!loop.brings) begin_bringing(object, loop);
    add_number(loop.met, place_number(loop.rowid));
}
inline auto values_as_met(const running_loop& loop, std::uint32_t number) {
    return std::ranges::subrange(loop.as_met.lower_bound({number, 0}),
                                 loop.as_met.lower_bound({number + 1, 0}));
}
inline bool is_changed(const running_loop& loop, const row_id& rowid) {
    const std::uint32_t number = place_number(rowid);
    return loop.any_changed || has_number(loop.changed, number) || !values_as_met(loop, number).empty();
}
// Whether this record, which has the number of the one that the loop has read last, is that one.
bool is_record_read(const object_info& object, const running_loop& loop, const std::uint8_t* record);
// The object is about to write these fields of its current record: loops that have read it show what is
// stored by then.
void note_coming_change(object_info& object, const std::uint8_t* record, std::uint32_t list);
// The object has inserted or deleted its current record: the number doesn't stand for one that a loop has
// brought, whichever object that reads.
void note_other_record(const object_info& object, bool is_new);
// Before the loop reads on. False when it can't, with `iserrno`.
bool return_to_loop(object_info& object, running_loop& loop);
// The loop will go on behind a record that it has read before.
void set_loop_back(object_info& object, running_loop& loop, const row_id& rowid, const std::uint8_t* record);

// A file in memory keeps equal keys in the order of their arrival: a handle of its own notes the place, by
// key `index`, or by the object's for 0. -1 for other files.
int copy_memory_place(const object_info& object, int index);
void close_memory(const object_info& object, int& handle);

// Before anything uses the object.
void leave_loop(object_info& object);
void give_up_kept_places(object_info& object);  // before its file is closed, which will open again
// The program went to another record with it, or to a place on an index. `in_part`: it has only read some of
// the fields.
void note_program_move(object_info& object, bool in_part = false);
// After a change by the program.
void note_loop_insert(object_info& object, bool done);
void note_loop_update(object_info& object, const std::uint8_t* record);
void note_loop_delete(object_info& object);
void lose_loops(object_info& object);  // its file is closed for good

// The loops of programs that wait for another one in this process. Their files are closed, and it may remove
// them or make them anew.
class waiting_loops {
  public:
    waiting_loops();
    ~waiting_loops();
    waiting_loops(const waiting_loops&) = delete;
    waiting_loops& operator=(const waiting_loops&) = delete;

  private:
    std::size_t before;
};
void lose_waiting_loops(const std::string& file);  // by its `file_identity`
