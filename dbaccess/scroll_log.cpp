/*
 * Keeps fixed-length records in the order they were added and gives them back by position, from
 * memory at first and from a temporary file once they outgrow it. Reads and additions go through
 * load_record and store_record, which take an empty `path` to mean memory and otherwise open the
 * file again if its descriptor was closed in between. On top of that, get_object_scroll and
 * set_scroll_rowid treat the records as row identifiers and fetch the rows through the object.
 * Both layers share `position`: a read or an append moves it, and the next call starts from there.
 */
#include "dbaccess/scroll_log.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <utility>

#include "dbaccess/record_layer.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/site/paths.h"
#include "lib/table/table_view.h"

// Both limits must hold for a log to stay in memory. A record of 19 bytes goes to a file at once,
// one of 18 bytes only at the 121st.
constexpr int longest_in_memory = 18;  // bytes of a record
constexpr int most_in_memory = 120;    // records

// Owns the logs. Callers, objects and close callbacks hold plain pointers or references to them,
// so each has its own allocation that stays put while the vector grows.
static std::vector<std::unique_ptr<scroll_log>> logs;

// --- the temporary file

static void close_log_file(scroll_log& log) {
    // Can be called again without effect, as the descriptor is -1 by then. `path` stays, so the
    // next use can reopen the file.
    if (log.fd >= 0) close(std::exchange(log.fd, -1));
    std::erase(log.program->spare_files, &log.file);
}

// Registers the descriptor with the program, so that it can be given up when descriptors run out.
// The callback refers to the log: the entry has to be gone before the log is destroyed.
static void file_is_open(scroll_log& log, int fd) {
    log.fd = fd;
    log.file.close = [&log] { close_log_file(log); };
    log.program->spare_files.push_back(&log.file);
}

// Opens a file again for as long as another one can be closed for it.
template <class Open>
static int open_with_room(Open open_it) {
    for (;;) {
        const int fd = open_it();
        if (fd >= 0 || errno != EMFILE || !close_one(0, true)) return fd;
    }
}

static bool create_log_file(scroll_log& log) {
    const std::string directory = private_tmp_dir();
    if (directory.empty()) {
        format_message2("Can't get tempnam (errno=%d)", errno);
        return false;
    }
    std::string path;
    const int fd = open_with_room([&] {
        // mkostemp writes over the Xs, so each attempt needs a fresh template.
        path = directory + "/SLXXXXXX";
        return mkostemp(path.data(), O_CLOEXEC);
    });
    if (fd < 0) {
        format_message2("Can't open scroll log (errno=%d)", errno);
        return false;
    }
    // Set only now that the file exists: a path that isn't empty sends all later reads and writes
    // there.
    log.path = path;
    file_is_open(log, fd);
    return true;
}

static bool reopen_log_file(scroll_log& log) {
    if (log.fd >= 0) return true;
    // With no records in the log, whatever the file still holds is dropped on opening; otherwise
    // the contents have to survive.
    const int flags = O_RDWR | O_CLOEXEC | O_CREAT | (log.count == 0 ? O_TRUNC : 0);
    const int fd = open_with_room([&] { return open(log.path.c_str(), flags, 0600); });
    if (fd < 0) {
        format_message2("Can't re-open scroll log (errno=%d)", errno);
        return false;
    }
    file_is_open(log, fd);
    return true;
}

// The cast comes first, so that the product is computed as off_t. Position 120 with records of 18
// bytes begins at byte 2160.
static off_t place_of(const scroll_log& log, int position) {
    return static_cast<off_t>(position) * log.record_length;
}
static bool write_file(scroll_log& log, int position, const std::uint8_t* data, std::size_t length) {
    log.file.stamp = io_sequence++;
    return pwrite(log.fd, data, length, place_of(log, position)) == static_cast<ssize_t>(length);
}

// Moves the records from memory into a new file.
static bool spill(scroll_log& log) {
    // `memory` is cleared only after a complete write. If that fails, the file goes and `path` is
    // empty again, so the log still works from memory. A log without records writes zero bytes,
    // which counts as success.
    if (!create_log_file(log)) return false;
    if (!write_file(log, 0, log.memory.data(), log.memory.size())) {
        close_log_file(log);
        unlink(log.path.c_str());
        log.path.clear();
        return false;
    }
    log.memory = {};
    return true;
}

