// Files, maps and writes of the indexed files. See storage.h.
#include "dbaccess/isam/storage.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>

#include "lib/rightful_names.h"

// With the defaults nothing is disturbed: steps is at least 1 whenever it is compared, so a 0 in
// stop_at, die_at or fail_at never matches.
storage_fault storage_test;

void storage_step() {
    if (++storage_test.steps == storage_test.die_at) kill(getpid(), SIGKILL);
    if (storage_test.steps == storage_test.stop_at) kill(getpid(), SIGSTOP);
}

std::int64_t storage_tick() {
    // The static tick starts at 1 and is kept between calls. A pace of 0 gives a clock that stands
    // still, a negative one leads to the real clock, in nanoseconds.
    if (static std::int64_t tick = 1; storage_test.tick_pace >= 0) return tick += storage_test.tick_pace;
    struct timespec now;
    clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
    return now.tv_sec * 1'000'000'000 + now.tv_nsec;
}

// Counts a write; true when a test wants it to fail.
static bool write_fails() {
    storage_step();
    long step = storage_test.steps;
    // With fail_at 5 and fail_for 2, steps 5 and 6 fail. The error goes into errno, since the
    // callers return errno whether the failure is real or made.
    if (storage_test.fail_at == 0 || step < storage_test.fail_at ||
        step >= storage_test.fail_at + storage_test.fail_for)
        return false;
    errno = storage_test.error;
    return true;
}

int storage_open(mapped_file& file, const std::string& path, int flags, int mode) {
    flags |= O_CLOEXEC | O_NONBLOCK;  // a pipe would wait
    int descriptor = open_rightly_named(path, flags, mode);
    if (descriptor < 0) return errno;
    struct stat status;
    // Only regular files get through; a pipe or device gives EINVAL. `file` is not touched before
    // this check has passed.
    if (fstat(descriptor, &status) != 0 || !S_ISREG(status.st_mode)) {
        int error = S_ISDIR(status.st_mode) ? EISDIR : EINVAL;
        close(descriptor);
        return error;
    }
    file.path = path;
    file.descriptor = descriptor;
    file.writable = (flags & O_ACCMODE) != O_RDONLY;
    // Device and inode together identify the file, so that storage_descriptor can tell later
    // whether the path still leads to it.
    file.device = status.st_dev;
    file.inode = status.st_ino;
    file.size = static_cast<std::size_t>(status.st_size);
    return 0;
}

bool storage_has_name(const mapped_file& file, const std::string& name) {
    struct stat status;
    return stat(name.c_str(), &status) == 0 && status.st_ino == file.inode && status.st_dev == file.device;
}

int storage_map(mapped_file& file, std::size_t least, bool writable) {
    // Address space is free, so the map reaches far behind the file's end and seldom has to be made anew.
    std::size_t length = std::max(std::size_t{1} << 30, (least * 4 + 0xFFFF) & ~std::size_t{0xFFFF});
    int descriptor = storage_descriptor(file);
    if (descriptor < 0) return errno;
    void* bytes = mmap(nullptr, length, writable ? PROT_READ | PROT_WRITE : PROT_READ,
                       MAP_SHARED | MAP_NORESERVE, descriptor, 0);
    if (bytes == MAP_FAILED) return errno;
    // The old map stays in place until storage_close, so that pointers into it remain valid. If
    // mmap fails, the function has returned before this and the old map is still in use.
    if (file.bytes != nullptr) file.outgrown.push_back({file.bytes, file.mapped});
    file.bytes = static_cast<std::uint8_t*>(bytes);
    file.mapped = length;
    file.map_writable = writable;
    return 0;
}

void storage_close(mapped_file& file) {
    if (file.bytes != nullptr) file.outgrown.push_back({file.bytes, file.mapped});
    for (std::span<std::uint8_t> map : file.outgrown) munmap(map.data(), map.size());
    if (file.descriptor >= 0) close(file.descriptor);
    // The descriptor is -1 again and the maps are forgotten, so closing twice does nothing.
    file = {};
}

// The first map keeps the open file description, and with it the locks, until `storage_close`.
bool storage_release(mapped_file& file) {
    if (file.descriptor < 0 || file.bytes == nullptr) return false;
    close(file.descriptor);
    file.descriptor = -1;
    return true;
}

