// Opens the log of this process and gets records into it.
//
// 1. A permanent log is shared; shared_log.h has its rules. A temporary one is a plain file of this process,
//    in which a record is written before its change is made, and counts only once the chain leads to it. It
//    has no name, so nobody else gets at it and none stays behind, and it serves one transaction after the
//    other.
// 2. The records of one transaction are chained, newest to oldest; `trans_def` names the newest.
// 3. Nobody waits for room while he holds the log or a data file. Only those who append to a plain file keep
//    others from appending meanwhile.
#include "dbaccess/log/log_writer.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <optional>
#include <random>
#include <thread>
#include <utility>

#include "dbaccess/dbaccess.h"
#include "dbaccess/log/control_file.h"
#include "dbaccess/log/shared_log.h"
#include "display/display.h"
#include "lib/descriptor.h"
#include "lib/file_rights.h"
#include "lib/file_writers.h"
#include "lib/lock_wait.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/text.h"

using clock_type = std::chrono::steady_clock;

std::unique_ptr<trans_def> _trans_def;
int trans_errno = 0;
std::int32_t trans_holder = 0;
std::chrono::milliseconds tr_full_disk_wait = std::chrono::seconds(60);

constexpr int open_retries = 20;

// The log and its transaction stay with the parent.
static void leave_parents_log() {
    if (!_trans_def) return;
    if (_trans_def->temporary && _trans_def->fd >= 0) close(_trans_def->fd);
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

void tr_fill_head(std::uint8_t* head, tr_rec_type type, std::size_t length) {
    const std::uint32_t pid = tr_own_pid();
    static const std::uint32_t uid = std::min<uid_t>(getuid(), tr_rec_head::no_user);
    std::memset(head, 0, tr_rec_head::size);
    put(head, tr_rec_head::length, static_cast<unsigned>(length));
    put(head, tr_rec_head::type, static_cast<std::uint16_t>(type));
    tr_put_writer(head, pid, uid);
    put(head, tr_rec_head::time, static_cast<std::uint32_t>(time(nullptr)));
}

// The value of a polynomial at a secret place, modulo a prime: fast, and enough as long as no mark is shown.
std::uint64_t tr_mark_of(const_bytes record) {
    __extension__ using product = unsigned __int128;
    constexpr int bits = 61;
    constexpr std::uint64_t prime = (std::uint64_t{1} << bits) - 1;
    static const std::uint64_t place = [] {
        std::random_device random;
        return (std::uint64_t{random()} << 32 | random()) % prime;
    }();
    std::uint64_t mark = 0;
    for (const_bytes rest = record; !rest.empty();) {
        std::uint64_t word = 0;
        const std::size_t length = std::min(rest.size(), sizeof word - 1);  // below the prime
        std::memcpy(&word, rest.data(), length);
        const product value = product{mark} * place + word;
        mark = static_cast<std::uint64_t>(value & prime) + static_cast<std::uint64_t>(value >> bits);
        if (mark >= prime) mark -= prime;
        rest = rest.subspan(length);
    }
    return mark;
}

// --- one try

// Somebody may have emptied the log, as for a backup: what follows names this process's files by their
// handles.
int tr_turn::tell_files() {
    if (!log.shared->has_lost_start()) return 0;
    for (const auto& [key, file] : log.files) {
        tr_records records;
        records.add_open(key.first, file.path, file.type);
        records.note_zeros();
        if (const int error = log.shared->append(records.bytes)) return error;
    }
    log.shared->note_start();
    return 0;
}

int tr_turn::take() {
    if (log.temporary) return 0;
    int error = log.shared->own();
    held = error == 0;
    if (held) error = tell_files();
    if (error != 0) release();
    return error;
}

void tr_turn::release() {
    if (held) log.shared->disown();
    held = false;
}

// Finds the records their place, with room. A temporary log has them then.
int tr_turn::place(tr_records& records) {
    if (records.chained) {
        std::uint8_t* head = &records.bytes[records.last];
        tr_put_offset(head, log.last_offset);
        put(head, tr_rec_head::previous_length, log.last_length);
    }
    if (!log.temporary) {
        records.note_zeros();
        const int error = log.shared->make_room(records.bytes.size());
        offset = log.shared->end();
        return error;
    }
    offset = log.temporary_size;
    mapped_file file;
    file.descriptor = log.fd;
    return storage_write(file, offset, records.bytes);
}

void tr_turn::advance(const tr_records& records) {
    if (log.temporary) log.temporary_size = offset + records.bytes.size();
    if (!records.chained) return;
    if (!log.temporary) log.marks.push_back(tr_mark_of(const_bytes(records.bytes).subspan(records.last)));
    log.last_offset = offset + records.last;
    log.last_length = static_cast<std::int16_t>(records.bytes.size() - records.last);
}

int tr_turn::write(tr_records& records) {
    int error = place(records);
    if (error == 0 && held) error = log.shared->append(records.bytes);
    if (error == 0) advance(records);
    return error;
}

int tr_turn::write_end(tr_records& records) {
    records.note_zeros();
    return log.shared->append_end(records.bytes);
}

int tr_turn::stage(tr_records& records, const log_evidence& evidence) {
    const int error = place(records);
    return error == 0 && held ? log.shared->stage(records.bytes, evidence) : error;
}

void tr_turn::confirm(const tr_records& records) {
    if (held) log.shared->confirm();
    advance(records);
    release();
}

// What can't be judged now stays staged for the next owner.
void tr_turn::withdraw(const tr_records& records, const log_evidence& evidence) {
    if (held && evidence.file >= 0)
        log.shared->judge(records.bytes, evidence);
    else if (held)
        log.shared->withdraw();
    release();
}

// --- more tries

bool tr_free_descriptor(int error) {
    if (error != EMFILE && error != ENFILE) return false;
    if (vclose() == 0) close_a_file();
    return true;
}

bool tr_patience::try_again(int error) {
    // A transaction that is given up closes files and reports: each of these would wait once more.
    static std::optional<clock_type::time_point> gave_up;
    if (error == EINTR) return true;
    if (error != EBUSY && error != ENOSPC && error != EDQUOT)
        return other_tries++ < open_retries && tr_free_descriptor(error);
    const auto now = clock_type::now();
    if (gave_up && now < *gave_up + tr_full_disk_wait) return false;
    if (deadline == clock_type::time_point{}) deadline = now + tr_full_disk_wait;
    if (now >= deadline || program_is_ending()) {
        gave_up = now;
        return false;
    }
    if (error != EBUSY)  // has taken its time
        std::this_thread::sleep_for(std::min<clock_type::duration>(deadline - now, std::chrono::seconds(1)));
    return true;
}

static void note_refusal(int reason) {
    trans_errno = reason;
    trans_holder = reason == EBUSY && _trans_def && _trans_def->shared ? _trans_def->shared->who_held() : 0;
}

int tr_refused(int reason) {
    note_refusal(reason);
    return io_fail(tr_cannot_write);
}

int wr_tr_head(tr_records& records, tr_writing what) {
    if (!_trans_def) return io_fail(tr_no_transaction);
    if (records.too_long) return io_fail(tr_record_too_long);
    // An end is worth a second try whatever the reason: without it, all the transaction's work is lost.
    bool spare_try = what == tr_writing::end;
    for (tr_patience patience;;) {
        if (_trans_def->fd < 0 && tr_log_open() != 0) return -1;
        tr_turn turn(*_trans_def);
        int error = turn.take();
        if (error == 0) error = what == tr_writing::end ? turn.write_end(records) : turn.write(records);
        turn.release();
        if (error == 0) return 0;
        if (!patience.try_again(error) && !std::exchange(spare_try, false)) return tr_refused(error);
    }
}

// --- the file

// Whoever names a log in which others don't want his files gets them there: recovery would trust that log
// with what is closed to him. So his word counts only for a log that he could write himself. The control file
// may be another one by now, but in the same place and with the same rights. None when it can't be told.
static std::optional<file_writers> writers_of(const log_namer& namer, bool with_those_above = false) {
    constexpr int tries = 5;  // somebody may exchange it at this moment
    const std::string place = directory_of(namer.path);
    for (int i = 0; i < tries; ++i) {
        struct stat file, folder;
        if (stat(namer.path.c_str(), &file) != 0 || stat(place.c_str(), &folder) != 0) continue;
        if (!has_rights_of(file, namer.file) || !has_rights_of(folder, namer.folder) ||
            !is_same_file(folder, namer.folder))
            break;
        file_writers writers(with_those_above ? file_writers::ever : file_writers::now);
        if (with_those_above ? writers.add_file_and_all_above(namer.path)
                             : writers.add_file_and_folder(namer.path))
            return writers;
    }
    return std::nullopt;
}

bool tr_may_be_named_by(const log_namer& namer) {
    if (check_spare_descriptors() != 0) vclose();
    const auto writers = writers_of(namer);
    return writers && writers->may_all_write(_trans_def->fd);
}

// An empty file elsewhere looks like a new log, also one in which lines have a meaning. And a control file
// below a folder that others may write can be theirs, though `chown -R` has made it the user's.
static bool lies_beside_settings(const std::string& log, const log_namer& namer) {
    std::error_code error;
    const auto folder_of = [&](const std::string& path) {
        return std::filesystem::canonical(path, error).parent_path();
    };
    return folder_of(log) == folder_of(namer.path);
}

static int open_once(trans_def& log) {
    if (log.temporary) {
        log.fd = open(path_of_log(log).c_str(), O_RDWR | O_CLOEXEC | O_CREAT | O_EXCL, 0600);
        if (log.fd < 0) return errno;
        unlink(path_of_log(log).c_str());
        return 0;
    }
    const bool is_named = !log.namer.path.empty();
    if (const int error = is_named ? check_spare_descriptors() : 0) return error;
    const bool may_be_no_log = is_named && was_never_a_log(path_of_log(log));
    if (may_be_no_log && lies_hidden(path_of_log(log))) return EPERM;
    const bool needs_all_above = may_be_no_log && !lies_beside_settings(path_of_log(log), log.namer);
    const auto namers = is_named ? writers_of(log.namer, needs_all_above) : std::nullopt;
    if (is_named && !namers) return EPERM;
    if (!log.shared) log.shared = std::make_shared<shared_log>();
    const int error = log.shared->open(path_of_log(log), namers ? &*namers : nullptr);
    log.fd = log.shared->descriptor();
    return error;
}

int tr_tell_other_log(trans_def& other, tr_records& records) {
    int error = open_once(other);
    if (error == 0) {
        tr_turn turn(other);
        error = turn.take();
        if (error == 0) error = turn.write(records);
    }
    if (other.shared) other.shared->close();
    return error;
}

int tr_log_open() {
    if (!_trans_def || _trans_def->fd >= 0 || tr_is_open()) {
        trans_errno = 0;
        return io_fail(tr_cannot_open);
    }
    trans_def& log = *_trans_def;
    tr_own_pid();  // from now on a fork must be noticed
    tr_patience patience;
    for (int tries = 0; log.fd < 0;) {  // closing a file in its favour may have opened it meanwhile
        const int error = open_once(log);
        if (error == 0) break;
        note_refusal(error);
        const bool again = error == EEXIST && log.temporary
                               ? tries++ < open_retries && get_tmp_name(log.path) == 0
                               : error != EBUSY && patience.try_again(error);
        if (!again) return io_fail(tr_cannot_open);
    }
    return 0;
}

int tr_log_close() {
    if (!_trans_def || _trans_def->fd < 0) return 0;
    if (_trans_def->temporary)
        close(_trans_def->fd);
    else
        _trans_def->shared->close();
    _trans_def->fd = -1;
    return 0;
}

void tr_end_temporary() {
    constexpr std::uint64_t most_kept = 0x100000;
    if (_trans_def->temporary_size > most_kept) tr_log_close();
}

bool tr_close_unused() {
    return _trans_def && _trans_def->temporary && _trans_def->fd >= 0 && !tr_is_open() && tr_log_close() == 0;
}

int tr_begin() {
    if (!_trans_def) {
        std::string path;
        for (int tries = 0; get_tmp_name(path) != 0; ++tries) {
            const int error = errno;
            if (tries == open_retries || !tr_free_descriptor(error)) return io_fail(error);
        }
        _trans_def = new_trans_def(path);
        _trans_def->temporary = true;
    }
    if (tr_is_open()) {
        iserrno = tr_in_progress;
        return tr_abort();
    }
    tr_half_undone = _trans_def->has_spared = false;
    _trans_def->last_offset = _trans_def->temporary_size = 0;
    _trans_def->marks.clear();
    tr_records records;
    records.add(tr_rec_type::begin, tr_rec_head::size);
    records.chained = true;
    return wr_tr_head(records) == 0 ? 0 : tr_abort();
}

int tr_commit() {
    if (!tr_is_open()) return io_fail(tr_no_transaction);
    tr_records records;
    records.add(tr_rec_type::commit, tr_rec_head::size);
    if (_trans_def->temporary)
        tr_end_temporary();
    else if (wr_tr_head(records, tr_writing::end) != 0)
        return tr_abort();
    _trans_def->last_length = 0;
    return 0;
}

int tr_abort() {
    if (!_trans_def) return -1;
    const int error = iserrno, reason = trans_errno;
    const std::int32_t holder = trans_holder;
    if (!_trans_def->rolling_back) tr_rollback();
    _trans_def->rolling_back = false;
    _trans_def->last_length = 0;
    _trans_def->moved.clear();
    tr_log_close();
    if (error != 0) {
        iserrno = error;
        trans_errno = reason;
        trans_holder = holder;
    }
    return -1;
}