// --- records

static bool store_record(scroll_log& log, int position, const std::uint8_t* record) {
    const auto length = static_cast<std::size_t>(log.record_length);
    if (log.path.empty()) {
        if (position < most_in_memory && log.record_length <= longest_in_memory) {
            // Never shrinks: rewriting record 3 of 50 must not cut off those behind it.
            log.memory.resize(std::max(log.memory.size(), (static_cast<std::size_t>(position) + 1) * length));
            std::memcpy(&log.memory[static_cast<std::size_t>(position) * length], record, length);
            return true;
        }
        if (!spill(log)) return false;
    }
    return reopen_log_file(log) && write_file(log, position, record, length);
}

// `position` has to be that of a stored record, since the copy from memory checks no bounds. From
// a file, a short read counts as a failure.
static bool load_record(scroll_log& log, int position, std::uint8_t* record) {
    const auto length = static_cast<std::size_t>(log.record_length);
    if (log.path.empty()) {
        std::memcpy(record, &log.memory[static_cast<std::size_t>(position) * length], length);
        return true;
    }
    if (!reopen_log_file(log)) return false;
    log.file.stamp = io_sequence++;
    return pread(log.fd, record, length, place_of(log, position)) == static_cast<ssize_t>(length);
}

static void on_reset(scroll_log& log, bool backwards) {
    reset_scroll_log(&log, backwards);
}
static void on_add(scroll_log& log, const row_id& row) {
    add_scroll_rec(log, row.data(), scroll_append);
}

scroll_log* open_scroll_log(int record_length) {
    scroll_hooks = {.reset = on_reset, .add = on_add};
    scroll_log* const log = logs.emplace_back(std::make_unique<scroll_log>()).get();
    log->program = db_current;
    log->record_length = record_length;
    return log;
}

void close_scroll_log(scroll_log* log) {
    const auto entry =
        std::find_if(logs.begin(), logs.end(), [&](const auto& own) { return own.get() == log; });
    // Compares addresses only, so a null pointer or a log already closed is passed over without
    // being touched.
    if (entry == logs.end()) return;
    // Takes the log out of the program's spare files, which point into it, before it is destroyed
    // below.
    close_log_file(*log);
    if (!log->path.empty()) unlink(log->path.c_str());
    logs.erase(entry);
}

void close_scroll_logs(db_program& program) {
    // Runs from the end, since closing a log erases its entry and moves down only those already
    // visited.
    for (std::size_t i = logs.size(); i-- > 0;)
        if (logs[i]->program == &program) close_scroll_log(logs[i].get());
    for (object_info& object : program.objects) object.scroll = nullptr;
}

void close_all_scroll_fds() {
    for (const auto& log : logs)
        if (log->program == db_current) close_log_file(*log);
}

void reset_scroll_log(scroll_log* log, bool reverse, bool truncate) {
    if (!log) return;
    log->reverse = reverse;
    log->count = 0;
    log->position = -1;
    log->memory.clear();
    // Should truncation fail, closing the file is enough: `count` is 0, so reopening truncates it.
    // Without `truncate`, old bytes stay but `count` keeps them out of reach.
    if (truncate && !log->path.empty() && reopen_log_file(*log) && ftruncate(log->fd, 0) != 0)
        close_log_file(*log);
}

int get_scroll_rec(scroll_log& log, std::uint8_t* record, int direction) {
    if (log.reverse) direction = -direction;
    // Stops at `count`, however often it is called, so that one step back brings the last record:
    // with 3 records, position 2 goes to 3, then back to 2.
    if (direction > 0 && ++log.position >= log.count) {
        log.position = log.count;
        return 1;
    }
    if (direction < 0 && --log.position < 0) {
        log.position = -1;
        return io_fail(err_before_first);
    }
    // Only direction 0 gets here with an empty log; the other two have returned above.
    if (log.count == 0) return io_fail(ISERR_NO_CURRENT);
    iserrno = 0;
    // Matters for direction 0 after running off an end: position 3 of 3 records becomes 2, and -1
    // becomes 0.
    log.position = std::clamp(log.position, 0, log.count - 1);
    return load_record(log, log.position, record) ? 0 : -1;
}

