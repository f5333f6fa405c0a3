#include "runtime/statements/get_position.h"

#include <cerrno>
#include <cstring>
#include <utility>

#include "dbaccess/record_layer.h"
#include "dbaccess/running_loops.h"
#include "dbaccess/scroll_log.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/text.h"
#include "lib/values/value_stack.h"
#include "runtime/dispatch.h"
#include "runtime/field_addressing.h"
#include "runtime/select/row_keeper.h"
#include "runtime/statements/statements.h"

namespace {

constexpr int end_of_run = ISERR_END, not_found = ISERR_NOT_FOUND;

// A GET on its way. With a field list, only those fields of the destination change.
struct reading {
    key_spec spec;
    object_info& object;
    std::uint8_t* to;
    const std::uint8_t* same_as;

    std::uint32_t lock() const { return spec.flags & index_spec::lock; }
    std::uint32_t direction() const { return spec.has(index_spec::next) ? get_next : get_previous; }

    int finish() const {
        if (to == altrec.data()) return 0;
        if (spec.fields)
            copy_fl_fields(object, spec.fields, to, altrec.data());
        else
            std::memcpy(to, altrec.data(), static_cast<std::size_t>(object.layout.record_size));
        return 0;
    }
    int give_up(int error) const {
        if (object.lock_state != 0) unlock(object);
        return io_fail(error);
    }
    // The EXTRACT that reads takes no notice of what its body has inserted: neither does its group end there.
    bool is_passed_over() const {
        return same_as && object.loop && is_done(object, *object.loop, altrec.data());
    }
    // Reads on into `altrec`, where the whole record is needed to compare keys.
    int read_on() const {
        const int result = nextprev(object, direction() | lock(), altrec.data(), spec.fields);
        if (result != 0 || spec.fields == 0) return result;
        const field_choice* const selected = object.selected;
        const int whole =
            object.state == 'I' ? get_rec_buf(object, altrec.data()) : reread(object, lock(), altrec.data());
        object.selected = selected;
        return whole;
    }
};

}  // namespace

// --- neighbours on the same key

// Nothing of the run of equal keys lies ahead. After a failed keyed read both marks are set, and the next
// record may well be one of the run. The mark of its start says nothing: a deleted record leaves the same.
static bool is_behind_run(const object_info& object) {
    return (object.o_flags & ob_no_record) == ob_at_end;
}

static int get_same(const reading& r) {
    const bool forwards = r.spec.has(index_spec::next);
    if (forwards && is_behind_run(r.object)) return io_fail(err_before_first);
    for (;;) {
        if (r.read_on() != 0) return -1;
        if (r.is_passed_over()) continue;
        if (is_same(r.object, r.spec.key_fields, r.same_as)) return r.finish();
        if (!r.object.way.is_left) break;  // or else it is one that has come back into another run
    }
    // The record read belongs to the next run: reading on brings it, reading back the end of this one.
    scroll_log* const log = std::exchange(r.object.scroll, nullptr);
    const std::uint32_t place = forwards ? std::uint32_t{0} : get_previous;
    pos_file(r.object, place | get_onward, altrec.data(), r.spec.fields);
    r.object.scroll = log;
    r.object.o_flags &= ~std::uint32_t{ob_no_record};
    r.object.o_flags |= forwards ? ob_at_end : ob_at_start;
    return r.give_up(end_of_run);
}

static int get_different(const reading& r) {
    const bool forwards = r.spec.has(index_spec::next);
    const bool any = !r.same_as && has_no_record(r.object) && !stands_where_record_was(r.object);
    r.object.way.passed.clear();  // others have stood for them
    bool skipped = false;
    for (;;) {
        if (r.read_on() != 0) return r.give_up(iserrno);
        if (any || !is_same(r.object, r.spec.key_fields, r.same_as)) return r.finish();
        if (skipped) continue;
        // One step over the whole run. The log keeps the rows that were shown.
        skipped = true;
        scroll_log* const log = std::exchange(r.object.scroll, nullptr);
        fill_key(r.object, r.spec.key_fields, !forwards, r.same_as);
        pos_file(r.object, forwards ? get_after : get_before, altrec.data(), r.spec.fields);
        r.object.scroll = log;
    }
}

// What fills up a partial key depends on the file. Until it is open, one in memory can pass for one on disk.
static key_misfit build_key(object_info& object, const key_spec& spec) {
    if (object.o_fd < 0) {
        object.rowid = {};
        pos_index(object, 0);
    }
    return movekeys(spec);
}

// --- the last record of a partial key

static const object_key& key_of(const object_info& object, int number, const char* asked_by) {
    for (const object_key& key : object.layout.keys)
        if (key.number == number) return key;
    miscerror("Internal error in %s - 1", asked_by);
}

