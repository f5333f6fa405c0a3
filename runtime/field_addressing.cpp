/*
 * Locates the bytes of a field, and carries a value that has come into one record on to the other
 * records that hold the same field. Addressing a field leaves its element in `curr_sub`, and the
 * copying after an assignment works on that element. Reads move whole fields instead, by lists of
 * moves that are built at first use and kept in `prg->copies`. The key functions assemble, compare
 * and unpack keys in `altrec`, where a field has the same offset as in its object's record. Where
 * values change, `row_keeper` is told, so the order of noting and copying matters throughout.
 */
#include "runtime/field_addressing.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "dbaccess/record_layer.h"
#include "lib/program_hooks.h"
#include "lib/values/dates.h"
#include "lib/values/value_stack.h"
#include "runtime/dispatch.h"
#include "runtime/program/errors.h"
#include "runtime/program/table_access.h"
#include "runtime/select/key_intervals.h"
#include "runtime/select/row_keeper.h"

std::int16_t curr_sub = 0;
std::int16_t no_sub_error = 0;
op_link lu_fld = 0;
op_link lu_ob = 0;
const void* lu_addr = nullptr;
field_desc lu_desc = 0;

static bool kept_apart(op_link object) {
    return object != 0 && (object_at(object).layout.flags & object_rec::no_joins) != 0;
}

// The bytes of all elements together: 10 elements of 4 bytes take 40.
static std::size_t storage_size(const std::uint8_t* field) {
    return std::size_t{get(field, field_rec::f_occurs)} * get(field, field_rec::f_size);
}

std::uint8_t* local_storage(scr_frame& frame, op_link field) {
    const std::uint8_t* const record = table_at(field);
    const std::size_t place = get(record, field_rec::f_addr);
    const field_desc desc = get(record, field_rec::f_desc);
    // The descriptor of a text is its length, which may exceed the size in the table. The larger
    // of the two has to fit, so a text of 10 with size 8 needs 10 bytes.
    const std::size_t bytes = std::max<std::size_t>(storage_size(record), is_numeric(desc) ? 0 : desc);
    if (place + bytes > frame.locals.size()) throw bad_table_link(field);
    return frame.locals.data() + place;
}

// Looks first for a local field, then for an object that keeps its record apart, and takes the
// data area otherwise. An object without NO-JOINS therefore makes no difference here: its field is
// found at `f_addr`, whichever object was named.
static std::uint8_t* storage(op_link field, op_link object) {
    const std::uint8_t* const record = table_at(field);
    if (static_cast<std::int16_t>(get(record, field_rec::f_dictno)) == field_rec::local_field)
        return local_storage(*scr, field);
    if (kept_apart(object)) return object_at(object).record() + rec_offs(object_at(object), field);
    const std::size_t place = get(record, field_rec::f_addr);
    // Checks the room for all elements, so that a place within the array needs no further check by
    // those who add an element to it.
    if (place + storage_size(record) > prg->table.data_length) throw bad_table_link(field);
    return dhead + place;
}

// Goes on with the first element if the subscript is out of bounds, also when `suberror` returns.
// Element 3 of a field with size 4 gives `curr_sub` 2 and the address `base` + 8.
std::uint8_t* element_addr(std::uint8_t* base, op_link field, long element) {
    const int count = element_count(field);
    if (element < 1 || element > count) {
        if (!no_sub_error) suberror(field, element);
        element = 1;
    }
    curr_sub = static_cast<std::int16_t>(element - 1);
    return base + element_size(field) * curr_sub;
}

std::uint8_t* field_addr(std::uint8_t* base, op_link field, op_link subscript, op_link object) {
    return field_addr_ex(base, field, object, subscript, 0);
}

