#include "dbaccess/drivers/memory_records.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <climits>
#include <cstring>
#include <string>
#include <utility>

#include "dbaccess/dbaccess.h"
#include "lib/site/paths.h"

// A segment has room for several large pages: with small ones, a sort that visits its records in any order
// spends most of its time on finding pages. Only what is touched takes memory.
constexpr std::size_t segment_bytes = 8 << 20;
constexpr std::size_t segments_in_memory = 2;

// The first segment of a small file that has gone, for the next one: to get memory from the system takes
// longer than a small sort.
static std::span<std::uint8_t> spare_segment;
constexpr std::size_t small_file = 256 << 10;

mem_records::mem_records(int length)
    : record_length(length), shift(std::bit_width(segment_bytes / static_cast<std::size_t>(length)) - 1) {}

mem_records::segment::~segment() {
    if (!bytes.empty()) munmap(bytes.data(), bytes.size());
}

// A temporary file of which only its descriptor is left; -1 with `errno`.
static int open_spill_file(std::size_t size) {
    std::string name;
    if (get_tmp_name(name) != 0) return -1;
    int fd;
    while ((fd = open(name.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600)) < 0 &&
           (errno == EMFILE || errno == ENFILE) && close_one(0, false)) {
    }
    if (fd < 0) return -1;
    unlink(name.c_str());
    // Taken now: a full disk must not show first when a record is stored.
    const int error = posix_fallocate(fd, 0, static_cast<off_t>(size));
    if (error == 0) return fd;
    close(fd);
    errno = error;
    return -1;
}

bool mem_records::add_segment() {
    if (segments.empty() && !spare_segment.empty()) {
        segments.emplace_back(std::exchange(spare_segment, {}));
        return true;
    }
    const std::size_t size =
        segments.empty() ? segment_bytes : static_cast<std::size_t>(record_length) << shift;
    const bool spilled = segments.size() >= segments_in_memory;
    const int fd = spilled ? open_spill_file(size) : -1;
    if (spilled && fd < 0) return false;
    void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE,
                        spilled ? MAP_SHARED : MAP_PRIVATE | MAP_ANONYMOUS, fd, 0);
    const int error = errno;
    if (fd >= 0) close(fd);
    errno = error;
    if (memory == MAP_FAILED) return false;
    if (!segments.empty()) madvise(memory, size, MADV_HUGEPAGE);  // a small file stays small
    segments.emplace_back(std::span(static_cast<std::uint8_t*>(memory), size));
    return true;
}

int mem_records::add(const std::uint8_t* record) {
    int number;
    if (!unused.empty()) {
        number = unused.back();
        unused.pop_back();
    } else {
        if (count == INT_MAX ||
            (static_cast<std::size_t>(count) >> shift == segments.size() && !add_segment())) {
            iserrno = errno ? errno : ENOSPC;
            return 0;
        }
        number = ++count;
    }
    std::memcpy(at(number), record, record_length);
    return number;
}

void mem_records::clear() {
    const bool is_small = static_cast<std::size_t>(count) * record_length <= small_file;
    if (segments.size() == 1 && is_small && spare_segment.empty())
        spare_segment = std::exchange(segments.front().bytes, {});
    segments.clear();
    unused.clear();
    count = 0;
}