// The records whose key begins with the text given for the last part: after it stand the highest characters.
static int get_full_last(const reading& r) {
    object_info& object = r.object;
    const key_misfit misfit = build_key(object, r.spec);
    key2field(r.spec);
    if (misfit.exists()) return io_fail(not_found);
    const object_key& key = key_of(object, r.spec.index, "get_full_last");
    if (key.parts.empty()) miscerror("Internal error in get_full_last - 2");
    const std::size_t given =
        r.spec.key_fields ? static_cast<std::size_t>(r.spec.key_fields) : key.parts.size();
    const std::size_t last = std::min(given, key.parts.size()) - 1;

    const object_field& field = field_in(object, key.parts[last].field);
    std::uint8_t* const text = altrec.data() + field.offset;
    const std::size_t significant = strip_trail(text_view(text, field.size)).size();
    std::memset(text + significant, key.parts[last].descending ? 0x00 : 0xFF, field.size - significant);

    object.o_index = static_cast<std::int16_t>(r.spec.index);
    pos_file(object, get_previous | r.lock(), altrec.data(), r.spec.fields);
    if (r.read_on() != 0) return -1;
    for (std::size_t i = 0; i <= last; ++i) {
        const object_field& part = field_in(object, key.parts[i].field);
        const std::uint8_t* const wanted = field_addr(nullptr, part.field, 0, r.spec.object);
        const std::size_t length = i == last ? significant : part.size;
        if (std::memcmp(wanted, altrec.data() + part.offset, length) == 0) continue;
        object.o_flags |= ob_no_record;
        return r.give_up(not_found);
    }
    return r.finish();
}

// --- the kinds of GET

// Reading on then starts at the first greater key, as behind others that aren't there.
static int miss_key(const reading& r, const key_misfit& misfit) {
    key2field(r.spec);
    pos_file(r.object, stands_behind(r.spec, misfit) ? get_after : std::uint32_t{0}, altrec.data(),
             r.spec.fields);
    if (r.object.o_fd < 0) return -1;
    r.object.o_flags |= ob_no_record;
    return r.give_up(r.spec.has(index_spec::partial_key) ? end_of_run : not_found);
}

static int get_by_key(reading& r) {
    const bool has_key = r.spec.values != 0 || r.spec.has(index_spec::partial_key);
    if (!has_key) return readkey(r.object, r.lock(), r.to, r.spec.fields);
    if (const key_misfit misfit = build_key(r.object, r.spec); misfit.exists()) return miss_key(r, misfit);
    if (readkey(r.object, r.lock(), altrec.data(), r.spec.fields) == 0) return r.finish();

    const int error = iserrno;
    key2field(r.spec);
    if (!r.spec.has(index_spec::partial_key) || error != not_found) return io_fail(error);
    r.spec.flags |= index_spec::next;
    return get_same(r);
}

// Reads on from where a scroll log's rows end.
static void reposition_object(object_info& object) {
    const bool backwards = (object.o_flags & ob_backwards) != 0;
    const std::uint32_t beside = backwards ? get_after : get_before,
                        from_end = backwards ? get_previous : std::uint32_t{0};
    pos_file(object, object.o_flags & ob_no_record ? from_end : beside);
}

// `from_log`: the row was shown before and stands in the log already.
static int get_neighbour(reading& r, int caller, bool& from_log) {
    object_info& object = r.object;
    if (object.o_flags & ob_all_keys) {
        if (object.scroll) {
            const int logged = get_object_scroll(object, r.to, r.direction() | r.lock());
            from_log = logged == 0;
            if (from_log) return 0;
            if (logged < 0 && is_locked_error()) return -1;
            if (logged < 0) reposition_object(object);
        } else if (r.spec.has(index_spec::prev) && !(object.o_flags & ob_backwards) &&
                   caller == get_internal) {
            return io_fail(err_before_first);
        }
    }
    if (r.spec.has(index_spec::same)) return get_same(r);
    if (r.spec.has(index_spec::different)) return get_different(r);
    return nextprev(object, r.direction() | r.lock(), r.to, r.spec.fields);
}

// Makes the spec that of the read which follows the positioning. False when there is no file to read.
static bool go_to_end(key_spec& spec) {
    const bool with_key = spec.values != 0;  // the last record of a key
    if (with_key) spec.flags = (spec.flags & ~index_spec::last) | index_spec::prev | index_spec::same;
    bool can_be_there = true;
    if (position(spec, &can_be_there) != 0) {
        const int error = iserrno != 0 ? iserrno : errno;
        if (error == ENOENT || error == EACCES) return false;
    }
    if (!can_be_there) return io_fail(not_found) == 0;
    if (!with_key) spec.flags |= spec.has(index_spec::first) ? index_spec::next : index_spec::prev;
    return true;
}

