// Files of fixed-length records, back to back. The place in the file is the descriptor's own, or that of
// read_ahead.h: behind the record that was read or written last.
//
// 1. Whoever writes, empties or removes the file holds a lock on a byte that no data reaches, so that two
//    records never land in one place, and none behind the end of a file that was just emptied.
// 2. A read with lock locks the bytes of its record and fails at once when another process has them.
// 3. Others can change records at any time. A record from a block is as good as one read now while nobody can
//    have told the program of a change: since the block was read it has asked for nothing but the records
//    before, and no message from another process could have come.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <limits>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "dbaccess/drivers/file_rowid.h"
#include "dbaccess/drivers/plain_files.h"
#include "dbaccess/drivers/read_ahead.h"
#include "lib/descriptor.h"
#include "lib/file_locks.h"

// Where the next read would begin, aligned down to a record.
static std::int64_t current_start(const io_call& call) {
    return io_seek(call.handle, 0, SEEK_CUR) / call.length * call.length;
}

static std::int64_t end_of_records(const io_call& call) {
    return io_seek(call.handle, 0, SEEK_END) / call.length * call.length;
}

// Makes the record that ends here the current one.
static int stand_behind(const io_call& call, std::int64_t end) {
    if (io_seek(call.handle, end, SEEK_SET) != end) return -1;
    put_file_rowid(end);
    return 0;
}

static int fixed_position(const io_call& call) {
    std::int64_t place;
    if (call.mode & mode_first)
        place = 0;
    else if (call.mode & mode_last)
        place = place_behind(end_of_records(call), call.length);
    else if (call.mode & (mode_previous | mode_after))
        return io_refuse();
    else
        place = std::max<std::int64_t>(current_start(call) - call.length, 0);
    return io_seek(call.handle, place, SEEK_SET) < 0 ? -1 : 0;
}

static std::int64_t wanted_record(const io_call& call) {
    if (call.mode & mode_next) return next_start(io_seek(call.handle, 0, SEEK_CUR), call.length);
    if (call.mode & mode_previous) return current_start(call) - 2 * call.length;
    if (call.mode & mode_current) return current_start(call) - call.length;
    if (call.mode & mode_first) return 0;
    if (call.mode & mode_last) return end_of_records(call) - call.length;
    return current_start(call);
}

namespace {

// What this process has locked in a file: places and lengths, with the handles of the objects that have them.
// The system's locks belong to the open file kept here, so that no closing or unlocking of an object ends
// those of another.
struct locked_file {
    file_descriptor opened;
    std::map<std::pair<std::int64_t, int>, std::set<int>> records;
};

}  // namespace

static std::map<std::pair<dev_t, ino_t>, locked_file> locked_files;

static int set_lock(int file, int type, std::int64_t at, int length) {
    const struct flock range = file_lock(type, at, length);
    return fcntl(file, F_OFD_SETLK, &range);
}

// False when another process has it, or with EMFILE. What may only be read is read without a lock.
static bool lock_record(const io_call& call, std::int64_t at) {
    const auto identity = file_identity(call.handle);
    const auto known = locked_files.find(identity);
    const int opened = known == locked_files.end() ? call.handle : known->second.opened.get();
    if (set_lock(opened, F_WRLCK, at, call.length) != 0) return errno == EBADF;
    if (known == locked_files.end()) {
        file_descriptor kept(fcntl(opened, F_DUPFD_CLOEXEC, 0));
        if (!kept) {  // too many are open: without it, no further lock would hold
            set_lock(opened, F_UNLCK, at, call.length);
            errno = EMFILE;
            return false;
        }
        locked_files[identity].opened = std::move(kept);
    }
    locked_files[identity].records[{at, call.length}].insert(call.handle);
    return true;
}

