/*
 * Keeps the numbers of records in the order of one key, in a chain of sorted leaves; the records
 * themselves stay in `records`. Each entry carries the first 64 bits of its key as an integer, and
 * a record is looked at only where these are equal. A search goes through `leaves`, which has the
 * order of the chain, while stepping and removing start from `leaf_of`, which leads from a number
 * to its leaf. Both must follow each change, and no leaf may stay empty. A record's key must not
 * change while its number is in here: remove the number, change the record, insert it again.
 */
#include "dbaccess/drivers/memory_index.h"

#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>

#include "dbaccess/drivers/drivers.h"
#include "lib/bytes.h"
#include "lib/values/stored_values.h"

// --- the order of keys

// Numbers in the order of their values, as unsigned integers.
static std::uint64_t ordered_number(const mem_key_part& part, const std::uint8_t* record) {
    // A double's bits sort like an integer for positive values and backwards for negative ones. So
    // negative ones are inverted and the others get the top bit: -2 becomes 0x3FFF..., -1 becomes
    // 0x400F..., 0 becomes 0x8000... and 1 becomes 0xBFF0.... Minus zero is turned into zero
    // first, or the two would differ.
    double value = 0;
    get_val(record + part.offset, part.desc, value);
    const auto bits = std::bit_cast<std::uint64_t>(value == 0 ? 0.0 : value);
    return bits >> 63 ? ~bits : bits | std::uint64_t{1} << 63;
}

// Eight bytes of a text; what follows its end counts as blanks.
static std::uint64_t ordered_text(const mem_key_part& part, const std::uint8_t* record, int start = 0) {
    std::array<std::uint8_t, 8> text;
    text.fill(' ');
    const std::uint8_t* from = record + part.offset;
    const auto length = static_cast<int>(std::min<std::size_t>(part.size, start + text.size()));
    // Looks for the zero from the beginning of the text, not from `start`: "abc" and a zero in a
    // part of 12 bytes must give eight blanks for `start` 8, whatever lies behind the zero.
    int end = static_cast<int>(std::find(from, from + length, 0) - from);
    if (end < length)
        while (end > 0 && from[end - 1] <= ' ') --end;
    if (end > start) std::copy(from + start, from + end, text.begin());
    // The first byte becomes the highest, so comparing integers compares the bytes from left to
    // right.
    return get_be64(text.data());
}

// Packs the parts from the top bit down until 64 bits are full. A text part "bc" of two bytes puts
// 0x6263 into the top 16 bits, and a number behind it adds the upper 48 of its 64. Different
// prefixes settle the order; equal ones settle nothing, as the rest of the key may be cut off.
std::uint64_t mem_index::prefix(const std::uint8_t* record) const {
    std::uint64_t result = 0;
    int room = 64;
    for (const auto& part : key.parts) {
        const bool number = is_numeric(part.desc);
        std::uint64_t value = number ? ordered_number(part, record) : ordered_text(part, record);
        if (part.descending) value = ~value;
        const int width = number ? 64 : std::min(8 * part.size, 64);
        // Clears what lies beyond the part's own bytes, the blanks of the filling or their
        // complement, which would otherwise spill into the bits of the next part.
        value = value >> (64 - width) << (64 - width);
        result |= value >> (64 - room);
        room -= width;
        if (room <= 0) break;
    }
    return result;
}

static int compare_part(const mem_key_part& part, const std::uint8_t* a, const std::uint8_t* b) {
    if (is_numeric(part.desc)) {
        const std::uint64_t x = ordered_number(part, a), y = ordered_number(part, b);
        return x < y ? -1 : x > y;
    }
    const auto text = [&](const std::uint8_t* record) {
        return std::string_view(reinterpret_cast<const char*>(record + part.offset), part.size);
    };
    // This order has to agree with that of `ordered_text`, because searches trust the prefix first
    // and come here only when it is equal.
    return io_sort_cmp_str(text(a), text(b));
}

int mem_index::compare(const std::uint8_t* a, const std::uint8_t* b) const {
    for (const auto& part : key.parts)
        if (const int order = compare_part(part, a, b); order != 0) return part.descending ? -order : order;
    return 0;
}

