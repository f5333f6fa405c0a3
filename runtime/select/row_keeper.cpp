#include "runtime/select/row_keeper.h"

#include <algorithm>
#include <cstring>
#include <utility>

row_keeper* row_keeper::innermost = nullptr;

void row_keeper::start() {
    outer = std::exchange(innermost, this);
    is_active = true;
}

row_keeper::~row_keeper() {
    if (is_active) innermost = outer;
}

void row_keeper::add(std::vector<std::uint8_t*> places, std::size_t size) {
    const std::uint8_t* const own = places.front();
    first = fields.empty() ? own : std::min(first, own);
    end = std::max(end, own + size);
    fields.push_back({.places = std::move(places), .size = size});
}

void row_keeper::forget_reads() {
    any_read = false;
    for (row_field& field : fields) field.was_read = false;
}

void row_keeper::note_read(const std::uint8_t* place, std::size_t size, const std::uint8_t* value,
                           const std::uint8_t* before) {
    if (!before) before = place;
    for (row_keeper* keeper = innermost; keeper; keeper = keeper->outer) {
        if (keeper->is_paused || place >= keeper->end || place + size <= keeper->first) continue;
        for (row_field& field : keeper->fields) {
            const std::uint8_t* const own = field.places.front();  // the others follow
            if (own < place || own + field.size > place + size) continue;
            const std::uint8_t *const old = before + (own - place), *const now = value + (own - place);
            if (!field.was_read && std::memcmp(old, now, field.size) == 0) continue;  // as most often
            if (!field.was_read || std::memcmp(old, field.read.data(), field.size) != 0)
                field.before.assign(old, old + field.size);
            field.read.assign(now, now + field.size);
            field.was_read = keeper->any_read = true;
        }
    }
}

void row_keeper::take_back_reads() {
    for (const row_field& field : fields)
        if (field.was_read && std::memcmp(field.places.front(), field.read.data(), field.size) == 0)
            for (std::uint8_t* const place : field.places)
                std::memcpy(place, field.before.data(), field.size);
    forget_reads();
}
