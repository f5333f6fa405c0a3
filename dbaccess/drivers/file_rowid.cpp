#include "dbaccess/drivers/file_rowid.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <limits>

#include "display/process/notifications.h"
#include "lib/bytes.h"
#include "lib/descriptor.h"

void put_file_rowid(std::int64_t offset) {
    isrowid = {};
    put_be32(isrowid.data(), static_cast<std::uint32_t>(offset));
    put_be32(isrowid.data() + 4, static_cast<std::uint32_t>(offset >> 32));
}

int get_file_rowid(int fd) {
    const std::int64_t offset = io_seek(fd, 0, SEEK_CUR);
    put_file_rowid(std::max<std::int64_t>(offset, 0));
    return offset < 0 ? -1 : 0;
}

// An identifier can come from anywhere. Sums with a place that no file reaches must not overflow.
int set_file_rowid(int fd) {
    constexpr std::int64_t highest = std::numeric_limits<std::int64_t>::max() / 2;
    const std::int64_t offset =
        static_cast<std::int64_t>(get_be32(isrowid.data() + 4)) << 32 | get_be32(isrowid.data());
    return offset <= highest && io_seek(fd, offset, SEEK_SET) == offset ? 0 : -1;
}

int keyed_file_call(const io_call& call, int (*answer)(const io_call&)) {
    no_io_sig();
    isrecnum = ldlong(isrowid.data());
    const int result = answer(call);
    isrowid = {};
    stlong(isrecnum, isrowid.data());
    safe();
    return result;
}

// Answers have 32 bits for numbers that can be larger: then the highest one is the nearest.
static std::int32_t as_answer(std::int64_t number) {
    return static_cast<std::int32_t>(
        std::min<std::int64_t>(number, std::numeric_limits<std::int32_t>::max()));
}

static int file_status(int fd, io_file_status& status) {
    struct stat file;
    if (fstat(fd, &file) != 0) return -1;
    status = {};
    status.uid = static_cast<std::uint16_t>(file.st_uid);
    status.gid = static_cast<std::uint16_t>(file.st_gid);
    status.mode = static_cast<std::uint16_t>(file.st_mode);
    status.modified = static_cast<std::int32_t>(file.st_mtime);
    status.size = as_answer(file.st_size);
    if (const passwd* owner = getpwuid(file.st_uid))
        std::copy_n(owner->pw_name, strnlen(owner->pw_name, status.owner.size()), status.owner.begin());
    return 0;
}

std::string identity_text(int file) {
    const auto [device, number] = file_identity(file);
    return std::to_string(device) + ' ' + std::to_string(number);
}

int file_info(const io_call& call, int slot) {
    if (!call.answer || call.key > 0) return -1;
    if (call.key < 0) {
        call.answer->text = identity_text(call.handle);
        return file_status(call.handle, call.answer->status);
    }
    struct stat file;
    const bool known = slot > 0 && fstat(call.handle, &file) == 0;
    call.answer->file = {.keys = 0,
                         .record_length = static_cast<std::int16_t>(call.length),
                         .node_size = 0,
                         .records = known ? as_answer(file.st_size / slot) : -1};
    return 0;
}
