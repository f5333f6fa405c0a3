// Rows, ownership and layout of the control file. See control.h for the rules.
#include "dbaccess/isam/control.h"

#include <fcntl.h>
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "lib/file_locks.h"
#include "lib/lock_wait.h"

// Gives each user of the control file an identity, made of a row and a generation, and lets one
// identity at a time own the file. A byte lock shows that a row is in use, and the system drops it
// when the process ends. control_claim_row takes that lock and publishes the generation, which
// control_lives compares later. control_own tries the `owner` word directly or lines up:
// become_next takes the `next` word, own_as_next waits for the owner, and leave_next passes the
// place on. control_disown frees the owner word. Waits are measured against control_patience and
// last longer while `state` or the owner changes.
double control_patience = 5;

// An identity is row * 2^19 + generation: row 3 with generation 5 gives 1572869. Dividing yields
// the row again, and the remainder the generation.
constexpr std::uint32_t generations = 1U << 19;
constexpr std::uint32_t first_table_bits = 9;

using clock_type = std::chrono::steady_clock;

static double seconds_since(clock_type::time_point start) {
    return std::chrono::duration<double>(clock_type::now() - start).count();
}

// The locked bytes lie from 2^40 on, far behind the contents. A lock may cover bytes that a file
// doesn't have.
static struct flock byte_range(control_byte byte, byte_mode mode, std::uint32_t row) {
    const int type = mode == byte_mode::free ? F_UNLCK : mode == byte_mode::shared ? F_RDLCK : F_WRLCK;
    return file_lock(type, (std::int64_t{1} << 40) + static_cast<std::int64_t>(byte) + row, 1);
}

bool lock_byte(const mapped_file& file, control_byte byte, byte_mode mode, std::uint32_t row) {
    struct flock range = byte_range(byte, mode, row);
    // F_OFD_SETLK doesn't wait: a conflict fails at once. The lock belongs to the open file and
    // not to the process, so a second call through the same descriptor changes the mode and
    // doesn't conflict.
    return fcntl(file.descriptor, F_OFD_SETLK, &range) == 0;
}

// The system names only locks of other openers that would conflict with `mode`: asking for shared
// finds those held alone, asking for alone finds shared ones too. When the question itself fails,
// the byte counts as taken.
bool byte_is_taken(const mapped_file& file, control_byte byte, std::uint32_t row, byte_mode mode) {
    struct flock range = byte_range(byte, mode, row);
    return fcntl(file.descriptor, F_OFD_GETLK, &range) != 0 || range.l_type != F_UNLCK;
}

static bool is_kept_alone_from(control_byte from, const mapped_file& file) {
    struct flock range = byte_range(from, byte_mode::shared, 0);
    range.l_len = static_cast<std::int64_t>(control_byte::rows) + max_rows;
    return fcntl(file.descriptor, F_OFD_GETLK, &range) != 0 || range.l_type != F_UNLCK;
}

static struct flock bytes_for(const shared_control& control, byte_mode mode) {
    struct flock range = byte_range(control_byte::setup, mode, 0);
    constexpr std::uint64_t inodes = std::uint64_t{1} << 40;
    // Each control file has its own stretch of max_rows bytes in the guarded file, chosen by its
    // inode: inode 7 starts at (2^40 + 7) * max_rows, inode 8 just behind that stretch. One byte
    // per row fits in without touching a neighbour's.
    range.l_start = static_cast<std::int64_t>((inodes + control.file.inode % inodes) * max_rows);
    range.l_len = max_rows;
    return range;
}

// The row must have been claimed before, since it picks the byte.
void show_control(const shared_control& control, const mapped_file& guarded) {
    struct flock range = bytes_for(control, byte_mode::alone);
    range.l_start += control_row(control);
    range.l_len = 1;
    fcntl(guarded.descriptor, F_OFD_SETLK, &range);
}

bool is_used_with(const shared_control& control, const mapped_file& guarded) {
    struct flock range = bytes_for(control, byte_mode::shared);
    return fcntl(guarded.descriptor, F_OFD_GETLK, &range) == 0 && range.l_type != F_UNLCK;
}

bool is_kept_alone(const mapped_file& file) {
    return is_kept_alone_from(control_byte::setup, file);
}

