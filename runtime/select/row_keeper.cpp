/*
 * Remembers, for nested loops, what a row's fields should hold again once other records have been
 * read into them. Keepers form a chain from `innermost` outwards through `outer`, and the static
 * functions walk it so that one read, assignment or UPDATE reaches the loops concerned. A read
 * leaves the old bytes in `kept`, an assignment overwrites them there, and a store either drops
 * them or sets them back. Before the next section `take_back_reads` copies what is left into the
 * program's fields. `any_noted` sums up the chain's `any_read` and has to be found anew whenever
 * one of these is cleared.
 */
#include "runtime/select/row_keeper.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <utility>

#include "dbaccess/record_layer.h"

row_keeper* row_keeper::innermost = nullptr;
bool row_keeper::any_noted = false;
unsigned row_keeper::rows = 0;

// The key for the binary searches over `row_fields::fields`. A field must have at least one place.
static const std::uint8_t* own_place(const row_fields::row_field& field) {
    return field.places.front();
}

// Inserts behind fields that start at or before the new one, so `fields` stays sorted in whatever
// order the calls come. `note` and `note_assigned` search it by halves and rely on that.
void row_fields::add(std::vector<std::uint8_t*> places, std::size_t size) {
    const std::uint8_t* const own = places.front();
    first = fields.empty() ? own : std::min(first, own);
    end = std::max(end, own + size);
    const auto behind = std::ranges::upper_bound(fields, own, std::less<>(), own_place);
    fields.insert(behind, {.places = std::move(places), .size = size});
}

void row_keeper::start(const row_fields& of_row) {
    // Only the first start links the keeper into the chain. A second one would make it its own
    // `outer`, and the walks would never end.
    if (!row) outer = std::exchange(innermost, this);
    row = &of_row;
    kept.clear();
    any_read = false;
    find_any_noted();
    // A new number keeps notes saved in an earlier row from being matched with this one.
    row_number = ++rows;
}

row_keeper::~row_keeper() {
    // Keepers must end in the reverse order of their first start, since this one is taken off as
    // the head of the chain.
    if (row) innermost = outer;
    if (any_read) find_any_noted();
}

void row_keeper::find_any_noted() {
    any_noted = false;
    for (const row_keeper* keeper = innermost; keeper; keeper = keeper->outer) any_noted |= keeper->any_read;
}

void row_keeper::forget_reads() {
    any_read = false;
    find_any_noted();
    // The vectors are emptied, but `kept` keeps its length: an index into the row's fields stays
    // valid.
    for (auto& [value, before] : kept) {
        value.clear();
        before.clear();
    }
}

// What the user enters into another record belongs to that: `before` stays.
[[gnu::always_inline]] inline void row_keeper::note(const std::uint8_t* place, std::size_t size,
                                                    const std::uint8_t* value, const std::uint8_t* old_value,
                                                    bool is_entered) {
    if (is_paused || place >= row->end || place + size <= row->first) return;
    if (kept.empty()) kept.resize(row->fields.size());
    // Only fields that lie wholly within the bytes read are noted. With 8 bytes read at offset 4,
    // a field at 4 of length 4 counts, one at 8 of length 6 sticks out and is skipped, and one at
    // 12 ends the search.
    const auto from = std::ranges::lower_bound(row->fields, place, std::less<>(), own_place);
    for (auto i = static_cast<std::size_t>(from - row->fields.begin()); i < row->fields.size(); ++i) {
        const std::uint8_t* const own = own_place(row->fields[i]);  // the others follow
        const std::size_t length = row->fields[i].size;
        if (own >= place + size) break;
        if (own + length > place + size) continue;
        auto& [of_row, before] = kept[i];
        // A value already kept goes before the bytes in the field, which may stem from an earlier
        // read. If the field holds 5 and 7 is read, 5 is kept; if 3 is read next, it is still 5.
        // If 5 itself is read, the value is cleared, as the field then holds it anyway, but
        // `before` remains 5 for `note_stored`.
        const std::uint8_t* const old = of_row.empty() ? old_value + (own - place) : of_row.data();
        if (!is_entered) before.assign(old, old + length);
        if (std::memcmp(old, value + (own - place), length) == 0)
            of_row.clear();
        else if (of_row.empty())
            of_row.assign(old, old + length);
        any_noted = any_read = true;
    }
}

void row_keeper::note_read(const std::uint8_t* place, std::size_t size, const std::uint8_t* value,
                           const std::uint8_t* before, const object_info* renewed) {
    // Without `before` the old bytes are taken from `place` itself, so the call must come ahead of
    // the copy.
    for (row_keeper* keeper = innermost; keeper; keeper = keeper->outer)
        if (!renewed || keeper->compare(*renewed) == likeness::other)
            keeper->note(place, size, value, before ? before : place, false);
}

void row_keeper::note_entered(const std::uint8_t* place, const std::vector<std::uint8_t>& before) {
    for (row_keeper* keeper = innermost; keeper; keeper = keeper->outer)
        keeper->note(place, before.size(), place, before.data(), true);
}

void row_keeper::note_assigned(const std::uint8_t* place, std::size_t size) {
    for (row_keeper* keeper = innermost; keeper; keeper = keeper->outer) {
        if (!keeper->any_read) continue;
        const auto& fields = keeper->row->fields;
        const auto behind = std::ranges::upper_bound(fields, place, std::less<>(), own_place);
        // Goes back from the last field that starts at or before `place`, so `at` can't be
        // negative. For 4 bytes assigned at offset 4 of a 12-byte field, bytes 4 to 7 of the kept
        // value are replaced. Where none is kept, the field itself already holds what the next
        // section finds.
        for (auto i = static_cast<std::size_t>(behind - fields.begin()); i-- > 0;) {
            const auto at = static_cast<std::size_t>(place - own_place(fields[i]));
            if (at + size > fields[i].size) break;
            if (auto& kept = keeper->kept[i].value; !kept.empty()) std::memcpy(&kept[at], place, size);
        }
    }
}

