#include "dbaccess/places.h"

#include <cstring>
#include <utility>

#include "dbaccess/drivers/memory_files.h"
#include "dbaccess/record_layer.h"
#include "lib/scoped_value.h"

// --- noting a place in the object

// The current record, which may be gone by now, and where the file stands: see record_at_place. What was
// noted before stays: a GET CURRENT would have cleared it.
static bool save_current(object_info& object) {
    auto& known = object.known;
    const auto size = static_cast<std::size_t>(object.layout.record_size);
    if (!keep_known(object)) return false;
    const std::uint8_t* const reached = scratch_record();
    if (object_io(object, io_op::saved_copy, mode_reached, scratch_record()) != 0) {
        known.resize(size);
        return false;
    }
    object.rowid = isrowid;
    if (known.size() == size && std::memcmp(known.data(), reached, size) != 0)
        known.insert(known.end(), reached, reached + size);
    return true;
}

bool save_passed(object_info& object) {
    if (object.o_flags & ob_was_insert) return false;  // the new one was never read
    object.known.resize(object.layout.record_size);
    if (object_io(object, io_op::saved_copy, mode_reached, object.known.data()) != 0) {
        object.known.clear();
        return false;
    }
    object.rowid = isrowid;
    object.place = object_info::passed_record;
    return true;
}

void pass_saved_record(object_info& object) {
    if (object.place != object_info::at_record && object.place != object_info::moved_record) return;
    if (rowid_is_null(object.rowid)) return;
    object.place = object_info::passed_record;
    const auto size = static_cast<std::size_t>(object.layout.record_size);
    if (object.known.size() > size) object.known.erase(object.known.begin(), object.known.end() - size);
}

void save_place(object_info& object) {
    if (object.state == 'M') object.away_on = 0;
    if (object.away_on != 0) return;
    if (object.place == object_info::sought) object.rowid = {};
    if (object.place != object_info::at_record) return;             // nothing was read since the last open
    const bool was_insert = (object.o_flags & ob_was_insert) != 0;  // the file stands on the new record
    if (!has_no_record(object) || was_insert) {
        if (object.state == 'I' && save_current(object)) return;
        if (object.state == 'M') keep_known(object);
        const bool is_there = object_io(object, io_op::get_rowid, 0, scratch_record()) == 0;
        if (is_there) object.rowid = isrowid;
        if (is_there || !was_insert) return;
    }
    if (object.state == 'I' && save_passed(object)) return;
    object.rowid = {};
    object.known.clear();
    if (object.state != 'I' &&
        object.state != 'M') {  // row identifiers of such files are places between records
        object_io(object, io_op::get_rowid, 0, scratch_record());
        object.rowid = isrowid;
        object.place = object_info::before_record;
        return;
    }
    const bool next = (object.o_flags & ob_at_start) != 0;
    for (const bool forwards : {next, !next}) {
        if (object_io(object, io_op::read, forwards ? mode_next : mode_previous, scratch_record()) != 0)
            continue;
        object.rowid = isrowid;
        object.known.assign(scratch_record(), scratch_record() + object.layout.record_size);
        object.place = forwards ? object_info::before_record : object_info::behind_record;
        return;
    }
}

// --- going back there

static bool stands_beside_record(const object_info& object) {
    return object.place == object_info::before_record || object.place == object_info::behind_record;
}

// Makes the record current again at which or beside which the file was closed. False when it is gone. The
// first key tells a record from another one that has got its number.
static bool return_to_record(object_info& object, const row_id& rowid) {
    isrowid = rowid;
    std::uint8_t* const record = scratch_record();
    if (rowid_is_null(rowid) || waiting_io(object, io_op::read_rowid, 0, record) != 0) return false;
    if (object.known.empty()) return true;
    if (object_io(object, io_op::read, mode_current, record) != 0) return false;
    const bool same_place = same_key(object, object.o_index, record_at_place(object, object.known), record);
    if (stands_beside_record(object)) return same_place;
    if (object.place == object_info::passed_record)
        return same_place && is_same_record(object, object.known.data(), record);
    object.place = same_place ? object_info::at_record : object_info::moved_record;
    return is_same_record(object, object.known.data(), record);
}

// A file that was open before goes on where it was.
void restore_position(object_info& object) {
    if (std::exchange(object.away_on, 0) != 0) {
        if (object.state == 'M' && object.place != object_info::sought) return;  // it has its own handle back
        if (!has_no_record(object)) object.o_flags |= ob_no_record;              // until it is found
    }
    const row_id before = std::exchange(object.rowid, {});
    if (object.place == object_info::sought) {
        sought_place& place = object.last_sought;
        return void(object_io(object, io_op::position, place.mode, place.record.data()));
    }
    if (return_to_record(object, before)) {
        object.rowid = before;
        if (stands_beside_record(object)) {
            const bool keyed = object.state == 'I' || object.state == 'M';
            if (!keyed) object.place = object_info::at_record;
            return;
        }
        if (object.place == object_info::passed_record) return forget_place(object);
        if (object.o_flags & ob_was_insert) return;  // seen last, but not current
        object.o_flags &= ~ob_no_record;
        if (object.scroll && scroll_hooks.add) scroll_hooks.add(*object.scroll, object.rowid);
        return;
    }
    const auto place = std::exchange(object.place, object_info::at_record);
    if (rowid_is_null(before)) object.known.clear();
    if (!object.known.empty()) {
        object.place = place == object_info::passed_record ? place : object_info::moved_record;
        object.rowid = before;
    } else if (object.o_index > 1 || place == object_info::before_record) {
        const scoped_value<int> kept_iserrno(iserrno);  // a pipe has no start to go to
        pos_file(object, get_first, scratch_record());
    }
}

