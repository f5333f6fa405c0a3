// The nested loop over a select's objects, forwards or backwards. Each object is entered anew for every
// combination of the records before it; an outer group that has led to no row for one stands in with empty
// values.
#include <cstring>
#include <optional>

#include "dbaccess/passed_records.h"
#include "dbaccess/places.h"
#include "dbaccess/record_layer.h"
#include "lib/scoped_value.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/select/engine.h"

using item_flag = sel_item_rec;

// --- one record

bool joins_hold(const sel_state& select, std::span<const sel_join> joins) {
    // Both sides are read from the row, not from the cursors, so the object's record must have
    // been put there before. Fields of the same form are compared byte by byte over the shorter
    // width; others go through their values, so that different forms of one number can match.
    return std::ranges::all_of(joins, [&](const sel_join& join) {
        const object_field &own = join.item->field, &other = join.source->field;
        const std::uint8_t* const a = select.row + join.item->place;
        const std::uint8_t* const b = select.row + join.source->place;
        if (same_form(own, other)) return std::memcmp(a, b, std::min(own.width(), other.width())) == 0;
        return cmp_values(value_in(a, own.desc), value_in(b, other.desc)) == 0;
    });
}

// Which rows come goes by the records as the select has read them first.
static const std::uint8_t* deciding_record(sel_object& object) {
    // Gives the cursor's record itself, or a copy in which the values noted by the loop replace
    // the present ones. The copy lies in a static buffer that the next call overwrites, so the
    // pointer must be used up before that.
    const std::uint8_t* const record = object.cursor.record();
    if (!object.loop.any_noted) return record;
    const auto as_met = values_as_met(object.loop, place_number(object.info->rowid));
    if (as_met.empty()) return record;
    static std::vector<std::uint8_t> decides;
    decides.assign(record, record + object.info->layout.record_size);
    for (const auto& [place, value] : as_met) std::ranges::copy(value, decides.begin() + place.second);
    return decides.data();
}

// Copies the cursor's record into the row; false when it can't be part of one.
static bool take_record(sel_state& select, sel_object& object) {
    // The filters are tested on the record before anything is copied, so a record that they refuse
    // leaves the row as it was.
    const std::uint8_t* const record = deciding_record(object);
    for (const sel_item* const item : object.filters)
        if (!in_any_range(value_in(record + item->field.offset, item->field.desc), item->ranges))
            return false;
    // The joins compare places within the row, so they can only be tested after the copy. A record
    // that fails them stays in the row until another one is put there.
    put_into_row(select, object, record);
    return joins_hold(select, object.joins);
}

// With nothing done and nothing deleted the answer is no without asking for the row id, which
// keeps the common case cheap.
static bool was_delivered(sel_object& object) {
    if (object.loop.done.empty() && !object.loop.deleted) return false;
    if (rowid_is_null(object.info->rowid)) get_rowid(*object.info);
    return is_done(*object.info, object.loop, object.cursor.record());
}

// True when the loop can read on: either it stands here without a record yet, or it was left and
// return_to_loop succeeds, and then the selection goes back to this select. What the lookup holds
// is dropped in each case, also when the answer is false.
bool return_into_place(const sel_state& select, sel_object& object) {
    object.lookup.forget();
    if (object.loop.place == running_loop::here) return !object.loop.record;  // it has none yet, and begins
    if (object.loop.place != running_loop::left || !return_to_loop(*object.info, object.loop)) return false;
    object.info->selection = select.owner;
    return true;
}

// Reads until a record is new to the loop and passes take_record, and returns 0 with that record
// in the row. Otherwise it is -1 with the reason in iserrno; ISERR_END tells join_fetch to go back
// one level.
static int next_record(sel_state& select, sel_object& object, bool forwards) {
    object_info& info = *object.info;
    // Modes move a screen's object as they like, and its select goes on from there.
    const bool may_move = select.has(sel_of_screen);
    bool is_new;
    do {
        // A null record stands for one combination only. Asked for another, the object is at its
        // end.
        if (object.is_null) return io_fail(ISERR_END);
        if (object.cursor.is_spent() && !(may_move && &object == select.objects.front())) {
            release_previous_lock(info);
            // The count of rows was noted in enter, so an equal count means that none was accepted
            // since then.
            const bool unseen = object.rows_at_entry == select.rows_accepted;  // it made no row
            if (unseen && info.selection == select.owner) info.o_flags |= ob_at_end;
            return io_fail(ISERR_END);
        }
        if (!may_move && !is_in_place(select, object)) {
            select.flags |= sel_before_first | sel_past_end;
            select.failed = &info;
            iserrno = err_current_changed;
            sel_report_failure(&select);
        }
        // An object that is itself read backwards turns the direction round: forwards with
        // backwards set gives onwards = false.
        const bool onwards = forwards != object.backwards;
        const int result =
            object.lookup.helps() ? object.lookup.read(select, object, onwards) : object.cursor.read(onwards);
        // Set before the result is looked at, so the object belongs to this select after a failed
        // read, too.
        info.selection = select.owner;
        if (result != 0) return -1;
        is_new = !was_delivered(object);
        // In a do-while loop this jumps to the condition. There !is_new is true, so the next
        // record is read and take_record isn't called for this one.
        if (!is_new) continue;
        note_loop_read(info, object.loop, object.cursor.record());
        if (object.is_shared && !select.has(sel_of_screen | sel_sort_required)) note_met(info, object.loop);
        if (!select.has(sel_grouped)) object.row_record = info.rowid;
    } while (!is_new || !take_record(select, object));
    return 0;
}

