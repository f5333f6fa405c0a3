// How a program moves through an object's file: choosing an index, positioning, reading by key, on and
// back, and again. With a field list only its fields of the record buffer change, and the list is
// remembered: reading on and updating must keep to it.
#include <cerrno>
#include <cstring>
#include <utility>

#include "dbaccess/passed_records.h"
#include "dbaccess/record_layer.h"
#include "dbaccess/running_loops.h"
#include "display/process/notifications.h"
#include "lib/lock_wait.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"

// The table is searched in order, so the first direction found wins when several bits are set.
// With none, only the lock bit remains, or 0.
io_mode io_lock_mode(std::uint32_t options) {
    struct option_mode {
        std::uint32_t option;
        io_mode mode;
    };
    static constexpr option_mode directions[] = {{get_next, mode_next},      {get_previous, mode_previous},
                                                 {get_first, mode_first},    {get_last, mode_last},
                                                 {get_before, mode_before},  {get_after, mode_after},
                                                 {get_current, mode_current}};
    const io_mode lock = options & get_lock ? mode_lock : 0;
    for (const auto& direction : directions)
        if (options & direction.option) return direction.mode | lock;
    return lock;
}

bool rowid_is_null(const row_id& rowid) {
    return rowid == row_id{};
}

// Tells that a record isn't there from other failures, such as a lock. Since 0 counts as absent
// too, iserrno must belong to the call in question; start_call clears it for that.
bool is_absent_record() {
    return iserrno == 0 || iserrno == ISERR_END || iserrno == ISERR_NOT_FOUND ||
           iserrno == ISERR_NO_CURRENT || iserrno == err_before_first;
}

// Compares the bytes of the key's parts in two whole record buffers. Keys count from 1, so number
// 2 is keys[1].
bool same_key(const object_info& object, int number, const std::uint8_t* a, const std::uint8_t* b) {
    // A number without a key counts as equal: is_same_record relies on it, and so do files without
    // keys.
    if (number < 1 || number > static_cast<int>(object.keys.size())) return true;
    const is_key_desc& key = object.keys[number - 1];
    return std::all_of(key.part, key.part + key.parts, [&](const is_key_part& part) {
        return std::memcmp(a + part.start, b + part.start, part.length) == 0;
    });
}

// Compares keys only: the first one and the first that allows no duplicates. Other fields may
// differ and it is still the same record.
bool is_same_record(const object_info& object, const std::uint8_t* a, const std::uint8_t* b) {
    const auto unique =
        std::ranges::find_if(object.keys, [](const auto& key) { return !(key.flags & ISDUPS); });
    // When no key is unique this is one more than there are keys: with 3 keys it is 4, same_key
    // says true to that, and key 1 alone decides.
    const int number = static_cast<int>(unique - object.keys.begin()) + 1;
    return same_key(object, 1, a, b) && (number == 1 || same_key(object, number, a, b));
}

// --- remembered field lists

static void remember_list(object_info& object, std::uint32_t list) {
    // Null stands for the whole record. The address itself is kept, and check_fields compares it.
    object.selected = list != 0 ? &chosen_fields(object, list) : nullptr;
}

// Checks that the fields of `list` are among those remembered by the last read. `selected` must be
// set when it comes to comparing, because it is followed without a test.
int check_fields(object_info& object, std::uint32_t list, bool for_update) {
    const field_choice* const selected = object.selected;
    const field_choice& wanted = chosen_fields(object, list);
    // The very same list needs no look for reading. For an update it does, as each field must also
    // carry listed_for_update.
    if (&wanted == selected && !for_update) return 0;
    const auto allowed = [&](const auto& field) {
        return std::any_of(selected->fields.begin(), selected->fields.end(), [&](const listed_field& listed) {
            return listed.field == field.field && (!for_update || (listed.flags & listed_for_update));
        });
    };
    const auto& all = object.layout.fields;
    // List 0 asks for the whole record, so it passes only when the remembered list names every
    // field of the layout.
    const bool good = list != 0 ? std::all_of(wanted.fields.begin(), wanted.fields.end(), allowed)
                                : std::all_of(all.begin(), all.end(), allowed);
    return good ? 0 : io_fail(err_not_selected);
}

