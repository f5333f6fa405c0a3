// Owning a shared log, and the way of records through its slot. See shared_log.h for the rules.
#include "dbaccess/log/shared_log.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <vector>

#include "dbaccess/log/log_block.h"

// Passes log records from many processes into one file by way of a slot in a shared mapping. Calls
// that change the log belong between `own` and `disown`, and `own` first brings slot and file into
// agreement through `catch_up`. Plain records take `append`; those of a change take `make_room`,
// `stage`, the change itself, then `confirm`, `withdraw` or `judge`. Both ways reach the file
// through `flush`, and what it can't write stays due in the slot for a later call or the next
// owner.
constexpr std::uint64_t reserve_ahead = 0x100000;  // bytes, so that the system is seldom asked

// Nested calls run `catch_up` too. Between `stage` and `confirm` such a call, also the one inside
// `read`, would have the change judged by its evidence before the caller is done with it. On
// failure the depth is given back here, so the caller must not call `disown`.
int shared_log::own() {
    if (block == nullptr) return EBADF;
    if (depth == 0 && !control_own(control)) {
        holder = control_process(control, control.block->owner);
        return EBUSY;
    }
    ++depth;
    const int error = catch_up();
    if (error != 0) disown();
    return error;
}

void shared_log::disown() {
    if (--depth > 0) return;
    std::atomic<std::uint64_t>& progress = control.block->state;  // for those who wait
    // Steps of 4 leave the two lowest bits of the word as they are.
    progress.store(progress.load(std::memory_order_relaxed) + 4, std::memory_order_relaxed);
    control_disown(control);
}

// Makes the slot agree with the log, and settles it. Only records that are due may stay in it.
// Asking for the size costs a busy writer a fifth of his time, and only an operator's hand can make it differ
// from what an empty slot says: so once in a tick of the clock is enough.
int shared_log::catch_up() {
    const log_slot slot = block->slot;
    const std::int64_t tick = storage_tick();
    if (slot.length == 0 && tick == agreed_at) return 0;
    agreed_at = 0;
    const off_t found = lseek(file.descriptor, 0, SEEK_END);
    if (found < 0) return errno;
    const auto size = static_cast<std::uint64_t>(found);
    torn = 0;
    if (recognised && size == slot.offset && slot.length == 0) {
        agreed_at = tick;
        return 0;
    }

    bool same = false;
    if (const int error = is_same_log(size, same)) return error;
    recognised = same;
    if (!same) {
        block->reserved = 0;
        set_slot(*block, 0);
        return find_end(0, size);
    }
    const std::uint64_t begun = size - slot.offset;
    // Staged records can't have reached the file yet, due ones may have in part. With 60 bytes due
    // at 1000 and a size of 1040, the 40 bytes found are compared with the slot, and `flush`
    // writes all 60 again from 1000. With a size of 1100 others have written there, so the slot is
    // given up and the end is looked for from 1000.
    if (slot.length == 0 || slot.length > log_slot_size || begun > (slot.staged ? 0 : slot.length))
        return find_end(slot.offset, size);
    std::vector<std::uint8_t> written(begun);
    if (const int error = read_exactly(file.descriptor, slot.offset, written)) return error;
    if (!std::equal(written.begin(), written.end(), block->records)) return find_end(slot.offset, size);
    if (slot.staged) return judge_slot();
    // A full disk is no error here: the records stay due, and `make_room` and `settle` flush again
    // and report it.
    flush();
    return 0;
}

// Records that nobody has tried to write yet are appended: a log that was emptied just now gets no hole.
int shared_log::flush(bool untried) {
    const log_slot slot = block->slot;
    if (slot.length == 0 || slot.length > log_slot_size) return 0;  // any writer can forge it
    if (slot.offset == 0) {
        std::memcpy(block->first_head, block->records, sizeof block->first_head);
        note_start();
    }
    const iovec records{block->records, slot.length};
    const bool appended = untried && pwritev2(file.descriptor, &records, 1, 0, RWF_APPEND) ==
                                         static_cast<ssize_t>(records.iov_len);
    // A short append is mended by writing the whole slot again at its own offset. The slot is
    // emptied only after success, so a process that dies in between leaves the records due.
    const int error = appended ? 0 : storage_write(file, slot.offset, {block->records, slot.length});
    if (error == 0) set_slot(*block, slot.offset + slot.length);
    return error;
}