// --- outer groups

// The value that an item's conditions leave it, if it is one only: in their only alternative it is both a
// lower and an upper bound, whatever other bounds there are.
static std::optional<plain_value> pinned_value(const sel_state& select, sel_item& item) {
    // With >= 5, <= 5 and <= 9 in the only alternative, the first two make a pair and the value is
    // 5. With 5 or 7 as two alternatives there is none. The ranges must be evaluated first, since
    // they are what is searched here.
    constexpr int at_least = cmp_greater | cmp_equal, at_most = cmp_less | cmp_equal;
    if (!sel_hooks.shows_sought_values) return std::nullopt;
    evaluate_ranges(select, item);
    if (item.ranges.size() != 1) return std::nullopt;
    const auto is_bound = [numeric = is_numeric(item.field.desc)](const value_bound& bound, int flags) {
        return bound.flags == flags && bound.value.numeric == numeric;
    };
    for (const value_bound& low : item.ranges.front())
        for (const value_bound& high : item.ranges.front())
            if (is_bound(low, at_least) && is_bound(high, at_most) && cmp_values(low.value, high.value) == 0)
                return low.value;
    return std::nullopt;
}

// An item without a source goes by its own conditions. One whose source is in a null record takes
// over what was sought there, because the place in the row may have been emptied when the value
// didn't fit. Otherwise the row has the value. So a value passes along a chain of outer objects
// even through a field that is too short for it.
static std::optional<plain_value> sought_value(const sel_state& select, sel_item& item) {
    const sel_item* const source = item.source;
    if (!source) return pinned_value(select, item);
    if (source->object && source->object->is_null && source->sought) return source->sought;
    return value_in(select.row + source->place, source->field.desc);
}

static void put_empty_value(std::uint8_t* to, const object_field& field) {
    set_null_val(to, field.desc, field.type, field.occurs);
}

// Empties the whole record first if the row has one, then gives each item the value it was sought
// by, where that is known. Sources must be filled in before the items that refer to them, which
// holds as the objects are handled in the order of their levels.
static void put_null_record(sel_state& select, sel_object& object) {
    object.is_null = true;
    if (object.whole_record)
        for (const object_field& field : object.info->layout.fields)
            put_empty_value(select.row + object.record_place + field.offset, field);
    for (sel_item* const item : object.items) {
        std::uint8_t* const to = select.row + item->place;
        put_empty_value(to, item->field);
        item->sought = sought_value(select, *item);
        if (item->source) {
            convert_value(select.row + item->source->place, item->source->field, to, item->field);
        } else if (item->sought) {
            // The value goes through the value stack, which is emptied for it, so nothing on the
            // stack outlasts this call.
            sp = -1;
            push_value(*item->sought);
            store(to, item->field.desc, item->field.type);
        }
        // What was stored is read back and compared. If ABCDEF is sought in a field of four
        // characters, ABCD comes back, which is a different value, and the field is emptied. The
        // item's sought value remains whole for the items that are joined to it.
        const bool is_cut = item->sought && cmp_values(value_in(to, item->field.desc), *item->sought) != 0;
        if (is_cut) put_empty_value(to, item->field);
    }
}

// --- where an object starts

