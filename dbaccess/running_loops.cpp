/*
 * Lets a loop over an object's records go on at its own place although nested loops and the
 * program itself use the same object meanwhile. Loops over one object are chained through `outer`,
 * innermost first, and `place` tells whether the object is with the loop, the place has been noted
 * for later, the program has moved, or the loop can't go on. `leave_loop` and `note_program_move`
 * note places, and `return_to_loop` goes back to them. A second chain, `bringing`, collects
 * changes for loops that read the same file, through whatever object these are made.
 */
#include "dbaccess/running_loops.h"

#include <functional>
#include <span>
#include <string_view>
#include <tuple>
#include <utility>

#include "dbaccess/drivers/memory_files.h"
#include "dbaccess/layouts.h"
#include "dbaccess/passed_records.h"
#include "dbaccess/record_layer.h"
#include "lib/scoped_value.h"

// The loop that was innermost until now is left first, because `leave_loop` works on
// `object.loop`. After the exchange that would be the new loop, which has no record, and nothing
// would be noted.
void begin_loop(object_info& object, running_loop& loop) {
    leave_loop(object);
    loop.place = running_loop::here;
    loop.record = nullptr;
    loop.shown = {};
    loop.done.clear();
    loop.brought.clear();
    loop.changed_records.clear();
    loop.deleted = loop.any_noted = loop.any_changed = false;
    for (record_numbers* const numbers : {&loop.changed, &loop.renamed_records, &loop.gone, &loop.met})
        numbers->clear();
    loop.deciding.clear();
    loop.as_met.clear();
    loop.outer = std::exchange(object.loop, &loop);
    // The outer loop gets this back in `return_to_loop`. If it has already put one aside, that one
    // is kept.
    if (loop.outer && !loop.outer->way) loop.outer->way = std::exchange(object.way, {});
    loop.way.reset();
}

// --- places in files in memory

void close_memory(const object_info& object, int& handle) {
    // A negative handle means none. The exchange below leaves -1 behind, so closing twice does
    // nothing.
    if (handle < 0) return;
    const scoped_value owner(db_current, object.program);
    io_memfile({.op = io_op::close, .handle = std::exchange(handle, -1)});
}

static std::uint64_t memory_identity(const object_info& object) {
    const scoped_value owner(db_current, object.program);
    return mem_identity(object.o_fd);
}

// The new handle belongs to the caller, who closes it with `close_memory`.
int copy_memory_place(const object_info& object, int index) {
    if (object.state != 'M' || object.o_fd < 0) return -1;
    const scoped_value owner(db_current, object.program);
    return mem_copy_handle(object.o_fd, index);
}

// The old handle is closed first, as the assignment would lose it. For files that aren't in memory
// `kept` is -1, and the noted row has to do.
static void keep_place(const object_info& object, running_loop& loop) {
    close_memory(object, loop.kept);
    loop.kept = copy_memory_place(object, loop.index);
}

// The object goes on with the loop's handle.
static void take_kept_place(object_info& object, running_loop& loop) {
    // The object's former handle is overwritten here, so the caller must have closed it or put it
    // aside.
    object.o_fd = std::exchange(loop.kept, -1);
    object.place = object_info::at_record;
    object.known.clear();
    object.rowid = {};
    // Set before the row is asked for and cleared only on success: otherwise the object goes on
    // without a current record.
    object.o_flags |= ob_no_record;
    if (object_io(object, io_op::get_rowid, 0, scratch_record()) != 0) return;
    object.rowid = isrowid;
    object.o_flags &= ~ob_no_record;
}

static void note_saved_place(object_info& object, running_loop& loop) {
    if (object.o_fd >= 0) save_place(object);
    loop.noted_rowid = object.rowid;
    loop.noted_record = object.known;
    loop.noted_place = object.place;
    if (object.place == object_info::sought) loop.noted_sought = object.last_sought;
}

