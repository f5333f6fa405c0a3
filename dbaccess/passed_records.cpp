#include "dbaccess/passed_records.h"

#include <cerrno>
#include <cstring>
#include <utility>

#include "dbaccess/isam/tree.h"
#include "dbaccess/running_loops.h"

void begin_way(object_info& object, const std::uint8_t* key, std::uint32_t first_equal,
               std::uint32_t last_equal) {
    auto& way = object.way;
    running_loop* const loop = object.loop;
    if (loop && loop->place == running_loop::left && !loop->way) loop->way = std::exchange(way, {});
    way.read.clear();
    way.passed.clear();
    way.is_left = false;
    way.first_equal = first_equal;
    way.last_equal = last_equal;
    if (!key || object.state != 'I') return way.start.clear();
    const auto size = static_cast<std::size_t>(object.layout.record_size);
    way.start.resize(size);
    std::memcpy(way.start.data(), key, size);
}

// --- places

static void leave_place(object_info& object) {
    auto& way = object.way;
    if (has_no_record(object) || !keep_known(object)) {  // what comes next tells the place
        object.o_flags &= ~ob_no_record;
        object.o_flags |= way.backwards ? std::uint32_t{ob_at_end} : std::uint32_t{ob_at_start};
    }
    save_place(object);
    way.is_left = true;
    way.rowid = object.rowid;
    way.place = object.place;
    way.known = object.known;
    forget_place(object);
}

static void return_to_place(object_info& object) {
    auto& way = object.way;
    if (!std::exchange(way.is_left, false)) return;
    object.rowid = way.rowid;
    object.place = way.place;
    object.known = std::exchange(way.known, {});
    object.o_flags = (object.o_flags & ~(ob_was_insert | ob_rewritten)) | ob_no_record;
    restore_position(object);
}

// How a record lies to another one on the way: below 0 before it.
static int side_of(const object_info& object, const std::uint8_t* record, const std::uint8_t* other) {
    const is_key_desc& key = object.keys.at(object.o_index - 1);
    tree_entry value{}, other_value{};
    key_value(key, record, value.data());
    key_value(key, other, other_value.data());
    const int side = std::memcmp(value.data(), other_value.data(), value.size());
    return object.way.backwards ? -side : side;
}

// Whether the current record lies between the start of the way and the place that was left.
static bool lies_on_way(object_info& object) {
    const auto& way = object.way;
    std::uint8_t* const record = scratch_record();
    if (object_io(object, io_op::saved_copy, 0, record) != 0) return false;
    const std::uint32_t number = record_number(isrowid), left = record_number(way.rowid);
    if (const int side = way.start.empty() ? 1 : side_of(object, record, way.start.data());
        side < 0 || (side == 0 && (way.backwards ? number > way.last_equal : number < way.first_equal)))
        return false;
    if (way.known.empty()) return true;  // there was no other record
    const int side = side_of(object, record, record_at_place(object, way.known));
    if (side != 0) return side < 0;
    if (number != left) return way.backwards ? number > left : number < left;
    return way.place == (way.backwards ? object_info::before_record : object_info::behind_record);
}

// --- reading them

void look_for_passed(object_info& object) {
    if (object.state != 'I') return;
    const row_id rowid = isrowid;
    const int error = iserrno;
    return_to_place(object);
    auto& way = object.way;
    const io_mode mode = mode_reached | (way.backwards ? mode_previous : mode_next);
    for (row_id last{}; object_io(object, io_op::get_rowid, mode, scratch_record()) == 0 && isrowid != last;
         last = isrowid)
        way.passed.push_back(record_number(isrowid));
    if (!way.passed.empty()) {
        std::erase_if(way.passed, [&](std::uint32_t number) { return has_number(way.read, number); });
        std::ranges::sort(way.passed, std::greater());
        way.passed.erase(std::ranges::unique(way.passed).begin(), way.passed.end());
    }
    isrowid = rowid;
    errno = iserrno = error;
}

int read_passed(object_info& object, io_mode lock, std::uint8_t* record, std::span<const io_range> fields) {
    auto& way = object.way;
    while (!way.passed.empty()) {
        if (!way.is_left) leave_place(object);
        isrowid = {};
        put_be32(isrowid.data(), way.passed.back());
        way.passed.pop_back();
        if (object_io(object, io_op::read_rowid, 0, scratch_record()) != 0 ||
            object_io(object, io_op::read, mode_current, record, fields) != 0 || !lies_on_way(object))
            continue;
        if (lock == 0) return 0;
        if (waiting_io(object, io_op::read, mode_current | mode_reached | lock, record, fields) == 0)
            return 0;
        if (is_locked_error()) return -1;
        look_for_passed(object);  // others may have moved it while it was waited for
    }
    return_to_place(object);
    errno = iserrno = 0;
    return 1;
}