// The values in the program's fields for the leading key parts, as far as they belong to the select's order.
static std::vector<const std::uint8_t*> start_key(const sel_state& select, const sel_object& object) {
    // One entry for each key part from the first on; null stands for a part that a join or an
    // equality fixes already. The first part that is neither fixed nor in the given order ends the
    // list, and nulls at its end are dropped. So fixed, ordered, fixed gives {null, value}, and an
    // empty list means that the program's fields have no say in where this object starts.
    std::vector<const std::uint8_t*> values;
    const auto given = std::span(select.order).first(static_cast<std::size_t>(select.start_parts));
    for (const sel_item* const item : object.key_items) {
        const auto entry = std::ranges::find_if(given, [&](const sel_item* each) {
            return same_ring(*item, *each) && same_form(item->field, each->field);
        });
        const bool is_fixed = item->limited_part >= 0 && (item->source || item->has(item_flag::one_equality));
        if (!is_fixed && entry == given.end()) break;
        values.push_back(is_fixed ? nullptr : program_value(**entry));
    }
    while (!values.empty() && !values.back()) values.pop_back();
    return values;
}

// Compares the row with the start values, so it is meant for a record that has just been put
// there. Fixed parts are passed over, and without values the answer is true: such an object
// doesn't keep the later ones from starting at their own keys.
static bool stands_at_start_key(const sel_state& select, const sel_object& object) {
    const auto values = start_key(select, object);
    for (std::size_t i = 0; i < values.size(); ++i) {
        const sel_item& item = *object.key_items[i];
        if (values[i] && std::memcmp(values[i], select.row + item.place, item.field.size) != 0) return false;
    }
    return true;
}

// An exclusive start passes only the rows that have all the values, so it is the last object's with any.
static void start_at_key(sel_state& select, std::size_t level) {
    const auto has_values = [&](const sel_object* object) { return !start_key(select, *object).empty(); };
    const bool is_last = std::ranges::none_of(std::span(select.objects).subspan(level + 1), has_values);
    sel_object& object = *select.objects[level];
    const auto values = start_key(select, object);
    // Only the last object with start values may exclude equality. If an earlier one did, all its
    // rows with that first value would be lost, also those whose later values lie behind the
    // start.
    object.cursor.start_at(values, select.has(sel_inexact) && is_last && !values.empty());
}

// An outer group that started at a key may have passed over its rows.
static bool needs_null_row(const sel_state& select, const sel_object& object, bool at_key) {
    // The test for is_null keeps the loop from going round for ever: if the null row itself is
    // refused, the count of rows hasn't changed, and without the test the same null row would be
    // made again.
    if (object.group_size == 0 || object.is_null || object.rows_at_entry != select.rows_accepted)
        return false;
    // At a key, no match may just mean that the matches lie before the start. Only an object
    // without start values of its own has been read in full.
    return !at_key || start_key(select, object).empty();
}

// Prepares an object for a new combination of the records before it. What was done and brought is
// forgotten, since a record may come again with other partners.
static void enter(sel_state& select, std::size_t level, bool at_key) {
    sel_object& object = *select.objects[level];
    object.is_null = false;
    object.loop.done.clear();
    object.loop.brought.clear();
    object.loop.changed_records.clear();
    object.rows_at_entry = select.rows_accepted;
    // Joined key parts get their values from the row, so the objects before must have their
    // records there, and this must precede the start of the cursor.
    for (const sel_item* const item : std::span(object.key_items).first(object.limited_parts))
        if (item->source)
            object.cursor.pin(item->limited_part, select.row + item->source->place, item->source->field);
    at_key ? start_at_key(select, level) : object.cursor.start();
    // This only sets a mark; the lookup takes place at the first read, with the row as it is then.
    if (object.joined_without_key) object.lookup.begin();
}

// Runs once before the first read. Values from outside the select are copied into the row here and
// not again for each record, so they stay the same while the loop runs.
static void begin_join(sel_state& select) {
    for (sel_object* const object : select.objects) object->info->selection = select.owner;
    if (select.has(sel_outer_references))
        for (const sel_item& item : select.items)
            if (item.has(item_flag::outer_reference) && !item.object && !item.has(item_flag::host_field))
                std::memcpy(select.row + item.place, program_value(item), item.field.width());
    enter(select, 0, select.has(sel_key_start));
    select.join_begun = true;
}

// --- whole rows

static bool passes_where(const sel_state& select) {
    // Without calculated joins the conditions are tested directly. Otherwise the objects with a
    // null record are told by bits, the first and third giving 1 + 4 = 5, and joins_without_match
    // decides by them; no result refuses the row.
    if (select.calculated_joins.empty()) return row_passes(select, select.where);
    std::uint32_t without_record = 0;
    for (std::size_t i = 0; i < select.objects.size(); ++i)
        if (select.objects[i]->is_null) without_record |= 1u << i;
    const auto fulfilled = joins_without_match(select.calculated_joins, without_record);
    return fulfilled && row_passes(select, select.where, *fulfilled);
}

