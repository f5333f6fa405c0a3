// Names for temporary files. Those without a directory of the caller's lie in a folder that only this
// process's user can enter, so nobody else can put a file or link under a name before it is used.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <cstdlib>

#include "lib/descriptor.h"
#include "lib/open_to_others.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"

constexpr int attempts = 1000;

static std::string private_directory;
static pid_t private_directory_owner = 0;  // a forked child makes its own
static uid_t private_directory_user = 0;   // as the disk tells: its server may give root's files to nobody

static void remove_private_directory() {
    if (private_directory_owner == getpid()) rmdir(private_directory.c_str());
}

// Who may exchange what this process makes there gets, and gives it, all that lies in it.
std::string get_tmp_dir() {
    const std::string directory = environment_text("TMPDIR");
    const bool is_exchanged = access(directory.c_str(), F_OK) == 0 && !is_in_users_place(directory + "/.");
    return directory.empty() || is_exchanged ? "/tmp" : directory;
}

// Where old folders are cleaned away, another user can make one of that name.
static bool has_private_directory() {
    struct stat status;
    return private_directory_owner == getpid() && eaccess(private_directory.c_str(), W_OK) == 0 &&
           lstat(private_directory.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
           status.st_uid == private_directory_user && (status.st_mode & 0777) == 0700;
}

std::string private_tmp_dir() {
    if (has_private_directory()) return private_directory;
    std::string directory = get_tmp_dir() + "/talven.XXXXXX";
    if (!mkdtemp(directory.data())) return {};
    if (private_directory_owner == 0) std::atexit(remove_private_directory);
    private_directory = directory;
    private_directory_owner = getpid();
    struct stat status;
    private_directory_user = lstat(directory.c_str(), &status) == 0 ? status.st_uid : geteuid();
    return directory;
}

// The next candidate: eight characters made from a counter that starts out from the process id.
static std::string my_tmp_name(const std::string& directory, std::string_view suffix, bool skip) {
    static std::uint32_t counter = 0;
    if (counter == 0) counter = (static_cast<std::uint32_t>(getpid()) & 0x7FFFF) << 15;
    if (skip) counter += 200;
    std::string name = directory;
    if (name.back() != '/') name += '/';
    std::uint32_t value = counter++;
    for (int i = 0; i < 8; ++i, value >>= 5) name += "ABCDEFGHIJKLMNOPQRSTUVWXYZ012345"[value & 31];
    return name.append(suffix);
}

// Why a name can't be taken, 0 when it is free. One that can't be looked at is not taken either.
static int obstacle(const std::string& path) {
    struct stat status;
    if (lstat(path.c_str(), &status) == 0) return EEXIST;
    return errno == ENOENT ? 0 : errno;
}

// 0, or why the file could not be made.
static int create_file(const std::string& path, file_descriptor& file) {
    constexpr int flags = O_RDWR | O_CREAT | O_EXCL;
    file = file_descriptor(path, flags, 0600);
    if (!file && (errno == EMFILE || errno == ENFILE) && close_a_file() == 0)
        file = file_descriptor(path, flags, 0600);
    return file ? 0 : errno;
}

// Gives `name` the first candidate for which `reason_against` is 0.
template <class reason>
static int take_free_name(std::string& name, const std::string& directory, std::string_view suffix,
                          reason reason_against) {
    if (directory.empty()) return -1;
    int error = 0;
    for (int attempt = 0; attempt < attempts; ++attempt) {
        std::string candidate = my_tmp_name(directory, suffix, attempt > 0);
        error = reason_against(candidate);
        if (error) continue;
        name = std::move(candidate);
        return 0;
    }
    errno = error;
    return -1;
}

int get_tmp_name(std::string& name, char mode) {
    if (mode == 'M') {
        static std::uint32_t memory_files = 0;
        name = "/mem/tmp" + std::to_string(++memory_files) + "_";
        return 0;
    }
    return take_free_name(name, private_tmp_dir(), {}, [mode](const std::string& candidate) {
        return obstacle(mode == 'I' ? candidate + ".dat" : candidate);
    });
}

int get_tmp_name_ext(std::string& name, const std::string& directory, std::string_view suffix, bool create) {
    if (create) return create_tmp_file(name, directory, suffix) ? 0 : -1;
    return take_free_name(name, directory.empty() ? private_tmp_dir() : directory, suffix, obstacle);
}

file_descriptor create_tmp_file(std::string& name, const std::string& directory, std::string_view suffix) {
    file_descriptor file;
    take_free_name(name, directory.empty() ? private_tmp_dir() : directory, suffix,
                   [&file](const std::string& candidate) { return create_file(candidate, file); });
    return file;
}
