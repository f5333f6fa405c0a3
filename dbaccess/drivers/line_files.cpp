// Files of text lines, one record a line. Their row identifiers are the 64-bit offset just behind the line,
// which is also the descriptor's own place.
//
// Other programs may leave the last line without an end. It is a record like the others, and whoever appends
// ends it first. Writers hold the append lock, so that a line which is just being written is none of these.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <string>
#include <vector>

#include "dbaccess/drivers/file_rowid.h"
#include "dbaccess/drivers/line_streams.h"
#include "dbaccess/drivers/plain_files.h"
#include "dbaccess/drivers/read_ahead.h"
#include "dbaccess/isam/storage.h"
#include "dbaccess/layouts.h"
#include "dbaccess/remote/server_format.h"
#include "dbaccess/remote/server_link.h"
#include "lib/bytes.h"
#include "lib/character_columns.h"
#include "lib/pipe_signal.h"

namespace {

enum line_kind {
    trimmed = 0,   // trailing blanks are not written
    whole = 1,     // they are
    carriage = 2,  // lines end with CR LF
};

constexpr std::size_t chunk_size = 1024;
using chunk = std::array<char, chunk_size>;

}  // namespace

static void put_line_rowid(std::int64_t offset) {
    isrowid = {};
    put_be64(isrowid.data(), static_cast<std::uint64_t>(offset));
}

namespace {

struct known_end {
    // How long the file was when this process has last written a line to it, and when that was.
    std::int64_t size = -1, tick = 0;
    // Where the program stands behind the last line, not on it: reading back returns that line.
    std::int64_t passed = -1;
};

}  // namespace

static std::vector<known_end> known_ends;  // by descriptor

static known_end& known_end_of(int fd) {
    fd = std::max(fd, 0);
    known_ends.resize(std::max(known_ends.size(), static_cast<std::size_t>(fd) + 1));
    return known_ends[fd];
}

// The identifier of a place behind the last line says so in the byte that follows the offset.
constexpr std::size_t passed_mark = 8;

static int get_line_rowid(int fd) {
    const std::int64_t offset = io_seek(fd, 0, SEEK_CUR);
    put_line_rowid(std::max<std::int64_t>(offset, 0));
    isrowid[passed_mark] = offset >= 0 && offset == known_end_of(fd).passed;
    return offset < 0 ? -1 : 0;
}

static int set_line_rowid(int fd) {
    const auto offset = static_cast<std::int64_t>(get_be64(isrowid.data()));
    known_end_of(fd).passed = isrowid[passed_mark] != 0 ? offset : -1;
    return offset >= 0 && io_seek(fd, offset, SEEK_SET) == offset ? 0 : -1;
}

static bool ends_line(int fd, std::int64_t place) {
    char last = '\n';
    return place <= 0 || pread(fd, &last, 1, place - 1) != 1 || last == '\n';
}

// The start of the line that is `newlines` newlines before a place; -1 when there are fewer. The one that
// ends the line found counts, the one before it doesn't.
static std::int64_t find_line_before(int fd, std::int64_t place, int newlines) {
    const std::int64_t least = place - std::int64_t{longest_line};
    chunk bytes;
    while (place > 0) {
        const auto count = static_cast<ssize_t>(std::min<std::int64_t>(place, chunk_size));
        if (pread(fd, bytes.data(), count, place - count) != count) return -1;
        if (place < least) return io_fail(EFBIG);
        for (ssize_t i = count; i-- > 0; --place)
            if (bytes[i] == '\n' && newlines-- == 0) return place;
    }
    return newlines > 0 ? -1 : 0;
}