bool shared_log::has_lost_start() const {
    return end() == 0 || std::memcmp(known_start.data(), block->first_head, known_start.size()) != 0;
}

void shared_log::note_start() {
    static_assert(sizeof known_start == sizeof block->first_head);
    std::memcpy(known_start.data(), block->first_head, known_start.size());
}

std::uint64_t shared_log::end() const {
    const log_slot slot = block->slot;
    return slot.offset + slot.length;
}

int shared_log::settle(std::uint64_t& whole) {
    if (const int error = own()) return error;
    const int error = flush();
    // After a failed flush this is where the due records begin, so a reader stops before them.
    whole = block->slot.load().offset;
    disown();
    return error;
}

int shared_log::read(std::uint64_t offset, byte_span to) {
    int error = read_exactly(file.descriptor, offset, to);
    if (error != EILSEQ || (error = own()) != 0) return error;
    const log_slot slot = block->slot;
    // With 200 bytes due at 8000, a read of 60 at 8050 ends at 8110 and is copied from byte 50 of
    // the slot. Otherwise `own` may just have written the record, so the file is asked once more.
    if (offset >= slot.offset && offset + to.size() <= end())
        std::memcpy(to.data(), block->records + (offset - slot.offset), to.size());
    else
        error = read_exactly(file.descriptor, offset, to);
    disown();
    return error;
}

// --- room

int shared_log::cover_torn_end() {
    if (torn == 0) return 0;
    std::vector<std::uint8_t> cover(std::max<std::uint64_t>(torn, tr_rec_head::size));
    for (byte_span rest = cover; !rest.empty();) {
        constexpr std::size_t longest = tr_max_record - tr_rec_head::size;  // leaves enough for the next one
        // A rest one byte over the maximum gets a filler shorter by a head, which leaves a head
        // and one byte: enough for another valid record.
        const std::size_t length = rest.size() <= tr_max_record ? rest.size() : longest;
        tr_fill_head(rest.data(), tr_rec_type::filler, length);
        rest = rest.subspan(length);
    }
    put(cover.data(), tr_rec_head::notice, tr_end_was_lost);
    const std::uint64_t offset = end();
    if (const int error = storage_write(file, offset, cover)) return error;
    const int error = find_end(offset, offset + cover.size());
    // A cover at the log's very start changes `first_head`; without this, `has_lost_start` would
    // take it for an emptied log.
    note_start();
    return error;
}

int shared_log::cut_torn_end() {
    if (torn > tr_rec_head::size) {
        if (ftruncate(file.descriptor, static_cast<off_t>(end() + tr_rec_head::size)) != 0) return errno;
        // Cutting the file also gives back the room set aside behind its end, so it must be
        // reserved anew.
        block->reserved = 0;
        torn = tr_rec_head::size;
    }
    return cover_torn_end();
}

int shared_log::empty() {
    if (ftruncate(file.descriptor, 0) != 0) return errno;
    block->reserved = torn = 0;
    set_slot(*block, 0);
    return 0;
}