// A subscript chain goes before `element`, and with neither the first element is taken. A null
// `base` stands for the field's own storage.
std::uint8_t* field_addr_ex(std::uint8_t* base, op_link field, op_link object, op_link subscript,
                            int element) {
    if (!base) base = storage(field, object);
    if (subscript) {
        // The chain may address fields of its own and so change `curr_sub`. It is set for this
        // field only afterwards, in `element_addr`.
        proc(subscript);
        if (sp < 0 || !is_numeric(st_desc[sp])) operror();
        return element_addr(base, field, double2long(stack[sp--].number));
    }
    if (element) return element_addr(base, field, element);
    // Without this, `join_field` would copy the element that some earlier field was addressed
    // with.
    curr_sub = 0;
    return base;
}

// --- copies of one field in several records ---

static void copy_element(op_link field, op_link object) {
    const std::uint8_t* const record = table_at(field);
    op_link join = get(record, field_rec::f_join);
    if (join == 0 || kept_apart(object)) return;
    // `curr_sub` may stem from another field, and the copies below would then reach beyond this
    // one. Element 0 passes whatever `f_occurs` says.
    if (curr_sub < 0 || (curr_sub != 0 && curr_sub >= get(record, field_rec::f_occurs)))
        miscerror("Internal error - curr_sub in join_field %d", curr_sub);

    const std::uint32_t own = get(record, field_rec::f_addr);
    const std::uint32_t size = get(record, field_rec::f_size), element = size * curr_sub;
    // A chain that leads back into itself would never end. More steps than `head_length` are taken
    // as a sign of that.
    for (std::uint32_t steps = 0; join != 0; ++steps) {
        const std::uint8_t* const link = table_at(join);
        const object_info& joined = object_at(get(link, fldobj_rec::fo_object));
        const std::uint32_t slot = joined.layout.record + get(link, fldobj_rec::fo_offs);
        // One of the linked slots may be the field's own storage, which needs no copy.
        if (slot != own && !(joined.layout.flags & object_rec::no_joins))
            std::memcpy(dhead + slot + element, dhead + own + element, size);
        join = get(link, fldobj_rec::fo_join);
        if (steps > head_length) throw bad_table_link(join);
    }
}

// The value that was refused is set back.
static bool is_set_back(const std::uint8_t* place, op_link link) {
    const auto& [object, at, record] = prg->last_refused;
    // A refusal counts only as long as `io_sequence` stands where it stood then, and only for an
    // object of the running program.
    if (at != io_sequence || record.empty() || object->program != &prg->db) return false;
    return std::ranges::any_of(object->layout.fields, [&](const object_field& field) {
        return field.field == link && storage(field.field, object->layout.link) == place &&
               std::equal(place, place + field.width(), record.data() + field.offset);
    });
}

// Expects `curr_sub` as the addressing of this field has left it. The copies are made in any case;
// the notes only if something around takes note of assignments.
void join_field(op_link field, op_link object) {
    copy_element(field, object);
    if (!row_keeper::notes_assignments()) return;
    const std::uint8_t* const place = storage(field, object);
    const auto size = static_cast<std::size_t>(element_size(field));
    // Only the assigned element is noted, not the whole array.
    row_keeper::note_assigned(place + size * static_cast<std::size_t>(curr_sub), size);
    if (is_set_back(place, field)) row_keeper::note_stored(*prg->last_refused.object, {{place, true}}, true);
}

std::vector<std::uint8_t> bytes_of(op_link field, op_link object) {
    const std::uint8_t* const place = storage(field, object);
    return {place, place + storage_size(table_at(field))};
}

// `before` has to be fetched with `bytes_of` ahead of the entry, since the storage already holds
// the new value here.
void join_entered(op_link field, op_link object, const std::vector<std::uint8_t>& before) {
    copy_element(field, object);
    row_keeper::note_entered(storage(field, object), before);
}

// Both spans begin where the record begins and must reach at least to the end of the field.
static bool is_in_both(const object_field& field, std::span<const std::uint8_t> a,
                       std::span<const std::uint8_t> b) {
    return std::ranges::equal(a.subspan(field.offset, field.width()), b.subspan(field.offset, field.width()));
}

