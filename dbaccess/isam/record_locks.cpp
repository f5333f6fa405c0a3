// The table of record locks: open addressing, every step a single store, so that a process can die anywhere.
// A lock that is given up leaves a mark where later locks of the same chain must still be found. See
// record_locks.h.
#include "dbaccess/isam/record_locks.h"

#include <bit>
#include <cstring>

#include "dbaccess/isam/isam.h"

namespace {

// All bits set, so its low half reads as number 0xFFFFFFFF, which value_lock can produce too.
// Whoever compares numbers must therefore rule this mark out first, as find does.
constexpr std::uint64_t given_up = ~std::uint64_t{0};

struct lock_table {
    std::uint64_t* words;
    int bits;

    std::uint64_t mask() const { return (std::uint64_t{1} << bits) - 1; }
    // Takes the top `bits` bits of the product, so the home is within the table without a mask.
    // The shift is defined because table_of lets no size through but 9 to 32 bits.
    std::uint64_t home(std::uint32_t number) const { return number * 0x9E3779B97F4A7C15 >> (64 - bits); }
};

}  // namespace

// The upper half of a word is the holder, the lower half the locked number, so one 64-bit store
// sets both.
static std::uint32_t holder_of(std::uint64_t word) {
    return static_cast<std::uint32_t>(word >> 32);
}

constexpr int least_bits = 9, most_bits = 32;  // of a page, and more than there is room for

// At 9 bits the table has 512 words of 8 bytes, which makes 4096 bytes.
static std::size_t blocks_for(int bits) {
    return (std::size_t{8} << bits) / page_size;
}

static lock_table table_of(shared_control& control) {
    // Place and size share one word, the first block above the low 8 bits and the size in them, so
    // that a reader never pairs the place of one table with the size of another.
    std::uint64_t place = load_once(control.block->lock_table);
    std::uint32_t first = static_cast<std::uint32_t>(place >> 8);
    int bits = static_cast<int>(place & 0xFF);
    // The word comes from a shared file and is checked before it becomes a pointer. If it fails,
    // the table lies at nowhere(), and lock_record refuses to lock there.
    bool sound = bits >= least_bits && bits <= most_bits && control.holds(first, blocks_for(bits));
    return {reinterpret_cast<std::uint64_t*>(sound ? control.at(first) : control.nowhere()),
            sound ? bits : least_bits};
}

static std::uint64_t* find(const lock_table& table, std::uint32_t number) {
    std::uint64_t at = table.home(number);
    // A zero ends the chain, a mark does not. The counter ends the search even when locks and
    // marks have used up all the zeros.
    for (std::uint64_t left = table.mask(); left > 0 && table.words[at] != 0;
         left--, at = (at + 1) & table.mask())
        if (table.words[at] != given_up && static_cast<std::uint32_t>(table.words[at]) == number)
            return &table.words[at];
    return nullptr;
}

static void remove(const lock_table& table, std::uint64_t* word) {
    *word = given_up;
    std::uint64_t at = static_cast<std::uint64_t>(word - table.words);
    // If a word follows, a chain may run through this place and the mark has to stay.
    if (table.words[(at + 1) & table.mask()] != 0) return;
    // With A, mark, X, 0 in a row, removing X clears its place and the mark before it and stops at
    // A. Going backwards, a process that dies halfway leaves marks before a zero, which do no
    // harm.
    for (; table.words[at] == given_up; at = (at - 1) & table.mask())
        table.words[at] = 0;  // no chain passes here
}

// Reuses the first mark or zero from the home on and looks no further, so the number must not be
// in the table yet: a second word for it could land before the first.
static void insert(const lock_table& table, std::uint64_t word) {
    std::uint64_t at = table.home(static_cast<std::uint32_t>(word));
    for (std::uint64_t left = table.mask(); left > 0 && table.words[at] != 0 && table.words[at] != given_up;
         left--)
        at = (at + 1) & table.mask();
    table.words[at] = word;
}

static bool is_on_value(std::uint64_t word) {
    return (word & first_value_lock) != 0;
}

// Frees the locks of dead processes and counts those that remain.
static void remove_dead(shared_control& control, const lock_table& table) {
    // Neighbouring words often have the same holder, so the last answer of control_lives is kept
    // and asked for anew when the holder changes.
    std::uint32_t living = 0, values = 0, last = 0;
    bool last_lives = false;
    for (std::uint64_t& word : std::span(table.words, table.mask() + 1)) {
        if (word == 0 || word == given_up) continue;
        if (holder_of(word) != last) last_lives = control_lives(control, last = holder_of(word));
        if (last_lives) {
            living++;
            values += is_on_value(word);
        } else {
            remove(table, &word);
        }
    }
    // Counting afresh also corrects what processes left behind that died between changing a word
    // and changing a counter.
    control.block->locks = living;
    control.block->value_locks = values;
}

