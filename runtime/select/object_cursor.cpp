/*
 * Reads the records of one object along an index, within the intervals of its key parts, and jumps
 * over the gaps between them. `open` comes first and drops old limits; `limit`, `pin` and
 * `start_at` then say what is wanted. `read` positions the file where needed and steps to a
 * record, which `judge` compares with the intervals: it is inside, or `target` gets the next key
 * to seek, or nothing more can follow. `image` holds the record last read and supplies the leading
 * key values of the next target.
 */
#include "runtime/select/object_cursor.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "dbaccess/record_layer.h"
#include "dbaccess/scroll_log.h"
#include "lib/table/table_format.h"

// Stops at the first key with the flag, even if others follow it. The span points into `object`,
// which must outlive it.
std::span<const object_key> usable_keys(const object_layout& object) {
    if (object.file_type != 'I' && object.file_type != 'M') return {};
    const auto end = std::ranges::find_if(
        object.keys, [](const object_key& key) { return (key.flags & key_rec::database_only) != 0; });
    return {object.keys.begin(), end};
}

void object_cursor::open(object_info& of, int index_number, std::uint32_t list, void (*poll)()) {
    choice = list != 0 ? &chosen_fields(of, list) : nullptr;
    sent_list = is_local(of) ? 0 : list;
    before_read = poll;
    limited = 0;
    start();
    // For the same object, index and driver the key parts and buffers are kept, which spares a
    // look-up in a loop from building them again.
    if (object == &of && index == index_number && driver == of.state) return;
    object = &of;
    index = index_number;
    driver = of.state;
    image.assign(of.layout.record_size, 0);
    target = image;
    parts.clear();
    for (const object_key& key : usable_keys(of.layout)) {
        if (key.number != index) continue;
        unique = key.flags & key_rec::unique;
        for (const object_key_part& part : key.parts)
            parts.emplace_back(field_in(of, part.field), part.descending, driver);
    }
}

void object_cursor::limit(int part, std::span<const value_range> alternatives) {
    parts[part].limit(alternatives);
    if (state == on_record && skipped_parts == 0) state = between;  // no longer spent
    // `judge` looks at each part below `limited`, so the parts before this one need intervals too:
    // one without any lets no record through.
    limited = std::max<std::size_t>(limited, part + 1);
}

void object_cursor::pin(int part, const std::uint8_t* value, const object_field& form) {
    parts[part].pin(value, form);
    limited = std::max<std::size_t>(limited, part + 1);
}

void object_cursor::start_at(std::span<const std::uint8_t* const> values, bool exclusive) {
    state = unpositioned;
    // The pointers are kept, not the bytes, so the values must stay in place until the first read
    // has used them. A null leaves its part to the limits.
    start_values.assign(values.begin(), values.end());
    start_exclusive = exclusive;
}

// True if at most one record can match: the index is unique and each part is held to one value. A
// part that runs from 3 to 4 makes it false.
bool object_cursor::is_single() const {
    if (!unique || limited == 0 || limited < parts.size()) return false;
    return std::ranges::all_of(parts, [](const key_part& part) {
        return part.intervals() == 1 && part.compare(part.end_of(0, false), part.end_of(0, true)) == 0;
    });
}

bool object_cursor::has_key_of(const std::uint8_t* other) const {
    return std::ranges::all_of(parts, [&](const key_part& part) {
        return part.compare(&image[part.field.offset], other + part.field.offset) == 0;
    });
}

// --- where to go

// The first values that the key parts from this one on may have.
void object_cursor::fill_start(std::size_t from, bool forwards) {
    for (std::size_t i = from; i < parts.size(); ++i) {
        const key_part& part = parts[i];
        const bool rising = rises(i, forwards);
        std::uint8_t* const to = &target[part.field.offset];
        // Going up, the low end of the first interval; going down, the high end of the last.
        if (i < limited && part.intervals() > 0)
            std::memcpy(to, part.end_of(rising ? 0 : part.intervals() - 1, !rising), part.field.size);
        else
            part.put_extreme(to, !rising);
    }
    target_exclusive = false;
}

void object_cursor::fill_end(std::size_t from, bool forwards) {
    // The last values in the reading direction. With `target_exclusive` the seek then passes the
    // records that share the leading parts.
    for (std::size_t i = from; i < parts.size(); ++i)
        parts[i].put_extreme(&target[parts[i].field.offset], rises(i, forwards));
    target_exclusive = true;
}

// At a value of one key part, with those before it as in the current record.
void object_cursor::aim_at(std::size_t part, const std::uint8_t* value, bool forwards) {
    // Copies the leading values; its fill of the rest is overwritten below, and `fill_start` makes
    // the target inclusive again.
    aim_behind(part, forwards);
    std::memcpy(&target[parts[part].field.offset], value, parts[part].field.size);
    fill_start(part + 1, forwards);
}

// For a key (a, b) at (3, 7) with one leading part, the target is 3 with the extreme of b, so
// reading goes on at the next a.
void object_cursor::aim_behind(std::size_t leading_parts, bool forwards) {
    for (const key_part& part : std::span(parts).first(leading_parts))
        std::memcpy(&target[part.field.offset], &image[part.field.offset], part.field.size);
    fill_end(leading_parts, forwards);
}