// Reads the line that starts at a place, and stands behind it. Bytes beyond `room` are dropped.
static int read_forward(int fd, const std::int64_t start, std::size_t room, std::string& line) {
    chunk bytes;
    std::int64_t place = start;
    line.clear();
    for (bool ended = false, waited = false; !ended;) {
        const ssize_t count = pread(fd, bytes.data(), bytes.size(), place);
        if (count < 0) return io_fail(errno);  // not the end of the file
        if (place - start > std::int64_t{longest_line}) return io_fail(EFBIG);
        if (count == 0 && place == start) {
            // Others may have appended since: their lines are read in their turn.
            const std::int64_t end = std::min(start, io_seek(fd, 0, SEEK_END));
            known_end_of(fd).passed = io_seek(fd, end, SEEK_SET);
            return io_fail(ISERR_END);
        }
        if (count == 0) {
            if (waited) break;
            wait_for_appends(fd);
            waited = true;
            continue;
        }
        const char* const end = static_cast<const char*>(std::memchr(bytes.data(), '\n', count));
        const std::string_view part(bytes.data(), end ? end - bytes.data() : count);
        if (line.size() < room)
            for (const char c : part)
                if (c != '\r' && line.size() < room) line += c;
        ended = end != nullptr;
        place += static_cast<std::int64_t>(part.size()) + ended;
    }
    iserrno = 0;
    known_end_of(fd).passed = -1;
    io_seek(fd, place, SEEK_SET);
    put_line_rowid(place);
    return 0;
}

// Where the record before the current one starts, or that one itself; -1 when there is none.
static std::int64_t find_back(const io_call& call) {
    std::int64_t place = io_seek(call.handle, 0, SEEK_CUR);
    const std::int64_t size = io_seek(call.handle, 0, SEEK_END);
    io_seek(call.handle, place, SEEK_SET);
    int newlines = call.mode & mode_previous ? 2 : 1;
    if (!(call.mode & (mode_previous | mode_current)))
        place = size;
    else if (place > size || place == known_end_of(call.handle).passed) {
        place = std::min(place, size);
        --newlines;
    }
    if (place <= 0 || newlines <= 0) return -1;
    if (!ends_line(call.handle, place)) --newlines;  // read before it had an end, or it still has none
    return find_line_before(call.handle, place, newlines);
}

static std::string_view without_returns(std::string_view line) {
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.find('\r') == line.npos) return line;
    static std::string rest;
    rest = line;
    std::erase(rest, '\r');
    return rest;
}

// Takes the line that starts at a place from a block. What others append stands behind that, and is read in
// its turn. False for what may be no whole line: its end is missing, or has come since it was read.
static bool read_line_ahead(int fd, const std::int64_t start, std::size_t room, std::string_view& line) {
    constexpr std::size_t block_size = 0x4000;
    std::string_view bytes = read_ahead(fd, true);
    std::size_t end = bytes.find('\n');
    if (end == bytes.npos) {
        bytes = read_block(fd, start, block_size);
        end = bytes.find('\n');
        if (end == bytes.npos || end == 0) return false;
    }
    line = without_returns(bytes.substr(0, end)).substr(0, room);
    pass_ahead(fd, end + 1);
    iserrno = 0;
    put_line_rowid(start + static_cast<std::int64_t>(end) + 1);
    return true;
}

// Where the line starts that is wanted for itself, not as the next one.
static std::int64_t find_line(const io_call& call) {
    if (call.mode & (mode_previous | mode_current | mode_last)) return find_back(call);
    return call.mode & mode_first ? 0 : -1;
}

// The line that was read stays until the next one is.
static int text_read_line(const io_call& call, std::size_t room, std::string_view& line) {
    static std::string text;
    const auto give = [&](int result) {
        line = text;
        return result;
    };
    iserrno = ISERR_END;
    const bool reads_on = (call.mode & mode_next) != 0;
    std::int64_t start = reads_on ? reading_place(call.handle) : -1;
    if (reads_on && start < 0 && (errno == ESPIPE || take_pipe_end(call.handle, O_RDONLY)))
        return give(read_stream_line(call.handle, room, text));
    if (reads_on && start < 0) return io_fail(errno);  // not the end of the file
    if (start >= 0 && read_line_ahead(call.handle, start, room, line)) return 0;
    stop_reading_ahead(call.handle);
    if (!reads_on) start = find_line(call);
    if (start >= 0) {
        const int result = read_forward(call.handle, start, room, text);
        // The end that the last line has got since it was read is no line of its own.
        if (result != 0 || !text.empty() || ends_line(call.handle, start)) return give(result);
        return give(read_forward(call.handle, io_seek(call.handle, 0, SEEK_CUR), room, text));
    }
    if (call.mode & mode_previous && iserrno == ISERR_END)
        io_seek(call.handle, 0, SEEK_SET);  // reading on returns the first line
    return -1;
}