// Turns kept handles into noted places. The object serves as the tool: it takes each handle in
// turn, reads the row there and has the handle closed. Its own state waits in `own` and is put
// back at the end.
void give_up_kept_places(object_info& object) {
    if (object.state != 'M') return;
    const auto own =
        std::tuple(object.o_fd, object.o_index, object.o_flags, object.rowid, object.known, object.place);
    for (running_loop* loop = object.loop; loop; loop = loop->outer) {
        if (loop->kept < 0) continue;
        // A sought place has been noted with what was sought. `take_kept_place` would make it the
        // place of a record, so the handle is just closed.
        if (loop->noted_place == object_info::sought) {
            close_memory(object, loop->kept);
            continue;
        }
        object.o_index = loop->index;
        take_kept_place(object, *loop);
        note_saved_place(object, *loop);
        close_memory(object, object.o_fd);
    }
    std::tie(object.o_fd, object.o_index, object.o_flags, object.rowid, object.known, object.place) = own;
}

// --- loops

static running_loop* bringing = nullptr;  // also those of programs that wait

// `next` chooses the chain, `outer` or `next_bringing`. Walking along the links themselves spares
// a special case for the first loop; one that isn't in the chain changes nothing.
static void take_out(running_loop*& first, running_loop* running_loop::*next, const running_loop& loop) {
    for (running_loop** link = &first; *link; link = &((*link)->*next))
        if (*link == &loop) return void(*link = loop.*next);
}

// Drops the list of changes or, when they are undone, takes them back, the last one first. Say row
// 7 was brought and deleted, and its number went to a new record: the list has `was_brought`, then
// `inserted`. Backwards, 7 is removed and then added, so it counts as brought again; forwards it
// would be missing.
static void settle_deletions(running_loop& loop, bool undone) {
    loop.any_changed |= undone;
    loop.any_noted |= undone;
    const auto records = std::exchange(loop.changed_records, {});
    for (auto record = records.rbegin(); undone && record != records.rend(); ++record) {
        // `brought` goes by `record_number`, but `gone` by `place_number`, as in
        // `note_other_record`.
        const std::uint32_t number = record_number(record->rowid);
        switch (record->how) {
            case running_loop::changed_record::inserted: remove_number(loop.brought, number); break;
            case running_loop::changed_record::was_brought: add_number(loop.brought, number); break;
            case running_loop::changed_record::was_done: loop.done[record->rowid] = record->digest; break;
            case running_loop::changed_record::was_there:
                remove_number(loop.gone, place_number(record->rowid));
                break;
        }
    }
}

void settle_deletions(bool undone) {
    // A loop can be in both chains and is then settled twice. The second time finds
    // `changed_records` empty and only sets the same flags again.
    for (running_loop* loop = bringing; loop; loop = loop->next_bringing) settle_deletions(*loop, undone);
    for (db_program* program : db_programs)
        for (auto& object : program->objects)
            for (running_loop* loop = object.loop; loop; loop = loop->outer) settle_deletions(*loop, undone);
}

// Has to come before the loop's storage ends, as the chains hold plain pointers to it. The loop
// needn't be the innermost one.
void end_loop(object_info& object, running_loop& loop) {
    close_memory(object, loop.kept);
    take_out(object.loop, &running_loop::outer, loop);
    if (loop.brings) take_out(bringing, &running_loop::next_bringing, loop);
    loop.brings = false;
}

// The order of the parts counts: with hashes a and b the digest is a * 31 + b.
static std::size_t digest_of_key(const is_key_desc& key, const std::uint8_t* record) {
    std::size_t digest = 0;
    for (const is_key_part& part : std::span(key.part).first(key.parts)) {
        const std::string_view value(reinterpret_cast<const char*>(record) + part.start, part.length);
        digest = digest * 31 + std::hash<std::string_view>()(value);
    }
    return digest;
}

// The first key stands for the record's identity. Without keys the digest is 0, and the row id
// alone tells records apart.
static std::size_t digest_of_identity(const object_info& object, const std::uint8_t* record) {
    return object.keys.empty() ? 0 : digest_of_key(object.keys.front(), record);
}