// --- what the reads share

namespace {

// Where a read puts the record: with a field list into a buffer of its own, from which the fields are taken.
struct read_target {
    // Where the caller wants the fields. It equals `buffer` when there is no list.
    std::uint8_t* wanted;
    std::uint8_t* buffer;
    // The ranges that finish_read copies from `buffer` to `wanted`; empty when both are the same.
    std::span<const io_range> fields;
    std::span<const io_range> asked;  // of the driver
};

}  // namespace

// Decides for one read where the driver writes and what is copied afterwards. A null `record`
// means the object's own buffer.
static read_target target_for(object_info& object, std::uint8_t* record, std::uint32_t list) {
    if (!record) record = object.record();
    if (list == 0) return {record, record, {}, {}};
    const field_choice& choice = chosen_fields(object, list);
    const bool is_cursor = record != object.record();  // which also needs the keys, to return to its place
    const bool whole = object.audit != 0;              // the audit trail compares records
    // The driver is asked for the keys as well as the listed fields, but they reach the caller's
    // buffer only for a cursor. With an audit trail no ranges are given, so that the whole record
    // arrives.
    return {record, scratch_record(), is_cursor ? choice.with_keys : choice.ranges,
            whole ? std::span<const io_range>{} : std::span<const io_range>(choice.with_keys)};
}

// Clears the error numbers, so that what is tested after the read comes from the read and not from
// an earlier call.
static void start_call(const object_info& object) {
    errno = iserrno = 0;
    // finish_read copies isrowid into the object, so a number left over from another call must not
    // stay in it.
    if ((object.o_flags & ob_all_keys) && object.state != 'I') isrowid = {};
}

// The common end of the reads. A failed read is counted, but rowid, lock state and the caller's
// buffer stay as they were.
static void finish_read(object_info& object, int result, io_mode mode, const read_target& target) {
    if (result >= 0) {
        object.rowid = isrowid;
        forget_place(object);
        // A transaction may keep the record before locked; what counts is whether this one is.
        object.lock_state &= ~lock_record;
        if (mode & mode_lock) object.lock_state |= lock_record;
        // The trail gets the driver's buffer, which is whole, and not `wanted`, where only the
        // listed fields change.
        if (object.audit != 0) hooks.audit_get(&object, target.buffer);
        if (!target.fields.empty()) io_merge(target.wanted, target.buffer, target.fields);
    }
    count_use(object, &io_counters::reads);
}

// --- the operations

static bool is_noted_as_gone(const object_info& object) {
    return object.place == object_info::moved_record || object.place == object_info::passed_record;
}

// A gap that was only sought gives false; a record noted as moved or passed gives true. Otherwise
// the driver is asked whether it still has a copy of the record it reached.
bool stands_where_record_was(object_info& object) {
    if (object.place != object_info::at_record) return is_noted_as_gone(object);
    return object_io(object, io_op::saved_copy, mode_reached, scratch_record()) == 0;
}

// By another key: at the same record. False when it is gone, or another one has got its number.
static bool stand_on_same(object_info& object) {
    // read_rowid takes the number from the global isrowid. The record lands in scratch_record(),
    // where pos_index looks at it again after a true result.
    isrowid = object.rowid;
    if (rowid_is_null(isrowid) || object_io(object, io_op::read_rowid, 0, scratch_record()) != 0)
        return false;
    return is_same_record(object, object.known.data(), scratch_record());
}

// Behind the program's own UPDATE, the record also as it was read: that is its place by every key.
static bool keep_found(object_info& object) {
    if (!keep_known(object)) return false;
    const auto size = static_cast<std::size_t>(object.layout.record_size);
    // Longer than one record means that the second copy is there already.
    if (!(object.o_flags & ob_rewritten) || object.known.size() > size) return true;
    // With records of 100 bytes `known` grows to 200: bytes 0 to 99 hold the saved copy, 100 to
    // 199 the record as it was reached. If the second can't be had, it shrinks to 100 again.
    object.known.resize(2 * size);
    if (object_io(object, io_op::saved_copy, mode_reached, object.known.data() + size) != 0)
        object.known.resize(size);
    return true;
}