static int line_position(const io_call& call) {
    const bool at_end = (call.mode & (mode_previous | mode_last | mode_before)) != 0;
    const std::int64_t place = io_seek(call.handle, 0, at_end ? SEEK_END : SEEK_SET);
    known_end_of(call.handle).passed = at_end ? place : -1;
    return place < 0 ? -1 : 0;
}

static bool is_as_left(int fd, std::int64_t size) {
    const known_end& known = known_end_of(fd);
    return size == known.size && storage_tick() == known.tick;
}

static int append_locked(const io_call& call, std::string line, std::string_view line_end) {
    forget_read_ahead(call.handle);
    std::int64_t end = io_seek(call.handle, 0, SEEK_END);
    const bool is_stream = end < 0;
    if (end > 0 && !is_as_left(call.handle, end) && !ends_line(call.handle, end)) {
        // A line that a dead writer has torn is taken back by the log's next owner.
        if (tr_settle() != 0) return -1;
        end = io_seek(call.handle, 0, SEEK_END);
        if (!ends_line(call.handle, end)) line.insert(0, line_end);
    }
    line += line_end;
    // One call, so that lines of several programs never mix.
    const auto put_line = [&] { return write(call.handle, line.data(), line.size()); };
    const auto append = [&] {
        ssize_t written = is_stream ? without_pipe_signal(put_line) : put_line();
        if (is_stream && written < 0 && take_pipe_end(call.handle, O_WRONLY))
            written = without_pipe_signal(put_line);
        if (written == static_cast<ssize_t>(line.size())) return 0;
        if (written > 0) cut_off_end(call.handle, io_seek(call.handle, 0, SEEK_CUR), written);
        if (written >= 0) errno = ENOSPC;
        return -1;
    };
    const const_bytes logged{reinterpret_cast<const std::uint8_t*>(line.data()), line.size() - 1};
    if (tr_tinsert_line(logged_file(call), logged, std::cref(append)) != 0) return -1;
    if (!is_stream) end += static_cast<std::int64_t>(line.size());
    if (!is_stream) known_end_of(call.handle) = {.size = end, .tick = storage_tick()};
    put_line_rowid(end);
    return 0;
}

static int write_line(const io_call& call, std::string_view text, int kind) {
    if (!(kind & whole)) {
        const std::size_t last = text.find_last_not_of(std::string_view(" \0", 2));
        text = text.substr(0, last + 1);
    }
    return change_alone(call.handle, false, [&] {
        return append_locked(call, std::string(text), kind & carriage ? "\r\n" : "\n");
    });
}

// Everything but reading and writing, which depend on what the lines hold.
static int io_text_file(const io_call& call) {
    stop_reading_ahead(call.handle);
    switch (call.op) {
        case io_op::open: return logged_file_open(call, O_APPEND);
        case io_op::close:
            forget_stream(call.handle);
            known_end_of(call.handle) = {};
            close(call.handle);
            return 0;
        case io_op::release: return 0;
        case io_op::position: return line_position(call);
        case io_op::erase: return logged_file_erase(call);
        case io_op::info: return file_info(call, 0);
        case io_op::get_rowid: return get_line_rowid(call.handle);
        case io_op::read_rowid:
        case io_op::set_rowid: return set_line_rowid(call.handle);
        case io_op::exists: return plain_file_exists(call);
        case io_op::temp_name: return plain_file_temp_name(call, 'T');
        default: return io_refuse();
    }
}

static std::string_view record_text(const io_call& call) {
    return {reinterpret_cast<const char*>(call.record), static_cast<std::size_t>(std::max(call.length, 0))};
}