void note_done(const object_info& object, running_loop& loop, const std::uint8_t* record) {
    loop.done[object.rowid] = digest_of_identity(object, record);
}

// The key that a loop reads along; none in a file without keys.
static const is_key_desc* key_of(const object_info& object, const running_loop& loop) {
    // Indexes count from 1: index 2 reads along `keys[1]`, while 0 or a number beyond the last key
    // gives null.
    const auto number = static_cast<std::size_t>(loop.index);
    return number >= 1 && number <= object.keys.size() ? &object.keys[number - 1] : nullptr;
}

// Whether the record has come to where the loop's deleted one was. Under a unique key the same key
// value is enough, whatever its row id. With duplicates, or without a key, the row id must be the
// same, too.
static bool took_deleted_place(const object_info& object, const running_loop& loop,
                               const std::uint8_t* record) {
    const is_key_desc* const key = key_of(object, loop);
    if (key && digest_of_key(*key, record) != loop.deleted_key) return false;
    if (key && !(key->flags & ISDUPS)) return true;
    return object.state != 'M' && object.rowid == loop.rowid;  // there, new records come behind equal ones
}

// Row id and digest must both agree. If row 7 was done with one key and a record with another key
// gets that number later, the digests differ and the new record is still read.
bool is_among_done(const object_info& object, const running_loop& loop, const std::uint8_t* record) {
    if (loop.deleted && took_deleted_place(object, loop, record)) return true;
    const auto known = loop.done.find(object.rowid);
    return known != loop.done.end() && known->second == digest_of_identity(object, record);
}

// The bytes are copied only in states `I` and `M`; otherwise `noted_record` becomes empty and the
// row id alone marks the place.
static void note_place(const object_info& object, running_loop& loop, const row_id& rowid,
                       const std::uint8_t* record) {
    const bool keyed = object.state == 'I' || object.state == 'M';
    loop.noted_rowid = rowid;
    loop.noted_record.assign(record, record + (keyed ? object.layout.record_size : 0));
    loop.noted_place = object_info::at_record;
    loop.place = running_loop::left;
}

static void note_own_place(const object_info& object, running_loop& loop) {
    note_place(object, loop, loop.rowid, loop.record);
}

// `loop.record` keeps the pointer, not a copy, so the bytes must outlast their use by the loop.
// The object isn't moved yet: `return_to_loop` does that.
void set_loop_back(object_info& object, running_loop& loop, const row_id& rowid, const std::uint8_t* record) {
    loop.rowid = rowid;
    loop.record = record;
    note_own_place(object, loop);
}

// Nothing is noted before the loop's first record, and a place that is already `left` stays as it
// is. A loop that was `moved` is noted again only without a selection, and then at the object's
// present place instead of its own record.
void leave_loop(object_info& object) {
    running_loop* const loop = object.loop;
    if (!loop || !loop->record) return;
    const bool is_here = loop->place == running_loop::here;
    if (!is_here && (loop->place != running_loop::moved || loop->selection != 0)) return;
    keep_place(object, *loop);
    if (is_here) return note_own_place(object, *loop);
    note_saved_place(object, *loop);
    loop->place = running_loop::left;
}

bool stands_on_row(const object_info& object, const running_loop& loop) {
    return !has_no_record(object) && !rowid_is_null(object.rowid) && object.rowid == loop.shown;
}

void leave_other_record(object_info& object) {
    const running_loop* const loop = object.loop;
    if (!loop || loop->place == running_loop::here || has_no_record(object)) return;
    if (object.rowid != loop->shown) object.o_flags |= ob_extracted;
}

// Whether the row still holds the record that the loop read. `gone` comes first, since another
// record there may have the same key. A number in `renamed_records` had its first key changed by
// an update and is still the same record. Otherwise the first key decides, by the digest from
// `note_loop_update` if there is one.
bool is_record_read(const object_info& object, const running_loop& loop, const std::uint8_t* record) {
    const std::uint32_t number = place_number(loop.rowid);
    if (has_number(loop.gone, number)) return false;
    if (has_number(loop.renamed_records, number)) return true;
    return loop.renamed ? *loop.renamed == digest_of_identity(object, record)
                        : same_key(object, 1, loop.record, record);
}