static void unlock_records(int handle, std::int64_t from, std::int64_t to) {
    if (locked_files.empty()) return;
    const auto found = locked_files.find(file_identity(handle));
    if (found == locked_files.end()) return;
    locked_file& file = found->second;
    for (auto& [place, holders] : file.records) {
        const auto [at, length] = place;
        const bool was_last = at >= from && at < to && holders.erase(handle) > 0 && holders.empty();
        if (was_last) set_lock(file.opened.get(), F_UNLCK, at, length);
    }
    std::erase_if(file.records, [](const auto& record) { return record.second.empty(); });
    if (file.records.empty()) locked_files.erase(found);
}

static int fixed_release(const io_call& call) {
    unlock_records(call.handle, 0, std::numeric_limits<std::int64_t>::max());
    return 0;
}

// Some programs end their files as if they were texts.
static bool is_rest_of_record(std::string_view bytes) {
    return bytes.find_first_not_of("\r\n\x1A") != bytes.npos;
}

// A read forwards has found no whole record. A rest of one is told once: what follows is the end.
static int refuse_end(const io_call& call, std::int64_t at, std::string_view rest) {
    // What others have appended since is read in its turn.
    const std::int64_t size = io_seek(call.handle, 0, SEEK_END), end = std::min(at, end_of_records(call));
    const bool is_torn = is_rest_of_record(rest), is_behind_it = size > end && at > end;
    io_seek(call.handle, is_torn || is_behind_it ? end + call.length : place_behind(end, call.length),
            SEEK_SET);
    return io_fail(is_torn ? ISERR_FORMAT : ISERR_END);
}

static int fixed_read(const io_call& call) {
    const std::int64_t at = wanted_record(call), end = at + call.length;
    iserrno = ISERR_END;
    if (at < 0) {
        io_seek(call.handle, 0, SEEK_SET);
        return -1;
    }
    const bool locked = (call.mode & mode_lock) != 0;
    if (locked && !lock_record(call, at)) {
        if (errno == EMFILE) return io_fail(EMFILE);  // the same read follows, once another file is closed
        io_seek(call.handle, end, SEEK_SET);
        return io_fail(ISERR_LOCKED);
    }
    static std::string record;
    record.resize(call.length);
    const auto read = [&] { return pread(call.handle, record.data(), record.size(), at); };
    ssize_t count = read();
    if (count > 0 && count < call.length) {
        wait_for_appends(call.handle);
        count = read();
    }
    if (count == call.length) {
        std::memcpy(call.record, record.data(), record.size());
        iserrno = 0;
        return stand_behind(call, end);
    }
    const int error = errno;
    if (locked) unlock_records(call.handle, at, end);
    const bool is_forwards = !(call.mode & (mode_previous | mode_current | mode_last));
    if (count < 0 && is_forwards && error != EINTR)  // what follows may be readable
        io_seek(call.handle, end, SEEK_SET);
    if (count < 0) return io_fail(error);
    return is_forwards ? refuse_end(call, at, {record.data(), static_cast<std::size_t>(count)}) : -1;
}

// --- reading on

bool io_reads_ahead = false;
std::uint32_t io_questions = 0;

// What stands in the file from a place on: a whole record, unless it ends there.
static std::string_view records_from(const io_call& call, std::int64_t at) {
    using clock = std::chrono::steady_clock;
    constexpr std::chrono::microseconds quickest_message(20);
    constexpr std::size_t block_size = 0x4000;
    static struct {
        int handle = -1;
        std::uint32_t question = 0;
        clock::time_point read_at;
    } last;
    const auto length = static_cast<std::size_t>(call.length);
    const clock::time_point now = clock::now();
    const bool in_loop = last.handle == call.handle && last.question + 1 == io_questions;
    last.handle = call.handle;
    last.question = io_questions;
    if (io_reads_ahead || (in_loop && now - last.read_at < quickest_message)) {
        const std::string_view records = read_ahead(call.handle, false);
        if (records.size() >= length) return records;
    }
    last.read_at = now;
    return read_block(call.handle, at, io_reads_ahead || in_loop ? std::max(block_size, length) : length);
}

