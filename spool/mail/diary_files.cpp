/*
 * Finds, opens and reads the files of mail and diary lists. open_mail_file compares the path with
 * the user's own directory and private inbox, and for these hands out the file only if owner,
 * folder and access rights pass. The readers take an open descriptor, and the read_shared that
 * takes a path joins both steps. Failures come back as false or as a closed descriptor.
 */
#include "spool/mail/diary_files.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "lib/rightful_names.h"
#include "lib/site/mailbox_path.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"

std::string mail_list_directory(list_scope scope) {
    if (nettalvendir.empty()) get_talven();
    return nettalvendir + "diary/" + (scope == list_scope::own ? user_name + '/' : "");
}

// The real user id may differ from that of the account called user_name; a file of either counts
// as the user's.
static bool is_users(const struct stat& file) {
    if (file.st_uid == getuid()) return true;
    const passwd* account = getpwnam(user_name.c_str());
    return account && file.st_uid == account->pw_uid;
}

bool belongs_to_user(const std::string& path) {
    struct stat status {};
    // lstat looks at the name itself, so a symbolic link is judged by its own owner and not by
    // that of its target.
    return lstat(path.c_str(), &status) == 0 && is_users(status);
}

// A second name may be a backup's, or the one that a colleague kept when he made the file and the folder,
// which were given to the user later. So it may stay, but nobody else gets in by it.
static bool close_to_others(int file, const struct stat& status) {
    constexpr mode_t of_others = S_IRWXG | S_IRWXO;
    // Rights are taken away only from a file with several names that others may use: 0644 becomes
    // 0600. If that fails, the file is refused.
    return status.st_nlink <= 1 || !(status.st_mode & of_others) ||
           fchmod(file, status.st_mode & ALLPERMS & ~of_others) == 0;
}

file_descriptor open_mail_file(const std::string& path, int flags, mode_t mode) {
    file_descriptor file = open_regular(path, flags, mode);
    const bool is_private =
        path.starts_with(mail_list_directory(list_scope::own)) || path == private_inbox_path();
    struct stat status {};
    // A private file may also belong to root, but its folder must be the user's. The file is
    // examined through its descriptor, so the checks apply to what was really opened.
    if (!file || !is_private ||
        (fstat(file.get(), &status) == 0 && (is_users(status) || status.st_uid == 0) &&
         belongs_to_user(path.substr(0, path.rfind('/'))) && close_to_others(file.get(), status)))
        return file;
    file.close();
    // Set after closing, which could change errno itself.
    errno = EACCES;
    return file;
}

bool read_rest(int file, std::string& bytes) {
    // The size only saves reallocations; the bytes are appended to what the string already holds.
    if (struct stat status{}; fstat(file, &status) == 0 && S_ISREG(status.st_mode))
        bytes.reserve(bytes.size() + static_cast<std::size_t>(status.st_size));
    return read_blocks(file, [&](std::string_view block) {
        bytes += block;
        return true;
    });
}

bool read_shared(int file, std::string& bytes, off_t longest) {
    struct stat status {};
    if (fstat(file, &status) != 0) return false;
    // Set beforehand, so that a refusal in the next line leaves its reason: EINVAL for what is no
    // regular file, EFBIG for one longer than the limit. A file of exactly that length is read.
    errno = S_ISREG(status.st_mode) ? EFBIG : EINVAL;
    return S_ISREG(status.st_mode) && status.st_size <= longest && read_rest(file, bytes);
}

bool read_shared(const std::string& path, std::string& bytes, off_t longest) {
    const file_descriptor file = open_mail_file(path, O_RDONLY);
    return file && read_shared(file.get(), bytes, longest);
}