// Completes a row whose records are all in place: columns first, then the conditions, then the row
// ids. These go to the front of the row, one for each identified object, with an empty one for a
// null record, so that the positions of the others don't shift. A refused row gets no ids.
static bool row_qualifies(sel_state& select) {
    const scoped_value joining(select.joining, true);
    compute_columns(select, false);
    if (!passes_where(select)) return false;
    std::uint8_t* to = select.row;
    for (const sel_object* const object : std::span(select.objects).first(select.identified)) {
        if (!object->is_null && rowid_is_null(object->info->rowid)) get_rowid(*object->info);
        to = std::ranges::copy(object->is_null ? row_id{} : object->info->rowid, to).out;
    }
    return true;
}

// Tests the row again with what the first object's cursor holds now; the other objects' records
// are taken from the row as they are. With claim, the select also takes the object over and logs
// the row.
bool sel_re_validate(sel_state* select, bool claim) {
    curr_sh = select;
    sel_object& object = first_object(*select);
    // These two flags go before the test and stay cleared when it fails; those for the key start
    // and the missing row go only after it has succeeded.
    if (claim) {
        object.info->selection = select->owner;
        select->flags &= ~(sel_before_first | sel_past_end);
    }
    if (select->has(sel_of_screen)) follow_program(*select);
    // A new first record can break the joins of later objects, so these are tested again. A null
    // record was never joined by its values and passes.
    const auto is_joined = [&](const sel_object* other) {
        return other->is_null || joins_hold(*select, other->joins);
    };
    if (!take_record(*select, object) || !std::ranges::all_of(select->objects, is_joined)) return false;
    if (!row_qualifies(*select)) return false;
    select->flags &= ~(sel_key_start | sel_no_row_yet);
    if (claim) log_row(*select);
    return true;
}

// The cursor's buffer is overwritten with the given record, as the test reads from there. memmove
// allows the record to be that buffer itself.
bool sel_qualifies(sel_state* select, const std::uint8_t* record) {
    sel_object& object = first_object(*select);
    std::memmove(object.cursor.record(), record, object.info->layout.record_size);
    return sel_re_validate(select, false);
}

// A record that is gone and one that no longer qualifies both end in ISERR_NOT_FOUND, so callers
// can treat them alike. Other errors leave iserrno as it is.
static int read_current_record(sel_state& select, std::uint32_t lock) {
    sel_object& object = first_object(select);
    const int result = object.cursor.read_again(lock);
    object.info->selection = select.owner;
    if (result != 0) return is_absent_record() ? io_fail(ISERR_NOT_FOUND) : -1;
    return sel_re_validate(&select, false) ? 0 : io_fail(ISERR_NOT_FOUND);
}

// Fetches a record by its row id and tests it like one that the loop has read. The previous lock
// is released first, and the loop is marked as being here only once set_rowid has succeeded.
int read_row_record(sel_state& select, const row_id& rowid, bool lock) {
    sel_object& object = first_object(select);
    select.failed = object.info;
    release_previous_lock(*object.info);
    isrowid = rowid;
    iserrno = 0;
    if (set_rowid(*object.info, object.field_list, false) != 0)
        return is_absent_record() ? io_fail(ISERR_NOT_FOUND) : -1;
    object.info->o_flags &= ~ob_extracted;
    object.loop.place = running_loop::here;
    object.row_record = rowid;
    return read_current_record(select, lock ? std::uint32_t{get_lock} : 0);
}

// Lets the next fetch read on behind the present record. Setting join_begun keeps join_fetch from
// calling begin_join, which would start the cursor over. For joins, unions and groups only the
// flags are cleared.
void continue_from_record(sel_state& select) {
    select.flags &= ~(sel_before_first | sel_past_end | sel_position_lost);
    if (select.objects.size() > 1 || select.has(sel_union | sel_grouped)) return;
    first_object(select).cursor.go_on();
    first_object(select).cursor.skip_equal(select.distinct_parts);
    select.join_begun = true;
}

// A row that is to be changed is locked, and what the record holds then must qualify, too. Where somebody has
// moved it along the index meanwhile, reading on brings it. None that the loop has brought is waited for.
static int lock_row(sel_state& select) {
    const running_loop& loop = first_object(select).loop;
    // This comes before the read that locks, so a record that was brought already is refused
    // without a wait.
    if (has_number(loop.brought, record_number(loop.rowid))) return io_fail(ISERR_NOT_FOUND);
    if (loop.brought.empty()) forget_looks(*first_object(select).info);
    if (read_current_record(select, get_lock | get_reached) == 0) return 0;
    if (iserrno == ISERR_NOT_FOUND) first_object(select).cursor.try_again();
    return -1;
}

