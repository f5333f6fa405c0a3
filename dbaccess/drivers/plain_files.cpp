#include "dbaccess/drivers/plain_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <string>

#include "dbaccess/log/trans_log.h"
#include "dbaccess/remote/server_link.h"
#include "display/process/notifications.h"
#include "lib/site/paths.h"

int plain_file_call(char letter, const io_call& call, int (*local)(const io_call&)) {
    if (letter != 0 && io_is_remote(call)) {
        const int result = io_net(letter, call);
        if (call.op != io_op::close_all) return result;
    }
    no_io_sig();
    iserrno = errno = 0;
    const int result = local(call);
    if (result < 0 && iserrno == 0) iserrno = errno;
    safe();
    return result;
}

int plain_file_open(const io_call& call, int flags) {
    flags |= O_CLOEXEC;
    if (call.mode & mode_create) flags |= O_CREAT | (call.mode & mode_keep ? O_EXCL : O_TRUNC);
    flags |= call.mode & mode_read_only ? O_RDONLY : O_RDWR;
    return open(std::string(call.path).c_str(), flags, call.mode & mode_private ? 0600 : 0666);
}

int plain_file_exists(const io_call& call) {
    return access(std::string(call.path).c_str(), F_OK);
}

int plain_file_erase(const io_call& call) {
    return unlink(std::string(call.path).c_str());
}

int logged_file_open(const io_call& call, int flags) {
    const int handle = plain_file_open(call, flags);
    if (handle < 0 || !(call.mode & mode_create) || tr_tbuild(handle, call.path) == 0) return handle;
    close(handle);
    plain_file_erase(call);
    return -1;
}

int logged_file_erase(const io_call& call) {
    return plain_file_erase(call) == 0 ? tr_terase(call.path) : -1;
}

int plain_file_temp_name(const io_call& call, char kind) {
    return get_tmp_name(call.answer->text, kind);
}

void cut_off_end(int fd, std::int64_t end, std::int64_t bytes) {
    const int error = errno;
    struct stat status;
    if (fstat(fd, &status) == 0 && status.st_size == end && ftruncate(fd, end - bytes) != 0)
        iserrno = errno;  // the caller reports a failure anyway
    errno = error;
}
