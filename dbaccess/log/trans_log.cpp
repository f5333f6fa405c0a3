// Appends records to the transaction log and opens and ends transactions.
//
// 1. A record is written by one call, in append mode, so that records of several processes never mix. What
//    a full disk cuts off is taken back before anything else is written.
// 2. The records of one transaction are chained, newest to oldest; `trans_def` names the newest.
// 3. A change whose record cannot be written is refused, and its whole transaction undone: what the log
//    does not have, the files do not keep.
#include "dbaccess/log/trans_log.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <ctime>

#include "dbaccess/drivers/drivers.h"
#include "dbaccess/log/rollback.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"

std::unique_ptr<trans_def> _trans_def;
int trans_errno = 0;

static constexpr int open_retries = 20;

// The record being built. Only the writers below use it, and a rollback writes its own record through it too.
static std::array<std::uint8_t, tr_max_record> record;

static int abort_with(int error) {
    iserrno = error;
    return tr_abort();
}

// Takes back the part of a record that fitted on the disk. False when another process has appended behind it.
static bool cut_back(int fd, std::int64_t bytes) {
    const off_t end = lseek(fd, 0, SEEK_CUR);
    struct stat status;
    return end >= bytes && fstat(fd, &status) == 0 && status.st_size == end &&
           ftruncate(fd, end - bytes) == 0;
}

static int append(int fd, int length, int waits) {
    while (true) {
        const ssize_t done = write(fd, record.data(), length);
        if (done == length) return 0;
        if (done < 0 && errno == EINTR) continue;
        if (done >= 0) errno = cut_back(fd, done) ? ENOSPC : EIO;
        trans_errno = errno;
        if (errno != ENOSPC || waits-- == 0) return io_fail(121);
        sleep(1);
    }
}

// The log and its transaction stay with the parent: two processes with one file position could not tell
// where their records went.
static void leave_parents_log() {
    if (!_trans_def) return;
    if (_trans_def->fd >= 0) close(_trans_def->fd);
    _trans_def->fd = -1;
    _trans_def->last_length = 0;
    if (_trans_def->temporary) _trans_def.reset();
}

// Asked once for each process: the system would take longer to answer than a record to be filled in.
static std::uint32_t own_pid = 0;

std::uint32_t tr_own_pid() {
    static const int watched = pthread_atfork(nullptr, nullptr, [] {
        own_pid = 0;
        leave_parents_log();
    });
    if (own_pid == 0 || watched != 0) own_pid = static_cast<std::uint32_t>(getpid());
    return own_pid;
}

static void fill_head(tr_rec_type type, int length, std::uint64_t previous, int previous_length) {
    const std::uint32_t pid = tr_own_pid();
    static const std::uint32_t uid = getuid();
    std::uint8_t* head = record.data();
    std::memset(head, 0, tr_rec_head::size);
    put(head, tr_rec_head::length, length);
    put(head, tr_rec_head::type, static_cast<std::uint16_t>(type));
    put(head, tr_rec_head::pid, pid & 0xFFFF);
    put(head, tr_rec_head::pid_high, pid >> 16);
    put(head, tr_rec_head::uid, uid & 0xFFFF);
    put(head, tr_rec_head::time, static_cast<std::uint32_t>(time(nullptr)));
    tr_put_offset(head, previous);
    put(head, tr_rec_head::previous_length, previous_length);
}

// A transaction that has no end in the log would spoil it for every reader once the next one begins.
static int pay_owed(trans_def& log, int waits) {
    if (log.owed_length == 0) return 0;
    fill_head(tr_rec_type::roll_back, tr_rec_head::size, log.owed_offset, log.owed_length);
    if (append(log.fd, tr_rec_head::size, waits) != 0) return -1;
    log.owed_length = 0;
    return 0;
}

int wr_tr_head(tr_rec_type type, int length, bool chain, int waits) {
    if (!_trans_def) return io_fail(122);
    trans_def& log = *_trans_def;
    if (log.fd < 0 && tr_log_open() != 0) return -1;
    if (pay_owed(log, waits) != 0) return -1;
    fill_head(type, length, chain ? log.last_offset : 0, chain ? log.last_length : 0);
    if (append(log.fd, length, waits) != 0) return -1;
    if (!chain) return 0;
    const off_t end = lseek(log.fd, 0, SEEK_CUR);
    if (end < 0) return io_fail(errno);
    log.last_offset = end - length;
    log.last_length = static_cast<std::int16_t>(length);
    return 0;
}

// Writes a record that belongs to no change of data.
static int write_record(tr_rec_type type, int length, bool chain = false) {
    return wr_tr_head(type, length, chain) == 0 ? 0 : tr_abort();
}

