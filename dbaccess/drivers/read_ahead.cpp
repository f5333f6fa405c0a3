/*
 * Keeps up to one block of file bytes for each descriptor, in a static table indexed by its
 * number. read_block fills it with pread, which leaves the descriptor's own offset alone;
 * read_ahead shows the part not yet taken, and pass_ahead moves on within it. stop_reading_ahead
 * hands the place reached to the descriptor and drops the block.
 */
#include "dbaccess/drivers/read_ahead.h"

#include <unistd.h>

#include <algorithm>
#include <vector>

#include "dbaccess/drivers/drivers.h"
#include "dbaccess/isam/storage.h"

namespace {

struct block {
    std::vector<char> bytes;
    std::int64_t start = -1;  // in the file; -1: nothing stands ahead
    std::size_t size = 0, taken = 0;
    std::int64_t read_at = 0;  // tick of the clock
};

}  // namespace

static std::vector<block> blocks;  // by descriptor

static block* find_block(int fd) {
    const auto number = static_cast<std::size_t>(fd);
    return fd >= 0 && number < blocks.size() && blocks[number].start >= 0 ? &blocks[number] : nullptr;
}

static block& make_block(int fd) {
    // Growing may move the table, which ends pointers and references into it.
    blocks.resize(std::max(blocks.size(), static_cast<std::size_t>(fd) + 1));
    return blocks[fd];
}

static std::int64_t place_in(const block& ahead) {
    return ahead.start + static_cast<std::int64_t>(ahead.taken);
}

std::int64_t reading_place(int fd) {
    const block* const ahead = find_block(fd);
    return ahead ? place_in(*ahead) : io_seek(fd, 0, SEEK_CUR);
}

std::string_view read_ahead(int fd, bool fresh) {
    const block* const ahead = find_block(fd);
    if (!ahead || (fresh && ahead->read_at != storage_tick())) return {};
    return {ahead->bytes.data() + ahead->taken, ahead->size - ahead->taken};
}

std::string_view read_block(int fd, std::int64_t place, std::size_t length) {
    block& ahead = make_block(fd);
    ahead.bytes.resize(std::max(ahead.bytes.size(), length));
    ahead.read_at = storage_tick();
    const ssize_t count = pread(fd, ahead.bytes.data(), length, place);
    ahead.start = place;
    ahead.taken = 0;
    // A failed pread gives -1 and counts as an empty block.
    ahead.size = static_cast<std::size_t>(std::max<ssize_t>(count, 0));
    return {ahead.bytes.data(), ahead.size};
}

void pass_ahead(int fd, std::size_t bytes) {
    // Needs a block made before and no more bytes than it has left, or size - taken would wrap
    // round in read_ahead.
    blocks[fd].taken += bytes;
}

void stop_reading_ahead(int fd) {
    block* const ahead = find_block(fd);
    if (!ahead) return;
    io_seek(fd, place_in(*ahead), SEEK_SET);
    ahead->start = -1;
}

void set_reading_place(int fd, std::int64_t place) {
    block& ahead = make_block(fd);
    ahead.start = place;
    ahead.size = ahead.taken = 0;
}

void forget_read_ahead(int fd) {
    if (block* const ahead = find_block(fd)) ahead->start = -1;
}

void expire_read_ahead() {
    for (block& ahead : blocks) ahead.read_at = 0;
}
