/*
 * Turns the sort values of a row into bytes that compare with `memcmp`, and sorts rows by them.
 * add() stores key and row side by side in `entries`; when these are full, write_run() sorts them
 * and appends them to the one work file. The first next() decides how rows come out: from `places`
 * if no run was written, otherwise from a heap of runs that start_merge() builds. Rows may be
 * added only before that call. Ties are settled by entry number within a run and by run order
 * between runs, which keeps the sort stable.
 */
#include "enquiry/common/row_sort.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <new>
#include <utility>

#include "enquiry/common/result_size.h"
#include "lib/bytes.h"
#include "lib/program_hooks.h"
#include "lib/text.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"

constexpr std::size_t word_size = sizeof(std::uint64_t);

[[noreturn]] static void sort_failure(const std::string& text) {
    format_message2("sort: %s", text.c_str());
    tidy_up(-1);
}

static std::size_t part_length(const sort_key& key) {
    // The description of a text is its length in bytes; a number takes eight bytes however it is
    // stored.
    return is_numeric(key.desc) ? word_size : key.desc;
}

// Calculated values that differ only by the error of a sum are equal, as in comparisons.
static void put_number_key(const std::uint8_t* field, field_desc desc, std::uint8_t* key) {
    // Steps of 0.00000002: 0.3 - 0.1 gives 0.19999999999999998, which becomes the same key as 0.2.
    // From 1e8 on the value stays as it is, since its product with 5e7 would come near the limit
    // of whole numbers in a double.
    constexpr double steps_in_one = 5e7, coarser_than_steps = 1e8;
    constexpr std::uint64_t sign = std::uint64_t{1} << 63;
    double value;
    get_val(field, desc, value);
    if (desc & fd_rounded)
        value = compared_amount(value, desc);
    else if (desc & fd_float && std::fabs(value) < coarser_than_steps)
        value = std::rint(value * steps_in_one) / steps_in_one;
    const auto bits = std::bit_cast<std::uint64_t>(value + 0.0);  // no negative zero
    // Negative numbers have all bits turned, others get the sign bit: -1 starts with 40 0F and 1
    // with BF F0, so -1 sorts first. The high byte must come first for `memcmp`.
    put_be64(key, bits & sign ? ~bits : bits | sign);
}

// What stands behind a NUL is no part of a text.
static void put_text_key(const std::uint8_t* field, std::size_t length, std::uint8_t* key) {
    const std::size_t used = strnlen(reinterpret_cast<const char*>(field), length);
    std::memcpy(key, field, used);
    // Blanks up to the full length make "AB" before a NUL equal to "AB" followed by blanks.
    std::memset(key + used, ' ', length - used);
}

bool same_value(const std::uint8_t* a, const std::uint8_t* b, field_desc desc) {
    if (!is_numeric(desc)) {
        const auto text_in = [desc](const std::uint8_t* field) {
            return without_trailing_blanks(before_nul({reinterpret_cast<const char*>(field), desc}));
        };
        return text_in(a) == text_in(b);
    }
    std::uint8_t keys[2][word_size];
    put_number_key(a, desc, keys[0]);
    put_number_key(b, desc, keys[1]);
    return std::memcmp(keys[0], keys[1], word_size) == 0;
}

std::size_t sort_key_length(std::span<const sort_key> keys) {
    std::size_t length = 0;
    for (const sort_key& key : keys) length += part_length(key);
    return length;
}

void make_sort_key(std::span<const sort_key> keys, const std::uint8_t* row, std::uint8_t* key) {
    for (const sort_key& part : keys) {
        const std::size_t length = part_length(part);
        if (is_numeric(part.desc))
            put_number_key(row + part.offset, part.desc, key);
        else
            put_text_key(row + part.offset, length, key);
        // Turning the bits reverses the order of this part alone; the parts before and after it
        // keep theirs.
        if (part.descending)
            for (std::size_t i = 0; i < length; ++i) key[i] = static_cast<std::uint8_t>(~key[i]);
        key += length;
    }
}

row_sort::row_sort(int row_length, std::vector<sort_key> order, std::size_t memory, int key_limit)
    : keys(std::move(order)) {
    int stored_length = 0;
    for (const sort_key& key : keys) stored_length += bytesize(key.desc);
    if (stored_length > key_limit) sort_failure("sort key size is too large");
    // sort_places() reads whole words, so a key of 11 bytes takes 16, and an empty order still
    // gets 8.
    key_length = std::max((sort_key_length(keys) + word_size - 1) / word_size, std::size_t{1}) * word_size;
    entry_length = key_length + static_cast<std::size_t>(row_length);
    // At least one entry, however small the memory, or add() would write runs without rows.
    capacity = std::max(memory / (entry_length + sizeof(place)), std::size_t{1});
}