static void note_listed(object_info& object, op_link fields, std::span<const std::uint8_t> before,
                        bool was_refused) {
    if (!row_keeper::notes_assignments()) return;
    // Without a list the object's own selection counts, and if that is null too, all fields of the
    // record do.
    const field_choice* const listed = fields != 0 ? &chosen_fields(object, fields) : object.selected;
    const std::span now(object.record(), static_cast<std::size_t>(object.layout.record_size));
    std::vector<stored_field> stored;
    // With an empty `before` there is nothing to compare with, so each field taken here counts as
    // changed.
    for (const object_field& field : object.layout.fields)
        if (!listed || std::ranges::count(listed->fields, field.field, &listed_field::field) != 0)
            stored.push_back({.place = storage(field.field, object.layout.link),
                              .is_changed = before.empty() || !is_in_both(field, before, now)});
    row_keeper::note_stored(object, stored, was_refused);
}

void note_stored_fields(object_info& object, op_link fields, std::span<const std::uint8_t> before) {
    note_listed(object, fields, before, false);
}

// The record is compared with the object's buffer first and only then moved into `last_refused`,
// where `is_set_back` finds it at later assignments.
void note_refused_fields(object_info& object, op_link fields, std::vector<std::uint8_t> record) {
    if (!row_keeper::notes_assignments()) return;
    note_listed(object, fields, record, true);
    prg->last_refused = {.object = &object, .at = io_sequence, .record = std::move(record)};
}

void note_changed_fields(const object_info& object, std::span<const std::uint8_t> before,
                         std::span<const std::uint8_t> now) {
    // Images of different length can't be compared field by field. This also covers a `before`
    // that is empty.
    if (before.size() != now.size() || !row_keeper::notes_assignments()) return;
    std::vector<stored_field> changed;
    for (const object_field& field : object.layout.fields)
        if (!is_in_both(field, before, now))
            changed.push_back({.place = storage(field.field, object.layout.link), .is_changed = true});
    row_keeper::note_stored(object, changed);
}

// The field's own storage comes first, and a slot that is the same place is left out, so that it
// isn't listed twice.
void field_places(op_link field, op_link object, std::vector<std::uint8_t*>& places) {
    std::uint8_t* const own = storage(field, object);
    places.push_back(own);
    if (kept_apart(object)) return;
    for (const auto join : table_list(prg->table, table_get(field, field_rec::f_join), fldobj_rec::fo_join)) {
        const op_link holder = table_get(join, fldobj_rec::fo_object);
        std::uint8_t* const slot = object_at(holder).record() + table_get(join, fldobj_rec::fo_offs);
        if (slot != own && !kept_apart(holder)) places.push_back(slot);
    }
}

// Built at the first call and kept for the object. Its position in `oi_tab` is the index into
// `prg->copies`, so `object` must be the element of that table and not a copy of it.
const row_fields& fields_of_row(const object_info& object) {
    row_fields& row = prg->copies.at(&object - oi_tab.data()).row;
    if (row.fields.empty()) {
        for (const object_field& field : object.layout.fields) {
            std::vector<std::uint8_t*> places;
            field_places(field.field, object.layout.link, places);
            row.add(std::move(places), static_cast<std::size_t>(field.width()));
        }
    }
    return row;
}

const row_fields& fields_of_records() {
    row_fields& all = prg->records;
    if (all.fields.empty())
        for (const object_info& object : oi_tab)
            for (const auto& field : fields_of_row(object).fields) all.add(field.places, field.size);
    return all;
}

// Collects moves within the data area. After 4 bytes from 100 to 300, a field of 8 bytes from 104
// to 304 only lengthens that move to 12.
static void add_copy(std::vector<data_copy>& copies, std::uint32_t from, std::uint32_t to,
                     std::uint32_t length) {
    if (from == to) return;
    for (data_copy& earlier : copies) {  // neighbours in both records go in one move
        if (earlier.from + earlier.length == from && earlier.to + earlier.length == to) {
            earlier.length += length;
            return;
        }
    }
    copies.push_back({from, to, length});
}