// Changes the key by which the program reads and keeps its place where it can. Index 0, a negative
// one or the present one changes nothing.
int pos_index(object_info& object, int index) {
    if (need_open(object) != 0) return -1;
    if (index <= 0 || index == object.o_index) return 0;
    if (object.o_flags & ob_rewritten) leave_loop(object);
    // `was_known` must be taken before keep_found, which fills `known` itself.
    const bool was_known = !object.known.empty(), has_record = !has_no_record(object) && keep_found(object);
    // Three things give a place to go on from: a record at hand, one already noted as gone, or one
    // that save_passed can still save. All this is done while o_index is still the old one.
    const bool was_there = has_record || is_noted_as_gone(object) ||
                           (object.place == object_info::at_record && save_passed(object));
    object.o_index = static_cast<std::int16_t>(index);
    object.o_flags &= ~ob_rewritten;
    if (!was_there) {
        // From a gap there is no record to find by the new key, so reading starts at the front.
        pos_file(object, get_first, scratch_record());
    } else if (has_record && stand_on_same(object)) {
        const std::uint8_t* const found = record_at_place(object, object.known);
        // The record exists, but the program's UPDATE may have changed this very key. If it went
        // from 5 to 9, the place stays at 5 and is noted as moved_record.
        const bool is_there = same_key(object, index, found, scratch_record());
        begin_way(object, found, record_number(isrowid), record_number(isrowid));
        object.place = is_there ? object_info::at_record : object_info::moved_record;
        // One copy stays if there was one before; a copy made only for this change is dropped. For
        // a moved record both stay, since they tell the place.
        if (is_there) object.known.resize(was_known ? object.layout.record_size : 0);
        note_on_way(object);
        ++object.count.positions;
    } else {
        if (has_record) object.place = object_info::moved_record;
        // Not isrowid: stand_on_same may have left the number of another read in it.
        const std::uint32_t gone = record_number(object.rowid);
        begin_way(object, record_at_place(object, object.known), gone, gone);
    }
    return 0;
}

// Moves to a gap without giving the program a record. `key` must be a whole record buffer, since
// record_size bytes of it are kept.
int pos_file(object_info& object, std::uint32_t options, std::uint8_t* key, std::uint32_t list) {
    // This call chooses a new place, so the old one is dropped before need_open. nextprev, which
    // goes on from the old place, doesn't do so.
    forget_saved_place(object);
    if (need_open(object, list) != 0) return -1;
    remember_list(object, list);
    forget_place(object);
    const io_mode mode = io_lock_mode(options);
    if (!key) key = object.record();
    const bool from_end = (options & (get_first | get_last)) != 0;
    // Decides on which side of equal keys the way begins. With records 3 and 8 under the same key,
    // 0 lies before both and the highest number behind both.
    const std::uint32_t equals = options & (get_previous | get_after) ? ~std::uint32_t{0} : 0;
    // With get_onward the way that has already begun goes on.
    if (!(options & get_onward)) begin_way(object, from_end ? nullptr : key, equals, equals);
    const int result = object_io(object, io_op::position, mode, key);
    if (!object.keys.empty() && !(mode & mode_last)) {  // behind the last record, new ones come next
        // Noted whatever the result was: key and mode are enough to seek the same gap again.
        object.place = object_info::sought;
        object.last_sought.record.assign(key, key + object.layout.record_size);
        object.last_sought.mode = mode;
    }
    const bool backwards = (options & (get_previous | get_last | get_before)) != 0;
    object.o_flags &= ~(ob_no_record | ob_backwards | ob_was_insert | ob_rewritten);
    // Nothing has been read yet, so the flags name the side from which reading starts: get_last
    // and get_before set ob_at_end, get_first and get_next set ob_at_start.
    object.o_flags |= backwards ? std::uint32_t{ob_at_end | ob_backwards} : std::uint32_t{ob_at_start};
    if (object.scroll && scroll_hooks.reset) {
        scroll_hooks.reset(*object.scroll, backwards);
        object.o_flags |= ob_scroll_reset;
    }
    object.o_flags |= ob_moved;
    ++object.count.positions;
    if (object.program->screen) ++object.program->screen->positions;
    return result;
}