static int put_path(int at, std::string_view path) {
    const int room = tr_max_record - at - 1;
    if (static_cast<int>(path.size()) > room) return -1;
    std::memcpy(record.data() + at, path.data(), path.size());
    record[at + path.size()] = 0;
    return at + static_cast<int>(path.size()) + 1;
}

static int write_path(tr_rec_type type, int at, std::string_view path) {
    const int length = put_path(at, path);
    return length < 0 ? abort_with(132) : write_record(type, length);
}

int tr_put_keyparts(std::uint8_t* to, const is_key_desc& key) {
    int sum = 0;
    for (int i = 0; i < key.parts; ++i, to += tr_part::size) {
        put(to, tr_part::start, key.part[i].start);
        put(to, tr_part::length, key.part[i].length);
        put(to, tr_part::type, key.part[i].type);
        sum += key.part[i].length;
    }
    return sum;
}

int tr_fopen(int handle, std::string_view path, char file_type) {
    if (!tr_permanent()) return 0;
    put(record.data(), tr_file_record::handle, handle);
    const auto type = file_type == 'I'                       ? tr_rec_type::open
                      : file_type == 'S' || file_type == 'D' ? tr_rec_type::open_fixed
                                                             : tr_rec_type::open_text;
    return write_path(type, tr_file_record::path, path);
}

int tr_fclose(int handle, char file_type) {
    if (!tr_permanent() && !tr_is_open()) return 0;
    put(record.data(), tr_file_record::handle, handle);
    return write_record(file_type == 'I' ? tr_rec_type::close : tr_rec_type::close_text, tr_file_record::path,
                        tr_is_open());
}

int tr_build(int handle, int mode, int record_length, const is_key_desc& primary, std::string_view path) {
    if (!tr_permanent()) return 0;
    std::uint8_t* to = record.data();
    put(to, tr_build_record::mode, mode);
    put(to, tr_build_record::record_length, record_length);
    put(to, tr_build_record::key_flags, primary.flags);
    put(to, tr_build_record::parts, primary.parts);
    put(to, tr_build_record::key_length, tr_put_keyparts(to + tr_build_record::part, primary));
    const int at = tr_build_record::part + tr_part::size * primary.parts;
    return write_path(tr_rec_type::build, at, path) == 0 ? tr_fopen(handle, path, 'I') : -1;
}

int tr_tbuild(int /*handle*/, std::string_view path) {
    return tr_permanent() ? write_path(tr_rec_type::build_text, tr_path_record::path, path) : 0;
}

static int write_index(tr_rec_type type, int handle, const is_key_desc& key) {
    if (!tr_permanent()) return 0;
    std::uint8_t* to = record.data();
    put(to, tr_index_record::handle, handle);
    put(to, tr_index_record::key_flags, key.flags);
    put(to, tr_index_record::parts, key.parts);
    put(to, tr_index_record::key_length, tr_put_keyparts(to + tr_index_record::part, key));
    return write_record(type, tr_index_record::part + tr_part::size * key.parts);
}

int tr_cindex(int handle, const is_key_desc& key) {
    return write_index(tr_rec_type::add_index, handle, key);
}

int tr_dindex(int handle, const is_key_desc& key) {
    return write_index(tr_rec_type::drop_index, handle, key);
}

int tr_erase(std::string_view path) {
    return tr_permanent() ? write_path(tr_rec_type::erase, tr_path_record::path, path) : 0;
}

int tr_terase(std::string_view path) {
    return tr_permanent() ? write_path(tr_rec_type::erase_text, tr_path_record::path, path) : 0;
}

// Appends images behind what stands in the record already; -1 when they don't fit.
static int put_images(int at, const_bytes first, const_bytes second = {}) {
    const std::size_t length = at + first.size() + second.size();
    if (length > record.size()) return io_fail(132);
    std::copy(first.begin(), first.end(), record.begin() + at);
    std::copy(second.begin(), second.end(), record.begin() + at + first.size());
    return static_cast<int>(length);
}

// Writes the record of a change. The file is held meanwhile, so nothing is waited for here.
static int write_change(tr_rec_type type, int length, bool chain) {
    return length < 0 ? -1 : wr_tr_head(type, length, chain, 0);
}

int tr_insert(int handle, std::int32_t number, const_bytes image, bool in_trans) {
    put(record.data(), tr_image_record::handle, handle);
    put(record.data(), tr_image_record::number, static_cast<std::uint32_t>(number));
    const int length = put_images(tr_image_record::image, tr_permanent() ? image : const_bytes{});
    return write_change(tr_rec_type::insert, length, in_trans);
}

int tr_delete(int handle, std::int32_t number, const_bytes before, bool in_trans) {
    put(record.data(), tr_image_record::handle, handle);
    put(record.data(), tr_image_record::number, static_cast<std::uint32_t>(number));
    const int length = put_images(tr_image_record::image, in_trans ? before : const_bytes{});
    return write_change(tr_rec_type::remove, length, in_trans);
}

