#include "painter/screen/program/work_copy.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <utility>

#include "lib/file_rights.h"
#include "lib/new_file.h"
#include "lib/site/paths.h"

namespace painter::screen {

static bool is_named(const file_descriptor& file, const std::string& path) {
    struct stat opened, named;
    return fstat(file.get(), &opened) == 0 && lstat(path.c_str(), &named) == 0 &&
           opened.st_ino == named.st_ino;
}

// Who can't read the source can't read its copy.
static bool take_rights_of(int file, const std::string& source_path) {
    file_rights source;
    if (!read_rights(source_path, source)) return fchmod(file, 0600) == 0;
    source.st_mode &= 0666;
    source.st_uid = geteuid();
    return give_rights_of(source, file);
}

// A copy that nobody has locked was left by a painter that was killed or couldn't save, and is taken over.
work_copy::opening work_copy::take_lock() {
    for (;;) {
        file_descriptor file = open_regular(path, O_RDONLY | O_CREAT, 0666);
        if (!file) return opening::not_created;
        if (flock(file.get(), LOCK_EX | LOCK_NB) != 0)
            return errno == EWOULDBLOCK ? opening::being_painted : opening::not_created;
        if (!is_named(file, path)) continue;  // replaced or removed by the one who had the lock
        lock = std::move(file);
        return opening::done;
    }
}

// Beside a source there is no room for it when the user may not write in that folder, or somebody else has
// put something there that is no copy.
static std::string copy_at_home(const std::string& copy_path) {
    constexpr std::size_t longest_name = 200;
    std::error_code unknown;
    std::string name = std::filesystem::absolute(copy_path, unknown).lexically_normal();
    std::ranges::replace(name, '/', '-');
    return environment_text("HOME") + '/' +
           name.substr(std::max(name.size(), longest_name + 1) - longest_name);
}

// A colleague can have given this name to a private file of the user's, also since it was locked.
bool work_copy::set_aside_earlier_text() const {
    const auto left = painter::read_source(path);
    struct stat rights;
    if (!left || fstat(left->held.file.get(), &rights) != 0) return false;
    return left->text.empty() || left->text == source.text ||
           !painter::keep_beside(source, left->text, rights.st_mode).empty() ||
           !painter::keep_beside(*left, left->text, rights.st_mode).empty();
}

work_copy::opening work_copy::open_at(const std::string& copy_path, const std::string& source_path) {
    path = copy_path;
    const opening locked = take_lock();
    if (locked != opening::done) return locked;
    struct stat left;
    is_kept = fstat(lock.get(), &left) != 0 || left.st_size > 0;
    auto read = painter::read_source(source_path);
    if (!read) return opening::source_unreadable;
    source = std::move(*read);
    if (!set_aside_earlier_text()) return opening::not_created;
    is_kept = false;
    return store(source.text) ? opening::done : opening::not_created;
}

// A colleague's can be locked in a sticky folder, but not replaced.
work_copy::opening work_copy::open(const std::string& source_path, const std::string& copy_path) {
    const opening beside = open_at(copy_path, source_path);
    if (beside != opening::not_created) return beside;
    remove();
    return open_at(copy_at_home(copy_path), source_path);
}

bool work_copy::store(std::string new_text) {
    int reason = 0;
    {
        new_file file(path);
        // A second descriptor keeps the lock that a new file has.
        file_descriptor next_lock(file ? fcntl(file.descriptor(), F_DUPFD_CLOEXEC, 0) : -1);
        const bool is_written = next_lock && take_rights_of(file.descriptor(), source.held.path()) &&
                                write_all(file.descriptor(), new_text) && file.put_in_place();
        reason = errno;
        if (next_lock && is_named(next_lock, path)) {
            lock = std::move(next_lock);
            is_on_disk = is_written;
        }
        if (is_written) {
            content = std::move(new_text);
            return true;
        }
    }
    errno = reason;
    return false;
}

void work_copy::hold(std::string new_text) {
    content = std::move(new_text);
    is_on_disk = false;
}

painter::save_result work_copy::copy_back() {
    const painter::save_result result = painter::save_source(source, content, is_on_disk ? path : "");
    is_kept = result.kept_in == path;
    return result;
}

bool work_copy::remove() {
    const file_descriptor held = std::move(lock);
    return !held || is_kept || unlink(path.c_str()) == 0 || errno == ENOENT;
}

}  // namespace painter::screen
