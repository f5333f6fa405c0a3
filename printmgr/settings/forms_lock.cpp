#include "printmgr/settings/forms_lock.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <ctime>

#include "dbaccess/drivers/drivers.h"
#include "display/process/notifications.h"
#include "display/widgets/dialogs.h"
#include "lib/descriptor.h"
#include "lib/file_locks.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/session_notices.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "printmgr/texts.h"

// The record, big-endian. It begins with a count that is no longer used.
constexpr int writer_at = 2, name_at = 4, name_bytes = 20, process_at = 24, since_at = 28;
constexpr int record_bytes = 32;

static int held_kinds = 0;
static file_descriptor sign_of_life;  // open while this process is counted as reader or writer

// A lock on the byte behind the record. It belongs to the descriptor, and outlasts the closing of others.
static struct flock life_byte(int type) {
    return file_lock(type, record_bytes, 1);
}

static void show_sign_of_life() {
    sign_of_life = file_descriptor(nettalvenlib + "forms.lok", O_RDONLY);
    struct flock shared = life_byte(F_RDLCK);
    fcntl(sign_of_life.get(), F_OFD_SETLK, &shared);
}

namespace {

// The record, which nobody else can change while this exists and `is_locked`.
struct locked_record {
    const file_descriptor file{nettalvenlib + "forms.lok", O_RDWR};
    const int open_error = errno;
    const bool is_locked = file && (io_lock(file.get(), 0, record_bytes, SEEK_SET, io_locking::wait,
                                            std::chrono::milliseconds(100)) == 0 ||
                                    !is_lock_of_another(errno));
    std::array<std::uint8_t, record_bytes> bytes{};

    locked_record() {
        if (!is_locked) return;
        if (pread(file.get(), bytes.data(), record_bytes, 0) != record_bytes) bytes = {};
        struct flock other = life_byte(F_WRLCK);
        if (fcntl(file.get(), F_OFD_GETLK, &other) == 0 && other.l_type == F_UNLCK)
            put_be16(&bytes[writer_at], 0);
    }
    bool write() const { return pwrite(file.get(), bytes.data(), record_bytes, 0) == record_bytes; }

    bool has_writer() const { return Get_S(&bytes[writer_at]) != 0; }
    std::string administrator() const {
        return std::string(get_text(std::span(bytes).subspan(name_at, name_bytes)));
    }
    pid_t process() const { return Get_L(&bytes[process_at]); }

    bool is_free_for(forms_lock::kind wanted) const {
        if (wanted == forms_lock::administration)
            return administrator().empty() || process() <= 0 || !runs_own_program(process());
        return !has_writer();
    }

    void note(forms_lock::kind which, bool held) {
        if (which == forms_lock::writing) {
            put_be16(&bytes[writer_at], held);
        } else {
            put_text(std::span(bytes).subspan(name_at, name_bytes), held ? user_name : "");
            put_be32(&bytes[process_at], held ? getpid() : 0);
            put_be32(&bytes[since_at], held ? static_cast<std::uint32_t>(std::time(nullptr)) : 0);
        }
    }

    std::string obstacle(forms_lock::kind wanted) const {
        if (wanted == forms_lock::writing) return phrase(txt::waiting_to_write);
        return phrase(in_quotes(administrator()), txt::administers_since,
                      time_text(get_be32(&bytes[since_at])));
    }
};

}  // namespace

// What is in the way; nothing when the lock is granted.
static std::string try_lock(forms_lock::kind wanted) {
    locked_record record;
    if (!record.file) {
        if (wanted == forms_lock::administration)
            mess(txt::cannot_open_lock, std::to_string(record.open_error) + ',', txt::call_administrator);
        return {};
    }
    if (!record.is_locked || !record.is_free_for(wanted)) return record.obstacle(wanted);
    if (wanted != forms_lock::administration && !sign_of_life) show_sign_of_life();
    record.note(wanted, true);
    if (record.write()) held_kinds |= wanted;
    return {};
}

static bool wait_without_screen(forms_lock::kind wanted) {
    return wait_for_lock([&] {
        if (try_lock(wanted).empty()) return 0;
        errno = EAGAIN;
        return -1;
    });
}

static bool create_forms_lock(forms_lock::kind wanted) {
    constexpr int attempts = 10, retry_button = 0;
    for (int attempt = 1;; ++attempt) {
        const std::string obstacle = try_lock(wanted);
        if (obstacle.empty()) {
            if (attempt > 1) clrmsg();
            return true;
        }
        if (_batched) return wait_without_screen(wanted);
        if (attempt % attempts == 0) {
            clrmsg();
            if (retry_cancel_box(text_of(txt::prog_title), retry_button, obstacle) != retry_button)
                return false;
            continue;
        }
        show_progress(phrase(txt::waiting_for_lock));
        sleep(1);
        serve_signals();
    }
}

static void remove_forms_lock(forms_lock::kind which) {
    if (!(held_kinds & which)) return;
    held_kinds &= ~which;
    wait_for_lock([which] {
        locked_record record;
        errno = EAGAIN;
        if (record.file && !record.is_locked) return -1;
        record.note(which, false);
        if (record.file) record.write();
        return 0;
    });
    if (!(held_kinds & ~forms_lock::administration)) sign_of_life.close();
}

forms_lock::forms_lock(kind wanted) : taken(wanted), granted(create_forms_lock(wanted)) {}

forms_lock::~forms_lock() {
    remove_forms_lock(taken);
}

void forms_lock::release_all() {
    for (const kind which : {writing, administration}) remove_forms_lock(which);
}
