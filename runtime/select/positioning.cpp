// How a screen moves in its select: back and forth in the rows that it has logged, to the row that has the
// values in the fields, and back to its record when a mode has ended.
#include <array>
#include <cstring>
#include <iterator>
#include <optional>
#include <vector>

#include "dbaccess/record_layer.h"
#include "dbaccess/scroll_log.h"
#include "lib/program_hooks.h"
#include "runtime/select/engine.h"

// --- the scroll log

// What the log keeps of a row that stands for a record. The first identifier is null once that is deleted.
using logged_rowids = std::array<std::uint8_t, 2 * rowid_length>;

static row_id rowid_at(const std::uint8_t* bytes) {
    row_id rowid;
    std::copy_n(bytes, rowid_length, rowid.begin());
    return rowid;
}

static void log_rowids(scroll_log& log, const row_id& record, const row_id& sorted, scroll_change change) {
    logged_rowids entry;
    std::ranges::copy(sorted, std::ranges::copy(record, entry.begin()).out);
    add_scroll_rec(log, entry.data(), change);
}

// The record of the log's next (1), previous (-1) or current (0) entry; none beyond its ends.
static std::optional<row_id> logged_record(scroll_log& log, int step) {
    logged_rowids entry;
    return get_scroll_rec(log, entry.data(), step) == 0 ? std::optional(rowid_at(entry.data()))
                                                        : std::nullopt;
}

row_id sel_rowid(const sel_state* select) {
    return select->has(sel_rowid_mode) ? rowid_at(select->row) : row_id{};
}

void log_row(sel_state& select) {
    if (!select.scroll) return;
    if (select.has(sel_rowid_mode))
        log_rowids(*select.scroll, sel_rowid(&select), select.sort_rowid, scroll_append);
    else
        add_scroll_rec(*select.scroll, select.row, scroll_append);
}

void log_row_as_gone(sel_state& select) {
    log_rowids(*select.scroll, {}, {}, scroll_rewrite);
}

// The next logged record that still qualifies. When all ahead are gone and the file has no more, the nearest
// one behind takes their place.
static int get_logged_record(sel_state& select, int step) {
    object_info& object = *first_object(select).info;
    const row_id before = object.rowid;
    const bool file_has_more = step > 0 && !select.has(sel_before_first | sel_past_end);
    bool found_gone = false;
    for (const int direction : {step, -step}) {
        while (const auto rowid = logged_record(*select.scroll, direction)) {
            if (!rowid_is_null(*rowid) && read_row_record(select, *rowid, false) == 0) return 0;
            if (!rowid_is_null(*rowid) && iserrno != ISERR_NOT_FOUND) return -1;
            log_row_as_gone(select);
            found_gone = true;
        }
        if (!found_gone) break;
        if (file_has_more && direction == step && read_row_record(select, before, false) == 0) return 1;
    }
    isrowid = before;
    if (found_gone) set_rowid(object, first_object(select).field_list, false);
    return select.scroll->position < 0 ? io_fail(err_before_first) : 1;
}

int get_scroll_sel(sel_state& select, bool forwards) {
    const int step = forwards != select.has(sel_reverse) ? 1 : -1;
    if (select.has(sel_rowid_mode)) return get_logged_record(select, step);
    if (select.has(sel_grouped)) select.row = select.group_row.data();
    return get_scroll_rec(*select.scroll, select.row, step);
}

sel_place sel_status(const sel_state* select) {
    if (scroll_log* const log = select->scroll) {
        if (log->position < 0) return sel_before_rows;
        if (log->position < log->count) {
            const bool gone =
                select->has(sel_rowid_mode) && rowid_is_null(logged_record(*log, 0).value_or(row_id{}));
            return gone ? sel_no_row : sel_on_row;
        }
    }
    if (select->has(sel_before_first)) return sel_before_rows;
    if (select->has(sel_past_end)) return sel_behind_rows;
    return select->has(sel_position_lost | sel_no_row_yet) ? sel_no_row : sel_on_row;
}

// --- the current record

