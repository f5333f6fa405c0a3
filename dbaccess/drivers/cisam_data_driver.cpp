// Reads the data part of an indexed file in the order of its slots, without the index. A slot is a record
// and a last byte, which is a newline while the record exists.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <limits>
#include <string>

#include "dbaccess/drivers/file_rowid.h"
#include "dbaccess/drivers/plain_files.h"
#include "dbaccess/isam/format.h"
#include "lib/text.h"

// NAME.dat, also for a name that has another extension already.
static std::string data_name(std::string_view path) {
    const std::string name = std::string(path) + ".dat";
    if (access(name.c_str(), F_OK) == 0) return name;
    std::string other(path);
    change_ext(other, ".dat");
    return access(other.c_str(), F_OK) == 0 ? other : name;
}

// Reads a whole slot. False at the end of the file, and with an error when it can't be read.
static bool read_slot(int fd, std::int64_t at, std::uint8_t* record, int length, std::uint8_t& mark) {
    errno = 0;
    if (pread(fd, record, length, at) == length && pread(fd, &mark, 1, at + length) == 1) return true;
    if (errno != 0) iserrno = errno;
    return false;
}

// What others have added behind `reached` is read in its turn.
static int go_behind_end(const io_call& call, std::int64_t reached) {
    const std::int64_t slot = call.length + 1, end = io_seek(call.handle, 0, SEEK_END) / slot * slot;
    return io_seek(call.handle, place_behind(std::min(reached, end), slot), SEEK_SET) < 0 ? -1 : 0;
}

static int dat_read(const io_call& call) {
    const std::int64_t slot = call.length + 1;
    iserrno = ISERR_END;
    io_mode mode = call.mode & (mode_next | mode_previous | mode_current | mode_first | mode_last);
    if (mode & mode_first) io_seek(call.handle, 0, SEEK_SET);
    if (mode & mode_last) io_seek(call.handle, 0, SEEK_END);
    const bool forward = (mode & (mode_previous | mode_current | mode_last)) == 0;
    for (;;) {
        const std::int64_t place = io_seek(call.handle, 0, SEEK_CUR);
        const std::int64_t at = forward ? next_start(place, slot)
                                        : place / slot * slot - (mode & mode_previous ? 2 * slot : slot);
        std::uint8_t mark = 0;
        if (at < 0) {
            io_seek(call.handle, 0, SEEK_SET);
            return -1;
        }
        if (!read_slot(call.handle, at, call.record, call.length, mark)) {
            if (forward && iserrno == ISERR_END)
                go_behind_end(call, at);
            else if (forward && iserrno != EINTR)
                io_seek(call.handle, at + slot, SEEK_SET);
            return -1;
        }
        io_seek(call.handle, at + slot, SEEK_SET);
        if (mark == record_exists) {
            put_file_rowid(at + slot);
            return 0;
        }
        if (mode & mode_current) {
            iserrno = ISERR_NOT_FOUND;
            return -1;
        }
        if (mode & mode_last) mode = mode_previous;
    }
}

static int dat_position(const io_call& call) {
    if (call.mode & mode_first) return io_seek(call.handle, 0, SEEK_SET) < 0 ? -1 : 0;
    if (call.mode & mode_last) return go_behind_end(call, std::numeric_limits<std::int64_t>::max());
    return io_refuse();
}

static int data_local(const io_call& call) {
    switch (call.op) {
        case io_op::open:
            return plain_file_open({.op = call.op, .mode = mode_read_only, .path = data_name(call.path)});
        case io_op::close: close(call.handle); return 0;
        case io_op::position: return dat_position(call);
        case io_op::read: return dat_read(call);
        case io_op::info: return file_info(call, call.length + 1);
        case io_op::get_rowid: return get_file_rowid(call.handle);
        case io_op::read_rowid:
        case io_op::set_rowid: return set_file_rowid(call.handle);
        case io_op::exists: return access(data_name(call.path).c_str(), F_OK);
        default: return io_refuse();
    }
}

int io_cisam_dat(const io_call& call) {
    io_call plain = call;
    plain.keys = {};  // a server is not to expect their values
    return plain_file_call('C', plain, data_local);
}
