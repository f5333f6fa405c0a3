// Named pipes: records of fixed length that one program writes and another reads, in order.
#include <sys/stat.h>
#include <unistd.h>

#include <fcntl.h>

#include <cerrno>
#include <string>

#include "dbaccess/drivers/file_rowid.h"
#include "dbaccess/drivers/line_streams.h"
#include "dbaccess/drivers/plain_files.h"
#include "lib/descriptor.h"
#include "lib/lock_wait.h"
#include "lib/pipe_signal.h"
#include "lib/rightful_names.h"

static int pipe_open(const io_call& call) {
    const std::string path(call.path);
    if (call.mode & mode_create) {
        if (!(call.mode & mode_keep)) unlink_rightly_named(path);
        const rightful_place place(path);
        const mode_t mode = call.mode & mode_private ? 0600 : 0666;
        if (!place.folder || mkfifoat(place.folder.get(), place.name.c_str(), mode) != 0) return -1;
    }
    file_descriptor pipe(open_pipe_path(path));
    struct stat status;
    if (!pipe || fstat(pipe.get(), &status) != 0) return -1;
    // Few programs say whether they will read or write: their first record tells.
    if (S_ISFIFO(status.st_mode) && !(call.mode & mode_read_only)) return pipe.release();
    return call.mode & mode_read_only ? open_pipe_end(pipe.get(), O_RDONLY)
                                      : open_rightly_named(path, O_WRONLY);
}

static bool is_unused(int handle) {
    return (fcntl(handle, F_GETFL) & O_PATH) != 0;
}

// Who waits for records learns that none will come.
static void pipe_close(int handle) {
    if (is_unused(handle)) file_descriptor(open_pipe_end(handle, O_WRONLY | O_NONBLOCK)).close();
    close(handle);
}

// Moves a whole record through the pipe, which may take it in pieces. When it fails, `errno` is 0 at the
// pipe's end.
template <typename Move>
static int move_record(const io_call& call, int end, Move move) {
    int done = 0;
    while (done < call.length) {
        errno = 0;
        const ssize_t count = move(call.handle, call.record + done, call.length - done);
        if (count < 0 && errno == EINTR && !program_is_ending()) continue;
        if (count < 0 && is_unused(call.handle) && take_pipe_end(call.handle, end)) continue;
        if (count <= 0) break;
        done += static_cast<int>(count);
    }
    return done;
}

static int pipe_read(const io_call& call) {
    if (call.mode & (mode_previous | mode_current)) return io_refuse();
    const int count = move_record(call, O_RDONLY, read);
    if (count == call.length) return 0;
    return io_fail(errno != 0 ? errno : count > 0 ? ISERR_FORMAT : ISERR_END);  // its writer has gone
}

static int pipe_local(const io_call& call) {
    switch (call.op) {
        case io_op::open: return pipe_open(call);
        case io_op::close: pipe_close(call.handle); return 0;
        case io_op::release: return 0;
        case io_op::read: return pipe_read(call);
        case io_op::write:
            return without_pipe_signal([&] { return move_record(call, O_WRONLY, write); }) == call.length
                       ? 0
                       : -1;
        case io_op::erase: return plain_file_erase(call);
        case io_op::info: return call.key == 0 ? file_info(call, 0) : io_refuse();
        default: return io_refuse();
    }
}

int io_pipe(const io_call& call) {
    return plain_file_call(0, call, pipe_local);
}