// The other records' slots of a field that was read into `object`.
static void field_copies(std::vector<data_copy>& copies, const object_info& object,
                         const object_field& field) {
    const std::uint32_t from = object.layout.record + field.offset;
    // Takes table and objects from the object's own program, which need not be the running one.
    const table_view& table = *object.program->table;
    for (const auto join :
         table_list(table, table.get(field.field, field_rec::f_join), fldobj_rec::fo_join)) {
        const object_info& other = object.program->object(table.get(join, fldobj_rec::fo_object));
        if (&other == &object || other.layout.flags & object_rec::no_joins) continue;
        add_copy(copies, from, other.layout.record + table.get(join, fldobj_rec::fo_offs), field.width());
    }
}

static void carry_out(const object_info& object, const std::vector<data_copy>& copies, bool is_read) {
    std::uint8_t* const data = object.program->data;
    const bool is_noted = is_read && row_keeper::is_needed();
    for (const data_copy& copy : copies) {
        // Noted before the move, while the target still has its old bytes and the new ones can be
        // read at the source.
        if (is_noted) row_keeper::note_read(data + copy.to, copy.length, data + copy.from);
        std::memcpy(data + copy.to, data + copy.from, copy.length);
    }
}

// The moves after a read are found out once for each object, not by a walk over its fields after every read.
static void copy_record(object_info& object, bool is_read) {
    if (object.layout.flags & object_rec::no_joins) return;
    object_copies& known = prg->copies.at(&object - oi_tab.data());
    // A flag of its own, because the list stays empty for an object that shares no field, and
    // would otherwise be made again after each read.
    if (!known.made) {
        for (const object_field& field : object.layout.fields) field_copies(known.copies, object, field);
        known.made = true;
    }
    carry_out(object, known.copies, is_read);
}

void copyout(object_info& object) {
    copy_record(object, true);
}

record_image image_of_fields(const object_info& object) {
    return {{object.record(), object.record() + object.layout.record_size}, row_keeper::notes()};
}

// `offset` counts from the start of the record, in the image as in the buffer. The other records
// keep their values until `copy_put_back` is called.
void put_back_part(object_info& object, const record_image& image, int offset, std::size_t size) {
    std::uint8_t* const to = object.record() + offset;
    std::memcpy(to, image.values.data() + offset, size);
    row_keeper::put_back_notes(image.notes.get(), to, size);
}

// Not counted as a read: what is known of the record comes from the notes in its image.
void copy_put_back(object_info& object) {
    copy_record(object, false);
}

void put_back(object_info& object, const record_image& image) {
    put_back_part(object, image, 0, image.values.size());
    copy_put_back(object);
}

// The present values are saved and the earlier record is put back with its notes, also in the
// other records. Only then is the read noted and carried out, so that it is seen as a change from
// that record to this one.
void count_as_read(object_info& object, const record_image& before) {
    const std::vector<std::uint8_t> now = image_of_fields(object).values;
    put_back(object, before);
    row_keeper::note_read(object.record(), now.size(), now.data());
    std::ranges::copy(now, object.record());
    copyout(object);
}

void copyout_fl(object_info& object, op_link fields) {
    if (fields == 0) return copyout(object);
    if (object.layout.flags & object_rec::no_joins) return;
    auto& lists = prg->copies.at(&object - oi_tab.data()).of_lists;
    // The moves are kept under the link of the list. A list without any moves has its entry too
    // and isn't walked again.
    const auto [known, is_new] = lists.try_emplace(fields);
    if (is_new) {
        for (const auto entry : table_list(prg->table, fields, fldlist_rec::fl_next)) {
            const op_link field = table_get(entry, fldlist_rec::fl_field);
            field_copies(known->second, object, field_in(object, field));
        }
    }
    carry_out(object, known->second, true);
}

// --- keys ---

static const object_key& key_of(const object_info& object, int number, const char* asked_by) {
    for (const object_key& key : object.layout.keys)
        if (key.number == number) return key;
    execerror("Internal error - %s", asked_by);
}

