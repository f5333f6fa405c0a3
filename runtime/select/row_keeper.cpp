#include "runtime/select/row_keeper.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <utility>

row_keeper* row_keeper::innermost = nullptr;
bool row_keeper::is_renewed = false;
unsigned row_keeper::rows = 0;

static const std::uint8_t* own_place(const row_fields::row_field& field) {
    return field.places.front();
}

void row_fields::add(std::vector<std::uint8_t*> places, std::size_t size, std::size_t element) {
    const std::uint8_t* const own = places.front();
    first = fields.empty() ? own : std::min(first, own);
    end = std::max(end, own + size);
    const auto behind = std::ranges::upper_bound(fields, own, std::less<>(), own_place);
    fields.insert(behind, {.places = std::move(places), .size = size, .element = element});
}

void row_keeper::start(const row_fields& of_row) {
    if (!row) outer = std::exchange(innermost, this);
    row = &of_row;
    reads.clear();
    any_read = false;
    row_number = ++rows;
}

row_keeper::~row_keeper() {
    if (row) innermost = outer;
}

void row_keeper::forget_reads() {
    any_read = false;
    for (field_read& field : reads) field.was_read = false;
}

void field_read::note(const std::uint8_t* old, const std::uint8_t* now, const row_fields::row_field& of,
                      bool is_renewed) {
    if (!was_read) {
        if (is_renewed) return;
        before.assign(old, old + of.size);
        read.assign(now, now + of.size);
        was_read = true;
        return;
    }
    const bool is_whole = !is_renewed && std::memcmp(old, read.data(), of.size) == 0;  // as most often
    const std::size_t length = is_whole ? of.size : of.element;
    for (std::size_t at = 0; at < of.size; at += length) {
        std::uint8_t *const kept = &before[at], *const known = &read[at];
        const bool holds_read =
            std::memcmp(kept, known, length) != 0 && std::memcmp(old + at, known, length) == 0;
        if (is_renewed && !holds_read) continue;
        if (!holds_read) std::memcpy(kept, old + at, length);
        std::memcpy(known, now + at, length);
    }
    was_read = before != read;
}

void row_keeper::note_read(const std::uint8_t* place, std::size_t size, const std::uint8_t* value,
                           const std::uint8_t* before) {
    if (!before) before = place;
    for (row_keeper* keeper = innermost; keeper; keeper = keeper->outer) {
        const row_fields& row = *keeper->row;
        if (keeper->is_paused || place >= row.end || place + size <= row.first) continue;
        if (keeper->reads.empty()) keeper->reads.resize(row.fields.size());
        const auto from = std::ranges::lower_bound(row.fields, place, std::less<>(), own_place);
        for (auto i = static_cast<std::size_t>(from - row.fields.begin()); i < row.fields.size(); ++i) {
            const std::uint8_t* const own = own_place(row.fields[i]);  // the others follow
            const std::size_t length = row.fields[i].size;
            if (own >= place + size) break;
            if (own + length > place + size) continue;
            field_read& field = keeper->reads[i];
            const std::uint8_t *const old = before + (own - place), *const now = value + (own - place);
            if (!field.was_read && std::memcmp(old, now, length) == 0) continue;  // as most often
            field.note(old, now, row.fields[i], is_renewed);
            keeper->any_read |= field.was_read;
        }
    }
}

// For the loops around this one that is one more read: the program has assigned nothing.
void row_keeper::take_back_reads() {
    show([this] {
        for (std::size_t i = 0; i < reads.size(); ++i) {
            if (!reads[i].was_read) continue;
            const auto& [places, size, element] = row->fields[i];
            const std::uint8_t *const now = places.front(), *const read = reads[i].read.data();
            std::uint8_t* const before = reads[i].before.data();
            for (std::size_t at = 0; at < size; at += element)  // what was assigned stays
                if (std::memcmp(now + at, read + at, element) != 0)
                    std::memcpy(before + at, now + at, element);
            if (std::memcmp(now, before, size) == 0) continue;
            note_read(now, size, before);
            for (std::uint8_t* const place : places) std::memcpy(place, before, size);
        }
    });
    forget_reads();
}

std::shared_ptr<const row_notes> row_keeper::notes() {
    if (!innermost) return nullptr;
    const auto notes = std::make_shared<row_notes>();
    for (const row_keeper* keeper = innermost; keeper; keeper = keeper->outer)
        notes->rows.push_back(
            {keeper->row_number, keeper->any_read ? keeper->reads : std::vector<field_read>()});
    return notes;
}

void row_keeper::put_back_notes(const row_notes& notes, const std::uint8_t* place, std::size_t size) {
    const auto is_put_back = [&](const std::uint8_t* at) { return at >= place && at < place + size; };
    for (row_keeper* keeper = innermost; keeper; keeper = keeper->outer) {
        const auto known = std::ranges::find(notes.rows, keeper->row_number, &row_notes::of_row::number);
        if (known == notes.rows.end()) continue;
        const std::vector<row_fields::row_field>& fields = keeper->row->fields;
        keeper->reads.resize(fields.size());
        for (std::size_t i = 0; i < fields.size(); ++i) {
            if (std::ranges::none_of(fields[i].places, is_put_back)) continue;
            keeper->reads[i] = known->reads.empty() ? field_read() : known->reads[i];
            keeper->any_read |= keeper->reads[i].was_read;
        }
    }
}