// Makes room: without the dead, or else in a table of twice the size, which one store makes the valid one.
static int grow(shared_control& control) {
    lock_table old = table_of(control);
    std::uint32_t first = 0;
    remove_dead(control, old);
    // A table of 512 words comes here with 256 locks counted. If at most 127 remain, it is kept,
    // and many more locks fit before the next sweep; otherwise it doubles.
    if (control.block->locks <= old.mask() / 4) return 0;
    int bits = old.bits + 1;
    if (control_add_blocks(control, static_cast<std::uint32_t>(blocks_for(bits)), first) != 0)
        return ISERR_NO_SPACE;
    lock_table table = {reinterpret_cast<std::uint64_t*>(control.at(first)), bits};
    // find and insert take zero for a free place, so the new table must be all zeros before the
    // first word goes in.
    std::memset(table.words, 0, std::size_t{8} << bits);
    for (std::uint64_t word : std::span(old.words, old.mask() + 1))
        if (word != 0 && word != given_up) insert(table, word);
    // Comes last: whoever dies before this store leaves the old table valid and complete. Marks
    // were not copied, as the new chains have no gaps.
    control.block->lock_table = std::uint64_t{first} << 8 | static_cast<std::uint64_t>(bits);
    return 0;
}

// False for a dead holder, whose lock the caller may then treat as absent. lock_in_the_way changes
// only when the holder lives.
static bool is_in_the_way(shared_control& control, std::uint64_t word) {
    if (!control_lives(control, holder_of(word))) return false;
    lock_in_the_way = control_process(control, holder_of(word));
    return true;
}

std::int32_t lock_in_the_way = 0;

int owned_elsewhere(shared_control& control) {
    // The owner word also carries the flag has_waiters, which is no part of the owner's number.
    const std::uint32_t owner = control.block->owner & ~has_waiters;
    lock_in_the_way = owner ? control_process(control, owner) : 0;
    return ISERR_LOCKED;
}

int lock_record(shared_control& control, std::uint32_t number) {
    std::uint64_t mine = std::uint64_t{control.me} << 32 | number;
    // Nobody else would see the lock.
    if (reinterpret_cast<std::uint8_t*>(table_of(control).words) == shared_control::nowhere())
        return ISERR_FORMAT;
    if (std::uint64_t* word = find(table_of(control), number)) {
        // A lock of our own is simply written again and not counted twice, so a single
        // unlock_record gives it up however often it was taken. Taking over a dead holder's word
        // leaves the counters right as well.
        if (*word != mine && is_in_the_way(control, *word)) return ISERR_LOCKED;
        *word = mine;
        return 0;
    }
    if (control.block->locks >= (table_of(control).mask() + 1) / 2)
        if (int error = grow(control)) return error;
    // Counted before the word is stored, while unlock_record removes the word before it counts
    // down. A death in between leaves the count too high, never too low, and locked_elsewhere can
    // trust a zero.
    control.block->locks++;
    control.block->value_locks += is_on_value(mine);
    // The table is looked up again because grow may have replaced it.
    insert(table_of(control), mine);
    return 0;
}

void unlock_record(shared_control& control, std::uint32_t number) {
    lock_table table = table_of(control);
    std::uint64_t* word = find(table, number);
    if (word == nullptr || holder_of(*word) != control.me) return;
    remove(table, word);
    control.block->locks--;
    control.block->value_locks -= is_on_value(number);
}

bool locked_elsewhere(shared_control& control, std::uint32_t number) {
    if (control.block->locks == 0) return false;
    std::uint64_t* word = find(table_of(control), number);
    return word != nullptr && holder_of(*word) != control.me && is_in_the_way(control, *word);
}

std::vector<std::int32_t> locked_together(shared_control& control, std::uint32_t number) {
    std::vector<std::int32_t> numbers;
    const lock_table table = table_of(control);
    const std::uint64_t* const met = find(table, number);
    // Without a lock on the number the span is empty, so `met` is not followed when it is null.
    // Locks on values are left out, since their numbers are not records.
    for (std::uint64_t word : std::span(table.words, met != nullptr ? table.mask() + 1 : 0))
        if (word != given_up && holder_of(word) == holder_of(*met) && !is_on_value(word))
            numbers.push_back(static_cast<std::int32_t>(word));
    return numbers;
}

std::uint32_t value_lock(int key, std::span<const std::uint8_t> value) {
    // This is the FNV-1a hash with the key added to its start, so that equal values of different
    // keys normally get different numbers.
    std::uint64_t hash = 0xCBF29CE484222325 + static_cast<std::uint64_t>(key);
    for (std::uint8_t byte : value) hash = (hash ^ byte) * 0x100000001B3;
    // The shift leaves 31 bits and the flag sets the highest one, so the result is from 0x80000000
    // to 0xFFFFFFFF.
    return static_cast<std::uint32_t>(hash >> 33) | first_value_lock;
}