int storage_descriptor(mapped_file& file) {
    if (file.descriptor >= 0) return file.descriptor;
    constexpr int how = O_CLOEXEC | O_NONBLOCK | O_NOCTTY;  // a pipe may have the name by now
    // The file is opened with the rights it had at first, and without O_CREAT, so a name that has
    // vanished is not made anew. The result is a new open file description: locks taken through
    // the earlier one do not belong to it.
    int descriptor = open(file.path.c_str(), (file.writable ? O_RDWR : O_RDONLY) | how);
    if (descriptor < 0) return -1;
    struct stat status;
    if (fstat(descriptor, &status) != 0 || status.st_ino != file.inode || status.st_dev != file.device) {
        close(descriptor);  // the name leads to another file by now
        // Here fstat has succeeded and left no error, but callers return errno.
        errno = ENOENT;
        return -1;
    }
    return file.descriptor = descriptor;
}

int storage_unseen = 0;

bool storage_refresh(mapped_file& file, std::size_t end) {
    int descriptor = storage_descriptor(file);
    struct stat status;
    bool seen = descriptor >= 0 && fstat(descriptor, &status) == 0;
    // False alone can mean a file that is too short or one that could not be looked at. This tells
    // them apart: 0 for the first, an error number for the second.
    storage_unseen = seen ? 0 : errno;
    if (!seen) return false;
    std::size_t size = static_cast<std::size_t>(status.st_size);
    // The file has outgrown its map. If no larger one can be had, the size is cut to what is
    // mapped, and `covers` goes on refusing the bytes behind it.
    if (file.bytes != nullptr && size > file.mapped && storage_map(file, size, file.map_writable) != 0)
        size = file.mapped;
    file.size = size;
    return end <= size;
}

// Does not reopen a released descriptor, so it must be there; with -1 the read fails. A read that
// ends early, at the end of the file, is a failure too.
bool storage_read(const mapped_file& file, std::size_t at, std::span<std::uint8_t> data) {
    return pread(file.descriptor, data.data(), data.size(), static_cast<off_t>(at)) ==
           static_cast<ssize_t>(data.size());
}

int storage_write(mapped_file& file, std::size_t at, std::span<const std::uint8_t> data) {
    int descriptor = storage_descriptor(file);
    if (descriptor < 0) return errno;
    // The next step is the deadly one: half of the data is written first, so that recovery meets a
    // torn write.
    if (storage_test.steps + 1 == storage_test.die_at) {
        [[maybe_unused]] ssize_t half =
            pwrite(descriptor, data.data(), data.size() / 2, static_cast<off_t>(at));
        storage_step();
    }
    if (write_fails()) return errno;
    while (!data.empty()) {
        ssize_t written = pwrite(descriptor, data.data(), data.size(), static_cast<off_t>(at));
        if (written < 0 && errno == EINTR) continue;
        // A write of nothing without an error counts as a full disk; otherwise the loop would
        // never end.
        if (written <= 0) return written < 0 ? errno : ENOSPC;
        data = data.subspan(static_cast<std::size_t>(written));
        at += static_cast<std::size_t>(written);
    }
    // Behind the map the size stays as it was, so that `covers` has to call storage_refresh, which
    // makes a larger map.
    if (at <= file.mapped) file.size = std::max(file.size, at);
    return 0;
}

int storage_resize(mapped_file& file, std::size_t size) {
    int descriptor = storage_descriptor(file);
    if (descriptor < 0 || ftruncate(descriptor, static_cast<off_t>(size)) != 0) return errno;
    // Brings file.size in line at once; after a cut, `covers` must not go by the old length.
    storage_refresh(file, size);
    return 0;
}

bool storage_keeps_promises(const mapped_file& file) {
    struct statfs system;
    // The number of ext4 is also that of ext2 and ext3, so a trial reservation of one byte
    // decides. FALLOC_FL_KEEP_SIZE leaves the length alone. A released descriptor gives false.
    return file.descriptor >= 0 && fstatfs(file.descriptor, &system) == 0 &&
           (system.f_type == EXT4_SUPER_MAGIC || system.f_type == TMPFS_MAGIC) &&
           fallocate(file.descriptor, FALLOC_FL_KEEP_SIZE, 0, 1) == 0;  // older formats cannot
}