static int read_on(const io_call& call) {
    const auto length = static_cast<std::size_t>(call.length);
    const std::int64_t at = next_start(reading_place(call.handle), call.length);
    const std::string_view records = records_from(call, at);
    if (records.size() < length) {
        stop_reading_ahead(call.handle);
        return fixed_read(call);  // which tells the end from a failure
    }
    std::memcpy(call.record, records.data(), length);
    pass_ahead(call.handle, length);
    put_file_rowid(at + call.length);
    return 0;
}

// --- changes

static int append_locked(const io_call& call) {
    // A record that a dead writer has torn is taken back by the log's next owner.
    std::int64_t size = io_seek(call.handle, 0, SEEK_END);
    if (size > 0 && size % call.length != 0) size = tr_settle() == 0 ? io_seek(call.handle, 0, SEEK_END) : -1;
    if (size < 0) return -1;
    const std::int64_t at = (size + call.length - 1) / call.length * call.length, end = at + call.length;
    const const_bytes record{call.record, static_cast<std::size_t>(call.length)};
    const auto append = [&] {
        const ssize_t written = pwrite(call.handle, record.data(), record.size(), at);
        if (written == call.length) return 0;
        if (written >= 0) errno = ENOSPC;
        if (written > 0) cut_off_end(call.handle, at + written, at + written - size);
        return -1;
    };
    if (tr_tinsert(logged_file(call), at, record, std::cref(append)) != 0) return -1;
    set_reading_place(call.handle, end);
    put_file_rowid(end);
    return 0;
}

static int rewrite_locked(const io_call& call) {
    const std::int64_t end = io_seek(call.handle, 0, SEEK_CUR), at = end - call.length;
    if (at < 0) return io_fail(ISERR_NO_CURRENT);
    std::vector<std::uint8_t> record(call.length);
    if (pread(call.handle, record.data(), record.size(), at) != call.length) return io_fail(ISERR_NO_CURRENT);
    if (call.fields.empty())
        std::memcpy(record.data(), call.record, record.size());
    else
        io_merge(record.data(), call.record, call.fields);
    const auto rewrite = [&] {
        errno = ENOSPC;  // of a short write
        return pwrite(call.handle, record.data(), record.size(), at) == call.length ? 0 : -1;
    };
    if (tr_tupdate(logged_file(call), at, record, std::cref(rewrite)) != 0) return -1;
    put_file_rowid(end);
    if ((call.mode & mode_in_trans) && !(call.mode & mode_lock)) fixed_release(call);
    return 0;
}

static int fixed_local(const io_call& call) {
    const bool needs_length = call.op == io_op::position || call.op == io_op::read ||
                              call.op == io_op::write || call.op == io_op::rewrite;
    if (needs_length && call.length < 1) return io_refuse();
    const bool reads_on = call.op == io_op::read && (call.mode & (mode_next | mode_lock)) == mode_next;
    if (reads_on && call.handle >= 0) return read_on(call);
    if (call.op == io_op::write) return change_alone(call.handle, true, [&] { return append_locked(call); });
    stop_reading_ahead(call.handle);
    switch (call.op) {
        case io_op::open: return logged_file_open(call);
        case io_op::close:
            fixed_release(call);
            close(call.handle);
            return 0;
        case io_op::position: return fixed_position(call);
        case io_op::read: return fixed_read(call);
        case io_op::rewrite: return change_alone(call.handle, false, [&] { return rewrite_locked(call); });
        case io_op::release: return fixed_release(call);
        case io_op::erase: return logged_file_erase(call);
        case io_op::info: return file_info(call, call.length);
        case io_op::get_rowid: return get_file_rowid(call.handle);
        case io_op::read_rowid:
        case io_op::set_rowid: return set_file_rowid(call.handle);
        case io_op::exists: return plain_file_exists(call);
        case io_op::temp_name: return plain_file_temp_name(call, 'S');
        default: return io_refuse();
    }
}

int io_fix(const io_call& call) {
    return plain_file_call('S', call, fixed_local);
}
int io_dbseq(const io_call& call) {
    return plain_file_call('D', call, fixed_local);
}
