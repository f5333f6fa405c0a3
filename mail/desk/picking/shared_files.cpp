// Reads a list, book or directory again and writes it back changed.
#include "mail/desk/picking/shared_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "lib/descriptor.h"
#include "lib/new_file.h"
#include "mail/store/boxes/mail_lock.h"
#include "mail/store/boxes/noted_change.h"
#include "mail/store/store_files.h"

// Creates small shared text files and applies a caller's change to their current contents.
// change_shared_file takes the lock and passes it to change_locked_file, which callers who already
// hold it use directly.
constexpr mode_t public_mode = 0666;

bool create_shared_file(const std::string& path, list_scope scope) {
    const file_descriptor file(path, O_WRONLY | O_CREAT | O_EXCL, public_mode);
    // The umask takes bits off the mode given to open, 0666 becoming 0644 with a umask of 022, so
    // a public file gets its mode set again.
    return file && (scope == list_scope::own || fchmod(file.get(), public_mode) == 0);
}

bool change_locked_file(const mail_lock& lock, const std::string& path, list_scope scope,
                        const text_change& change) {
    // A file that exists already is the usual case; only other errors end the change.
    if (!create_shared_file(path, scope) && errno != EEXIST) return false;
    file_descriptor file = open_mail_file(path, O_RDWR);
    std::string before;
    if (!file || !read_shared(file.get(), before)) return false;
    const std::string after = change(before);
    // An unchanged text counts as success and is not written.
    if (after == before) return true;
    if (scope == list_scope::own) return replace_file(path, after);
    // Closing is part of the result, because a write error may show up only then.
    return make_noted_change(lock.file(), path, file.get(), after) && file.close();
}

bool change_shared_file(const std::string& path, list_scope scope, const text_change& change) {
    const mail_lock lock = create_pub_lock(path);
    return lock && change_locked_file(lock, path, scope, change);
}
