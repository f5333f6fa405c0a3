/*
 * Cuts the bytes that come through a pipe into lines, and keeps what has arrived behind a line for
 * the next call, by descriptor. A pipe is opened without an end at first; when a call for it then
 * fails, take_pipe_end puts an opened end under the same descriptor number, so callers go on with
 * the number they have. forget_stream must drop the kept bytes at closing, because the system
 * gives the number out again.
 */
#include "dbaccess/drivers/line_streams.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <map>

#include "dbaccess/drivers/drivers.h"
#include "lib/lock_wait.h"
#include "lib/rightful_names.h"

static std::map<int, std::string> unread;  // what has come behind the last line, by descriptor

int open_pipe_path(std::string_view path) {
    return open_rightly_named(std::string(path), O_PATH);
}

int open_pipe_end(int fd, int flags) {
    return open(("/proc/self/fd/" + std::to_string(fd)).c_str(), flags | O_CLOEXEC);
}

// Needs errno as the failed call left it: EBADF is what an O_PATH descriptor gives for reading or
// writing.
bool take_pipe_end(int fd, int flags) {
    struct stat status;
    if (errno != EBADF || fstat(fd, &status) != 0) return false;
    if (!S_ISFIFO(status.st_mode)) {  // it has taken the pipe's name meanwhile
        iserrno = errno = EACCES;
        return false;
    }
    const int end = open_pipe_end(fd, flags);
    if (end < 0) return false;
    dup3(end, fd, O_CLOEXEC);
    close(end);
    return true;
}

int read_stream_line(int fd, std::size_t room, std::string& line) {
    std::string& text = unread[fd];
    std::size_t end;
    for (std::size_t from = 0; (end = text.find('\n', from)) == text.npos;) {
        // What was searched so far has no newline, so the next search starts with the new bytes.
        from = text.size();
        std::array<char, 4096> bytes;
        ssize_t count;
        do count = read(fd, bytes.data(), bytes.size());
        while (count < 0 && errno == EINTR && !program_is_ending());
        if (count < 0) return io_fail(errno);
        if (count == 0 && text.empty()) return io_fail(ISERR_END);
        text.append(bytes.data(), static_cast<std::size_t>(count));
        if (count == 0) break;  // the last one may come without an end
    }
    line = text.substr(0, end);
    text.erase(0, end == text.npos ? end : end + 1);
    std::erase(line, '\r');
    line.resize(std::min(line.size(), room));
    iserrno = 0;
    isrowid = {};
    return 0;
}

void forget_stream(int fd) {
    unread.erase(fd);
}
