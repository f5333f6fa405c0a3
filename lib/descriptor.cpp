/*
 * Keeps the handling of interrupted and partial system calls in one place, so that callers see
 * only success, the end of the file or a real error. The class owns its number, -1 standing for
 * none; the free functions borrow one that the caller keeps open. Those that take an offset leave
 * the file's own position alone, while the others move it.
 */
#include "lib/descriptor.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "lib/file_rights.h"
#include "lib/lock_wait.h"

constexpr std::int64_t block_size = 8192;

file_descriptor::file_descriptor(const std::string& path, int flags, mode_t mode) {
    // Opening can wait, as for the other end of a FIFO. A signal then starts it again, unless the
    // program is to end.
    do {
        number = open(path.c_str(), flags | O_CLOEXEC, mode & widest_of_new_files);
    } while (number < 0 && errno == EINTR && !program_is_ending());
}

file_descriptor& file_descriptor::operator=(file_descriptor&& other) noexcept {
    close();
    number = std::exchange(other.number, -1);
    return *this;
}

bool file_descriptor::close() {
    // The number is given up before the result is known: Linux frees it even when closing fails,
    // and a second try could close a file that another thread has just opened.
    return number < 0 || ::close(std::exchange(number, -1)) == 0 || errno == EINTR;
}

std::pair<dev_t, ino_t> file_identity(int file) {
    struct stat status {};
    // If this fails, the zeros from above are the result.
    fstat(file, &status);
    return {status.st_dev, status.st_ino};
}

bool write_all(int file, std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t count = write(file, bytes.data(), bytes.size());
        if (count < 0 && errno != EINTR) return false;
        if (count > 0) bytes.remove_prefix(static_cast<std::size_t>(count));
    }
    return true;
}

std::int64_t read_at(int file, std::int64_t offset, std::span<std::uint8_t> into) {
    std::int64_t done = 0;
    while (!into.empty()) {
        const ssize_t count = pread(file, into.data(), into.size(), offset + done);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return -1;
        if (count == 0) break;
        done += count;
        into = into.subspan(static_cast<std::size_t>(count));
    }
    return done;
}

bool read_blocks(int file, const block_taker& take) {
    std::array<char, block_size> block;
    while (const ssize_t count = read(file, block.data(), block.size())) {
        if (count < 0 && errno == EINTR) continue;
        if (count < 0 || !take({block.data(), static_cast<std::size_t>(count)})) return false;
    }
    return true;
}

bool read_blocks(int file, std::int64_t from, std::int64_t length, const block_taker& take) {
    std::array<char, block_size> block;
    for (const std::int64_t end = from + length; from < end;) {
        const ssize_t count = pread(file, block.data(), std::min(block_size, end - from), from);
        if (count < 0 && errno == EINTR) continue;
        // A count of 0 means that the file ended before `length` bytes. Of 10000 bytes in a
        // regular file, `take` usually gets 8192 and then 1808.
        if (count <= 0 || !take({block.data(), static_cast<std::size_t>(count)})) return false;
        from += count;
    }
    return true;
}