bool mem_index::is_equal(const std::uint8_t* a, const std::uint8_t* b) const {
    return prefix(a) == prefix(b) && compare(a, b) == 0;
}

// --- finding

// The last place that has only lesser entries before it, or only lesser and equal ones. It can be the one
// behind a leaf's last entry.
mem_index::place mem_index::find(const std::uint8_t* record, bool behind_equal) const {
    // Reads the first entry of each leaf it tries, which is why empty leaves must not remain. The
    // leaf before the first one that starts too late is the right one: with leaves 10, 20 and 30,
    // 40, a search for 25 ends in the first, at place 2.
    if (leaves.empty()) return {nullptr, 0};
    const std::uint64_t start = prefix(record);
    const auto is_before = [&](const entry& other) {
        if (other.prefix != start) return other.prefix < start;
        const int order = compare(records.at(other.number), record);
        return behind_equal ? order <= 0 : order < 0;
    };
    auto in = std::partition_point(leaves.begin(), leaves.end(),
                                   [&](const auto& each) { return is_before(each->entries[0]); });
    if (in != leaves.begin()) --in;
    const auto first = (*in)->entries.begin(), end = first + (*in)->count;
    return {in->get(), static_cast<int>(std::partition_point(first, end, is_before) - first)};
}

int mem_index::number_at(place where) {
    // The place behind a leaf's last entry is the same as the first place of the next leaf. Past
    // the last leaf the answer is 0, which is no record's number.
    if (where.in && where.at == where.in->count) where = {where.in->next, 0};
    return where.in ? where.in->entries[where.at].number : 0;
}

// `recent` is only a guess kept from the last call and is checked before use, so changes to the
// leaf cannot make it wrong. The number has to be in the index, since the scan ends only when it
// is found.
mem_index::place mem_index::place_of(int number) const {
    leaf* in = leaf_of[number];
    const auto is_there = [&](int at) { return at < in->count && in->entries[at].number == number; };
    if (is_there(recent)) return {in, recent};
    recent = 0;
    while (!is_there(recent)) ++recent;
    return {in, recent};
}

int mem_index::next(int number) const {
    auto [in, at] = place_of(number);
    // Whoever reads on asks for the following entry next, so the guess is set there, or to the
    // start of the next leaf.
    recent = at + 1 < in->count ? at + 1 : 0;
    constexpr int ahead = 8;  // the records that follow lie anywhere
    if (at + ahead < in->count) records.prefetch(in->entries[at + ahead].number);
    return number_at({in, at + 1});
}

int mem_index::previous(int number) const {
    auto [in, at] = place_of(number);
    if (at == 0) {
        in = in->previous;
        if (!in) return 0;
        at = in->count;
    }
    recent = at - 1;
    return in->entries[at - 1].number;
}

bool mem_index::is_taken(const std::uint8_t* record) const {
    if (!key.unique) return false;
    const int other = not_less(record);
    return other != 0 && is_equal(records.at(other), record);
}

// --- changing

void mem_index::add_leaf_behind(leaf* before) {
    // Leaves are taken from the common block only while it has capacity left. Growing it would
    // move leaves to which `leaves`, `leaf_of` and the chain point. The flag tells the deleter
    // which kind it has.
    const bool is_single = made_together.size() == made_together.capacity();
    leaf_pointer made(is_single ? std::make_unique<leaf>().release() : &made_together.emplace_back(),
                      {is_single});
    auto at = leaves.end();
    // Null for `before` is meant for an empty index only; the new leaf would otherwise get no link
    // to the rest of the chain.
    if (before && before->next)
        at = std::find_if(leaves.begin(), leaves.end(),
                          [&](const auto& each) { return each.get() == before->next; });
    made->previous = before;
    if (before) {
        made->next = before->next;
        if (made->next) made->next->previous = made.get();
        before->next = made.get();
    }
    leaves.insert(at, std::move(made));
}