// Makes sure that the current row is still there before it is used. There are three ways: without
// row ids only a sorted select asks for lost records, a sorted one with row ids reads the record
// by its id, and a running loop locks the record it stands on. False means that the row is gone.
bool sel_renew_row(sel_state* select) {
    if (!select->has(sel_rowid_mode)) return !select->has(sel_sort_built) || !has_lost_record(*select);
    sel_object& object = first_object(*select);
    if (select->has(sel_sort_built)) {
        if (read_row_record(*select, sel_rowid(select), true) == 0) return true;
        if (iserrno != ISERR_NOT_FOUND) sel_report_failure(select);
        return false;
    }
    if (!is_in_place(*select, object)) return true;
    // accept_row has noted the number, and lock_row would refuse the record for it.
    remove_number(object.loop.brought, record_number(object.loop.rowid));  // no section has seen it
    const std::uint8_t* const record = object.cursor.record();
    // lock_row reads into the cursor's buffer, so the old record must be copied before, to compare
    // its key afterwards.
    const std::vector<std::uint8_t> before(record, record + object.info->layout.record_size);
    const bool is_there = lock_row(*select) == 0;
    if (!is_there && iserrno != ISERR_NOT_FOUND) sel_report_failure(select);
    // Files in memory don't tell that it was moved along the index.
    if (is_there && object.cursor.has_key_of(before.data())) return note_brought(*object.info, object.loop);
    // The record is gone or has another key now: the loop is set back to what was shown last, so
    // that the next fetch goes on from there.
    set_loop_back(*object.info, object.loop, object.shown_rowid, object.shown_record.data());
    object.cursor.try_again();
    return false;
}

// The records from that level on were read since the last row. Of these only the first can have come before:
// the others are read anew for it.
static int accept_row(sel_state& select, std::size_t first_new) {
    // Returns -1 with ISERR_NOT_FOUND for a row that is merely refused, and join_fetch then reads
    // on; any other error ends the fetch. The conditions come before the lock, so rows that fail
    // them are never locked here.
    if (!row_qualifies(select)) return io_fail(ISERR_NOT_FOUND);
    if (!select.has(sel_of_screen)) {
        if (select.has(sel_rowid_mode) && lock_row(select) != 0) return -1;
        for (sel_object* const object : std::span(select.objects).subspan(first_new))
            if (!object->is_null && !note_brought(*object->info, object->loop))
                return io_fail(ISERR_NOT_FOUND);
    }
    // This count also tells next_record and needs_null_row that the objects entered before have
    // led to a row.
    ++select.rows_accepted;
    if (select.has(sel_index_distinct)) first_object(select).cursor.skip_equal(select.distinct_parts);
    return 0;
}

// Each record found leads one level up to the next object, and each end leads one level back. When
// all levels are filled the row is tested, and a refused one sends the loop on at the last level.
// The end of the first object ends the fetch, with ISERR_END still in iserrno.
int join_fetch(sel_state& select, bool forwards) {
    select.row = select.joined_row.data();
    if (select.has(sel_of_screen)) follow_program(select);
    const std::size_t count = select.objects.size();
    // A later call goes on at the last object. With two objects that is level 1; if it is at its
    // end, level 0 is read, first_new becomes 0, and level 1 is entered anew.
    std::size_t level = select.join_begun ? count - 1 : 0, first_new = level;
    bool at_key = !select.join_begun && select.has(sel_key_start);
    if (!select.join_begun) begin_join(select);
    for (;;) {
        sel_object& object = *select.objects[level];
        select.failed = object.info;
        if (next_record(select, object, forwards) == 0) {
            // Later objects start at their keys only while all before them stand exactly at
            // theirs. Behind that, all their records belong to the result.
            at_key = at_key && stands_at_start_key(select, object);
            first_new = std::min(first_new, level++);
        } else if (iserrno != ISERR_END) {
            return -1;
        } else if (needs_null_row(select, object, at_key)) {
            // The whole group gets null records at once, and the level moves past it.
            for (int i = 0; i < object.group_size; ++i) put_null_record(select, *select.objects[level++]);
        } else {
            // Once an object has ended, the start is behind the loop, and whatever is entered from
            // now on is read from its beginning.
            at_key = false;
            if (level-- == 0) return -1;
            continue;
        }
        if (level < count) {
            enter(select, level, at_key);
            continue;
        }
        // Back to the last object, where reading goes on if the row is refused.
        --level;
        if (accept_row(select, first_new) == 0) return 0;
        if (iserrno != ISERR_NOT_FOUND) return -1;
    }
}
