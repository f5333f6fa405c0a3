// The standard driver table and what all drivers share: row identifiers, scratch records, seeks, byte locks
// and the order of texts.
#include "dbaccess/drivers/drivers.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "dbaccess/remote/server_link.h"
#include "lib/file_locks.h"
#include "lib/values/value_stack.h"

const std::array<io_int_entry, 10> io_standard_drivers{{
    {'I', io_cisam},
    {'M', io_memfile},
    {'S', io_fix},
    {'T', io_text},
    {'E', io_extern},
    {'P', io_prn},
    {'D', io_dbseq},
    {'C', io_cisam_dat},
    {'t', io_fixed_text},
    {'N', io_pipe},
}};
std::span<const io_int_entry> io_int_list = io_standard_drivers;

row_id isrowid{};
std::array<std::uint8_t, io_max_record> altrec{};
std::array<std::uint8_t, io_max_record> tmprec{};
std::int16_t io_num_sort_order = -1;

io_driver find_driver(char letter) {
    for (const auto& entry : io_int_list)
        if (entry.letter == letter) return entry.driver;
    return nullptr;
}

const is_key_desc* io_key(const io_call& call) {
    if (call.key < 1 || call.key > static_cast<int>(call.keys.size())) return nullptr;
    return &call.keys[call.key - 1];
}

void io_merge(std::uint8_t* to, const std::uint8_t* from, std::span<const io_range> fields) {
    for (const auto& field : fields) std::memcpy(to + field.offset, from + field.offset, field.length);
}

int io_terminate(int status) {
    io_cisam({.op = io_op::close_all});
    io_net(0, {.op = io_op::disconnect});
    return status;
}

std::int64_t io_seek(int fd, std::int64_t offset, int whence) {
    return lseek(fd, offset, whence);
}

int io_lock(int fd, std::int64_t start, std::int64_t length, int whence, io_locking mode,
            std::chrono::milliseconds patience) {
    const int type = mode == io_locking::unlock        ? F_UNLCK
                     : mode == io_locking::wait_shared ? F_RDLCK
                                                       : F_WRLCK;
    const struct flock range = file_lock(type, start, length, whence);
    const auto take = [&] {
        const int result = fcntl(fd, F_SETLK, &range);
        if (result != 0 && errno == EACCES) errno = EAGAIN;  // some systems say so
        return result;
    };
    if (mode == io_locking::unlock || mode == io_locking::try_once) return take();
    return wait_for_lock(take, patience) ? 0 : -1;
}

static void load_io_sort_order() {
    if (io_num_sort_order < 0) io_num_sort_order = 0;
}

int io_sort_cmp_str(std::string_view a, std::string_view b) {
    load_io_sort_order();
    return cmpalpha(a, b);
}

int io_sort_cmpa(const std::uint8_t* a, const std::uint8_t* b, int length) {
    load_io_sort_order();
    const auto [x, y] = std::mismatch(a, a + length, b);
    return x == a + length ? 0 : *x - *y;
}