// The place for a new entry, in a leaf that has room for it. Entries that arrive in the order of the key, or
// in the opposite one, fill their leaves completely.
mem_index::place mem_index::make_room(place wanted) {
    auto [in, at] = wanted;
    if (!in) {
        add_leaf_behind(nullptr);
        return {leaves.front().get(), 0};
    }
    if (in->count < leaf::size) return wanted;
    // The next leaf's front is the same place in the order, so its free room is used before
    // anything is split.
    if (at == in->count && in->next) {
        in = in->next;
        at = 0;
        if (in->count < leaf::size) return {in, at};
    }
    const bool at_an_end = (at == in->count && !in->next) || (at == 0 && !in->previous);
    // At the outer ends nothing is halved. Behind the last entry all stay and the new leaf is
    // empty; before the first entry all move and the old leaf is empty. `insert` fills the empty
    // one at once.
    const int stay = at_an_end ? at : in->count / 2;
    add_leaf_behind(in);
    leaf* made = in->next;
    made->count = in->count - stay;
    in->count = stay;
    std::copy_n(in->entries.begin() + stay, made->count, made->entries.begin());
    for (int i = 0; i < made->count; ++i) leaf_of[made->entries[i].number] = made;
    // A place equal to `stay` belongs to the end of the old leaf, unless that leaf is still full;
    // then the entry opens the new one.
    return at > stay || at == leaf::size ? place{made, at - stay} : place{in, at};
}

void mem_index::insert(int number) {
    const std::uint8_t* record = records.at(number);
    // Behind equal keys, so duplicates keep the order in which they were inserted. The record must
    // already be stored under its number.
    const auto [in, at] = make_room(find(record, true));
    const auto begin = in->entries.begin();
    std::copy_backward(begin + at, begin + in->count, begin + in->count + 1);
    ++in->count;
    in->entries[at] = {prefix(record), number};
    if (number >= static_cast<int>(leaf_of.size())) leaf_of.resize(number + 1);
    leaf_of[number] = in;
}

// --- all records at once

// Asks for large pages: a sort spends much of its time on the first touch of small ones.
template <class T>
static void reserve_at_once(std::vector<T>& items, std::size_t count) {
    constexpr std::size_t large_page = 2 << 20;
    items.reserve(count);
    void* start = items.data();
    std::size_t size = count * sizeof(T);
    // Only whole, aligned large pages are asked for: 5 MB that start 1 MB past a boundary give 4
    // MB. If not even one fits, `std::align` returns null. The request is a hint, so its result
    // does not matter.
    if (std::align(large_page, large_page, start, size))
        madvise(start, size / large_page * large_page, MADV_HUGEPAGE);
}

// By prefix and number. Many entries are first dealt into heaps by the highest bits in which they differ;
// that keeps the order of equal ones.
template <class Entry>
static void sort_by_prefix(std::span<Entry> entries) {
    constexpr int bits = 10;
    constexpr std::size_t heaps = 1 << bits;
    const auto is_before = [](const Entry& a, const Entry& b) {
        return a.prefix != b.prefix ? a.prefix < b.prefix : a.number < b.number;
    };
    if (std::ranges::is_sorted(entries, is_before)) return;
    std::uint64_t differing = 0;
    for (const Entry& each : entries) differing |= each.prefix ^ entries.front().prefix;
    if (entries.size() < heaps || differing == 0) return std::sort(entries.begin(), entries.end(), is_before);

    // If bit 40 is the highest that differs, the shift is 31 and bits 31 to 40 choose the heap.
    // The bits above are the same in all entries, so the order of heaps is the order of prefixes.
    const int shift = std::max(0, static_cast<int>(std::bit_width(differing)) - bits);
    std::vector<std::size_t> next(heaps);
    for (const Entry& each : entries) ++next[(each.prefix >> shift) % heaps];
    std::exclusive_scan(next.begin(), next.end(), next.begin(), std::size_t{0});
    {
        std::vector<Entry> undealt;
        reserve_at_once(undealt, entries.size());
        undealt.assign(entries.begin(), entries.end());
        // Each start moves on as its heap fills, so `next` ends up holding the ends of the heaps,
        // which the loop below relies on.
        for (const Entry& each : undealt) entries[next[(each.prefix >> shift) % heaps]++] = each;
    }
    std::size_t begin = 0;
    for (const std::size_t end : next) {
        // Within a heap those ten bits are equal, so the differing ones lie lower each time and
        // the recursion comes to an end.
        sort_by_prefix(entries.subspan(begin, end - begin));
        begin = end;
    }
}

