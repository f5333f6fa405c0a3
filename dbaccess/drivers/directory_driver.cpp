// The names in a directory, here or on a server. A process walks through one directory at a time; saving the
// place in it ends the walk, so that another can take place in between.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>

#include "dbaccess/drivers/plain_files.h"
#include "lib/bytes.h"
#include "lib/site/paths.h"

static std::string searched_directory, searched_pattern;

static int begin_search(std::string_view text) {
    const std::size_t end = text.find_last_of("/\\");
    searched_pattern = text.substr(end == text.npos ? 0 : end + 1);
    searched_directory = end == text.npos ? "." : end == 0 ? "/" : text.substr(0, end);
    return set_search(searched_directory, searched_pattern);
}

static int next_name(const io_call& call) {
    const auto name = nxt_match();
    if (!name || call.length < 1) return io_fail(ISERR_END);
    const std::size_t length = std::min(name->size(), static_cast<std::size_t>(call.length) - 1);
    std::memcpy(call.record, name->data(), length);
    call.record[length] = 0;
    return 0;
}

static int save_place() {
    const long place = save_search();
    isrowid = {};
    put_be64(isrowid.data(), static_cast<std::uint64_t>(std::max(place, 0L)));
    return place < 0 ? -1 : 0;
}

static int restore_place() {
    return restart_search(searched_directory, searched_pattern, static_cast<long>(get_be64(isrowid.data())));
}

static int directory_local(const io_call& call) {
    switch (call.op) {
        case io_op::open: return begin_search(call.path);
        case io_op::close: fin_search(); return 0;
        case io_op::read: return next_name(call);
        case io_op::get_rowid: return save_place();
        case io_op::read_rowid:
        case io_op::set_rowid: return restore_place();
        default: errno = ISERR_ARGUMENT; return io_refuse();
    }
}

int io_dir(const io_call& call) {
    return plain_file_call('X', call, directory_local);
}