void row_sort::add(const std::uint8_t* row) try {
    constexpr std::size_t few_bytes = 256 * 1024;  // small sorts, as of a sub-select, take little memory
    if (entries.size() == capacity * entry_length) write_run();
    const std::size_t at = entries.size();
    // Up to here the vector grows by itself. Beyond it the full size is reserved at once, which
    // avoids further copying and growth past the capacity.
    if (at > few_bytes) entries.reserve(capacity * entry_length);
    // The new bytes are zero, so the unused end of the last key word is the same in each entry.
    entries.resize(at + entry_length);
    make_sort_key(keys, row, &entries[at]);
    std::copy_n(row, entry_length - key_length, entries.data() + at + key_length);
} catch (const std::bad_alloc&) {
    sort_failure("can't allocate memory");
}

// By one word of the keys at a time, which lies beside the entry's number: comparisons stay in the cache, and
// a long common beginning costs one pass.
void row_sort::sort_places(std::span<place> range, std::size_t depth) {
    for (place& one : range) one.word = get_be64(entry(one.entry) + depth);
    // Without the entry number, rows with equal keys could change places, as `sort` is not stable.
    const auto precedes = [](const place& a, const place& b) {
        return a.word != b.word ? a.word < b.word : a.entry < b.entry;
    };
    if (!std::ranges::is_sorted(range, precedes)) std::ranges::sort(range, precedes);
    if (depth + word_size == key_length) return;
    // Entries that share this word are sorted again by the next one. That call overwrites the
    // words of its own group, but those behind it still hold for finding the next group.
    for (std::size_t first = 0, end = 0; first < range.size(); first = end) {
        while (end < range.size() && range[end].word == range[first].word) ++end;
        if (end - first > 1) sort_places(range.subspan(first, end - first), depth + word_size);
    }
}

void row_sort::sort_entries() try {
    places.resize(entries.size() / entry_length);
    for (std::uint32_t number = 0; number < places.size(); ++number) places[number].entry = number;
    sort_places(places, 0);
} catch (const std::bad_alloc&) {
    sort_failure("can't allocate memory");
}

void row_sort::write_run() {
    if (std::string name; !work_file && !(work_file = open_work_file(name)))
        sort_failure(text_format("can't create %s (errno=%d)", name.c_str(), errno));
    sort_entries();
    block_writer writer(work_file.get());
    const auto write = [&](const place& one) {
        return writer.write(const_bytes(entry(one.entry), entry_length));
    };
    if (!std::ranges::all_of(places, write) || !writer.flush())
        sort_failure(text_format("error writing new work file (errno=%d)", errno));
    // Runs lie one behind the other: two of 510 bytes cover 0 to 510 and 510 to 1020. The reader
    // may use its range only because flush() has already written it.
    const std::int64_t start = std::exchange(work_size, work_size + std::ssize(entries));
    runs.push_back({block_reader(work_file.get(), entry_length, start, work_size)});
    entries.clear();
}

bool row_sort::advance(run& source) {
    source.current = source.entries.next();
    if (source.entries.failed()) sort_failure("read error on old work file");
    return source.current != nullptr;
}

// Of equal keys, that of the earlier run comes first.
bool row_sort::comes_later(const run* a, const run* b) const {
    const int order = std::memcmp(a->current, b->current, key_length);
    // All runs stand in one vector, so the lower address is the earlier run. For the same reason
    // no run may be added once the heap points to them.
    return order != 0 ? order > 0 : a > b;
}

void row_sort::start_merge() {
    // The rows still in memory become the last run, so the merge has one kind of source. Their
    // memory is then given back, which clear() would not do.
    write_run();
    entries = decltype(entries)();
    places = decltype(places)();
    for (run& source : runs)
        if (advance(source)) heap.push_back(&source);
    std::ranges::make_heap(heap, [this](const run* a, const run* b) { return comes_later(a, b); });
}

const std::uint8_t* row_sort::next_merged() {
    const auto later = [this](const run* a, const run* b) { return comes_later(a, b); };
    // The run that gave the latest row waits at the back of the heap until now, because reading on
    // could overwrite the bytes that the caller was still using.
    if (delivered++ > 0 && !heap.empty()) {
        if (advance(*heap.back()))
            std::ranges::push_heap(heap, later);
        else
            heap.pop_back();
    }
    if (heap.empty()) {
        work_file.close();
        return nullptr;
    }
    // The comparison is reversed, so the top of the heap, which moves to the back here, is the
    // smallest key.
    std::ranges::pop_heap(heap, later);
    return heap.back()->current + key_length;
}

const std::uint8_t* row_sort::next() {
    if (std::exchange(is_adding, false)) runs.empty() ? sort_entries() : start_merge();
    if (!runs.empty()) return next_merged();
    return delivered < places.size() ? entry(places[delivered++].entry) + key_length : nullptr;
}