// The record at which the file stood is gone, or its key is another now: reading goes on from where it was.
// Equal keys stand in the order of their record numbers.
void stand_at_gone(object_info& object, bool forwards) {
    const auto known = std::exchange(object.known, {});
    const std::uint8_t* const key = record_at_place(object, known);
    const row_id gone = object.rowid;
    std::uint8_t* const record = scratch_record();
    const bool has_equals = object.keys.at(object.o_index - 1).flags & ISDUPS;
    const auto position = [&] {
        std::memcpy(record, key, object.layout.record_size);
        return object_io(object, io_op::position, forwards == has_equals ? 0 : mode_after, record);
    };
    position();
    if (!has_equals) return;
    const auto read = [&](bool on) {
        return object_io(object, io_op::read, on == forwards ? mode_next : mode_previous, record) == 0;
    };
    for (bool has_passed = false; read(true); has_passed = true) {
        const bool is_passed =
            same_key(object, object.o_index, key, record) && (forwards ? isrowid <= gone : isrowid >= gone);
        if (!is_passed) return void(has_passed ? !read(false) : position());
    }
}

// --- while something else uses the object

constexpr std::uint32_t flags_of_place = ob_no_current | ob_backwards | ob_was_insert | ob_rewritten;

noted_place note_place(object_info& object) {
    leave_loop(object);
    noted_place noted;
    noted.kept = copy_memory_place(object, 0);
    const bool is_noted = object.o_fd < 0 || object.away_on != 0 || noted.kept >= 0;
    if (!is_noted && object.count != io_counters{}) save_place(object);
    noted.place = object.place;
    if (noted.kept < 0 && rowid_is_null(object.rowid) && object.known.empty() &&
        noted.place == object_info::at_record) {
        noted.place = object_info::sought;  // the file's start
        noted.sought = {.record = std::vector<std::uint8_t>(object.layout.record_size), .mode = mode_first};
    } else if (noted.place == object_info::sought) {
        noted.sought = object.last_sought;
    }
    noted.rowid = object.rowid;
    noted.known = object.known;
    noted.taken_numbers = object.taken_numbers;
    noted.index = object.o_index;
    noted.away_on = object.away_on;
    noted.flags = object.o_flags & flags_of_place;
    noted.roll_backs = object.roll_backs;
    noted.selection = object.selection;
    noted.selected = object.selected;
    noted.used = object.count;
    if (!object.loop) noted.way = std::exchange(object.way, {});
    return noted;
}

void forget_noted_place(const object_info& object, noted_place& noted) {
    close_memory(object, noted.kept);
}

static bool was_used(const object_info& object, const noted_place& noted) {
    return object.count != noted.used || object.rowid != noted.rowid ||
           (object.o_flags & flags_of_place) != noted.flags;
}

void give_back_place(object_info& object, noted_place&& noted, bool stays_current) {
    const bool has_left = was_used(object, noted);
    if (has_left) {
        if (object.away_on == 0) object.away_on = object.o_index;
        object.rowid = noted.rowid;
        object.known = std::move(noted.known);
        object.taken_numbers = std::move(noted.taken_numbers);
        object.place = noted.place;
        if (noted.place == object_info::sought) object.last_sought = std::move(noted.sought);
        object.o_index = noted.index;
        if (noted.kept >= 0) std::swap(object.o_fd, noted.kept);
    }
    close_memory(object, noted.kept);
    object.o_flags = (object.o_flags & ~flags_of_place) | noted.flags;
    if (has_left && !stays_current) object.o_flags |= ob_extracted;
    if (object.roll_backs != noted.roll_backs) object.o_flags |= ob_no_record;
    object.selection = noted.selection;
    object.selected = noted.selected;
    if (noted.way) object.way = std::move(*noted.way);
}

side_trip::side_trip(object_info& taken, bool runs_program)
    : object(taken), file(runs_program ? std::optional(vername(taken)) : std::nullopt) {
    const scoped_value<int> kept_iserrno(iserrno);  // the program's FILE-STATUS
    noted = note_place(object);
    if (object.loop) begin_loop(object, within);
}

side_trip::~side_trip() {
    end_loop(object, within);
    if (noted) forget_noted_place(object, *noted);
}

void side_trip::go_back() {
    const scoped_value<int> kept_iserrno(iserrno);
    end_loop(object, within);
    if (file && vername(object) != *file) return;  // that of another file says nothing
    const bool has_left = object.rowid != noted->rowid || has_no_record(object);
    give_back_place(object, *std::exchange(noted, std::nullopt), !has_left);
}
