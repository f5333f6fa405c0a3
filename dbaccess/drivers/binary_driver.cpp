// Plain files as blocks of bytes, here or on a server: how the tools read, copy and remove files that hold
// no records.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <map>

#include "dbaccess/drivers/file_rowid.h"
#include "dbaccess/drivers/plain_files.h"

// Serves files as blocks of bytes through one entry, io_binary, whose calls binary_local sorts by
// operation. The descriptor's own offset is the only notion of a current block: it stands behind
// the block last moved, and reading back or rewriting counts from there. An open with mode_lock
// also needs a lock on the file, which may leave an entry in `gates` under the handle. That entry
// must go before the descriptor is closed, because the number can come back with another file.
static std::map<int, mapped_file> gates;  // of open files

static void leave_gate(int handle) {
    const auto found = gates.find(handle);
    if (found == gates.end()) return;
    leave_gate(found->second);
    gates.erase(found);
}

// False with EAGAIN while another program has the file so.
static bool lock_alone(int handle, const std::string& path, bool writes) {
    // Two ways lead to true: the byte was free for the wanted mode, or a writer shares it and has
    // entered the gate.
    constexpr control_byte whole = control_byte::writers;
    mapped_file file;
    file.descriptor = handle;
    if (lock_byte(file, whole, writes ? byte_mode::alone : byte_mode::shared)) {
        if (writes) remove_gate(path);  // of a killed program
        return true;
    }
    // errno is tested before the second attempt can change it. Readers stop here, as they have
    // asked for a shared lock already.
    if (!writes || errno != EAGAIN || !lock_byte(file, whole, byte_mode::shared)) return false;
    mapped_file gate;
    if (enter_gate(handle, path, whole, gate)) return gates[handle] = gate, true;
    errno = EAGAIN;
    return false;
}

static int binary_open(const io_call& call) {
    if (!(call.mode & mode_lock)) return plain_file_open(call);
    int flags = 0;
    if (call.mode & mode_create) flags = call.mode & mode_keep ? O_CREAT | O_EXCL : O_CREAT;
    io_call open = call;
    // Creation goes on as flags without O_TRUNC, so that a file in use keeps its content when the
    // lock is refused.
    open.mode &= ~mode_create;
    const int handle = plain_file_open(open, flags);
    if (handle < 0) return handle;
    // Emptied only under the lock: the file may be somebody else's.
    if (lock_alone(handle, full_path(call.path), !(call.mode & mode_read_only)) &&
        (flags == 0 || ftruncate(handle, 0) == 0))
        return handle;
    // Kept first, since leaving the gate and closing may change errno.
    const int error = errno;
    leave_gate(handle);
    close(handle);
    return io_fail(error);
}

static int binary_position(const io_call& call) {
    if (!(call.mode & (mode_first | mode_last))) return io_refuse();
    return io_seek(call.handle, 0, call.mode & mode_first ? SEEK_SET : SEEK_END) < 0 ? -1 : 0;
}

static int binary_read(const io_call& call) {
    iserrno = ISERR_END;
    // With blocks of 100 and the offset at 300, the current block starts at 200 and the previous
    // one at 100; the next is read where the file stands.
    const int blocks_back = call.mode & mode_next ? 0 : call.mode & mode_previous ? 2 : 1;
    if (blocks_back == 1 && !(call.mode & mode_current)) return -1;
    if (blocks_back > 0) {
        const std::int64_t here = io_seek(call.handle, 0, SEEK_CUR);
        if (here < 0) return io_fail(errno);
        const std::int64_t back = std::int64_t{call.length} * blocks_back;
        io_seek(call.handle, std::max<std::int64_t>(here - back, 0), SEEK_SET);
    }
    const ssize_t count = read(call.handle, call.record, call.length);
    // Zero bytes leave ISERR_END standing. A shorter last block counts as read, and its size is
    // returned.
    if (count != 0) iserrno = count < 0 ? errno : 0;
    return static_cast<int>(count);
}

static int binary_write(const io_call& call) {
    const ssize_t written = write(call.handle, call.record, call.length);
    // A short write sets no errno by itself.
    if (written >= 0 && written < call.length) errno = ENOSPC;
    return written == call.length ? 0 : -1;
}

static int binary_rewrite(const io_call& call) {
    const std::int64_t here = io_seek(call.handle, 0, SEEK_CUR);
    const std::int64_t size = io_seek(call.handle, 0, SEEK_END);
    if (here < 0 || size < 0) return -1;
    // The block to replace ends at the offset: at 300 with length 100 it is 200 to 299. With less
    // than a block before the offset there is none.
    const bool has_block = here >= call.length && here <= size;
    io_seek(call.handle, has_block ? here - call.length : here, SEEK_SET);
    return has_block ? binary_write(call) : io_fail(ISERR_NO_CURRENT);
}

static int binary_local(const io_call& call) {
    const bool moves_bytes = call.op == io_op::read || call.op == io_op::write || call.op == io_op::rewrite;
    // A negative length would turn into a huge unsigned count in read and write.
    if (moves_bytes && (call.length < 0 || !call.record)) return io_refuse();
    switch (call.op) {
        case io_op::open: return binary_open(call);
        case io_op::close:
            leave_gate(call.handle);
            close(call.handle);
            return 0;
        case io_op::position: return binary_position(call);
        case io_op::read: return binary_read(call);
        case io_op::write: return binary_write(call);
        case io_op::rewrite: return binary_rewrite(call);
        case io_op::release: return 0;
        case io_op::erase: return plain_file_erase(call);
        case io_op::info: return file_info(call, call.length);
        case io_op::get_rowid: return get_file_rowid(call.handle);
        case io_op::read_rowid:
        case io_op::set_rowid: return set_file_rowid(call.handle);
        case io_op::exists: return plain_file_exists(call);
        case io_op::temp_name: return plain_file_temp_name(call, 'B');
        default: return io_refuse();
    }
}

int io_binary(const io_call& call) {
    return plain_file_call('B', call, binary_local);
}