// Reads by the key values in `record`. When there is no such record the file is left in the gap
// where it would stand, so that reading on still works.
int readkey(object_info& object, std::uint32_t options, std::uint8_t* record, std::uint32_t list) {
    forget_saved_place(object);
    if (need_open(object, list) != 0) return -1;
    forget_place(object);  // also when the record is refused: reading on starts behind it
    remember_list(object, list);
    const read_target target = target_for(object, record, list);
    // The driver takes the key from the buffer it reads into. With a field list that is the
    // scratch buffer, which would otherwise still hold an older record.
    if (target.buffer != target.wanted) std::memcpy(target.buffer, target.wanted, object.layout.record_size);
    release_previous_lock(object);
    start_call(object);
    const io_mode mode = io_lock_mode(options);
    const int result = waiting_io(object, io_op::read, mode, target.buffer, target.asked);
    // A locked record does exist, so the file isn't moved to a gap for it.
    if (result < 0 && !is_locked_error()) {
        // Reading on then starts at the first greater key.
        const scoped_value<int> kept_iserrno(iserrno);
        pos_file(object, 0, target.buffer);
    }
    object.selection = 0;
    object.o_flags &= ~(ob_no_current | ob_backwards | ob_was_insert | ob_rewritten);
    // Set only now, because pos_file clears this flag.
    if (result < 0) object.o_flags |= ob_no_record;
    finish_read(object, result, mode, target);
    if (result >= 0) {
        begin_way(object, target.buffer, 0, record_number(isrowid));
        note_on_way(object);
    }
    object.o_flags |= ob_moved;
    return result;
}

// Reads on or back. A locked record that the read came to is the driver's current one: when it is free, or
// gone, an indexed file stands again where it stood before. Fails when others have come back behind that
// place.
static int step(object_info& object, bool forwards, io_mode lock, const read_target& target) {
    const io_mode direction = forwards ? mode_next : mode_previous;
    // Takes the noted place and marks it as used up in one go. The block runs only when the file
    // didn't simply stand at its record.
    if (const auto place = std::exchange(object.place, object_info::at_record); place != object.place) {
        // Opened again on the record that comes next, the file is read to it from that one's neighbour.
        const auto beside = forwards ? object_info::before_record : object_info::behind_record;
        // Example for `beside`: opened on 30 with the place before it, a plain read forwards would
        // skip 30. So it first reads back to 20, and the next read gives 30. Going back needs no
        // such step.
        if (place == object_info::moved_record || place == object_info::passed_record)
            stand_at_gone(object, forwards);
        else if (place == beside && !object.keys.empty())  // others stand there already
            object_io(object, io_op::read, forwards ? mode_previous : mode_next, scratch_record());
        // The move may have failed, for instance at the start of the file; that must not be taken
        // for an error of the read.
        errno = iserrno = 0;
    }
    for (io_mode move = direction;;) {
        const int result = object_io(object, io_op::read, move | lock, target.buffer, target.asked);
        if (result >= 0) return result;
        if (iserrno == EINTR && !program_is_ending()) {  // the user may want to wait on
            serve_signals_in_wait();
            errno = iserrno = 0;
            continue;
        }
        if (is_locked_error()) {
            if (!lock_wait(object)) return result;
            // The driver already stands on the locked record, so the same direction again would
            // pass over it. Now the current one is asked for.
            move = mode_current | (object.state == 'I' ? mode_reached : io_mode{0});
        } else if ((move & mode_current) && (iserrno == ISERR_NOT_FOUND || iserrno == ISERR_NO_CURRENT)) {
            // The record vanished during the wait. If others have come back behind the place, the
            // failure goes up to read_on, which gives them first; otherwise the loop reads on in
            // the old direction.
            look_for_passed(object);
            if (!object.way.passed.empty()) return result;
            move = direction;
        } else
            return result;
    }
}

// The same, but first what has come back.
static int read_on(object_info& object, bool forwards, io_mode lock, const read_target& target) {
    auto& way = object.way;
    way.backwards = !forwards;
    for (;;) {
        // From read_passed, 0 is a record and a negative number a failure; both end the read. Only
        // a positive result means that nothing is left there and the file itself is read.
        if (way.is_left || !way.passed.empty())
            if (const int result = read_passed(object, lock, target.buffer, target.asked); result <= 0)
                return result;
        const int result = step(object, forwards, lock, target);
        // A failure with records in `passed` isn't the end: the loop goes round and takes those.
        if (result >= 0 || way.passed.empty()) return result;
    }
}

