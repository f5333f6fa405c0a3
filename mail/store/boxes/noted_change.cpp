/*
 * Writes a public file over by way of a note in its lock file, and carries out a note that was
 * left there. A change puts the note on the disk, overwrites the file and clears the note;
 * finishing one reads the note back, checks it and repeats the last two steps. Both work on a lock
 * file that the caller has opened, and neither locks it.
 */
#include "mail/store/boxes/noted_change.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "lib/new_file.h"
#include "mail/store/store_files.h"

// Behind its length, which tells a whole note.
static std::string note_of(std::string_view text) {
    return std::to_string(text.size()) + '\n' + std::string(text);
}

// Cutting to one byte before writing it keeps the file from ever being empty. Neither that
// leftover byte nor the lone newline passes as a whole note.
static bool forget_note(int lock_file) {
    return ftruncate(lock_file, std::ssize(no_change_noted)) == 0 && write_at(lock_file, 0, no_change_noted);
}

bool make_noted_change(int lock_file, const std::string& path, int file, std::string_view text) {
    const bool changed = write_at(lock_file, 0, note_of(text)) && fsync(lock_file) == 0 &&
                         sync_directory_of(path) && overwrite_file(file, text);
    // Clearing the note may change `errno`, and the caller is to see why the change failed.
    const int reason = errno;
    forget_note(lock_file);
    errno = reason;
    return changed;
}

static bool may_change(int lock_file, int file) {
    struct stat note {
    }, changed{};
    if (fstat(lock_file, &note) != 0 || fstat(file, &changed) != 0) return false;
    const bool is_its_owners =
        !(note.st_mode & (S_IWGRP | S_IWOTH));  // not just by a name that others gave it
    return (changed.st_mode & S_IWOTH) ||
           (is_its_owners && (note.st_uid == changed.st_uid || note.st_uid == 0));
}

bool finish_noted_change(int lock_file, const std::string& path) {
    std::string note;
    if (lseek(lock_file, 0, SEEK_SET) != 0 || !read_shared(lock_file, note)) return false;
    // Without a newline `find` gives `npos`, and adding 1 makes that 0: all of the note is taken
    // as text and fails the comparison below.
    const std::string_view text = std::string_view(note).substr(note.find('\n') + 1);
    const file_descriptor file = open_mail_file(path, O_RDWR);
    if (!file && errno != ENOENT) return false;  // the note stays for somebody who may change the file
    // A note cut short, such as "5\nhel", isn't due: its text would need "3\nhel". It is dropped
    // and the file stays as it is.
    const bool is_due = note == note_of(text) && file && may_change(lock_file, file.get());
    return (!is_due || overwrite_file(file.get(), text)) && forget_note(lock_file);
}
