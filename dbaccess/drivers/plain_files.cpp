/*
 * Opens, creates, erases and locks plain files on behalf of the drivers, and runs their calls in a
 * frame that sets `iserrno`. For logged files, the path of an opened one is kept under its handle,
 * since both the log and the lock on the file's end need a name where callers have only a
 * descriptor. A change to a file runs as a callback inside with_locked_end: lock_end takes the
 * append lock, through a gate file if readers hold on too long, then the change runs, and lock and
 * gate are given up. Creating and erasing logged files go the same way through replace_alone.
 */
#include "dbaccess/drivers/plain_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <string>
#include <vector>

#include "dbaccess/drivers/line_streams.h"
#include "dbaccess/drivers/read_ahead.h"
#include "dbaccess/isam/isam.h"
#include "dbaccess/isam/storage.h"
#include "dbaccess/lock_waits.h"
#include "dbaccess/remote/server_link.h"
#include "display/process/notifications.h"
#include "lib/access_grants.h"
#include "lib/descriptor.h"
#include "lib/file_locks.h"
#include "lib/file_rights.h"
#include "lib/held_file.h"
#include "lib/open_to_others.h"
#include "lib/rightful_names.h"
#include "lib/site/paths.h"

bool io_refuses_devices = false;

static std::vector<std::string> full_paths;  // of logged files, by handle; see tr_plain_file

// Expects an open handle, since the number is used as an index. An entry outlives its file and is
// replaced when a later logged file gets the same number.
static void keep_full_path(int handle, const std::string& path) {
    full_paths.resize(std::max(full_paths.size(), static_cast<std::size_t>(handle) + 1));
    full_paths[handle] = path;
}

static bool is_open_for_reading_only(int handle) {
    const int flags = fcntl(handle, F_GETFL);
    return flags >= 0 && (flags & O_ACCMODE) == O_RDONLY;
}

// A remote call normally ends with the server's answer; only close_all goes on, to close what is
// open here as well. Both error variables are cleared first, so that an `iserrno` set by `local`
// itself is kept and `errno` fills in only where it set none.
int plain_file_call(char letter, const io_call& call, int (*local)(const io_call&)) {
    if (letter != 0 && io_is_remote(call)) {
        const int result = io_net(letter, call);
        if (call.op != io_op::close_all) return result;
    }
    no_io_sig();
    iserrno = errno = 0;
    const int result = local(call);
    if (result < 0 && iserrno == 0) iserrno = errno;
    // The system answers EBADF to a write on a descriptor opened for reading. As the descriptor
    // proves to be open, the caller hears of missing rights instead of a bad handle.
    if (result < 0 && iserrno == EBADF && is_open_for_reading_only(call.handle)) iserrno = EACCES;
    safe();
    return result;
}

static bool is_stored(const struct stat& status) {
    return S_ISREG(status.st_mode) || S_ISDIR(status.st_mode);
}

// Opening a pipe must not wait either. The null device keeps nobody waiting.
static int open_no_device(const std::string& path, int flags) {
    // The check comes after opening, on the descriptor, so that the name can't lead to something
    // else in between. O_NOCTTY keeps a terminal from becoming the program's controlling one.
    const int handle = open_rightly_named(path, flags | O_NONBLOCK | O_NOCTTY);
    struct stat status, null;
    if (handle < 0 || fstat(handle, &status) != 0 || is_stored(status)) return handle;
    if (S_ISCHR(status.st_mode) && stat("/dev/null", &null) == 0 && status.st_rdev == null.st_rdev)
        return handle;
    close(handle);
    errno = EACCES;
    return -1;
}

static int open_plainly(const std::string& path, int flags) {
    return io_refuses_devices ? open_no_device(path, flags) : open_rightly_named(path, flags);
}