static int text_records(const io_call& call, int kind) {
    if (call.op == io_op::write) return write_line(call, record_text(call), kind);
    if (call.op != io_op::read) return io_text_file(call);
    const std::size_t room = record_text(call).size();
    std::string_view line;
    if (text_read_line(call, room + 1, line) != 0) return -1;
    line = fitting_text(line, room);
    std::ranges::copy(line, call.record);
    std::fill(call.record + line.size(), call.record + room, ' ');
    return 0;
}

static int padded_records(const io_call& call) {
    return text_records(call, trimmed);
}
static int fixed_records(const io_call& call) {
    return text_records(call, whole | carriage);
}

static std::string_view up_to_end_mark(std::string_view text) {
    return text.substr(0, text.find('\0'));
}

static int raw_lines(const io_call& call) {
    if (call.op == io_op::write) return write_line(call, up_to_end_mark(record_text(call)), carriage);
    if (call.op != io_op::read) return io_text_file(call);
    std::string_view line;
    if (call.length < 1 || text_read_line(call, call.length - 1, line) != 0) return -1;
    *std::ranges::copy(line, call.record).out = '\0';
    return 0;
}

// Records that are lines themselves. There blanks fill up the strings too, so that the columns stay in line.
static int plain_records(char letter, const io_call& call, int (*local)(const io_call&)) {
    const bool converts = call.op == io_op::read || call.op == io_op::write;
    if (!converts || !call.object || call.length < call.object->record_size)
        return plain_file_call(letter, call, local);
    std::vector<std::uint8_t> record(call.record, call.record + call.length);
    io_call inner = call;
    inner.record = record.data();
    if (call.op == io_op::write) {
        pad_strings(*call.object, record.data(), '\0', ' ');
        show_range_ends(*call.object, record.data());
    }
    const int result = plain_file_call(letter, inner, local);
    if (result < 0 || call.op == io_op::write) return result;
    pad_strings(*call.object, record.data(), ' ', '\0');
    std::ranges::copy(record, call.record);
    return result;
}

// Records that are lines of values: converted here, wherever the file is.
template <auto generate, auto separate>
static int local_values(const io_call& call) {
    if (call.op == io_op::write) {
        const std::string line = generate(*call.object, call.record);
        return line.size() > net_max_line ? io_fail(EMSGSIZE)
                                          : write_line(call, up_to_end_mark(line), carriage);
    }
    std::string_view line;
    if (text_read_line(call, net_max_line, line) != 0) return -1;
    separate(*call.object, call.record, up_to_end_mark(line));
    return 0;
}

template <auto generate, auto separate>
static int remote_values(const io_call& call) {
    std::string line = call.op == io_op::write ? generate(*call.object, call.record) : "";
    if (line.size() > net_max_line) return io_fail(EMSGSIZE);
    if (call.op == io_op::read) line.resize(net_max_line);
    io_call inner = call;
    inner.fields = {};
    inner.record = reinterpret_cast<std::uint8_t*>(line.data());
    inner.length = static_cast<int>(line.size()) + 1;  // with the end mark
    const int result = plain_file_call('E', inner, raw_lines);
    if (result >= 0 && call.op == io_op::read) separate(*call.object, call.record, line.c_str());
    return result;
}

template <auto generate, auto separate>
static int value_records(const io_call& call) {
    if (call.op != io_op::read && call.op != io_op::write) return plain_file_call('E', call, raw_lines);
    if (!call.object) return io_refuse();
    if (io_is_remote(call)) return remote_values<generate, separate>(call);
    return plain_file_call(0, call, local_values<generate, separate>);
}

int io_text(const io_call& call) {
    return plain_records('T', call, padded_records);
}
int io_fixed_text(const io_call& call) {
    return plain_records('t', call, fixed_records);
}
int io_raw_line(const io_call& call) {
    return plain_file_call('E', call, raw_lines);
}
int io_extern(const io_call& call) {
    return value_records<gen_extern, sep_extern>(call);
}
int io_prn(const io_call& call) {
    return value_records<gen_prn, sep_prn>(call);
}