// With `shown` empty, `stands_on_row` is false, so a record that took over the number isn't
// mistaken for the loop's row.
void forget_replaced_rows(const object_info& object, running_loop* loops, const std::uint8_t* record) {
    for (running_loop* loop = loops; loop; loop = loop->outer) {
        if (loop->shown != object.rowid || loop->rowid != object.rowid || !loop->record) continue;
        if (!is_record_read(object, *loop, record)) loop->shown = {};
    }
}

// Back on the row that the loop shows, the loop's own place is noted. On another record, a loop
// without a selection takes over the program's place, while one with a selection is just marked as
// `moved`.
void note_program_move(object_info& object, bool in_part) {
    running_loop* const loop = object.loop;
    if (!loop || !loop->record) return;
    if (!in_part && !has_no_record(object)) forget_replaced_rows(object, loop, object.record());
    if (stands_on_row(object, *loop)) {
        // `return_to_loop` prefers a kept handle to the noted row, so one that stands elsewhere
        // has to go.
        if (loop->noted_rowid != loop->rowid) close_memory(object, loop->kept);
        note_own_place(object, *loop);
        return;
    }
    loop->way.reset();
    const bool on_record = !has_no_record(object);
    if (!on_record && loop->selection == 0 && object.o_index != loop->index)
        return;  // a place on another index says nothing
    loop->place = running_loop::moved;
    loop->deleted = false;
    if (!on_record || loop->selection != 0) return;
    const bool is_known = in_part && keep_known(object);
    keep_place(object, *loop);
    note_place(object, *loop, object.rowid, is_known ? object.known.data() : object.record());
}

// The new record counts as done in each loop over the object, so that they don't take it for one
// of those still to come.
void note_loop_insert(object_info& object, bool done) {
    if (object.loop && object.loop->selection != 0) object.loop->place = running_loop::moved;
    for (running_loop* loop = object.loop; loop && done; loop = loop->outer)
        note_done(object, *loop, object.record());
}

// Once a record has another key, using it again leads to its new place. Indexed files stay at the old one
// until then.
void note_loop_update(object_info& object, const std::uint8_t* record) {
    running_loop* const innermost = object.loop;
    if (!innermost || !innermost->record) return;
    if (object.state != 'I' && !same_key(object, innermost->index, innermost->record, record))
        leave_loop(object);
    for (running_loop* loop = innermost; loop; loop = loop->outer) {
        // With the old digest `is_among_done` would no longer know the record once its first key
        // has changed, and the loop would take it again.
        if (loop->done.contains(object.rowid)) note_done(object, *loop, record);
        if (loop->record && loop->rowid == object.rowid && !same_key(object, 1, loop->record, record))
            loop->renamed = digest_of_identity(object, record);
    }
}

void note_loop_delete(object_info& object) {
    for (running_loop* loop = object.loop; loop; loop = loop->outer) {
        if (const auto done = loop->done.find(object.rowid); done != loop->done.end()) {
            // The deletion may still be undone; `settle_deletions` then puts the digest back.
            if (object.o_flags & ob_in_trans)
                loop->changed_records.push_back(
                    {object.rowid, running_loop::changed_record::was_done, done->second});
            loop->done.erase(done);
        }
        if (loop->shown == object.rowid) loop->shown = {};  // another record may get the number
        if (loop->rowid != object.rowid || !loop->record) continue;
        loop->deleted = true;
        const is_key_desc* const key = key_of(object, *loop);
        loop->deleted_key = key ? digest_of_key(*key, loop->record) : 0;
    }
}

// From now on `return_to_loop` fails for these loops with `err_current_changed`.
void lose_loops(object_info& object) {
    for (running_loop* loop = object.loop; loop; loop = loop->outer) {
        if (!loop->record) continue;  // it opens the file to begin
        loop->place = running_loop::lost;
        close_memory(object, loop->kept);
    }
}

