#include "mail/store/boxes/mail_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <ctime>
#include <utility>

#include "display/display.h"
#include "lib/file_locks.h"
#include "lib/lock_wait.h"
#include "lib/site/processes.h"
#include "mail/store/boxes/noted_change.h"
#include "mail/store/session.h"
#include "mail/store/store_files.h"

using namespace std::chrono_literals;

static std::vector<std::string> own_lock_files;
static int locked_mailboxes = 0;

mail_lock::mail_lock(mail_lock&& other) noexcept
    : descriptor(std::move(other.descriptor)),
      directory(std::move(other.directory)),
      lock_files(std::exchange(other.lock_files, {})),
      ending_signals(std::move(other.ending_signals)),
      held(std::exchange(other.held, false)),
      made_file(other.made_file) {}

void mail_lock::release() {
    const int reason = errno;
    std::string stuck;
    int stuck_reason = 0;
    for (; !lock_files.empty(); lock_files.pop_back()) {
        const std::string& path = lock_files.back();
        if (std::erase(own_lock_files, path) == 0 || unlink(path.c_str()) == 0 || errno == ENOENT) continue;
        stuck = path;
        stuck_reason = errno;
    }
    descriptor.close();
    directory.close();
    if (std::exchange(held, false) && ending_signals) locked_mailboxes--;
    ending_signals.reset();
    if (!stuck.empty()) screen_message("Can't remove lock file '%s', error %d", stuck.c_str(), stuck_reason);
    errno = reason;
}

void drop_lock_files() {
    for (const std::string& path : std::exchange(own_lock_files, {})) unlink(path.c_str());
}

struct lock_taker {
    enum outcome { taken, busy, failed };

    const std::string& path;
    bool create_missing = false;
    bool taking_over = false;
    int lock_file_error = 0;  // why one could not be made, in a directory that allows them
    mail_lock lock = {};

    outcome try_mailbox() {
        const auto ending = {SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGALRM, SIGTSTP};
        lock.ending_signals = std::make_unique<held_signals>(ending);
        outcome result = lock_the_file();
        if (result == taken) remove_stale_files();
        if (result == taken) result = make_lock_file(path + ".lock");
        if (result == taken) result = make_lock_file(path + ".lok");
        return finish(result);
    }

    outcome try_public_file() {
        const std::string name = path + ".lok";
        lock.descriptor = file_descriptor(name, O_RDWR | O_CREAT | O_EXCL);
        if (lock.descriptor) {
            own(name);
            if (flock(lock.file(), LOCK_EX | LOCK_NB) != 0) return finish(busy);  // somebody looks at it
            const bool marked = share_with_readers() && write_at(lock.file(), 0, no_change_noted);
            return finish(marked ? taken : failed);
        }
        if (errno != EEXIST) return finish(failed);
        lock.descriptor = open_mail_file(name, O_RDWR);
        if (!lock.descriptor && is_public_old(name) && !is_held(name)) return lock_the_directory();
        if (!was_left_by_killed(name)) {
            errno = EEXIST;
            return finish(busy);
        }
        if (!finish_noted_change(lock.file(), path)) return finish(failed);
        // Another user's can't be removed from a sticky directory, and serves as it is.
        return unlink(name.c_str()) == 0 ? try_public_file() : finish(taken);
    }

    outcome wait_a_while(outcome (lock_taker::*attempt)(), const char* waiting_text) {
        const auto start = std::chrono::steady_clock::now();
        bool told = false;
        outcome result = busy;
        int reason = 0;
        wait_for_lock([&] {
            result = (this->*attempt)();
            reason = errno;
            if (result != busy) return 0;
            const auto waited = std::chrono::steady_clock::now() - start;
            if (waited >= 1s && may_speak() && !std::exchange(told, true)) info_msg("%s", waiting_text);
            errno = EAGAIN;
            return -1;
        });
        if (told) dialogue.message("");
        errno = reason;
        return result;
    }

  private:
    static bool may_speak() { return use_curses && locked_mailboxes == 0; }

    bool was_left_by_killed(const std::string& name) const {
        struct stat opened {
        }, named{};
        return lock.descriptor && flock(lock.file(), LOCK_EX | LOCK_NB) == 0 &&
               fstat(lock.file(), &opened) == 0 && (opened.st_size > 0 || is_public_old(name)) &&
               lstat(name.c_str(), &named) == 0 && opened.st_ino == named.st_ino;
    }

    // What isn't open to all has a lock that only its maker can write to. Whoever reads the file can see
    // whether the lock is held.
    bool share_with_readers() const {
        constexpr mode_t others_read = S_IRGRP | S_IROTH;
        struct stat named {};
        if (stat(path.c_str(), &named) != 0 || (named.st_mode & S_IWOTH))
            return fchmod(lock.file(), 0666) == 0;
        [[maybe_unused]] const int given = fchown(lock.file(), static_cast<uid_t>(-1), named.st_gid);
        return fchmod(lock.file(), 0600 | (named.st_mode & others_read)) == 0;
    }

    static bool is_held(const std::string& name) {
        const file_descriptor file = open_mail_file(name, O_RDONLY);
        return file && flock(file.get(), LOCK_SH | LOCK_NB) != 0;  // over NFS, LOCK_EX has to write
    }