static void keep_log(object_info& object, bool keyed, bool restart, const row_id& before) {
    if (!object.scroll) return;
    if (keyed && !restart && object.rowid == before) {
        if (sync_scroll_log(*object.scroll, object.rowid) == 0) return;
        object.o_flags |= ob_scroll_reset;
    } else if (keyed || restart) {
        reset_scroll_log(object.scroll, (object.o_flags & ob_backwards) != 0);
        object.o_flags |= ob_scroll_reset;
    }
    add_scroll_rec(*object.scroll, object.rowid.data(), scroll_append);
}

// Reads that find their own place only need the index; others go on from the current record.
static int choose_index(const reading& r, bool finds_place) {
    if (!finds_place) return pos_index(r.object, r.spec.index);
    r.object.o_index = static_cast<std::int16_t>(r.spec.index);
    pos_file(r.object, get_first, altrec.data());
    return 0;
}

static int get_record(reading& r, int caller) {
    object_info& object = r.object;
    const row_id before = object.rowid;
    const bool at_end = r.spec.has(index_spec::first | index_spec::last);
    const bool beside = r.spec.has(index_spec::next | index_spec::prev);
    const bool keyed = !at_end && !beside && !r.spec.has(index_spec::current);
    bool restart = at_end, from_log = false;
    if (beside && (object.o_flags & ob_was_insert)) return io_fail(ISERR_NO_CURRENT);
    if (r.spec.index != 0 && r.spec.index != object.o_index) {
        restart = true;
        if (choose_index(r, keyed || at_end) != 0) return -1;
    }
    ++object.count.gets;
    if (object.program->screen) ++object.program->screen->gets;

    const bool wants_last_of_key = r.spec.has(index_spec::last) && r.spec.values != 0;
    int result;
    if (wants_last_of_key && r.spec.has(index_spec::full_key))
        result = get_full_last(r);
    else if (at_end)
        result = go_to_end(r.spec) ? get_neighbour(r, caller, from_log) : -1;
    else if (beside)
        result = get_neighbour(r, caller, from_log);
    else if (keyed)
        result = get_by_key(r);
    else
        result = read_current(object, r.lock(), r.spec.fields) == 0 ? r.finish() : -1;
    // The file's end was only met on the way to a key that isn't there.
    if (result != 0 && iserrno == end_of_run && wants_last_of_key) iserrno = not_found;
    if (result == 0 && !from_log) keep_log(object, keyed, restart, before);
    return result;
}

// The same in a loop whose sections want their row back.
static int get_beside_row(reading& r, int caller) {
    std::uint8_t before[io_max_record];
    const auto size = static_cast<std::size_t>(r.object.layout.record_size);
    std::memcpy(before, r.to, size);
    const int result = get_record(r, caller);
    if (result == 0) row_keeper::note_read(r.to, size, r.to, before);
    return result;
}

static std::string description(const key_spec& spec) {
    struct part {
        int flag;
        const char* text;
    };
    static constexpr part parts[] = {{index_spec::next, " NEXT"},          {index_spec::prev, " PREVIOUS"},
                                     {index_spec::first, " FIRST"},        {index_spec::last, " LAST"},
                                     {index_spec::current, " CURRENT"},    {index_spec::same, " SAME"},
                                     {index_spec::different, " DIFFERENT"}};
    std::string text = "GET";
    for (const part& p : parts)
        if (spec.has(p.flag)) text += p.text;
    return text;
}

int get(const key_spec& spec, int caller, op_link error_codes, const std::uint8_t* same_as) {
    const scoped_value internal(io_internal, caller == get_internal);
    object_info& object = object_at(spec.object);
    const bool aside = spec.has(index_spec::look_up);
    reading r{spec, object, aside ? altrec.data() : object.record(), same_as};
    const bool is_noted = !aside && row_keeper::is_needed();
    if ((is_noted ? get_beside_row(r, caller) : get_record(r, caller)) == 0) {
        if (!aside) copyout_fl(object, spec.fields);
        return 0;
    }
    if (caller != get_reports_all && in_errno_list(error_codes)) return -1;
    ioerror(description(spec), &object, -1, !spec.has(index_spec::next | index_spec::prev));
}

int get(op_link spec, int error_end, op_link error_codes) {
    const key_spec wanted(spec);
    object_info& object = object_at(wanted.object);
    if (object.away_on != 0 && wanted.has(index_spec::next | index_spec::prev | index_spec::current)) {
        need_open(object);
        object.o_flags &= ~std::uint32_t{ob_extracted};
    }
    if (wanted.has(index_spec::current)) return get(wanted, error_end, error_codes);
    leave_loop(object);
    const int result = get(wanted, error_end, error_codes);
    if (result == 0) note_program_move(object, wanted.fields != 0);
    return result;
}