// Reads one record on or back from the place. Without get_next in the options it goes back.
int nextprev(object_info& object, std::uint32_t options, std::uint8_t* record, std::uint32_t list) {
    if (need_open(object, list) != 0) return -1;
    // The fields of a row that a SELECT has left the program on say nothing about the next record.
    if (object.selection == 0 && check_selected(object, list, false) != 0) return -1;
    const read_target target = target_for(object, record, list);
    release_previous_lock(object);
    start_call(object);
    const bool forwards = (options & get_next) != 0;
    const io_mode lock = options & get_lock ? mode_lock : 0;
    const int result = read_on(object, forwards, lock, target);
    if (result >= 0 && (lock != 0 || object.way.read.empty())) note_on_way(object);
    end_lock_wait();
    object.selection = 0;
    object.o_flags &= ~(ob_no_current | ob_rewritten);
    // Only failures other than a lock mark an end, ob_at_end forwards and ob_at_start backwards.
    if (result < 0 && is_locked_error())
        object.o_flags |= ob_no_record;  // it is no end
    else if (result < 0)
        object.o_flags |= forwards ? ob_at_end : ob_at_start;
    else
        note_change(object, forwards ? ob_read_forward : ob_read_back);
    finish_read(object, result, lock, target);
    return result;
}

// Reads the current record again, where the file stands. It doesn't check that it is still the
// same one; reread_known does.
int reread(object_info& object, std::uint32_t options, std::uint8_t* record, std::uint32_t list) {
    if (need_open(object, list) != 0) return -1;
    remember_list(object, list);
    if (object.o_flags & ob_no_current) return io_fail(ISERR_NO_CURRENT);
    const read_target target = target_for(object, record, list);
    // When the record is to be locked again, the old lock isn't given up first, so that nobody
    // gets in between.
    if (!(options & get_lock)) release_previous_lock(object);
    start_call(object);
    // After the program's own UPDATE the file is first led to the record by its number; only then
    // does mode_current mean that record.
    if ((object.state == 'I' || object.state == 'M') && (object.o_flags & ob_rewritten)) {
        leave_loop(object);
        isrowid = object.rowid;
        // In memory another record may have got the number, and only the handle knows.
        if (object.state == 'M' && object_io(object, io_op::get_rowid, 0, scratch_record()) != 0) return -1;
        if (object_io(object, io_op::read_rowid, 0, scratch_record()) != 0) return -1;
    }
    const io_mode lock = options & get_lock ? mode_lock : 0;
    const io_mode mode = mode_current | lock | (options & get_reached ? mode_reached : 0);
    const int result = waiting_io(object, io_op::read, mode, target.buffer, target.asked);
    object.o_flags &= ~(ob_no_record | ob_rewritten);
    if (result < 0) object.o_flags |= ob_at_start;
    if (options & get_reached) {
        if (result >= 0) note_on_way(object);
        // The record that a loop had reached is gone, so look for those that have come back behind
        // it.
        if (result < 0 && iserrno == ISERR_NOT_FOUND) look_for_passed(object);
    }
    finish_read(object, result, lock, target);
    return result;
}

// Whether another program may change the record: the file is indexed, neither it nor the record is
// locked, and it is neither exclusive nor temporary.
bool is_open_to_others(const object_info& object) {
    return object.state == 'I' && !(object.lock_state & (lock_record | lock_file)) &&
           !(object.o_flags & (ob_exclusive | ob_temporary));
}

// Gives back the lock after a failed comparison and returns the error. With the lock bit left set,
// read_current would take the record as its own and skip the comparison.
int give_up_record(object_info& object, int error) {
    release_previous_lock(object);
    object.lock_state &= ~lock_record;  // also in a transaction: the next try must compare, too
    return io_fail(error);
}