int sel_reread(std::uint32_t link, sel_state* select, bool lock, bool move) {
    object_info& object = db_current->object(link);
    const std::uint32_t options = lock ? std::uint32_t{get_lock} : 0;
    if (!select) {
        if (object.o_flags & ob_no_current) return io_fail(ISERR_NOT_FOUND);
        if (reread(object, options) < 0) return -1;
        sel_hooks.copyout(object);
        return 0;
    }
    if (first_object(*select).info != &object) miscerror("Internal error - lost object in sel_reread");
    if (first_object(*select).cursor.read_again(options) != 0) return -1;
    if (!sel_re_validate(select, false)) {
        if (lock) release_previous_lock(object);
        select->flags |= sel_position_lost;
        return io_fail(ISERR_NOT_FOUND);
    }
    continue_from_record(*select);
    if (move) sel_mv_fields(select);
    return 0;
}

bool sel_has_record(sel_state* select, const std::vector<std::uint8_t>& record) {
    if (!select->has(sel_rowid_mode)) return true;  // no record makes a row
    const scoped_value<sel_state*> kept_select(curr_sh);
    const scoped_value<std::uint32_t> kept_flags(select->flags);
    const scoped_value<int> kept_iserrno(iserrno);
    std::uint8_t* const read = first_object(*select).cursor.record();
    const std::vector<std::uint8_t> row = select->joined_row, last_read(read, read + record.size());
    const bool is_row = sel_qualifies(select, record.data()) &&
                        (!select->has(sel_sort_built) || select->sorted.has_row(select->row, rowid_length));
    std::ranges::copy(row, select->joined_row.begin());
    std::ranges::copy(last_read, read);
    return is_row;
}

void sel_restart_si(std::uint32_t link, sel_state* select) {
    object_info& object = db_current->object(link);
    object.o_flags &= ~ob_scroll_stale;
    scroll_log* const log = select->scroll;
    if (!log || !select->has(sel_rowid_mode) || select->has(sel_before_first | sel_past_end)) return;
    const int position = log->position;
    row_id last{};
    for (auto rowid = logged_record(*log, 0); rowid; rowid = logged_record(*log, 1))
        if (!rowid_is_null(*rowid)) last = *rowid;
    log->position = position;
    isrowid = last;
    set_rowid(object, first_object(*select).field_list, false);
}

void sel_reset_log(std::uint32_t link, sel_state* select) {
    object_info& object = db_current->object(link);
    object.o_flags &= ~ob_scroll_stale;
    if (select)
        select->flags |= sel_log_reset;
    else
        object.o_flags |= ob_scroll_reset;
    scroll_log* const log = select ? select->scroll : object.scroll;
    if (!log || (select && !select->has(sel_rowid_mode))) return;  // other rows can't be made from one record
    reset_scroll_log(log, false);
    if (has_no_record(object)) return;
    isrowid = object.rowid;
    set_rowid(object, select ? first_object(*select).field_list : 0, false);
    log_rowids(*log, object.rowid, {}, scroll_append);
    if (select) continue_from_record(*select);
}

// --- finding a row by its values

int sel_position(sel_state* select, int leading_parts) {
    select->start_parts = std::min(leading_parts, static_cast<int>(select->order.size()));
    select->flags = (select->flags & ~(sel_before_first | sel_past_end)) | sel_position_lost;
    if (select->scroll) {
        reset_scroll_log(select->scroll, false);
        select->flags |= sel_log_reset;
    }
    if (select->has(sel_sort_built)) return position_sort_file(*select);
    select->flags |= sel_key_start;
    return 0;
}

static bool row_has_key(const sel_state& select) {
    const auto given = std::span(select.order).first(static_cast<std::size_t>(select.start_parts));
    return std::ranges::all_of(given, [&](const sel_item* item) {
        return std::memcmp(select.row + item->place, program_value(*item), item->field.size) == 0;
    });
}

// Where a row or a record stands in the select's order: before (below 0), at or behind the values in the
// fields.
static int side_of_key(const sel_state& select, const std::uint8_t* image, bool is_row) {
    for (const sel_item* const item : select.order) {
        if (!item->object) continue;
        const field_desc desc = item->field.desc;
        const std::uint8_t* const value = image + (is_row ? item->place : item->field.offset);
        const int side = cmp_values(value_in(value, desc), value_in(program_value(*item), desc));
        if (side != 0) return is_descending(*item) ? -side : side;
    }
    return 0;
}