// A key part has passed all its values: the nearest one before it that has more moves on.
object_cursor::verdict object_cursor::aim_beyond(std::size_t passed, bool forwards) {
    // With a from 1 to 3 and b from 5 to 6, the record (2, 9) is past b. As 2 isn't the end of its
    // interval, the target goes behind a = 2. At (3, 9) a is at its end without another interval,
    // so nothing more can follow.
    for (std::size_t i = passed; i-- > 0;) {
        const key_part& part = parts[i];
        const bool rising = rises(i, forwards);
        const std::uint8_t* const value = &image[part.field.offset];
        const int interval = part.interval_from(value, rising), next = rising ? interval + 1 : interval - 1;
        if (part.compare(value, part.end_of(interval, rising)) != 0)
            aim_behind(i + 1, forwards);
        else if (next >= 0 && next < part.intervals())
            aim_at(i, part.end_of(next, !rising), forwards);
        else
            continue;
        return elsewhere;
    }
    return beyond;
}

object_cursor::verdict object_cursor::judge(bool forwards) {
    // The leading parts come first, as the first one outside its intervals decides. With the same
    // limits, (2, 1) passes a, falls short of b and gives the target (2, 5).
    for (std::size_t i = 0; i < limited; ++i) {
        const key_part& part = parts[i];
        const bool rising = rises(i, forwards);
        const std::uint8_t* const value = &image[part.field.offset];
        const int interval = part.interval_from(value, rising);
        if (interval < 0) return aim_beyond(i, forwards);
        const std::uint8_t* const start = part.end_of(interval, !rising);
        const int side = part.compare(value, start);
        if (rising ? side >= 0 : side <= 0) continue;
        aim_at(i, start, forwards);
        return elsewhere;
    }
    return inside;
}

// --- the file

// Positioning fails where nothing follows, and leaves the file at its end.
static int position(object_info& object, int index, std::uint32_t where, std::uint8_t* key,
                    std::uint32_t list) {
    if (index > 0) object.o_index = static_cast<std::int16_t>(index);
    // An absent record counts as success here; the next step then reports the end.
    return pos_file(object, where, key, list) == 0 || is_absent_record() ? 0 : -1;
}

int object_cursor::seek(bool forwards, std::uint32_t onward) {
    const std::uint32_t at = forwards ? 0 : std::uint32_t{get_previous},
                        past = forwards ? get_after : get_before;
    return position(*object, index, (target_exclusive ? past : at) | onward, target.data(), sent_list);
}

int object_cursor::seek_start(bool forwards) {
    // Without limits or start values there is no key to seek, so the file goes to its first or
    // last record.
    if (limited == 0 && start_values.empty())
        return position(*object, index, forwards ? get_first : get_last, target.data(), sent_list);
    fill_start(0, forwards);
    for (std::size_t i = 0; i < start_values.size(); ++i)
        if (start_values[i])
            std::memcpy(&target[parts[i].field.offset], start_values[i], parts[i].field.size);
    // Parts behind the given values go to their far extreme, so that reading starts after the
    // records that have these values.
    if (start_exclusive) fill_end(start_values.size(), forwards);
    return seek(forwards, 0);
}

void object_cursor::take_object() {
    before_read();
    if (object->scroll) close_scroll_log(std::exchange(object->scroll, nullptr));
    // Another reader may have switched the object to a different index in the meantime.
    if (index > 0 && object->o_index != index) pos_index(*object, index);
}

int object_cursor::step(bool forwards, std::uint32_t lock) {
    take_object();
    object->selected = nullptr;
    const int result =
        nextprev(*object, (forwards ? get_next : get_previous) | lock, image.data(), sent_list);
    object->selected = choice;  // an UPDATE must not write fields that the program hasn't got
    ++object->count.gets;
    // Taken after the count goes up, so that `has_last_record` can tell whether the object has
    // been used since.
    used = object->count;
    if (result >= 0) return 0;
    return is_absent_record() ? io_fail(ISERR_END) : -1;
}

int object_cursor::read(bool forwards, std::uint32_t lock) {
    // Until a record is accepted the state is `between`, so after a failure the next read doesn't
    // treat `image` as a current record.
    const auto before = std::exchange(state, between);
    const int skipped = std::exchange(skipped_parts, 0);
    if (before == unpositioned) {
        if (seek_start(forwards) != 0) return -1;
    } else if (before == on_record && skipped > 0) {
        // Skips the remaining records that share the first `skipped` parts with the current one.
        aim_behind(skipped, forwards);
        if (seek(forwards) != 0) return -1;
    }
    last_target.clear();
    while (step(forwards, lock) == 0) {
        const verdict found = judge(forwards);
        if (found == inside) {
            state = on_record;
            return 0;
        }
        if (object->way.is_left) continue;  // this one has come back behind the place
        if (found == beyond) {
            object->o_flags |= forwards ? ob_at_end : ob_at_start;  // nobody has seen this record
            return io_fail(ISERR_END);
        }
        // Should an index order odd bytes in its own way, reading on still comes to an end.
        if (target == last_target) continue;
        // Remembered so that a seek that leads to the same target again is replaced by a plain
        // step.
        last_target = target;
        if (seek(forwards) != 0) break;
    }
    return -1;
}

int object_cursor::read_again(std::uint32_t lock) {
    const int result = reread(*object, lock, image.data(), sent_list);
    object->selected = choice;
    used = object->count;
    return result < 0 ? -1 : 0;
}

int object_cursor::read_on_at(const row_id& rowid) {
    take_object();
    isrowid = rowid;
    if (set_rowid(*object, sent_list, false) != 0) return -1;
    object->o_flags &= ~ob_extracted;
    // If the record can't be read, the cursor isn't left on it; if it can, the next read goes on
    // from here.
    state = between;
    if (read_again(0) != 0) return -1;
    state = on_record;
    return 0;
}

bool object_cursor::was_last_to_read() const {
    // Another read of the object changes its counter, and the two then differ.
    return object && used.reads == object->count.reads;
}

bool object_cursor::has_last_record() const {
    // Stricter than `was_last_to_read`: the counts must agree as a whole, and the record must have
    // been read without a choice of fields.
    return object && !choice && used == object->count;
}