int add_scroll_rec(scroll_log& log, const std::uint8_t* record, scroll_change mode) {
    if (mode == scroll_rewrite) {
        if (log.position >= 0 && log.position < log.count)
            return store_record(log, log.position, record) ? 0 : -1;
        errno = ISERR_NO_CURRENT;
        return -1;
    }
    // `count` rises only once the record is stored. An append goes to the end wherever `position`
    // was, and becomes the current record.
    if (!store_record(log, log.count, record)) return -1;
    log.position = log.count++;
    return 0;
}

// --- logs of row identifiers

constexpr row_id deleted_row{};

// Places the object on a row without reading it.
static void return_to(object_info& object, const row_id& row) {
    // The caller is about to report why its search ended, and placing the object must not replace
    // that error.
    const scoped_value<int> kept_iserrno(iserrno);
    isrowid = row;
    set_rowid(object, 0, false);
}

int get_object_scroll(object_info& object, std::uint8_t* record, std::uint32_t options) {
    scroll_log& log = *object.scroll;
    const row_id before = object.rowid;
    const std::uint32_t lock = options & get_lock;
    int direction = options & get_next ? 1 : -1;
    bool found_gone = false, turned = false;
    for (;;) {
        row_id row;
        const int result = get_scroll_rec(log, row.data(), direction);
        if (result != 0) {
            // The rows ahead are gone: the nearest one behind takes their place.
            if (found_gone && !turned && !(object.o_flags & ob_all_keys)) {
                // Turns only once, or a log with nothing but deleted rows would send it back and
                // forth without end.
                turned = true;
                direction = -direction;
                continue;
            }
            if (found_gone && !rowid_is_null(before)) return_to(object, before);
            return result;
        }
        if (rowid_is_null(row)) {
            found_gone = true;
            continue;
        }
        isrowid = row;
        if (set_rowid(object, 0, true) == 0 && reread(object, lock, record) == 0) return 0;
        if (is_locked_error()) return -1;  // the row is there, only not to be had now
        // `position` is still at this row, so its own entry is zeroed and later passes skip it
        // without a lookup.
        add_scroll_rec(log, deleted_row.data(), scroll_rewrite);
        found_gone = true;
    }
}

static int read_row(object_info& object, const row_id& row) {
    isrowid = row;
    return set_rowid(object, 0, true) == 0 ? reread(object, 0) : -1;
}

int set_scroll_rowid(object_info& object, const row_id& row) {
    if (!(object.o_flags & ob_all_keys)) return read_row(object, row);
    if (!object.scroll) return io_fail(ISERR_NO_CURRENT);
    scroll_log& log = *object.scroll;
    // Starts beyond the end from which direction -1 crosses the whole log, which `reverse` swaps.
    log.position = log.reverse ? -1 : log.count;
    row_id logged;
    while (get_scroll_rec(log, logged.data(), -1) == 0)
        if (logged == row && read_row(object, row) == 0) return 0;
    // The row isn't in the log or can't be read from there: the log starts empty, and the row is
    // sought by its identifier alone.
    reset_scroll_log(&log, log.reverse);
    return_to(object, row);
    return reread(object, 0);
}

int sync_scroll_log(scroll_log& log, const row_id& row) {
    row_id logged;
    // Tries the current position first, then all from the end: with 3 records and position 1, it
    // looks at 1, 2, 1, 0.
    for (int position = std::min(log.position, log.count - 1), next = log.count - 1; position >= 0;
         position = next--) {
        if (!load_record(log, position, logged.data())) break;
        if (logged != row) continue;
        log.position = position;
        // The next append overwrites what lay behind the row.
        log.count = position + 1;
        return 0;
    }
    reset_scroll_log(&log, log.reverse);
    return -1;
}

int count_dflist(const table_view& table, std::uint32_t list) {
    std::vector<std::uint32_t> fields;
    for (const auto entry : table_list(table, list, fldlist_rec::fl_next)) {
        const std::uint32_t field = table.get(entry, fldlist_rec::fl_field);
        // A field named twice counts once: 4, 7, 4 gives 2.
        if (std::find(fields.begin(), fields.end(), field) == fields.end()) fields.push_back(field);
    }
    return static_cast<int>(fields.size());
}