// Zero or less asks for the whole key, and more than there is becomes the whole key. Of three
// parts, 0 gives 3, 2 gives 2 and 5 gives 3.
static std::size_t parts_taken(const object_key& key, int asked) {
    return asked <= 0 ? key.parts.size() : std::min<std::size_t>(asked, key.parts.size());
}

void key2field(const key_spec& spec) {
    const object_info& object = object_at(spec.object);
    const object_key& key = key_of(object, spec.index, "key2field");
    const std::size_t count = parts_taken(key, spec.key_fields);
    for (std::size_t i = 0; i < count; ++i) {
        const object_field& field = field_in(object, key.parts[i].field);
        std::uint8_t* const to = field_addr(nullptr, field.field, 0, spec.object);
        const std::uint8_t* const value = altrec.data() + field.offset;
        if (row_keeper::is_needed()) row_keeper::note_read(to, field.size, value);
        std::memcpy(to, value, field.size);
        // Addressing the field without a subscript has set `curr_sub` to 0, so the first element
        // is what gets copied.
        copy_element(field.field, spec.object);
    }
    curr_sub = 0;
}

// Compares the stored bytes on the key `o_index`, and only its leading `parts` if that is above 0.
bool is_same(const object_info& object, int parts, const std::uint8_t* record) {
    const object_key& key = key_of(object, object.o_index, "is_same");
    const std::size_t count = parts_taken(key, parts);
    for (std::size_t i = 0; i < count; ++i) {
        const object_field& field = field_in(object, key.parts[i].field);
        const std::uint8_t* const current =
            record ? record + field.offset : field_addr(nullptr, field.field, 0, object.layout.link);
        if (std::memcmp(current, altrec.data() + field.offset, field.size) != 0) return false;
    }
    return true;
}

static bool is_looked_up(op_link field, const object_info& object) {
    if (lu_fld == 0 || field != lu_fld) return false;
    // If no object was named for the lookup, those with NO-JOINS are left out, as their records
    // don't share the field's value.
    return lu_ob ? lu_ob == object.layout.link : !(object.layout.flags & object_rec::no_joins);
}

// False for the record's own value.
static bool push_key_part(object_info& object, const object_field& field, op_link value) {
    // A value given by the program goes first, then the one being validated, then what the record
    // holds. The last came out of this very field, so `movekeys` needn't check whether it fits.
    if (value)
        proc(value);
    else if (is_looked_up(field.field, object))
        pushlit(lu_addr, lu_desc);
    else
        return pushfld(object.record() + field.offset, field.desc, field.type), false;
    return true;
}

// Whether the field has kept the value that `store` has just taken from the stack. Decimals may fall away, as
// programs rely on it that look for what they have stored, or for a hundred of numbers. A FLOAT is never
// exact.
static bool has_kept(const object_field& field, const std::uint8_t* stored) {
    // Relies on `stack[0]` and `st_desc[0]` still holding what `store` took off, so nothing may be
    // pushed in between.
    if (!is_numeric(field.desc)) {
        if (st_desc[0] <= field.desc) [[likely]]
            return true;
        // The part of the text that was cut off. Blanks and zero bytes are no loss, but "B-1000"
        // in five characters loses a "0" and doesn't fit. The length 2 is given because the set
        // itself contains a zero byte.
        const std::string_view lost = {reinterpret_cast<const char*>(stack[0].text) + field.desc,
                                       static_cast<std::size_t>(st_desc[0] - field.desc)};
        return lost.find_first_not_of(std::string_view(" \0", 2)) == lost.npos;
    }
    const double number = stack[0].number;
    // With three integer digits, 999 passes at once. 1000 and negative numbers are read back, as
    // the bytes may hold them all the same.
    const bool has_room = number >= 0 && number < powers_of_ten[integer_digits(field.desc)];
    if (has_room || (field.desc & fd_float)) return true;
    double kept;
    get_val(stored, field.desc, kept);
    // Less than one unit of the last decimal may be missing. With two decimals, -1.239 passes if
    // -1.24 comes back, but not if 1.24 does.
    return std::fabs(kept - number) * powers_of_ten[decimals(field.desc)] < 1;
}