// Where the file system sets no room aside, the slot keeps the record that finds the disk full.
int shared_log::reserve(std::uint64_t wanted) {
    // The limit is asked for again whenever the cached one is exceeded, as it may have been raised
    // since.
    if (wanted > size_limit) {
        rlimit limit{};
        size_limit = getrlimit(RLIMIT_FSIZE, &limit) == 0
                         ? std::min<std::uint64_t>(limit.rlim_cur, log_size_limit - 1)
                         : log_size_limit - 1;
        if (wanted > size_limit) return EFBIG;
    }
    if (wanted <= block->reserved) return 0;
    const std::uint64_t from = std::max(block->reserved, end());
    // Small logs double, large ones get 1 MiB more: 3000 asks for 6000 first, 5000000 for 6048576.
    // If that is refused, the exact size is tried.
    for (const std::uint64_t to : {wanted + std::min(wanted, reserve_ahead), wanted}) {
        const auto start = static_cast<off_t>(from), length = static_cast<off_t>(to - from);
        if (fallocate(file.descriptor, FALLOC_FL_KEEP_SIZE, start, length) != 0 && errno != EOPNOTSUPP)
            continue;
        block->reserved = to;
        return 0;
    }
    return errno;
}

int shared_log::make_room(std::size_t length) {
    if (length > log_slot_size) return EMSGSIZE;
    // The slot must be empty before `stage`, which copies to its beginning and would overwrite
    // records still due.
    if (const int error = flush()) return error;
    constexpr std::uint64_t longest_end = tr_rec_head::size + 1;  // an RW
    const std::uint64_t ends = std::min(block->writers.load(), max_rows) * longest_end;
    // Enough for either case of the cover, which is as long as the torn bytes or one head,
    // whichever is more.
    const std::uint64_t cover = torn == 0 ? 0 : torn + tr_rec_head::size;
    if (const int error = reserve(end() + cover + length + ends)) return error;
    return cover_torn_end();
}

// --- records

int shared_log::append(const_bytes records) {
    const int error = make_room(records.size());
    return error != 0 ? error : append_end(records);
}

int shared_log::append_end(const_bytes records) {
    if (const int error = cover_torn_end()) return error;
    const log_slot slot = block->slot;
    if (slot.length + records.size() > log_slot_size) return ENOSPC;
    std::copy(records.begin(), records.end(), block->records + slot.length);
    set_slot(*block, slot.offset, slot.length + records.size());
    // Appending is right only if the slot was empty. Older records in it may be partly in the file
    // already, and would then stand there twice. A failure is not reported, since the records are
    // kept in the slot.
    flush(slot.length == 0);
    return 0;
}

int shared_log::stage(const_bytes records, const log_evidence& evidence) {
    if (evidence.path.size() > sizeof block->path) return ENAMETOOLONG;
    if (evidence.before.size() > sizeof block->before) return EMSGSIZE;
    std::copy(records.begin(), records.end(), block->records);
    block->facts = evidence.what;
    block->path_length = static_cast<std::uint32_t>(evidence.path.size());
    std::copy(evidence.path.begin(), evidence.path.end(), block->path);
    std::copy(evidence.before.begin(), evidence.before.end(), block->before);
    // This store comes last: until then the slot counts as empty, and a half-copied change or its
    // evidence is ignored.
    set_slot(*block, end(), records.size(), true);
    return 0;
}

void shared_log::confirm() {
    const log_slot slot = block->slot;
    set_slot(*block, slot.offset, slot.length);
    flush(true);
}

void shared_log::withdraw() {
    set_slot(*block, block->slot.load().offset);
}

int shared_log::judge_slot() {
    const std::size_t staged = std::min<std::size_t>(block->slot.load().length, log_slot_size);
    log_evidence::facts facts = block->facts;
    // `judge` takes the last `length` bytes of the records, so the number must not exceed them:
    // with 60 bytes staged, 90 becomes 60.
    facts.length =
        static_cast<std::uint32_t>(std::min<std::size_t>({facts.length, staged, sizeof block->before}));
    const std::string path(block->path, std::min<std::size_t>(block->path_length, sizeof block->path));
    return judge({block->records, staged}, {facts, path, {block->before, facts.length}});
}

int shared_log::judge(const_bytes records, const log_evidence& evidence) {
    bool made = false;
    // If the evidence can't be weighed, the slot stays staged and the next `own` tries again.
    if (const int error =
            weigh_evidence(evidence, records.last(evidence.what.length), control.file.descriptor, made))
        return error;
    if (made)
        confirm();
    else
        withdraw();
    return 0;
}