namespace {

struct waiting_loop {
    std::string file;
    object_info* object;
};

}  // namespace

// Used as a stack: each `waiting_loops` adds entries at the end and cuts them off again, so they
// must be destroyed in reverse order. The objects pointed to must stay where they are until then.
static std::vector<waiting_loop> waiting;

waiting_loops::waiting_loops() : before(waiting.size()) {
    for (db_program* program : db_programs)
        for (auto& object : program->objects)
            if (object.loop && object.state != 'M') waiting.push_back({file_identity(object), &object});
}

waiting_loops::~waiting_loops() {
    waiting.erase(waiting.begin() + static_cast<std::ptrdiff_t>(before), waiting.end());
}

// Compares with the file's identity at the time when the entry was made, not with the present one.
void lose_waiting_loops(const std::string& file) {
    for (const waiting_loop& each : waiting)
        if (each.file == file) lose_loops(*each.object);
}

[[gnu::noinline]] static std::uint64_t digest_of_name(const object_info& object) {
    return std::hash<std::string>()(file_identity(object));
}

// Two loops read the same file when both numbers agree. For files in memory and local indexed ones
// the object must be open, as its handle is asked; the others go by a digest of their name.
static std::array<std::uint64_t, 2> file_of(const object_info& object) {
    if (object.state == 'M') return {0, memory_identity(object)};
    if (object.state == 'I' && is_local(object)) return isidentity(object.o_fd);
    return {0, digest_of_name(object)};
}

// Calling this twice in a row for one loop would link it to itself, and a walk along the chain
// would not end.
void begin_bringing(const object_info& object, running_loop& loop) {
    loop.brings = true;
    loop.brought_from = file_of(object);
    loop.next_bringing = std::exchange(bringing, &loop);
}

// Takes out only the loop's present row. Notes on other rows stay.
void forget_changes(running_loop& loop) {
    loop.any_changed = false;
    const std::uint32_t number = place_number(loop.rowid);
    for (record_numbers* const numbers : {&loop.changed, &loop.renamed_records, &loop.gone})
        if (!numbers->empty()) remove_number(*numbers, number);
}

static void keep_as_met(running_loop& loop, std::uint32_t number, const std::uint8_t* before,
                        const std::uint8_t* written) {
    for (const io_range& range : loop.deciding)
        if (std::memcmp(before + range.offset, written + range.offset, range.length) != 0)
            loop.as_met.try_emplace({number, range.offset}, before + range.offset,
                                    before + range.offset + range.length);
}

// The record that the object is about to change, as the loop over it has read that: a file server needn't be
// asked. Null when that may be another one by now, or only a part.
static const std::uint8_t* read_by_own_loop(const object_info& object) {
    const running_loop* const loop = object.loop;
    const bool is_there =
        loop && loop->record && loop->place == running_loop::here && loop->rowid == object.rowid;
    return is_there && loop->selection != 0 && !object.selected ? loop->record : nullptr;
}

static bool is_met_by_any(const std::array<std::uint64_t, 2>& file, std::uint32_t number) {
    for (const running_loop* loop = bringing; loop; loop = loop->next_bringing)
        if (loop->brought_from == file && has_number(loop->met, number)) return true;
    return false;
}

