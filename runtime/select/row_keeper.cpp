#include "runtime/select/row_keeper.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <utility>

#include "dbaccess/record_layer.h"

row_keeper* row_keeper::innermost = nullptr;
bool row_keeper::any_noted = false;
unsigned row_keeper::rows = 0;

static const std::uint8_t* own_place(const row_fields::row_field& field) {
    return field.places.front();
}

void row_fields::add(std::vector<std::uint8_t*> places, std::size_t size) {
    const std::uint8_t* const own = places.front();
    first = fields.empty() ? own : std::min(first, own);
    end = std::max(end, own + size);
    const auto behind = std::ranges::upper_bound(fields, own, std::less<>(), own_place);
    fields.insert(behind, {.places = std::move(places), .size = size});
}

void row_keeper::start(const row_fields& of_row) {
    if (!row) outer = std::exchange(innermost, this);
    row = &of_row;
    kept.clear();
    any_read = false;
    find_any_noted();
    row_number = ++rows;
}

row_keeper::~row_keeper() {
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
    for (auto& [value, before] : kept) {
        value.clear();
        before.clear();
    }
}

void row_keeper::note_read(const std::uint8_t* place, std::size_t size, const std::uint8_t* value,
                           const std::uint8_t* before, const object_info* renewed) {
    if (!before) before = place;
    for (row_keeper* keeper = innermost; keeper; keeper = keeper->outer) {
        const row_fields& row = *keeper->row;
        if (keeper->is_paused || place >= row.end || place + size <= row.first) continue;
        if (renewed && keeper->may_show(*renewed)) continue;
        if (keeper->kept.empty()) keeper->kept.resize(row.fields.size());
        const auto from = std::ranges::lower_bound(row.fields, place, std::less<>(), own_place);
        for (auto i = static_cast<std::size_t>(from - row.fields.begin()); i < row.fields.size(); ++i) {
            const std::uint8_t* const own = own_place(row.fields[i]);  // the others follow
            const std::size_t length = row.fields[i].size;
            if (own >= place + size) break;
            if (own + length > place + size) continue;
            auto& [kept, found] = keeper->kept[i];
            const std::uint8_t *const old = before + (own - place), *const now = value + (own - place);
            if (kept.empty())
                found.assign(old, old + length);
            else
                found = kept;
            if (std::memcmp(found.data(), now, length) == 0)
                kept.clear();
            else
                kept = found;
            any_noted = keeper->any_read = true;
        }
    }
}

void row_keeper::note_assigned(const std::uint8_t* place, std::size_t size) {
    for (row_keeper* keeper = innermost; keeper; keeper = keeper->outer) {
        if (!keeper->any_read) continue;
        const auto& fields = keeper->row->fields;
        const auto behind = std::ranges::upper_bound(fields, place, std::less<>(), own_place);
        for (auto i = static_cast<std::size_t>(behind - fields.begin()); i-- > 0;) {
            const auto at = static_cast<std::size_t>(place - own_place(fields[i]));
            if (at + size > fields[i].size) break;
            if (auto& kept = keeper->kept[i].value; !kept.empty()) std::memcpy(&kept[at], place, size);
        }
    }
}

bool row_keeper::may_show(const object_info& object) const {
    // Where a number isn't known, the first key tells: the fields hold the object's record, `kept` the row's.
    const auto has_other_value = [&](const object_key_part& part) {
        const object_field* const field = object.layout.find(part.field);
        for (std::size_t i = 0; field && i < kept.size(); ++i)
            if (!kept[i].value.empty() &&
                std::ranges::count(row->fields[i].places, object.record() + field->offset) != 0)
                return true;
        return false;
    };
    const auto has_other_key = [&] {
        const auto& keys = object.layout.keys;
        return !keys.empty() && std::ranges::any_of(keys.front().parts, has_other_value);
    };
    return records.empty() || std::ranges::any_of(records, [&](const row_record& shown) {
               if (shown.object != &object && file_identity(*shown.object) != file_identity(object))
                   return false;
               const bool is_known = !rowid_is_null(shown.rowid) && !rowid_is_null(object.rowid);
               return is_known ? shown.rowid == object.rowid : !has_other_key();
           });
}

void row_keeper::note_stored(const object_info& object, const std::vector<const std::uint8_t*>& places) {
    for (row_keeper* keeper = innermost; keeper; keeper = keeper->outer) {
        if (!keeper->any_read || keeper->may_show(object)) continue;
        for (std::size_t i = 0; i < keeper->kept.size(); ++i) {
            auto& [kept, before] = keeper->kept[i];
            if (!before.empty() && std::ranges::count(places, own_place(keeper->row->fields[i])) != 0)
                kept = before;
        }
    }
}

// For the loops around this one that is one more read: the program has assigned nothing.
void row_keeper::take_back_reads() {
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
        const auto known = std::ranges::find(rows, keeper->row_number, &row_notes::of_row::number);
        const bool any_kept = known != rows.end() && !known->kept.empty();
        if (!any_kept && !keeper->any_read) continue;
        const std::vector<row_fields::row_field>& fields = keeper->row->fields;
        keeper->kept.resize(fields.size());
        any_noted = keeper->any_read = true;
        for (std::size_t i = 0; i < fields.size(); ++i) {
            if (std::ranges::none_of(fields[i].places, is_put_back)) continue;
            keeper->kept[i] = any_kept ? known->kept[i] : kept_field();
        }
    }
}