// The sort takes the key eight bytes at a time, and looks at a record again only where those before were
// equal. `part` and `from` say where the next eight begin.
void mem_index::sort_equal_runs(std::span<entry> entries, std::size_t part, int from) const {
    sort_by_prefix(entries);
    if (part < key.parts.size() && from >= (is_numeric(key.parts[part].desc) ? 8 : key.parts[part].size))
        ++part, from = 0;
    // With the key used up, the remaining equals are already in the order of their numbers.
    if (part == key.parts.size()) return;
    for (auto first = entries.begin(); first != entries.end();) {
        const std::uint64_t common = first->prefix;
        const auto end =
            std::find_if(first, entries.end(), [&](const entry& each) { return each.prefix != common; });
        if (end - first > 1) sort_entries({first, end}, part, from);
        // The deeper rounds have put later bytes of the key here; searches need the real prefix
        // back.
        for (; first != end; ++first) first->prefix = common;
    }
}

void mem_index::sort_entries(std::span<entry> entries, std::size_t part, int from) const {
    const mem_key_part& by = key.parts[part];
    constexpr std::size_t ahead = 8;
    for (std::size_t i = 0; i < entries.size(); ++i) {
        if (i + ahead < entries.size()) __builtin_prefetch(records.at(entries[i + ahead].number) + by.offset);
        const std::uint8_t* const record = records.at(entries[i].number);
        const std::uint64_t bytes =
            is_numeric(by.desc) ? ordered_number(by, record) : ordered_text(by, record, from);
        entries[i].prefix = by.descending ? ~bytes : bytes;
    }
    sort_equal_runs(entries, part, from + 8);
}

// Meant for an empty index and for records without gaps, as it takes each number from 1 to the
// highest.
void mem_index::insert_all() {
    const std::size_t count = records.highest();
    std::vector<entry> entries;
    reserve_at_once(entries, count);
    reserve_at_once(leaf_of, count + 1);
    // Counts full leaves only; a last one that is partly filled is made singly.
    reserve_at_once(made_together, count / leaf::size);
    for (int number = 1; number <= records.highest(); ++number)
        entries.push_back({prefix(records.at(number)), number});
    sort_equal_runs(entries, 0, 8);
    leaf_of.resize(entries.size() + 1);
    for (const entry& next : entries) {
        if (leaves.empty() || leaves.back()->count == leaf::size)
            add_leaf_behind(leaves.empty() ? nullptr : leaves.back().get());
        leaf* const last = leaves.back().get();
        last->entries[last->count++] = next;
        leaf_of[next.number] = last;
    }
}

// --- removing

void mem_index::drop_leaf(leaf* empty) {
    // The neighbours are linked to each other first, because erasing the owner from `leaves` ends
    // the leaf.
    if (empty->previous) empty->previous->next = empty->next;
    if (empty->next) empty->next->previous = empty->previous;
    std::erase_if(leaves, [&](const auto& each) { return each.get() == empty; });
}

// Finds the entry by its number alone and never reads the record. Leaves that become sparse are
// not joined; only an empty one goes.
void mem_index::remove(int number) {
    const auto [in, at] = place_of(number);
    const auto begin = in->entries.begin();
    std::copy(begin + at + 1, begin + in->count, begin + at);
    leaf_of[number] = nullptr;
    if (--in->count == 0) drop_leaf(in);
}

void mem_index::clear() {
    // The owners go before the block they point into. Replacing the block, instead of clearing it,
    // also gives up its capacity, so later leaves are made singly.
    leaves.clear();
    made_together = std::vector<leaf>();
    leaf_of.clear();
}