void fill_key_part(const object_info& object, const object_key_part& part, bool last) {
    const object_field& field = field_in(object, part.field);
    const char driver = object.state != 0 ? object.state : object.layout.file_type;
    const key_part filled(field, part.descending, driver);
    // In a descending part the smallest value sorts last, so the direction turns the choice round.
    filled.put_extreme(altrec.data() + field.offset, last != part.descending);
}

key_misfit movekeys(const key_spec& spec) {
    object_info& object = object_at(spec.object);
    const object_key& key = key_of(object, spec.index, "movekeys");
    const std::size_t asked = parts_taken(key, spec.key_fields);
    // These searches start behind all keys with the given leading parts, so the open parts get
    // what sorts last. The others start before them.
    const bool highest = spec.has(index_spec::prev | index_spec::after);

    key_misfit misfit;
    op_link value = spec.values;
    std::size_t part = 0;
    // Given values are used even beyond the number of parts asked for. With three parts, two asked
    // for and one value, the first comes from the value, the second from the lookup or the record,
    // and the third is filled up below.
    for (; part < key.parts.size() && (value != 0 || part < asked); ++part) {
        const object_field& field = field_in(object, key.parts[part].field);
        std::uint8_t* const to = altrec.data() + field.offset;
        const bool is_given = push_key_part(object, field, value ? table_get(value, list_rec::item) : 0);
        store(to, field.desc, field.type);
        // Only the first misfit is kept, since the parts behind it no longer decide where the key
        // would stand.
        if (is_given && !has_kept(field, to) && !misfit.exists())
            misfit = {static_cast<int>(part), is_numeric(field.desc) ? stack[0].number : 0};
        if (value) value = table_get(value, list_rec::next);
    }
    for (; part < key.parts.size(); ++part) fill_key_part(object, key.parts[part], highest);
    return misfit;
}

// Puts the greatest number into the field that is less than this one, or the least or greatest that it holds.
// Whether the number is greater than that.
static bool put_number_below(const object_info& object, const object_key_part& part, double number) {
    const object_field& field = field_in(object, part.field);
    std::uint8_t* const to = altrec.data() + field.offset;
    // Rounds down to the decimals of the field: 12.345 with two of them becomes 12.34.
    const double unit = powers_of_ten[decimals(field.desc)], below = std::floor(number * unit) / unit;
    double kept;
    store_val(below, field.desc, to);
    get_val(to, field.desc, kept);
    if (cmp(kept, below) == 0) return true;
    // `fill_key_part` wants a position in the sort order, not a value, hence the comparison with
    // the direction. A number too large ends as the greatest value, and -5 in a field without sign
    // as the least.
    fill_key_part(object, part, (number > 0) != part.descending);
    return number > 0;
}

bool stands_behind(const key_spec& spec, const key_misfit& misfit) {
    const object_info& object = object_at(spec.object);
    const object_key& key = key_of(object, spec.index, "stands_behind");
    auto part = static_cast<std::size_t>(misfit.part);
    // What is left of a text is its beginning, which sorts before the whole, so the text counts as
    // greater. For a number the call also rewrites the part in `altrec`.
    const bool greater = !is_numeric(field_in(object, key.parts[part].field).desc) ||
                         put_number_below(object, key.parts[part], misfit.number);
    // In a descending part the greater value comes first. The parts behind are then filled to the
    // same side, so that no key with these leading parts lies between `altrec` and the place
    // meant.
    const bool behind = greater != key.parts[part].descending;
    while (++part < key.parts.size()) fill_key_part(object, key.parts[part], behind);
    return behind;
}

// Fields that the program itself never uses have no storage.
op_link field_named(op_link first, std::string_view name) {
    // Names that agree in their first 30 characters count as the same, and the first such field in
    // the list is taken.
    constexpr std::size_t compared = 30;
    for (const auto field : table_list(prg->table, first, field_rec::f_next))
        if (table_get(field, field_rec::f_addr) != 0 &&
            field_name(field).substr(0, compared) == name.substr(0, compared))
            return field;
    return 0;
}