// A file that was there may be a colleague's, or open to him: then another one takes its place. But only a
// program that asks for a private one gets it where the old one is protected from the user.
static int create_privately(const std::string& path, int flags, bool is_asked_for) {
    // With O_EXCL an existing file must make the call fail, so nothing old is looked at. Otherwise
    // the old file is opened without O_CREAT and O_TRUNC, to judge it before its contents are
    // touched.
    if (!(flags & O_EXCL)) {
        file_descriptor old(open_plainly(path, flags & ~(O_CREAT | O_TRUNC)));
        struct stat status;
        if (!old && errno != ENOENT && !(is_asked_for && lacks_rights(errno))) return -1;
        if (old && fstat(old.get(), &status) != 0) return -1;
        const bool is_private = old && status.st_uid == geteuid() && (status.st_mode & 077) == 0;
        // Pipes and devices are handed out as they are: they are neither emptied nor replaced. A
        // regular file is reused only if it is the user's own and has no rights for group or
        // others, as 0600 has; one with 0640 is unlinked and made anew.
        if (old && !S_ISREG(status.st_mode)) return old.release();
        if (is_private) return ftruncate(old.get(), 0) == 0 ? old.release() : -1;
        if (unlink_rightly_named(path) != 0 && errno != ENOENT) return -1;
    }
    // O_EXCL makes this fail if somebody has put a file under the name since the old one went.
    return open_rightly_named(path, flags | O_EXCL, 0600);
}

// One of the user's own that is open to them can have been another file, until they gave it this name.
bool is_others_choice(int file) {
    // Where the rights can't be read, the answer is no.
    file_rights status;
    return read_rights(file, status) && S_ISREG(status.st_mode) &&
           (is_colleague(status.st_uid) ||
            ((may_let_others(status, S_IWOTH) || may_let_others(status, S_IROTH)) &&
             !is_in_users_place(system_name(file))));
}

// Also for a user who shares nothing, but where only he can have put a file there.
static bool is_made_privately(const io_call& call) {
    return (call.mode & mode_private) ||
           (!(mode_of_new_file() & S_IRGRP) && !is_in_users_place(std::string(call.path)));
}

int plain_file_open(const io_call& call, int flags) {
    if (call.mode & mode_create) flags |= O_CREAT | (call.mode & mode_keep ? O_EXCL : O_TRUNC);
    flags |= call.mode & mode_read_only ? O_RDONLY : O_RDWR;
    const std::string path(call.path);
    if (flags & O_CREAT && is_made_privately(call))
        return create_privately(path, flags, (call.mode & mode_private) != 0);
    file_descriptor file(open_plainly(path, flags));
    // Creating a private file has already branched off above, so this concerns only existing files
    // opened as private. The test uses the open descriptor, which can no longer be exchanged.
    if (!(call.mode & mode_private) || !file || !is_others_choice(file.get())) return file.release();
    file.close();
    errno = EACCES;
    return -1;
}

int plain_file_exists(const io_call& call) {
    return access(std::string(call.path).c_str(), F_OK);
}

int plain_file_erase(const io_call& call) {
    return unlink_rightly_named(std::string(call.path));
}

// With an error code the library doesn't throw: a failure, such as a lost working directory, gives
// an empty path.
std::string full_path(std::string_view path) {
    std::error_code error;
    return std::filesystem::absolute(path, error);
}

// Works on the text alone, without following symbolic links: /data/./a/../b becomes /data/b even
// if a is a link.
std::string path_without_dots(std::string_view path) {
    return std::filesystem::path(full_path(path)).lexically_normal();
}

// In the place of a file of lines, a colleague's pipe would keep the program waiting for as long as he likes.
static int open_line_pipe(std::string_view path) {
    file_descriptor pipe(open_pipe_path(path));
    if (!pipe || !is_strangers_pipe(pipe.get())) return pipe.release();
    errno = EACCES;
    return -1;
}

static int replace_alone(std::string_view name, const std::string& path, const std::function<int()>& replace);