int storage_put(mapped_file& file, std::uint64_t reserved, std::size_t at,
                std::span<const std::uint8_t> data) {
    std::size_t end = at + data.size();
    // If any condition fails, the data goes through storage_write, which can report an error where
    // a store into the map would end in a signal.
    if (!file.map_writable || storage_test.no_maps || end > reserved || !covers(file, end))
        return storage_write(file, at, data);
    if (storage_test.steps + 1 == storage_test.die_at)
        std::memcpy(file.bytes + at, data.data(), data.size() / 2);
    // Counts as a step but ignores fail_at. To make such a write fail, a test sets no_maps, which
    // sends it through storage_write.
    storage_step();
    std::memcpy(file.bytes + at, data.data(), data.size());
    return 0;
}

int storage_sync(mapped_file& file) {
    int descriptor = storage_descriptor(file);
    if (descriptor < 0 || write_fails()) return errno;
    // On Linux this includes what was stored through the shared map, as both ways lead to the same
    // cached pages.
    return fdatasync(descriptor) == 0 ? 0 : errno;
}

// Where the file system cannot set room aside, zeros do it: in the data file they are deleted records.
static int fill_with_zeros(int descriptor, std::uint64_t end) {
    static const std::uint8_t zeros[4096] = {};
    struct stat status;
    if (fstat(descriptor, &status) != 0) return errno;
    // Starts at the real end of the file, so no existing byte is overwritten. The file gets longer
    // even if the caller wanted room only.
    std::uint64_t from = static_cast<std::uint64_t>(status.st_size);
    while (from < end) {
        std::size_t part = std::min<std::uint64_t>(sizeof zeros, end - from);
        ssize_t written = pwrite(descriptor, zeros, part, static_cast<off_t>(from));
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return written < 0 ? errno : ENOSPC;
        from += static_cast<std::uint64_t>(written);
    }
    return 0;
}

// A reservation that the disk can't hold takes all the room that is left before it fails. Small ones are
// spared the question. Where a file system doesn't tell its size, only the reservation shows.
static bool is_beyond_disk(int descriptor, std::uint64_t reserved, std::uint64_t end) {
    constexpr std::uint64_t small = 0x4000000;
    struct stat status;
    struct statvfs disk;
    if (end - reserved <= small || fstat(descriptor, &status) != 0 || fstatvfs(descriptor, &disk) != 0 ||
        disk.f_blocks == 0)
        return false;
    constexpr off_t block = 512;  // of st_blocks
    // Room set aside behind the end shows in st_blocks but not in st_size, so the larger one
    // counts. With 1024 MiB held and 100 MiB free, an end at 1200 MiB is beyond the disk. f_bfree
    // includes blocks kept for root, so a doubtful case is left to fallocate.
    const auto held = static_cast<std::uint64_t>(std::max(status.st_size, status.st_blocks * block));
    return end > held + disk.f_bfree * disk.f_frsize;
}

int storage_reserve(mapped_file& file, std::uint64_t& reserved, std::uint64_t end, bool grow) {
    if (end <= reserved) return 0;
    int descriptor = storage_descriptor(file);
    if (descriptor < 0 || write_fails()) return errno;
    if (storage_test.disk_full && end > file.size) return ENOSPC;
    // A sixteenth of what is reserved, but from 16 KiB to 4 MiB, saves a call for each small
    // growth. The first reservation gets no extra.
    std::uint64_t extra = reserved == 0 ? 0 : std::clamp<std::uint64_t>(reserved / 16, 0x4000, 0x400000);
    // First with the extra, rounded up to 4 KiB, then just what is needed. With 0x100000 reserved
    // and an end of 0x100200 the first try goes to 0x111000, the second to 0x100200.
    for (std::uint64_t to : {(end + extra + 0xFFF) & ~std::uint64_t{0xFFF}, end}) {
        if (is_beyond_disk(descriptor, reserved, to)) {
            // If both tries are skipped here, no system call has set the error that is returned at
            // the end.
            errno = ENOSPC;
            continue;
        }
        int done;
        do {
            done = fallocate(descriptor, grow ? 0 : FALLOC_FL_KEEP_SIZE, static_cast<off_t>(reserved),
                             static_cast<off_t>(to - reserved));
        } while (done != 0 && errno == EINTR);
        if (done != 0 && errno == EOPNOTSUPP) {
            // Zeros have to be written out, so they go to `end` only, without the extra.
            int error = fill_with_zeros(descriptor, to = end);
            if (error != 0) return error;
        } else if (done != 0) {
            continue;  // perhaps there is room for what is needed just now
        }
        // Moves on only after success, so a failed call can be repeated from the same place.
        // file.size is left alone; `covers` finds the new length when it is asked.
        reserved = to;
        return 0;
    }
    return errno;
}