// Has to run before the record is written, as it compares the saved one with what is coming. Both
// are worked out at the first loop that reads this file, and serve the others.
void note_coming_change(object_info& object, const std::uint8_t* record, std::uint32_t list) {
    if (!bringing) return;
    // These buffers are shared by all calls, so one call must not run within another.
    static std::vector<std::uint8_t> before, written;
    bool is_known = false, is_renamed = false;
    const auto file = file_of(object);
    const std::uint32_t number = place_number(object.rowid);
    for (running_loop* loop = bringing; loop; loop = loop->next_bringing) {
        if (loop->brought_from != file) continue;
        loop->any_noted = true;
        if (object.o_flags & ob_all_keys) loop->any_changed = true;  // its records have no numbers
        add_number(loop->changed, number);
        if (!std::exchange(is_known, true)) {
            before.resize(object.layout.record_size);
            const std::uint8_t* const read = is_met_by_any(file, number) ? nullptr : read_by_own_loop(object);
            if (read || object_io(object, io_op::saved_copy, 0, before.data()) != 0)
                std::copy_n(read ? read : record, before.size(), before.begin());
            // The listed fields are laid over the old record, so that the comparisons below have a
            // whole new one.
            if (list != 0) {
                written = before;
                record = copy_fl_fields(object, list, written.data(), record);
            }
            is_renamed = !same_key(object, 1, before.data(), record);
        }
        if (is_renamed) add_number(loop->renamed_records, number);
        if (has_number(loop->met, number)) keep_as_met(*loop, number, before.data(), record);
    }
}

void note_other_record(const object_info& object, bool is_new) {
    const bool keyed = object.state == 'I' || object.state == 'M';  // others only get new records at the end
    if (!bringing || !keyed || rowid_is_null(object.rowid)) return;
    const auto file = file_of(object);
    const bool may_come_back = object.state == 'I' && (object.o_flags & ob_in_trans);
    const std::uint32_t number = record_number(object.rowid), place = place_number(object.rowid);
    for (running_loop* loop = bringing; loop; loop = loop->next_bringing) {
        if (loop->brought_from != file) continue;
        loop->any_noted = true;
        if (is_new) {
            // Values met in this row belonged to its former record and say nothing about the new
            // one.
            const auto kept = values_as_met(*loop, place);
            loop->as_met.erase(kept.begin(), kept.end());
        }
        const bool was_there = add_number(loop->gone, place);
        const bool was_brought = has_number(loop->brought, number);
        if (was_brought) remove_number(loop->brought, number);
        if (!may_come_back) continue;
        if (was_there)
            loop->changed_records.push_back({object.rowid, running_loop::changed_record::was_there});
        // Must be listed before `inserted`. When an insert into a row that was brought is undone,
        // going backwards first removes the number and then adds it again; the other way round it
        // would stay removed.
        if (was_brought)
            loop->changed_records.push_back({object.rowid, running_loop::changed_record::was_brought});
        if (is_new) loop->changed_records.push_back({object.rowid, running_loop::changed_record::inserted});
    }
}

// Does nothing while the place isn't `left`. False when the loop is lost or its file can't be
// opened again.
bool return_to_loop(object_info& object, running_loop& loop) {
    if (loop.place == running_loop::lost) {
        iserrno = err_current_changed;
        return false;
    }
    if (loop.place != running_loop::left) return true;
    release_previous_lock(object);
    object.lock_state &= ~lock_record;  // a transaction may keep it, but it isn't that of the loop's record
    if (loop.index > 0) object.o_index = loop.index;
    object.o_flags = (object.o_flags & ~(ob_was_insert | ob_rewritten)) | ob_no_record;
    object.away_on = 0;
    if (loop.kept >= 0) {
        close_memory(object, object.o_fd);
        take_kept_place(object, loop);
    } else {
        object.rowid = loop.noted_rowid;
        object.known = loop.noted_record;
        object.place = loop.noted_place;
        if (object.place == object_info::sought) object.last_sought = loop.noted_sought;
        if (object.o_fd >= 0)
            restore_position(object);
        else if (need_open(object) != 0)
            return false;
        else if (loop.place == running_loop::lost)  // the program has gone to another folder
            return return_to_loop(object, loop);
    }
    if (loop.way) object.way = *std::exchange(loop.way, std::nullopt);
    // If the loop's record was row 5 and the program had gone to row 9, which was noted, the
    // object is now at 9 and the loop counts as `moved`.
    const bool on_own = loop.noted_rowid == loop.rowid && loop.noted_place == object_info::at_record;
    loop.place = on_own ? running_loop::here : running_loop::moved;
    return true;
}