int logged_file_open(const io_call& call, int flags) {
    struct stat status;
    const bool is_device = stat(std::string(call.path).c_str(), &status) == 0 && !is_stored(status);
    const bool is_line_pipe = is_device && S_ISFIFO(status.st_mode) && (flags & O_APPEND) &&
                              !(call.mode & mode_read_only) && !io_refuses_devices;
    const std::string path = is_device ? "" : full_path(call.path);
    if (call.mode & mode_create) expire_read_ahead();
    int handle = -1;
    // The handle is stored outside as well as returned, because the steps wrapped around a
    // creation have results of their own. If one of them fails after the file was opened, the
    // handle is still known and gets closed below.
    const auto open = [&] {
        if (is_line_pipe) return handle = open_line_pipe(call.path);
        handle = plain_file_open(call, flags);
        if (handle >= 0 || call.mode & mode_create || !lacks_rights(errno)) return handle;
        io_call reading = call;  // programs seldom say that they won't write
        reading.mode |= mode_read_only;
        return handle = plain_file_open(reading, flags);
    };
    const auto create = [&] {
        const mode_t mode = is_made_privately(call) ? 0600 : mode_of_replaced(std::string(call.path));
        return tr_tbuild(call.path, mode, {.full_path = path}, open);
    };
    if ((call.mode & mode_create ? replace_alone(call.path, path, create) : open()) < 0) {
        if (handle >= 0) close(handle);
        return -1;
    }
    // Done for devices too, with their empty path: it overwrites what an earlier file with this
    // number may have left.
    keep_full_path(handle, path);
    return handle;
}

int logged_file_erase(const io_call& call) {
    // lstat looks at the name itself, so a symbolic link that leads nowhere can still be erased,
    // while a missing name fails before anything is logged.
    struct stat status;
    if (lstat(std::string(call.path).c_str(), &status) != 0) return -1;
    expire_read_ahead();
    const std::string path = full_path(call.path);
    return replace_alone(call.path, path, [&] {
        return tr_terase(call.path, {.full_path = path}, [&] { return plain_file_erase(call); });
    });
}

// The path is passed as a view into the table, so it must be used before another file is entered
// there, which may move the strings.
tr_plain_file logged_file(const io_call& call) {
    const bool known = static_cast<std::size_t>(call.handle) < full_paths.size();
    return {call.handle, known ? std::string_view(full_paths[call.handle]) : ""};
}

int plain_file_temp_name(const io_call& call, char kind) {
    return get_tmp_name(call.answer->text, kind);
}

bool was_removed(int fd) {
    struct stat status, output;
    return fstat(fd, &status) == 0 && S_ISREG(status.st_mode) && status.st_nlink == 0 &&
           !(fstat(STDOUT_FILENO, &output) == 0 && is_same_file(output, status));  // which may have no name
}

// The name is checked once the lock is held: the previous holder unlinks the gate on leaving, and
// a lock on that nameless file would keep nobody out. On failure `gate` is left as it was.
bool enter_gate(int handle, const std::string& path, control_byte byte, mapped_file& gate) {
    mapped_file guarded;
    guarded.descriptor = handle;
    shared_control control;
    control.file.path = path;
    const bool is_in = control_open_gate(control, guarded) == 0 &&
                       lock_byte(control.gate, byte, byte_mode::alone) &&
                       storage_has_name(control.gate, control.gate.path);
    if (is_in)
        gate = control.gate;
    else
        storage_close(control.gate);
    return is_in;
}

// Unlinks before closing, while the lock on the gate is still held. For a gate that was never
// entered the descriptor test skips the removal.
void leave_gate(mapped_file& gate) {
    if (gate.descriptor >= 0 && storage_has_name(gate, gate.path)) unlink_rightly_named(gate.path);
    storage_close(gate);
}

// The process that holds the lock, or 0 if it is free or can't be asked about. The system reports
// -1 for locks that belong to no single process, which also becomes 0.
static std::int32_t holder_of_end(int fd) {
    struct flock range = file_lock(F_WRLCK, append_lock, 1);
    return fcntl(fd, F_GETLK, &range) == 0 && range.l_type != F_UNLCK ? std::max(range.l_pid, 0) : 0;
}