    // The change is then noted where a kill loses it.
    outcome lock_the_directory() {
        lock.directory = file_descriptor(path.substr(0, path.rfind('/')), O_RDONLY | O_DIRECTORY);
        lock.descriptor = file_descriptor(memfd_create("note", MFD_CLOEXEC));
        if (!lock.directory || !lock.descriptor) return finish(failed);
        return finish(flock(lock.directory.get(), LOCK_EX | LOCK_NB) == 0 ? taken : busy);
    }

    void own(const std::string& name) {
        lock.lock_files.push_back(name);
        own_lock_files.push_back(name);
    }

    outcome finish(outcome result) {
        lock.held = result == taken;
        if (!lock.held) lock.release();
        if (lock.ending_signals) locked_mailboxes++;
        return result;
    }

    outcome lock_the_file() {
        // O_CREAT is refused on another user's file in a sticky directory, so it comes second.
        lock.descriptor = open_mail_file(path, O_RDWR);
        if (!lock.descriptor && errno == ENOENT && create_missing) {
            lock.descriptor = open_mail_file(path, O_RDWR | O_CREAT | O_EXCL);
            if (!lock.descriptor && errno == EEXIST) return busy;
            lock.made_file = static_cast<bool>(lock.descriptor);
        }
        if (!lock.descriptor) return failed;
        const struct flock whole = file_lock(F_WRLCK);
        if (fcntl(lock.file(), F_OFD_SETLK, &whole) != 0 && (errno == EAGAIN || errno == EACCES)) return busy;
        struct stat locked {
        }, named{};
        const bool same = fstat(lock.file(), &locked) == 0 && lstat(path.c_str(), &named) == 0 &&
                          locked.st_ino == named.st_ino;
        return same ? taken : busy;
    }

    static constexpr std::time_t five_minutes = 300;

    static std::time_t age(const std::string& name) {
        struct stat status {};
        return lstat(name.c_str(), &status) == 0 ? std::time(nullptr) - status.st_mtime : 0;
    }

    // Never one from the near future: a file server's clock may be ahead, and the lock another mail
    // program's.
    static bool is_old(const std::string& name) {
        constexpr std::time_t day = 86400;  // a clock that is so far ahead was wrong
        return age(name) > five_minutes || age(name) < -day;
    }

    // Of public files, which only these programs lock. Who has set its time ahead gains nothing.
    static bool is_public_old(const std::string& name) { return std::abs(age(name)) > five_minutes; }

    bool is_stale(const std::string& name) const { return is_old(name) && is_old(path + ".lock"); }

    // NAME.lock goes last, and stays as long as a NAME.lok does: it alone shows that one as stale.
    void remove_stale_files() const {
        const std::string lock_name = path + ".lock", lok_name = path + ".lok";
        if (!is_old(lock_name)) return;
        if (is_old(lok_name)) unlink(lok_name.c_str());
        if (access(lok_name.c_str(), F_OK) != 0) unlink(lock_name.c_str());
    }

    outcome make_lock_file(const std::string& name) {
        if (taking_over) unlink(name.c_str());
        if (const file_descriptor file{name, O_WRONLY | O_CREAT | O_EXCL}) {
            fchmod(file.get(), 0666);
            own(name);
            return taken;
        }
        if (errno == EEXIST) return taking_over || is_stale(name) ? taken : busy;
        if (errno != EACCES && errno != EPERM && errno != EROFS) lock_file_error = errno;
        return taken;
    }
};

static void say_not_created(const std::string& path, int error) {
    screen_message("Can't create lockfile %s.lok - error %d%s", path.c_str(), error,
                   name_of_owner(path + ".lok").c_str());
}

mail_lock create_lock(const std::string& path, bool create_missing) {
    lock_taker taker{path, create_missing};
    const auto is_busy = [&] {
        return taker.wait_a_while(&lock_taker::try_mailbox, "Waiting for file...") == lock_taker::busy;
    };
    // After a hang-up nobody is there to decide. What can't be taken over even so is given up.
    while (is_busy()) {
        if (!use_curses || locked_mailboxes > 0 || must_backout || taker.taking_over) {
            errno = EAGAIN;
            break;
        }
        taker.taking_over = !dialogue.retry("Attempting to access the folder");
    }
    if (taker.lock && taker.lock_file_error != 0) say_not_created(path, taker.lock_file_error);
    return std::move(taker.lock);
}

mail_lock create_pub_lock(const std::string& path) {
    lock_taker taker{path};
    if (taker.wait_a_while(&lock_taker::try_public_file, "Waiting for public e-mail database...") !=
        lock_taker::taken)
        say_not_created(path, errno);
    return std::move(taker.lock);
}

// Anybody can note changes here, long and many. What is too much for one time waits for the next, or for who
// changes the file.
void finish_public_changes() {
    constexpr off_t least_cost = 1 << 16;
    off_t left = 1 << 22;
    std::vector<std::string> names;
    read_directory(pubnotedir, names);
    for (const std::string& name : names) {
        constexpr std::string_view suffix = ".lok";
        struct stat note {};
        if (!name.ends_with(suffix) || lstat((pubnotedir + name).c_str(), &note) != 0) continue;
        const off_t cost = std::max(note.st_size, least_cost);
        if (cost > left) continue;
        left -= cost;
        lock_taker{pubnotedir + name.substr(0, name.size() - suffix.size())}.try_public_file();
    }
}
