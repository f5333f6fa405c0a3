// The locks that every writer of a mailbox, a folder or a public file takes.
//
//  1. A mailbox is locked three ways, in this order: fcntl on the whole file, NAME.lock, NAME.lok. Other mail
//     programs know the first two, this system's the last. Folders are locked like mailboxes.
//  2. Nobody waits while holding one of them: when one is another's, all are let go before the next try. Only
//     what messages are moved out of stays locked while their folder is added to; that wait gives up after
//     ten seconds.
//  3. Lock files are created exclusively, and only their maker removes them, unless a NAME.lock is older than
//     five minutes or the user takes the lock over. A NAME.lok as old beside such a NAME.lock was left by the
//     same killed writer, and goes with it. The fcntl lock is never taken over.
//     A public file has only a NAME.lok, which is taken over as noted_change.h says. One that no program of
//     this system keeps counts for five minutes, too: anybody can put it there, and nobody else remove it.
//  4. Where the directory allows no lock files, existing ones are waited for and fcntl alone protects.
//  5. The fcntl lock belongs to the open file, not to the process: closing another descriptor keeps it.
//  6. The locked file is the one that the name stands for after the lock is taken: a regular file, no link.
//  7. Signals that would end the program wait while a mailbox is locked; so its holder asks the user nothing
//     and starts no program.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "lib/descriptor.h"
#include "lib/held_signals.h"

class mail_lock {
  public:
    mail_lock() = default;
    mail_lock(mail_lock&& other) noexcept;
    mail_lock& operator=(mail_lock&&) = delete;
    ~mail_lock() { release(); }

    explicit operator bool() const { return held; }
    int file() const { return descriptor.get(); }  // for reading and writing; a public file's is NAME.lok
    bool created() const { return made_file; }
    void release();

  private:
    friend struct lock_taker;
    file_descriptor descriptor;
    file_descriptor directory;  // locked in place of a public file's NAME.lok that can't be opened
    std::vector<std::string> lock_files;
    std::unique_ptr<held_signals> ending_signals;
    bool held = false;
    bool made_file = false;
};

// Opens and locks a mailbox or folder, waiting for other holders: ten seconds, at a screen until the user
// gives up. False, with `errno`, when it can't be opened; EAGAIN when it is still another's.
mail_lock create_lock(const std::string& path, bool create_missing = false);
// NAME.lok alone, for a public list, address book or telephone directory. Gives up after ten seconds, and
// says so.
mail_lock create_pub_lock(const std::string& path);
void finish_public_changes();  // of killed programs

// Removes the lock files that this process holds, for an end that leaves no scope.
void drop_lock_files();