// The gate is tried when readers stay longer than they need to wait for a line. Then the user is told, too.
static bool lock_end(int fd, mapped_file& gate) {
    constexpr int tries_without = 30;
    const auto lock = [&](io_locking mode) {
        return io_lock(fd, append_lock, 1, SEEK_SET, mode, std::chrono::milliseconds(0)) == 0;
    };
    if (lock(io_locking::try_once)) return true;
    const std::string path = static_cast<std::size_t>(fd) < full_paths.size() ? full_paths[fd] : "";
    int tries = 0;
    // One attempt for wait_for_lock: 0 when the lock is held, otherwise -1 with the reason in
    // `errno`. The first 29 refusals just return; from the 30th on, a file with a known path is
    // also tried through the gate.
    const auto take = [&] {
        if (lock(io_locking::try_once)) return 0;
        if (errno != EAGAIN || ++tries < tries_without || path.empty()) return -1;
        if (tries == tries_without) show_file_wait(path, holder_of_end(fd));
        if (!lock(io_locking::wait_shared)) {
            if (errno == EINTR) errno = EAGAIN;  // the outer wait knows how long an ending program tries
            return -1;
        }
        // The shared lock gets along with lingering readers but keeps out whoever wants the byte
        // alone; the gate decides between writers who hold it shared. Without the gate it must be
        // given back, or two such writers would block each other.
        if (enter_gate(fd, path, control_byte::setup, gate)) return 0;
        lock(io_locking::unlock);
        errno = EAGAIN;
        return -1;
    };
    // Whoever has the lock may be waiting for room in the log.
    const bool is_taken = wait_for_lock(take, tr_full_disk_wait + lock_patience);
    // Asking for the holder and ending the notice may change `errno`, which the caller needs to
    // tell a lock of another from a file that can't be locked.
    const int error = errno;
    if (!is_taken) islockholder = holder_of_end(fd);
    if (tries >= tries_without) end_file_wait();
    errno = error;
    return is_taken;
}

// A lock held by another always stops the change. Any other failure to lock stops it only with
// `needs_lock`; otherwise the change runs unlocked. The change's own `errno` survives the
// unlocking.
static int with_locked_end(int fd, bool needs_lock, const std::function<int()>& change) {
    mapped_file gate;
    const bool locked = lock_end(fd, gate);
    if (!locked && is_lock_of_another(errno)) return io_fail(ISERR_LOCKED);
    if (!locked && needs_lock) return -1;
    const int result = change(), error = errno;
    if (locked) io_lock(fd, append_lock, 1, SEEK_SET, io_locking::unlock);
    leave_gate(gate);
    errno = error;
    return result;
}

int change_alone(int fd, bool needs_lock, const std::function<int()>& change) {
    // Asked only under the lock: the file may have been removed while this call was waiting for
    // whoever held it.
    return with_locked_end(fd, needs_lock,
                           [&] { return was_removed(fd) ? io_fail(ISERR_NOT_OPEN) : change(); });
}

// Whoever writes a record has looked where the file ends: it isn't emptied or removed before he has done so.
static int replace_alone(std::string_view name, const std::string& path,
                         const std::function<int()>& replace) {
    struct stat status;
    if (stat(std::string(name).c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return replace();
    const file_descriptor old(open_no_device(std::string(name), O_RDWR));
    if (!old) return replace();
    // lock_end finds the path by descriptor, and without one it would never try the gate.
    keep_full_path(old.get(), path);
    return with_locked_end(old.get(), false, replace);
}

void wait_for_appends(int fd) {
    // The shared lock is granted only when nobody holds the byte alone, so getting it is the whole
    // purpose and it is released at once.
    if (io_lock(fd, append_lock, 1, SEEK_SET, io_locking::wait_shared) == 0)
        io_lock(fd, append_lock, 1, SEEK_SET, io_locking::unlock);
}

void cut_off_end(int fd, std::int64_t end, std::int64_t bytes) {
    const int error = errno;
    struct stat status;
    // If 40 bytes were appended up to 1040, the file is cut to 1000 only while its size is still
    // 1040; a size of 1080 means that another record follows, and cutting would destroy it.
    if (fstat(fd, &status) == 0 && status.st_size == end && ftruncate(fd, end - bytes) != 0)
        iserrno = errno;  // the caller reports a failure anyway
    errno = error;
}
