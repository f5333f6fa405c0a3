/*
 * Moves records through blocks in memory, so that a small record doesn't cost a system call of its
 * own. The writer hands its block over once 64 KB have gathered, and what is left needs a last
 * flush() by its user. The reader fetches whole records from a range of offsets and refills when
 * next() has used up its block.
 */
#include "enquiry/common/record_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "lib/descriptor.h"
#include "lib/site/paths.h"

file_descriptor open_work_file(std::string& name) {
    name = get_tmp_dir();
    if (get_tmp_name_ext(name, {}, {}, false) != 0) return {};
    file_descriptor file(name, O_RDWR | O_CREAT | O_EXCL, 0600);
    if (file) unlink(name.c_str());
    return file;
}

bool block_writer::flush() {
    const bool written = write_all(file, block);
    block.clear();
    return written;
}

block_reader::block_reader(int descriptor, std::size_t record_length, std::int64_t from, std::int64_t to)
    : file(descriptor), length(record_length), position(from), end(to) {
    const std::size_t wanted = std::min(record_block_size, static_cast<std::size_t>(to - from));
    block.resize(std::max(wanted / length, std::size_t{1}) * length);
}

bool block_reader::read_block() {
    if (position >= end || has_failed) return false;
    const std::size_t wanted = std::min(block.size(), static_cast<std::size_t>(end - position));
    const std::int64_t count = read_at(file, position, {block.data(), wanted});
    const bool ends_here = count == 0 && end == end_of_file;
    if (count < static_cast<std::int64_t>(length)) {
        has_failed = !ends_here;
        return false;
    }
    at = 0;
    // With records of 100 bytes, 250 bytes read give two records. The next read starts at 200,
    // gets 50 bytes and sets has_failed.
    filled = static_cast<std::size_t>(count) / length * length;
    position += static_cast<std::int64_t>(filled);
    return true;
}
