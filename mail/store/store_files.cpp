/*
 * Does the file work beneath mailboxes and folders on descriptors that the caller has opened.
 * Appending either succeeds as a whole or is undone, whereas handing over ownership goes only as
 * far as the system permits. Accounts and groups are looked up anew at each call, so no state is
 * kept here.
 */
#include "mail/store/store_files.h"

#include <fcntl.h>
#include <grp.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "mail/store/session.h"
#include "spool/mail/recipients.h"

bool write_at(int file, std::size_t offset, std::string_view bytes) {
    return lseek(file, static_cast<off_t>(offset), SEEK_SET) >= 0 && write_all(file, bytes);
}

bool append_whole(int file, std::string_view bytes) {
    const off_t end = lseek(file, 0, SEEK_END);
    char last = '\n';
    // A last line without its end gets one first: "abc" and then "x\n" become "abc\nx\n". An empty
    // file keeps the preset newline and gets nothing extra.
    if (end < 0 || (end > 0 && pread(file, &last, 1, end - 1) != 1)) return false;
    if ((last == '\n' || write_all(file, "\n")) && write_all(file, bytes) && fsync(file) == 0) return true;
    const int reason = errno;
    // Cuts back to the old length, including a newline added above, and then restores the errno of
    // the failed write.
    if (ftruncate(file, end) == 0) errno = reason;
    return false;
}

static gid_t mail_group(const std::string& directory, gid_t otherwise) {
    if (struct stat status{}; !directory.empty() && stat(directory.c_str(), &status) == 0)
        return status.st_gid;
    for (const char* name : {"mail", "smtp"})
        if (const group* found = getgrnam(name)) return found->gr_gid;
    return otherwise;
}

void set_mail_owner(int file, const std::string& user, const std::string& directory) {
    fchmod(file, mailbox_mode);
    const passwd* account = getpwnam(user.c_str());
    if (!account) return;
    const uid_t owner = account->pw_uid, unchanged = static_cast<uid_t>(-1);
    const gid_t group = mail_group(directory, account->pw_gid);
    // An ordinary process can't change the owner but may give its file to a group it belongs to,
    // hence the second try with the owner unchanged.
    [[maybe_unused]] const bool given =
        fchown(file, owner, group) == 0 || fchown(file, unchanged, group) == 0;
}

bool is_mailbox_of(int file, const std::string& user) {
    const passwd* account = getpwnam(user.c_str());
    struct stat status {};
    if (!account) return is_user_or_login(user);
    // A mailbox owned by root is accepted as well as one owned by the user.
    return fstat(file, &status) == 0 && (status.st_uid == account->pw_uid || status.st_uid == 0);
}

bool read_directory(const std::string& directory, std::vector<std::string>& names) {
    std::error_code error;
    // Names are added to what the vector already holds, and those read before an error stay in it.
    for (std::filesystem::directory_iterator file(directory, error), end; !error && file != end;
         file.increment(error))
        names.push_back(file->path().filename());
    return !error;
}
