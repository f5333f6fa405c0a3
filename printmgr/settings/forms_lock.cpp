/*
 * Gives one process at a time the right to edit the forms, through a lock on an open file that is
 * held as long as the object lives. The constructor tries the lock, waits and asks the user, then
 * leaves his name in the file for others to see. The destructor blanks that name. The record plays
 * no part in granting the lock.
 */
#include "printmgr/settings/forms_lock.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <ctime>

#include "display/process/notifications.h"
#include "display/widgets/dialogs.h"
#include "lib/bytes.h"
#include "lib/file_locks.h"
#include "lib/lock_wait.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "printmgr/texts.h"

// The file's one record, big-endian. It begins with counts that are no longer used.
constexpr int name_at = 4, name_bytes = 20, process_at = 24, since_at = 28, record_bytes = 32;
using lock_record = std::array<std::uint8_t, record_bytes>;

// Such a lock belongs to the open file, and outlasts the closing of others.
static bool try_lock(int file) {
    struct flock whole = file_lock(F_WRLCK);
    // Only a lock held by another counts as a failure. If locking fails for a different reason,
    // the caller goes ahead as if he had it.
    return fcntl(file, F_OFD_SETLK, &whole) == 0 || !is_lock_of_another(errno);
}

static std::string obstacle(int file) {
    lock_record record{};
    read_at(file, 0, record);
    return phrase(in_quotes(get_text(std::span(record).subspan(name_at, name_bytes))), txt::administers_since,
                  time_text(get_be32(&record[since_at])));
}

// Tries about once a second and asks after every tenth failure, naming the holder. Retry gives ten
// more tries; any other answer gives up.
static bool wait_for_turn(int file) {
    constexpr int attempts = 10, retry_button = 0;
    for (int attempt = 1; !try_lock(file); ++attempt) {
        show_progress(phrase(txt::waiting_for_lock));
        sleep(1);
        serve_signals();
        if (attempt % attempts != 0) continue;
        clrmsg();
        if (retry_cancel_box(text_of(txt::prog_title), retry_button, obstacle(file)) != retry_button)
            return false;
    }
    clrmsg();
    return true;
}

static void note_administrator(int file, const std::string& name, pid_t process, std::time_t since) {
    lock_record record{};
    put_text(std::span(record).subspan(name_at, name_bytes), name);
    put_be32(&record[process_at], static_cast<std::uint32_t>(process));
    put_be32(&record[since_at], static_cast<std::uint32_t>(since));
    static_cast<void>(pwrite(file, record.data(), record.size(), 0) > 0);
}

forms_lock::forms_lock() : file(nettalvenlib + "forms.lok", O_RDWR) {
    // Saved at once, because the call of access below can change errno before the message is made.
    const int error = errno;
    granted = !file || wait_for_turn(file.get());
    if (file && granted)
        note_administrator(file.get(), user_name, getpid(), std::time(nullptr));
    else if (!file && access((nettalvenlib + "forms").c_str(), W_OK) == 0)
        mess(txt::cannot_open_lock, std::to_string(error) + ',', txt::call_administrator);
}

forms_lock::~forms_lock() {
    // The file member is destroyed after this body, so the name is blanked while the lock is still
    // held and can't wipe out that of the next holder.
    if (file && granted) note_administrator(file.get(), "", 0, 0);
}