static int fetch_on(sel_state& select) {
    return sel_fetch(&select, select.has(sel_reverse) ? sel_previous : sel_next);
}

static int fetch_at_key(sel_state& select, int leading_parts = sel_whole_key) {
    sel_position(&select, leading_parts);
    return fetch_on(select);
}

static bool can_return_to_record(const sel_state& select) {
    if (!select.has(sel_rowid_mode) || select.objects.size() != 1) return false;
    const char type = first_object(select).info->layout.file_type;
    return !select.order.empty() || (type != 'I' && type != 'M');
}

// Among the rows that have the values in the fields.
template <class Test>
static bool fetch_among_equals(sel_state& select, Test is_wanted) {
    for (int result = fetch_at_key(select); result == 0 && row_has_key(select); result = fetch_on(select))
        if (is_wanted()) return true;
    return false;
}

namespace {

struct key_value {
    int place;  // in the row
    std::vector<std::uint8_t> value;
};

}  // namespace

// Whether the row brings the object's first key into the fields.
static bool shows_first_key(const sel_object& object) {
    const auto is_shown = [&](const object_key_part& part) {
        const sel_item* const item = obj_item_for_field(object, part.field);
        return object.info->layout.find(part.field) &&
               (object.whole_record || (item && is_result_column(*item)));
    };
    const std::vector<object_key>& keys = object.info->layout.keys;
    return !keys.empty() && std::ranges::all_of(keys.front().parts, is_shown);
}

bool sel_shows_key(const sel_state* select, const object_info& object) {
    return std::ranges::any_of(select->objects, [&](const sel_object* each) {
        return each->info == &object && shows_first_key(*each);
    });
}

// What tells rows apart that stand for no record: the values of the first keys that stand in them whole.
static std::vector<key_value> keys_in_fields(const sel_state& select) {
    std::vector<key_value> keys;
    for (const sel_object* const object : select.objects) {
        if (!shows_first_key(*object)) continue;
        const object_layout& layout = object->info->layout;
        for (const object_key_part& part : layout.keys.front().parts) {
            const object_field& field = field_in(*object->info, part.field);
            const std::uint8_t* const value = sel_hooks.field_addr(nullptr, part.field, 0, layout.link);
            keys.push_back({object->whole_record ? object->record_place + field.offset
                                                 : obj_item_for_field(*object, part.field)->place,
                            {value, value + field.width()}});
        }
    }
    return keys;
}

static bool has_keys(const sel_state& select, const std::vector<key_value>& keys) {
    return std::ranges::all_of(keys, [&](const key_value& key) {
        return std::ranges::equal(key.value, std::span(select.row + key.place, key.value.size()));
    });
}

// The next fetch goes on behind the values in the fields.
static int give_up_key(sel_state& select, int leading_parts) {
    select.flags |= sel_inexact;
    sel_position(&select, leading_parts);
    return io_fail(ISERR_NOT_FOUND);
}

static bool put_shown_row(sel_state& select) {
    return sel_mv_fields(&select) && sel_hooks.user_filter();
}

static int show_found_row(sel_state& select) {
    while (!put_shown_row(select)) {
        if (fetch_on(select) != 0) return -1;
        if (!row_has_key(select)) return give_up_key(select, select.start_parts);
    }
    return 0;
}

static int find_nearest(sel_state& select) {
    select.flags |= sel_reverse;
    if (select.scroll && select.scroll->count > 0) select.flags |= sel_inexact;
    return fetch_at_key(select) == 0 ? show_found_row(select) : -1;
}

static int find_key(sel_state& select, int leading_parts = sel_whole_key) {
    if (fetch_at_key(select, leading_parts) != 0) return -1;
    return row_has_key(select) ? show_found_row(select) : give_up_key(select, leading_parts);
}

// Among the rows that have the values in the fields, the one whose keys stand there, too.
static bool find_by_keys(sel_state& select) {
    const std::vector<key_value> keys = keys_in_fields(select);
    return !keys.empty() && !select.order.empty() &&
           fetch_among_equals(select, [&] { return has_keys(select, keys); });
}