// `patience` is the number of tries, about a millisecond apart.
bool lock_index(const mapped_file& index, byte_mode mode, int patience) {
    struct flock range = byte_range(control_byte::writers, mode, 0);
    // The system takes a killed process's locks away one by one, in any order.
    for (int turn = 0; turn < patience; turn++) {
        if (fcntl(index.descriptor, F_OFD_SETLK, &range) == 0) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return false;
}

bool keep_unchanged(const mapped_file& index) {
    lock_byte(index, control_byte::setup, byte_mode::alone);  // or a writer takes this one for a mere reader
    struct flock others = byte_range(control_byte::writers, byte_mode::alone, 0);
    // With the shared lock held, the question is whether a lock alone would be possible too. One's
    // own lock is not reported, so any answer but F_UNLCK means that somebody else is there.
    return lock_index(index, byte_mode::shared) && fcntl(index.descriptor, F_OFD_GETLK, &others) == 0 &&
           others.l_type == F_UNLCK;
}

// The lock must be seen at every look. A single look that finds the bytes free settles that nobody
// changes the file.
bool is_used_for_changes(const mapped_file& index) {
    for (int turn = 0; turn < index_patience; turn++) {  // a killed process may lose its others first
        if (!is_kept_alone_from(control_byte::writers, index)) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

std::int32_t process_in_the_way(const mapped_file& file) {
    // A lock held alone is looked for first, then a shared one. For locks that belong to an open
    // file the system gives -1 as the process, so only the classic locks of a process yield a
    // number here, and 0 means unknown.
    for (const byte_mode wanted : {byte_mode::shared, byte_mode::alone}) {
        struct flock range = byte_range(control_byte::setup, wanted, 0);
        range.l_len = 2;  // with `writers`
        if (fcntl(file.descriptor, F_GETLK, &range) == 0 && range.l_type != F_UNLCK && range.l_pid > 0)
            return range.l_pid;
    }
    return 0;
}

// Reads through the descriptor, so it also works before the file is mapped. A short read counts as
// state 0.
static std::uint64_t progress_of(const shared_control& control) {
    std::uint64_t state = 0;
    ssize_t got = pread(control.file.descriptor, &state, sizeof state, offsetof(control_block, state));
    return got == sizeof state ? state : 0;
}

// Whoever may use the file can feign progress, so that counts only for a while, and not for a program that is
// to end.
static bool has_waited_enough(clock_type::time_point start, clock_type::time_point last_progress) {
    constexpr double longest_in_patiences = 60;  // for a large file's indexes to be made anew, and for crowds
    // With a patience of 5 seconds, a wait ends after 5 seconds without progress and after 300 in
    // any case, or after 5 in all when the program is ending.
    return seconds_since(last_progress) > control_patience ||
           seconds_since(start) > control_patience * (program_is_ending() ? 1 : longest_in_patiences);
}

// `take` is tried before the first pause, so what is free costs no waiting. Each change of `state`
// moves `start` on, but `begun` stays and limits the whole.
bool wait_with_progress(const shared_control& control, const std::function<bool()>& take) {
    const clock_type::time_point begun = clock_type::now();
    clock_type::time_point start = begun;
    std::uint64_t seen = progress_of(control);
    while (!take()) {
        std::this_thread::sleep_for(std::chrono::microseconds(500));
        if (std::uint64_t now = progress_of(control); now != seen) {
            seen = now;
            start = clock_type::now();
        }
        if (has_waited_enough(begun, start)) return false;
    }
    return true;
}

bool wait_for_setup(shared_control& control, byte_mode mode) {
    return wait_with_progress(control, [&] { return lock_byte(control, control_byte::setup, mode); });
}

void control_show_progress(shared_control& control) {
    // Steps of 4 leave the two lowest bits of `state` as they are: 5 becomes 9. Those who wait see
    // the change and stay patient.
    if (control.block != nullptr && control.file.writable) control.block->state += 4;
}

void control_go_on(shared_control& control) {
    control_show_progress(control);
    if (!program_is_ending()) return;
    // The first call after the program has begun to end only notes the time. Short work can still
    // finish, and long work is left by an exception once the patience is used up, so callers must
    // be ready to unwind.
    if (control.ending_since == clock_type::time_point()) control.ending_since = clock_type::now();
    if (seconds_since(control.ending_since) >= control_patience) throw work_given_up();
}

using boot_name = std::array<char, sizeof control_block::boot>;

static boot_name read_boot() {
    boot_name boot = {};
    int descriptor = open("/proc/sys/kernel/random/boot_id", O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) return boot;
    // One byte less is read, so the name keeps a zero at its end. An empty first byte stands for a
    // boot that isn't known.
    if (read(descriptor, boot.data(), boot.size() - 1) < 0) boot[0] = 0;
    close(descriptor);
    return boot;
}

static const boot_name& this_boot() {
    static const boot_name boot = read_boot();
    return boot;
}

bool control_is_of_this_boot(const shared_control& control) {
    return this_boot()[0] != 0 && std::memcmp(control.block->mark, control_mark, sizeof control_mark) == 0 &&
           std::memcmp(control.block->boot, this_boot().data(), this_boot().size()) == 0;
}

// This is not the opposite of control_is_of_this_boot: when the present boot is unknown, both are
// false.
bool control_is_of_another_machine(const shared_control& control) {
    const char* boot = control.block->boot;
    return boot[0] != 0 && this_boot()[0] != 0 &&
           std::memcmp(boot, this_boot().data(), this_boot().size()) != 0;
}

std::vector<std::int32_t> control_processes(const shared_control& control) {
    std::vector<std::int32_t> processes(named_rows);
    boot_name boot;
    const auto size = static_cast<ssize_t>(processes.size() * sizeof processes[0]);
    const int file = control.file.descriptor;
    // Process numbers mean something only within one boot, so the list stays empty unless the boot
    // matches and both reads are complete.
    const bool are_known =
        pread(file, boot.data(), boot.size(), offsetof(control_block, boot)) == std::ssize(boot) &&
        boot == this_boot() &&
        pread(file, processes.data(), processes.size() * sizeof processes[0],
              offsetof(control_block, processes)) == size;
    if (!are_known) processes.clear();
    return processes;
}

constexpr std::uint32_t least_slots = 8, slots_for_key = 5;

std::uint8_t* shared_control::nowhere() {
    alignas(std::uint64_t) static std::uint8_t page[page_size];
    return page;
}

// Must come before the sizes and control_format, which use both numbers. Three keys give 8 + 5 * 3
// = 23 slots, and a record of exactly page_size bytes gets two blocks.
void control_plan(shared_control& control, int record_length, std::size_t keys) {
    control.data_blocks = static_cast<std::uint32_t>(record_length) / page_size + 1;
    control.first_slots = least_slots + slots_for_key * static_cast<std::uint32_t>(keys);
}

static std::size_t size_with(const shared_control& control, std::uint32_t slots) {
    // Matches the layout that control_format writes: the fixed blocks, twice the data blocks, the
    // journal slots, and one page for the lock table.
    return (data_block + 2 * control.data_blocks + slots + 1) * page_size;
}

std::size_t control_first_size(const shared_control& control) {
    return size_with(control, control.first_slots);
}

std::size_t control_least_size(const shared_control& control) {
    return size_with(control, least_slots);
}

void control_stamp(shared_control& control) {
    control_block& block = *control.block;
    std::memcpy(block.boot, this_boot().data(), this_boot().size());
    block.owner = block.next = 0;
    // Goes up to the next multiple of 4: both 5 and 7 become 8, and 8 becomes 12. The number
    // always changes, so a `left` remembered from before doesn't fit any more. The mark comes
    // last, as it makes the block valid.
    block.state = (block.state | 3) + 1;
    std::memcpy(block.mark, control_mark, sizeof control_mark);
}

void control_format(shared_control& control) {
    control_block& block = *control.block;
    std::memset(block.mark, 0, sizeof block.mark);  // not valid until all is in place
    block.kept = {};
    block.number = 0;  // no index file has it
    block.index_reserved = block.data_reserved = 0;
    block.locks = block.value_locks = 0;
    std::uint32_t next = data_block + 2 * control.data_blocks;
    for (std::uint32_t slot = 0; slot < control.first_slots; slot++) control.slots()[slot] = next++;
    block.journal_slots = control.first_slots;
    // The page number and the size of the table share one word, the size in the low 8 bits: page
    // 31 with 9 bits is 31 * 256 + 9 = 7945.
    block.lock_table = std::uint64_t{next} << 8 | first_table_bits;
    std::memset(control.at(next), 0, page_size);
    block.blocks = next + 1;
    block.control_reserved = block.blocks * page_size;
    control_stamp(control);
}

int control_add_blocks(shared_control& control, std::uint32_t count, std::uint32_t& first) {
    control_block& block = *control.block;
    first = load_once(block.blocks);
    std::size_t end = (std::size_t{first} + count) * page_size;
    if (end > control.file.mapped) return ENOMEM;
    // The count of blocks is raised only after the space is reserved and can be reached, so a
    // failure leaves it as it was.
    if (int error = storage_reserve(control.file, block.control_reserved, end, true)) return error;
    if (!control.holds(first, count)) return ENOMEM;
    block.blocks = first + count;
    return 0;
}

int control_add_journal_slots(shared_control& control) {
    control_block& block = *control.block;
    // The slots double until journal_pages is reached: 23 become 46. At the limit nothing is left
    // to add, and the result is ENOMEM.
    std::uint32_t slots = control.journal_slots(), more = std::min(slots, journal_pages - slots), first = 0;
    if (more == 0) return ENOMEM;
    if (int error = control_add_blocks(control, more, first)) return error;
    // The new slots are filled in before the count covers them.
    for (std::uint32_t slot = 0; slot < more; slot++) control.slots()[slots + slot] = first + slot;
    block.journal_slots = slots + more;
    return 0;
}

bool control_claim_row(shared_control& control, mapped_file* guarded) {
    // Row 0 is never given out, so no identity is 0, which means nobody in `owner` and `next`.
    std::uint32_t row = 1;
    while (row < max_rows && !lock_byte(control, control_byte::rows, byte_mode::alone, row)) row++;
    const bool in_gate = row == max_rows;
    if (in_gate && (guarded == nullptr || !claim_row_in_gate(control, *guarded, row))) return false;
    // A new generation makes the identity of the row's last holder stale, so what he left behind
    // isn't taken for ours. It is written only after the row has been won.
    std::uint32_t generation = (control.rows()[row] + 1) % generations;
    // A negative number marks a row that was got in the gate. control_lives relies on the sign,
    // and control_process removes it.
    if (row < named_rows) control.block->processes[row] = in_gate ? -getpid() : getpid();
    __atomic_store_n(&control.rows()[row], generation, __ATOMIC_SEQ_CST);
    control.me = row * generations + generation;
    return true;
}

std::uint32_t control_row(const shared_control& control) {
    return control.me / generations;
}

std::int32_t control_process(const shared_control& control, std::uint32_t identity) {
    const std::uint32_t row = (identity & ~has_waiters) / generations;
    return row < named_rows ? std::abs(load_once(control.block->processes[row])) : 0;
}

// The row and its byte stay ours, but the old identity is gone: control_lives denies it from now
// on, so all locks that carry it count as left by the dead.
void control_drop_locks(shared_control& control) {
    std::uint32_t row = control.me / generations, generation = (control.me + 1) % generations;
    control.me = row * generations + generation;
    __atomic_store_n(&control.rows()[row], generation, __ATOMIC_SEQ_CST);
}

bool control_lives(shared_control& control, std::uint32_t identity) {
    identity &= ~has_waiters;
    std::uint32_t row = identity / generations;
    if (row == 0 || row >= max_rows) return false;
    // One's own row must be settled here, because the system doesn't report one's own lock as
    // taken.
    if (row == control.me / generations) return identity == control.me;
    // The generation is compared first: it costs only a look into memory, and a stale identity
    // needs no question to the system.
    if (__atomic_load_n(&control.rows()[row], __ATOMIC_SEQ_CST) != identity % generations) return false;
    if (byte_is_taken(control, control_byte::rows, row, byte_mode::shared)) return true;
    // Perhaps a reader's lock has taken the place of a dead one's: see rule 11.
    return byte_is_taken(control, control_byte::rows, row) && row < named_rows &&
           load_once(control.block->processes[row]) < 0 && has_row_in_gate(control, row);
}

// --- waiting for the owner: rule 9

using std::chrono::microseconds, std::chrono::milliseconds;

constexpr microseconds turn = milliseconds(1), rest = 10 * turn;

namespace {

enum class sleep_end { woken, over, other };

}  // namespace

// Whoever gives a word up wakes one sleeper, but not when he is killed.
static sleep_end sleep_on(std::atomic<std::uint32_t>& word, std::uint32_t value, microseconds longest) {
    const struct timespec time = {longest / std::chrono::seconds(1),
                                  std::chrono::nanoseconds(longest % std::chrono::seconds(1)).count()};
    // The system sleeps only if the word still has `value`, so a change just before the call isn't
    // missed: it returns at once, with `other`. The call isn't a private one, as sleeper and waker
    // may be different processes.
    if (syscall(SYS_futex, &word, FUTEX_WAIT, value, &time, nullptr, 0) == 0) return sleep_end::woken;
    return errno == ETIMEDOUT ? sleep_end::over : sleep_end::other;
}

static bool wake_one(std::atomic<std::uint32_t>& word) {
    return syscall(SYS_futex, &word, FUTEX_WAKE, 1, nullptr, nullptr, 0) > 0;
}

static bool note_sleeper(std::atomic<std::uint32_t>& word, std::uint32_t& now) {
    // When the exchange fails, the word has changed and the caller must look again. On success
    // `now` includes the mark, and that is the value to sleep on.
    if (!(now & has_waiters) && !word.compare_exchange_strong(now, now | has_waiters)) return false;
    now |= has_waiters;
    return true;
}

static bool is_own(const shared_control& control, std::uint32_t word) {
    return (word & ~has_waiters) == control.me;
}

namespace {

// What others do while one waits.
struct progress_watch {
    const control_block& block;
    clock_type::time_point begun = clock_type::now(), since = begun;
    std::uint64_t state = block.state;
    std::uint32_t owner = block.owner & ~has_waiters;

    // Compares with the last call, not with the beginning, so each change counts once and starts
    // the patience anew.
    bool goes_on() {
        const std::uint64_t state_now = block.state;
        const std::uint32_t owner_now = block.owner & ~has_waiters;
        if (state_now == state && owner_now == owner) return false;
        state = state_now;
        owner = owner_now;
        since = clock_type::now();
        return true;
    }
    // goes_on runs first, for progress since the last look must count before time is judged.
    bool has_ended() { return goes_on(), has_waited_enough(begun, since); }
};

}  // namespace

static void relax() {
#ifdef __x86_64__
    __builtin_ia32_pause();
#endif
}

// Looks for the file to be free `looks` times in a row, as long as it takes to go to sleep and wake up.
static bool own_soon(shared_control& control, int looks) {
    std::atomic<std::uint32_t>& owner = control.block->owner;
    for (int look = 0, free = 0; look < 1000; look++) {
        // One look that finds an owner sets the count back to 0. With `looks` at 60, an owner who
        // frees the file only briefly between two changes keeps it. With 1, the first gap is
        // taken.
        free = owner.load(std::memory_order_relaxed) == 0 ? free + 1 : 0;
        std::uint32_t nobody = 0;
        if (free >= looks && owner.compare_exchange_strong(nobody, control.me)) return true;
        relax();
    }
    return false;
}

// Nobody is served while the first one who waits is dead or stopped.
static bool is_stuck(shared_control& control, progress_watch& progress, std::uint32_t next) {
    // A free owner word counts as stuck too, since identity 0 never lives: the file is free and
    // the one in front doesn't take it.
    return progress.goes_on() || !control_lives(control, next) ||
           !control_lives(control, control.block->owner);
}

static bool become_next(shared_control& control, progress_watch& progress) {
    std::atomic<std::uint32_t>& next = control.block->next;
    // Some of a crowd wake up often, most of them seldom.
    const milliseconds longest(control_row(control) < 16 ? 20 + control_row(control) * 5 : 1000);
    for (bool called = false;;) {
        std::uint32_t now = next;
        // A place with only the mark of sleepers is kept for the one who was called. Others see it
        // as taken and go to sleep.
        if (now == 0 || is_own(control, now) || (called && now == has_waiters)) {
            // The mark in `now` is kept, or those still asleep would not be called later.
            if (next.compare_exchange_strong(now, control.me | now)) return true;
            continue;
        }
        if (!note_sleeper(next, now)) continue;
        const sleep_end end = sleep_on(next, now, longest);
        called = end == sleep_end::woken;
        // This returns as owner without holding `next`. own_as_next then ends at once, and
        // leave_next finds a foreign word and leaves it alone.
        if (!called && own_soon(control, 1)) return true;  // he has lost his place in the line
        if (end == sleep_end::over && is_stuck(control, progress, now) &&
            next.compare_exchange_strong(now, control.me | has_waiters))
            return true;
        if (!called && progress.has_ended()) return false;
    }
}

// The place stays free for the sleeper who is called, so that those who come take their turns.
static void leave_next(shared_control& control) {
    std::atomic<std::uint32_t>& next = control.block->next;
    std::uint32_t now = next;
    while (is_own(control, now))
        if (next.compare_exchange_strong(now, now & has_waiters)) {
            if (!(now & has_waiters) || wake_one(next)) return;
            // The call reached nobody, so the place is cleared, or newcomers would wait for a
            // sleeper who isn't there. Whoever fell asleep in between gets the second call.
            now = has_waiters;
            if (next.compare_exchange_strong(now, 0)) wake_one(next);
            return;
        }
}

static bool own_as_next(shared_control& control, progress_watch& progress) {
    std::atomic<std::uint32_t>& owner = control.block->owner;
    const clock_type::time_point begun = clock_type::now();
    bool looks = true;
    while (!is_own(control, owner)) {
        const auto left = std::chrono::duration_cast<microseconds>(begun + turn - clock_type::now());
        progress.goes_on();
        // During the first millisecond the file must look free 60 times in a row, so an owner in
        // the middle of his turn isn't cut off. After that the first free moment will do.
        if (own_soon(control, left.count() > 0 ? 60 : 1)) return true;
        std::uint32_t now = owner;
        if (now == 0) continue;
        // Asking whether the owner lives can take system calls, so it is done at the start and
        // then only after a sleep that nobody ended.
        if (looks && !control_lives(control, now)) {
            if (owner.compare_exchange_strong(now, control.me)) return true;
            continue;
        }
        looks = false;
        // While others make progress, the rest of the turn is slept through without marking the
        // owner word, so the owner need not wake anyone.
        if (left.count() > 0 && progress.goes_on())
            std::this_thread::sleep_for(left);
        else
            looks = note_sleeper(owner, now) && sleep_on(owner, now, milliseconds(5)) == sleep_end::over;
        if (progress.has_ended()) return false;
    }
    return true;
}

// Who finds the files as he left them has them to himself, or the others wait. Who comes from the line may go
// on for his turn, and who hasn't been here for long may try his luck once.
static bool may_go_on(shared_control& control) {
    if (control.block->state == control.left) return true;
    const clock_type::time_point now = clock_type::now();
    if (now - control.turn_began < turn) return true;
    if (now - control.turn_began < rest) return false;
    // The turn is dated back so that it has just run out. After a try at 50 milliseconds it began
    // at 49, and until 59 the answer is no, unless the files are unchanged.
    control.turn_began = now - turn;
    return true;
}

bool control_own(shared_control& control) {
    std::uint32_t free = 0;
    if (may_go_on(control)) {
        if (control.block->owner.compare_exchange_strong(free, control.me)) return true;
        if (own_soon(control, 1)) return true;
    }
    progress_watch progress{*control.block};
    if (!become_next(control, progress)) return false;
    const bool owns = own_as_next(control, progress);
    // The place is given up even if the wait failed, or those behind would wait for one who has
    // gone.
    leave_next(control);
    control.turn_began = clock_type::now();
    control.guest_changes = control.turn_began - progress.begun > 16 * turn ? 1000 : 0;
    return owns;
}

void control_disown(shared_control& control) {
    // Must be noted before the word is freed, because the next owner may change `state` right
    // away. may_go_on compares it to see whether anyone was here.
    control.left = control.block->state;
    // The exchange frees the file and fetches the mark of sleepers in one step, so a sleeper who
    // marks the word just before isn't forgotten.
    if (control.block->owner.exchange(0) & has_waiters) wake_one(control.block->owner);
}