int tr_update(int handle, std::int32_t number, const_bytes before, const_bytes after, bool in_trans) {
    put(record.data(), tr_update_record::handle, handle);
    put(record.data(), tr_update_record::number, static_cast<std::uint32_t>(number));
    put(record.data(), tr_update_record::image_length, static_cast<unsigned>(after.size()));
    const bool alone = tr_permanent() && !tr_is_open();
    const int length =
        alone ? put_images(tr_update_record::image, after)
              : put_images(tr_update_record::image, before, tr_permanent() ? after : const_bytes{});
    return write_change(alone ? tr_rec_type::update_alone : tr_rec_type::update, length, in_trans);
}

static int write_data(tr_rec_type type, int handle, std::int64_t position, const_bytes data) {
    if (!tr_permanent()) return 0;
    put(record.data(), tr_image_record::handle, handle);
    put(record.data(), tr_image_record::number, static_cast<std::uint32_t>(position));
    const int length = put_images(tr_image_record::image, data);
    return length < 0 ? -1 : write_record(type, length);
}

int tr_tinsert(int handle, std::int64_t position, const_bytes data) {
    return write_data(tr_rec_type::insert_text, handle, position, data);
}

int tr_tupdate(int handle, std::int64_t position, const_bytes data) {
    return write_data(tr_rec_type::update_text, handle, position, data);
}

int tr_maprecno(int handle, std::int32_t old_number, std::int32_t new_number) {
    if (!tr_permanent()) return 0;
    std::memset(record.data() + tr_rec_head::size, 0, tr_map_record::size - tr_rec_head::size);
    put(record.data(), tr_map_record::handle, handle);
    put(record.data(), tr_map_record::old_number, static_cast<std::uint32_t>(old_number));
    put(record.data(), tr_map_record::new_number, static_cast<std::uint32_t>(new_number));
    return write_record(tr_rec_type::map_number, tr_map_record::size);
}

// Makes room when descriptors were missing, so that another try is worth it.
static bool free_descriptor() {
    if (errno != EMFILE && errno != ENFILE) return false;
    const auto unwritten = record;  // closing a file may be logged itself
    if (vclose() == 0) close_a_file();
    record = unwritten;
    return true;
}

int tr_begin() {
    if (!_trans_def) {
        std::string path;
        for (int tries = 0; get_tmp_name(path) != 0; ++tries)
            if (tries == open_retries || !free_descriptor()) return abort_with(errno);
        _trans_def = new_trans_def(path);
        _trans_def->temporary = true;
    }
    if (tr_is_open()) return abort_with(10006);
    _trans_def->last_offset = 0;
    return write_record(tr_rec_type::begin, tr_rec_head::size, true);
}

int tr_commit() {
    if (!tr_is_open()) return io_fail(122);
    if (_trans_def->temporary)
        tr_log_close();
    else if (write_record(tr_rec_type::commit, tr_rec_head::size) != 0)
        return -1;
    _trans_def->last_length = 0;
    return 0;
}

int tr_abort() {
    if (!_trans_def) return -1;
    const int error = iserrno;
    if (!_trans_def->rolling_back) tr_rollback();
    _trans_def->rolling_back = false;
    _trans_def->last_length = 0;
    _trans_def->moved.clear();
    tr_log_close();
    if (error != 0) iserrno = error;
    return -1;
}

static bool can_retry_open(trans_def& log) {
    if (errno == EEXIST && log.temporary) return get_tmp_name(log.path) == 0;
    return errno == EINTR || free_descriptor();
}

// The program may have gone to another directory since the definition was made.
static std::string full_path(const trans_def& log) {
    return log.path.starts_with('/') ? log.path : log.directory + '/' + log.path;
}

int tr_log_open() {
    if (!_trans_def || _trans_def->fd >= 0 || tr_is_open()) {
        trans_errno = 0;
        return io_fail(120);
    }
    trans_def& log = *_trans_def;
    const int flags = O_RDWR | O_APPEND | O_CLOEXEC | (log.temporary ? O_CREAT | O_EXCL : 0);
    for (int tries = 0; tries <= open_retries; ++tries) {
        log.fd = open(full_path(log).c_str(), flags, 0600);
        if (log.fd >= 0) return 0;
        trans_errno = errno;
        if (!can_retry_open(log)) break;
        if (log.fd >= 0) return 0;  // opened meanwhile
    }
    return io_fail(120);
}

int tr_log_close() {
    if (!_trans_def) return 0;
    if (_trans_def->fd >= 0) {
        close(_trans_def->fd);
        if (_trans_def->temporary) unlink(full_path(*_trans_def).c_str());
    }
    _trans_def->fd = -1;
    return 0;
}