int sel_find_key(sel_state* select, int leading_parts) {
    select->flags &= ~(sel_reverse | sel_inexact);
    if (leading_parts == sel_whole_key && find_by_keys(*select)) return show_found_row(*select);
    return find_key(*select, leading_parts);
}

// The first row that is wanted, or the next one behind it that passes the user's filters: all are read anew.
template <class Test>
static int find_from_start(sel_state& select, Test is_wanted) {
    if (sel_restart(&select, false) != 0) return -1;
    do
        if (sel_fetch(&select, sel_next) != 0) return -1;
    while (!is_wanted());
    while (!put_shown_row(select))
        if (sel_fetch(&select, sel_next) != 0) return -1;
    return 0;
}

// An object without a current record stands before the one that takes its place, as after a DELETE. After an
// INSERT it stands on the new one, which the fields may still hold.
static int find_record(sel_state& select) {
    sel_object& first = first_object(select);
    object_info& object = *first.info;
    const auto fetch_record = [&](const row_id& wanted) {
        return fetch_among_equals(select, [&] { return sel_rowid(&select) == wanted; });
    };
    const row_id inserted = object.o_flags & ob_was_insert ? object.rowid : row_id{};
    if (!rowid_is_null(inserted) && fetch_record(inserted)) return show_found_row(select);
    if (has_no_record(object)) {
        object.selected = nullptr;
        const std::uint32_t onwards = first.backwards ? get_previous : get_next;
        if (nextprev(object, onwards, first.cursor.record()) < 0) return find_nearest(select);
        const int side = side_of_key(select, first.cursor.record(), false);
        if (side > 0 && !select.has(sel_sort_built)) select.flags |= sel_inexact;
        if (side != 0) return find_key(select);
    }
    if (rowid_is_null(object.rowid)) get_rowid(object);
    const row_id current = object.rowid;
    return fetch_record(current) ? show_found_row(select) : find_key(select);
}

int sel_find(sel_state* select) {
    select->flags &= ~(sel_reverse | sel_inexact);
    // Groups that are added up while the index is read can't be read back.
    if (select->has(sel_grouped) && !select->has(sel_sort_built))
        return find_from_start(*select, [&] { return side_of_key(*select, select->row, true) >= 0; });
    if (can_return_to_record(*select)) return find_record(*select);
    return find_by_keys(*select) ? show_found_row(*select) : find_key(*select);
}

// The values by which the row's record is sorted now go into the fields. False when another one has got its
// number in the file, or it is no row any more.
static bool take_stored_order(sel_state& select) {
    sel_object& first = first_object(select);
    object_info& object = *first.info;
    const bool by_record = can_return_to_record(select);
    if (by_record && has_no_record(object)) return false;
    if (by_record && rowid_is_null(object.rowid)) get_rowid(object);
    isrowid = by_record ? object.rowid : first.row_record;
    if (set_rowid(object, 0, false) != 0 || reread(object, 0, altrec.data()) != 0 ||
        !same_key(object, 1, object.record(), altrec.data()) ||
        (by_record && !sel_qualifies(&select, altrec.data())))
        return false;
    for (const sel_item* const item : select.order)
        if (item->object == &first)
            put_read(program_value(*item), altrec.data() + item->field.offset, item->field.width());
    return true;
}

int sel_find_again(sel_state* select) {
    const std::vector<key_value> keys = keys_in_fields(*select);
    if (keys.empty() || select->has(sel_grouped)) return sel_find(select);
    const bool is_sorted = select->has(sel_sort_built), by_record = can_return_to_record(*select);
    const bool is_there = (by_record || !is_sorted) && take_stored_order(*select);
    if (!is_sorted || (by_record && !is_there)) return sel_find(select);
    const row_id current = first_object(*select).info->rowid;
    const auto is_same = [&] {
        if (by_record) return sel_rowid(select) == current;
        if (std::ranges::any_of(keys, [&](const key_value& key) { return has_keys(*select, {key}); }))
            renew_sorted_row(*select);  // one of its records may have got the number of another one
        return has_keys(*select, keys);
    };
    if (sel_find(select) == 0 && is_same()) return 0;
    if (find_from_start(*select, is_same) == 0) return 0;  // the sort file is older than the change
    return sel_find(select);
}