// The flags for the place of a key that no record has.
static int beside(const key_spec& spec, const key_misfit& misfit) {
    const bool behind = stands_behind(spec, misfit);
    if (spec.has(index_spec::prev))
        return behind ? spec.flags : (spec.flags & ~index_spec::prev) | get_before;
    return (spec.flags & ~(index_spec::next | index_spec::after)) |
           (behind ? index_spec::after : index_spec::next);
}

int position(const key_spec& wanted, bool* can_be_there) {
    key_spec spec = wanted;
    object_info& object = object_at(spec.object);
    if (spec.index != 0) object.o_index = static_cast<std::int16_t>(spec.index);
    if (spec.values != 0) {
        const key_misfit misfit = build_key(object, spec);
        key2field(spec);
        if (misfit.exists()) spec.flags = beside(spec, misfit);
        if (can_be_there) *can_be_there = !misfit.is_within(spec.key_fields);
    }
    const bool has_key = spec.values != 0 || spec.has(index_spec::first | index_spec::last);
    return pos_file(object, static_cast<std::uint32_t>(spec.flags), has_key ? altrec.data() : nullptr,
                    spec.fields);
}

int position(op_link spec) {
    const key_spec wanted(spec);
    object_info& object = object_at(wanted.object);
    leave_loop(object);
    const int result = position(wanted);
    note_program_move(object);
    return result;
}

void fill_key(const object_info& object, int parts, bool low, const std::uint8_t* record) {
    if (!record) record = object.record();
    const object_key* found = nullptr;
    for (const object_key& key : object.layout.keys)
        if (key.number == object.o_index) found = &key;
    if (!found) execerror("Internal error - fill_key");
    const std::size_t copied = parts < 1 ? found->parts.size() : static_cast<std::size_t>(parts);
    for (std::size_t i = 0; i < found->parts.size(); ++i) {
        const object_field& field = field_in(object, found->parts[i].field);
        if (i < copied)
            std::memcpy(altrec.data() + field.offset, record + field.offset, field.size);
        else
            fill_key_part(object, found->parts[i], !low);
    }
}

// --- review areas

constexpr be24_at key_fields_of_screen{48};

// Goes on from the current record. 0, or the mode to position with when there is nothing to go on from.
static std::uint32_t stay_on_record(object_info& object) {
    const bool is_there = !(object.o_flags & ob_no_record) && reread(object, 0) == 0;
    if (!is_there && nextprev(object, get_next) != 0) return get_next;
    if (!object.scroll) {  // so that the next read brings this one
        nextprev(object, get_previous);
        object.o_flags |= ob_at_start;
    }
    return 0;
}

static std::uint32_t review_mode(const std::uint8_t* screen, const object_info& object, int direction) {
    const bool logged = (object.o_flags & ob_all_keys) != 0;
    const int review = get(screen, screen_rec::s_review);
    const std::uint32_t from_start = review & screen_rec::from_start ? get_first : std::uint32_t{0};
    if (direction >= 0) return logged || direction > 0 ? get_next : get_previous;
    return logged || !(review & screen_rec::from_end) ? from_start : std::uint32_t{get_last};
}

std::uint32_t pos_review(op_link screen_link, int direction) {
    const std::uint8_t* const screen = table_at(screen_link);
    object_info& object = object_at(get(screen, screen_rec::s_primary));
    reset_scroll_log(object.scroll, object.scroll && object.scroll->reverse);
    if (const int index = get(screen, screen_rec::s_index)) object.o_index = static_cast<std::int16_t>(index);

    if (get(screen, screen_rec::s_flags) & screen_rec::same) {
        const bool from_end = (get(screen, screen_rec::s_review) & screen_rec::from_end) != 0;
        const bool forwards = (object.o_flags & ob_all_keys) || direction > 0 || !from_end;
        const op_link key_fields = get(screen, key_fields_of_screen);
        const int parts =
            key_fields ? count_dflist(prg->table, key_fields) : get(screen, screen_rec::s_keycount);
        if (parts > 0) fill_key(object, parts, forwards);
        pos_file(object, forwards ? get_next : get_previous, parts > 0 ? altrec.data() : nullptr);
        object.o_flags &= ~std::uint32_t{ob_scroll_reset};
        return 0;
    }
    std::uint32_t mode = review_mode(screen, object, direction);
    if (mode == 0) mode = stay_on_record(object);
    if (mode == 0) return 0;
    pos_file(object, mode);
    object.o_flags &= ~std::uint32_t{ob_scroll_reset};
    if (mode == get_first || mode == get_last) return 0;
    object.o_flags |= ob_scroll_reset;
    return ob_scroll_reset;
}