// Rereads and makes sure that the keys are still those of the saved copy. Example: record 7 had
// key 10, was deleted, and its number went to a new one with key 25. The read succeeds, but the
// call fails with err_changed_by_another.
int reread_known(object_info& object, std::uint32_t options, std::uint8_t* record) {
    if (!keep_known(object)) return -1;
    const field_choice* const selected = object.selected;
    // A successful reread forgets the place and sets the remembered list to none. Copy, place and
    // list are therefore set aside and put back, whatever the result.
    auto known = std::move(object.known);
    const auto place = object.place;
    // Read without a list, so that all key fields are there to compare. `record` must not be null
    // here, as it is compared directly.
    const bool was_read = reread(object, options, record) == 0;
    // iserrno is taken before the lock is released, which may change it.
    const int error = was_read ? err_changed_by_another : iserrno;
    const bool is_same = was_read && is_same_record(object, known.data(), record);
    object.selected = selected;
    object.known = std::move(known);
    object.place = place;
    if (is_same) return 0;
    if (!was_read && is_locked_error()) object.o_flags &= ~ob_no_record;  // it can be tried again
    return give_up_record(object, error);
}

// Fetches the current record into altrec, so the program's fields keep their values. On a file
// that isn't indexed, or with the record locked, nothing is compared.
int read_current(object_info& object, std::uint32_t options, std::uint32_t list) {
    if (need_open(object, list) != 0) return -1;
    // Also in a file that others can't open: the program's other objects change it.
    const bool may_be_another = object.state == 'I' && !(object.lock_state & lock_record);
    if (!may_be_another || !keep_known(object)) return reread(object, options, altrec.data(), list);
    if (reread_known(object, options, altrec.data()) != 0) return -1;
    // reread_known has put the old place back; now that the file stands on the record it is no
    // longer needed.
    forget_place(object);
    remember_list(object, list);
    return 0;
}

// Takes the driver's copy of the record, without a new read of the file. Rowid, lock state and the
// count of reads stay as they are. A file that isn't open is not opened for it.
int get_rec_buf(object_info& object, std::uint8_t* record, std::uint32_t list) {
    if (object.o_fd < 0 || need_open(object) != 0) return -1;
    remember_list(object, list);
    const read_target target = target_for(object, record, list);
    errno = iserrno = 0;
    const int result = object_io(object, io_op::saved_copy, 0, target.buffer, target.asked);
    if (result >= 0) io_merge(target.wanted, target.buffer, target.fields);
    return result;
}

bool keep_known(object_info& object) {
    // A copy that exists is never refreshed, so it shows the record as first saved until somebody
    // clears it.
    if (!object.known.empty()) return true;
    object.known.resize(object.layout.record_size);
    if (object_io(object, io_op::saved_copy, 0, object.known.data()) == 0) return true;
    // An empty `known` means that there is no copy, so a failed attempt must not leave a buffer of
    // zeros.
    object.known.clear();
    return false;
}

// The number comes back in isrowid as well as in the object, which keeps its old one on failure.
int get_rowid(object_info& object) {
    isrowid = {};
    if (need_open(object) != 0) return -1;
    if (has_no_record(object)) return io_fail(ISERR_NO_CURRENT);
    const int result = object_io(object, io_op::get_rowid, 0, scratch_record());
    if (result == 0) object.rowid = isrowid;
    return result;
}

// Goes to the record whose number is in isrowid, with or without reading it. A null number fails
// before the old place is touched.
int set_rowid(object_info& object, std::uint32_t list, bool read) {
    const row_id wanted = isrowid;
    if (rowid_is_null(wanted)) return -1;
    forget_saved_place(object);
    if (need_open(object, list) != 0) return -1;
    remember_list(object, list);
    forget_place(object);
    // need_open may use the file and change the global number, so it is set again from the copy.
    isrowid = wanted;
    const int result = object_io(object, read ? io_op::read_rowid : io_op::set_rowid, 0, altrec.data());
    object.o_flags &= ~(ob_no_record | ob_was_insert | ob_rewritten);
    // On failure altrec holds no record to start from, so the way begins without one.
    begin_way(object, result == 0 ? altrec.data() : nullptr, record_number(isrowid), record_number(isrowid));
    if (result == 0) {
        object.rowid = isrowid;
        note_on_way(object);
    } else
        object.o_flags |= ob_at_end;
    return result;
}