// Where a number isn't known, the first key tells, if the row has it: the fields hold the object's record,
// `kept` the row's.
row_keeper::likeness row_keeper::compare_keys(const object_info& object) const {
    if (object.layout.keys.empty()) return likeness::unknown;
    likeness found = likeness::same;
    for (const object_key_part& part : object.layout.keys.front().parts) {
        const object_field* const field = object.layout.find(part.field);
        // The key part is sought by its address in the object's record, among the copies' places
        // as well.
        const auto in_row = std::ranges::find_if(row->fields, [&](const row_fields::row_field& each) {
            return field && std::ranges::count(each.places, object.record() + field->offset) != 0;
        });
        const auto i = static_cast<std::size_t>(in_row - row->fields.begin());
        // A kept value means that the field has since received something else than the row's, so
        // the keys differ. One such part decides, even behind a part that the row lacks.
        if (i < kept.size() && !kept[i].value.empty()) return likeness::other;
        if (in_row == row->fields.end()) found = likeness::unknown;
    }
    return found;
}

row_keeper::likeness row_keeper::compare(const object_info& object) const {
    if (records.empty()) return likeness::unknown;
    for (const row_record& shown : records) {
        if (shown.object != &object && file_identity(*shown.object) != file_identity(object)) continue;
        const bool is_known = !rowid_is_null(shown.rowid) && !rowid_is_null(object.rowid);
        const likeness found = !is_known                     ? compare_keys(object)
                               : shown.rowid == object.rowid ? likeness::same
                                                             : likeness::other;
        // The same file may stand in the row more than once, so a later entry can still match.
        if (found == likeness::other) continue;
        // Without a lock, an UPDATE of the loop's own object compares with what that has read.
        const bool is_up_to_date =
            shown.object == &object || shown.was_locked || shown.object->lock_state != 0;
        return is_up_to_date ? found : likeness::unknown;
    }
    return likeness::other;
}

void row_keeper::note_stored(const object_info& object, const std::vector<stored_field>& fields,
                             bool was_refused) {
    for (row_keeper* keeper = innermost; keeper; keeper = keeper->outer) {
        const likeness record = keeper->any_read ? keeper->compare(object) : likeness::unknown;
        // An unknown likeness leaves everything as it is, and so does a refused store in the row's
        // own record.
        if (record == likeness::unknown || (was_refused && record == likeness::same)) continue;
        // The loop's own object has read the record anew, and with it what others have stored there.
        const bool is_own = std::ranges::count(keeper->records, &object, &row_record::object) != 0;
        for (std::size_t i = 0; i < keeper->kept.size(); ++i) {
            auto& [value, before] = keeper->kept[i];
            if (before.empty() && value.empty()) continue;
            const auto stored =
                std::ranges::find(fields, own_place(keeper->row->fields[i]), &stored_field::place);
            if (stored == fields.end()) continue;
            if (record == likeness::other) {
                // Undoes assignments that went to the other record. The field held 5, a read
                // brought 7, the program assigned 9 and stored it there: the next section finds 5
                // again.
                if (!before.empty()) value = before;
            } else if (stored->is_changed || is_own) {
                value.clear();
                before.clear();
            }
        }
    }
}

// For the loops around this one that is one more read: the program has assigned nothing.
void row_keeper::take_back_reads() {
    // Being paused, this keeper ignores its own `note_read`, which would otherwise change the
    // entries that are being copied from.
    show([this] {
        for (std::size_t i = 0; i < kept.size(); ++i) {
            const auto& [places, size] = row->fields[i];
            const std::uint8_t* const value = kept[i].value.data();
            if (kept[i].value.empty() || std::memcmp(places.front(), value, size) == 0) continue;
            note_read(places.front(), size, value);
            for (std::uint8_t* const place : places) std::memcpy(place, value, size);
        }
    });
    forget_reads();
}

std::shared_ptr<const row_notes> row_keeper::notes() {
    if (!innermost) return nullptr;
    const auto notes = std::make_shared<row_notes>();
    for (const row_keeper* keeper = innermost; keeper; keeper = keeper->outer)
        notes->rows.push_back({keeper->row_number, keeper->any_read ? keeper->kept : row_values()});
    return notes;
}

void row_keeper::put_back_notes(const row_notes* notes, const std::uint8_t* place, std::size_t size) {
    static const row_notes none;
    const auto& rows = (notes ? notes : &none)->rows;
    const auto is_put_back = [&](const std::uint8_t* at) { return at >= place && at < place + size; };
    for (row_keeper* keeper = innermost; keeper; keeper = keeper->outer) {
        // In another row the number isn't found, and the fields in the range lose their entries:
        // their contents then stand as the row's.
        const auto known = std::ranges::find(rows, keeper->row_number, &row_notes::of_row::number);
        const bool any_kept = known != rows.end() && !known->kept.empty();
        if (!any_kept && !keeper->any_read) continue;
        const std::vector<row_fields::row_field>& fields = keeper->row->fields;
        // `kept` may still be empty here, and whoever sees `any_read` indexes it without a check.
        keeper->kept.resize(fields.size());
        any_noted = keeper->any_read = true;
        for (std::size_t i = 0; i < fields.size(); ++i) {
            if (std::ranges::none_of(fields[i].places, is_put_back)) continue;
            keeper->kept[i] = any_kept ? known->kept[i] : kept_field();
        }
    }
}
