// Keeps this session's record of the session table. Sessions start at the same moment, so the search for a
// slot and the write happen under one lock; nothing is shown to the user, and the program never ended, while
// it is held.
#include "lib/site/session_table.h"

#include <fcntl.h>
#include <pwd.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <map>
#include <utility>
#include <vector>

#include "lib/descriptor.h"
#include "lib/lock_wait.h"
#include "lib/program_hooks.h"
#include "lib/site/data_directory.h"
#include "lib/site/paths.h"
#include "lib/site/processes.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"

utab_record tab_rec = {};
bool _zorutab_initial_entry = true;

static utab_record old_tab_rec = {};  // of the live session whose record was taken over; zero: none
static off_t slot = -1;               // the record's place in the file, -1 without one
static std::string terminal_override;

namespace {

// The open and locked table.
struct locked_table {
    int fd = -1;
    bool is_locked = false;
    locked_table() {
        if (talvendir.empty()) get_talven();
        open_file();
        if (fd < 0 && (errno == EMFILE || errno == ENFILE) && close_a_file() == 0) open_file();
        if (fd >= 0) lock();
    }
    ~locked_table() {
        if (fd >= 0) close(fd);
    }
    locked_table(const locked_table&) = delete;
    locked_table& operator=(const locked_table&) = delete;

    // Anybody can keep the lock, which nobody needs for long: that delays a program once. In a crowd, the
    // table changes all the time.
    void lock() {
        static std::chrono::milliseconds patience{500};
        for (int round = 0; round < 4 && !is_locked; ++round) {
            const std::int64_t last_change = changed_at();
            is_locked = wait_for_lock([this] { return flock(fd, LOCK_EX | LOCK_NB); }, patience);
            if (changed_at() == last_change) break;
        }
        if (!is_locked) patience /= 10;
    }
    std::int64_t changed_at() const {
        struct stat status {};
        fstat(fd, &status);
        return status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec;
    }

    static std::string path() { return talvenlib + "zorutab"; }
    void open_file() { fd = open(path().c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666); }
    bool read_at(off_t at, utab_record& record) const {
        return pread(fd, record.data(), utab_bytes, at) == utab_bytes;
    }
    // Fills the block with the records from a place on; returns how many there are.
    std::size_t read_block(off_t at, std::vector<utab_record>& block) const {
        const ssize_t length = pread(fd, block.data(), block.size() * utab_bytes, at);
        return length > 0 ? static_cast<std::size_t>(length) / utab_bytes : 0;
    }
    // Where the record stands then, which is no other session's place, with or without the lock.
    off_t append(const utab_record& record) const {
        const file_descriptor end(path(), O_WRONLY | O_APPEND);
        const off_t torn = lseek(end.get(), 0, SEEK_END) % utab_bytes;
        if (is_locked && torn > 0 && ftruncate(end.get(), lseek(end.get(), 0, SEEK_CUR) - torn) != 0)
            return -1;
        errno = ENOSPC;
        if (write(end.get(), record.data(), utab_bytes) != utab_bytes) return -1;
        const off_t next = lseek(end.get(), 0, SEEK_CUR);
        // Recovery finds the logs through the table, also of sessions that begin on a full disk.
        fallocate(end.get(), FALLOC_FL_KEEP_SIZE, next, 256 * utab_bytes);
        return next - utab_bytes;
    }
    bool write_at(off_t at, const utab_record& record) const {
        errno = ENOSPC;  // what a short write means
        return pwrite(fd, record.data(), utab_bytes, at) == utab_bytes;
    }
    // An empty record takes no room on the disk, and tells recovery that a session is missing.
    void leave_gap() const {
        const off_t end = lseek(fd, 0, SEEK_END) / utab_bytes * utab_bytes;
        utab_record last;
        const bool has_gap = end > 0 && read_at(end - utab_bytes, last) && last == utab_record{};
        if (is_locked && !has_gap) static_cast<void>(ftruncate(fd, end + utab_bytes) == 0);
    }
};

// What went wrong with the table, told once it is closed.
using table_error = std::string;

}  // namespace

static byte_span bytes_of(utab_record& record, int offset, int length) {
    return byte_span(record).subspan(static_cast<std::size_t>(offset), static_cast<std::size_t>(length));
}

static std::string_view text_of(const utab_record& record, int offset, int length) {
    return get_text(
        const_bytes(record).subspan(static_cast<std::size_t>(offset), static_cast<std::size_t>(length)));
}

static std::string_view terminal_of(const utab_record& record) {
    return text_of(record, utab_tty, utab_tty_bytes);
}

static bool is_free(const utab_record& record) {
    return !process_exists(Get_L(record.data() + utab_pid));
}

// The terminal of this session: empty in batch and without one.
static std::string terminal_name() {
    if (!terminal_override.empty()) return terminal_override;
    const char* name = _batched || !isatty(STDERR_FILENO) ? nullptr : ttyname(STDERR_FILENO);
    return std::string(name ? name : "").substr(0, utab_tty_bytes);
}

// Anybody can make the table as long as he likes. It ends at the first empty record, which no
// session writes, or after more sessions than a machine has.
constexpr off_t longest_table = off_t{1 << 16} * utab_bytes;

static bool ends_table(const utab_record& record, off_t at) {
    const bool is_empty = Get_L(record.data() + utab_pid) == 0 && terminal_of(record).empty();
    return is_empty || at >= longest_table;
}

// Finds the session's slot; true when it holds the record of a live session on the same terminal, which
// becomes `tab_rec`. Terminals reuse their own record only, batch, API and SQL sessions a free one of their
// kind, and others none: they make the table long, so it is read in blocks. Without the lock, other sessions
// may take the same free record. `slot` stays -1 where the record has to go to the end.
static bool find_slot(const locked_table& table, const std::string& terminal) {
    const bool shares_records = terminal.empty() || terminal.starts_with('<');
    const std::string wanted = terminal.empty() && _batched ? "<batched>" : terminal;
    slot = -1;
    std::vector<utab_record> block(256);
    off_t at = 0;
    for (bool more = true; more;) {
        const std::size_t count = table.read_block(at, block);
        more = count == block.size();
        for (std::size_t i = 0; i < count; ++i, at += utab_bytes) {
            const utab_record& record = block[i];
            if (ends_table(record, at)) {
                if (slot < 0 && table.is_locked) slot = at;
                return false;
            }
            if (terminal_of(record) != wanted) continue;
            const bool free = is_free(record);
            if (shares_records) {
                if (free && slot < 0 && table.is_locked) slot = at;
                continue;
            }
            slot = at;
            if (free) continue;
            tab_rec = old_tab_rec = record;
            tab_rec[utab_outlived] = 0;
            return true;
        }
    }
    return false;
}

static void make_record(const std::string& terminal) {
    tab_rec = {};
    put_be32(tab_rec.data() + utab_login_time, static_cast<std::uint32_t>(std::time(nullptr)));
    put_text(bytes_of(tab_rec, utab_user, utab_user_bytes), user_name);
    const std::string_view stand_in = _batched ? "<batched>" : "<unknown>";
    put_text(bytes_of(tab_rec, utab_tty, utab_tty_bytes), terminal.empty() ? stand_in : terminal);
}

// Anybody can empty the table, or write there what he likes. A record that is gone is written again, at the
// end.
static bool is_still_there(const locked_table& table, utab_record& record) {
    const bool found = table.read_at(slot, record) && terminal_of(record) == terminal_of(tab_rec);
    if (!found) slot = -1;
    return found;
}

// Reads the record again, which other sessions on this terminal may have changed.
static bool read_record_again(const locked_table& table) {
    utab_record record;
    const bool found = is_still_there(table, record);
    if (found) tab_rec = record;
    return found;
}

static void put_directory(const std::string& directory) {
    const std::string host = hooks.use_network() == 1 ? hooks.host_name() : "";
    const std::string text = host.empty() ? directory : host + ":" + directory;
    put_text(bytes_of(tab_rec, utab_directory, utab_directory_bytes), text);
}

// Frees the record, or gives it back to the session that it was taken from. Sessions of one terminal need not
// end in the order in which they began: one that ends while another holds the record marks it, so that the
// holder does not bring the ended session back.
static void give_up_record() {
    const std::int32_t holder = Get_L(tab_rec.data() + utab_pid);
    if (holder != getpid() && process_exists(holder)) {
        tab_rec[utab_outlived] = 1;
    } else if (holder == getpid() && !tab_rec[utab_outlived] && !is_free(old_tab_rec)) {
        tab_rec = old_tab_rec;
    } else {
        put_be32(tab_rec.data() + utab_pid, 0);
    }
}

static table_error write_record(const locked_table& table) {
    if (slot < 0 ? (slot = table.append(tab_rec)) >= 0 : table.write_at(slot, tab_rec)) return {};
    const int error = errno;
    table.leave_gap();
    return text_format("Error %d encountered writing to '%s'", error, table.path().c_str());
}

static table_error open_error() {
    return text_format("Error %d encountered opening utab file '%s'", errno, locked_table::path().c_str());
}

static table_error update_record(const std::string& program, const std::string& directory) {
    const locked_table table;
    if (table.fd < 0) return open_error();

    bool has_record = slot >= 0;
    if (!has_record) {
        const std::string terminal = terminal_name();
        old_tab_rec = {};
        has_record = find_slot(table, terminal);
        _zorutab_initial_entry = !has_record;
        if (!has_record) make_record(terminal);
    } else if (!read_record_again(table) && program.empty()) {
        return {};
    }

    if (program.empty()) {
        give_up_record();
    } else {
        put_text(bytes_of(tab_rec, utab_program, utab_program_bytes), program);
        if (!directory.empty() || !has_record)
            put_directory(directory.empty() ? current_directory() : directory);
        put_be32(tab_rec.data() + utab_pid, static_cast<std::uint32_t>(getpid()));
    }
    table_error error = write_record(table);
    if (!error.empty() || program.empty()) slot = -1;
    return error;
}

utab_entry get_utab_entry(const utab_record& record) {
    return {.pid = Get_L(record.data() + utab_pid),
            .login_time = get_be32(record.data() + utab_login_time),
            .user = std::string(text_of(record, utab_user, utab_user_bytes)),
            .tty = std::string(terminal_of(record)),
            .program = std::string(text_of(record, utab_program, utab_program_bytes)),
            .directory = std::string(text_of(record, utab_directory, utab_directory_bytes))};
}

namespace {

// Anybody can fill the table, and its readers hold locks: so the list of users isn't asked for each record.
class session_owners {
  public:
    std::string owner_of(const utab_entry& session);

  private:
    std::string full_name_of(const utab_entry& session);

    std::map<std::int32_t, std::string> of_processes;  // empty: the table tells it
    std::map<std::string, std::string> full_names;
};

}  // namespace

// The table holds only the start of a long name.
std::string session_owners::full_name_of(const utab_entry& session) {
    constexpr std::size_t most_names = 1000;
    if (std::ssize(session.user) < utab_user_bytes || full_names.size() == most_names) return session.user;
    const auto [place, is_new] = full_names.try_emplace(session.user);
    if (is_new) place->second = get_full_name(session.user);
    return place->second;
}

// The user whose process it is, whatever the table says. Only the super-user's programs work for others, and
// of a process that is hidden there is nothing better.
std::string session_owners::owner_of(const utab_entry& session) {
    const auto [name, is_new] = of_processes.try_emplace(session.pid);
    const uid_t user = is_new && session.pid > 0 ? owner_of_process(session.pid).value_or(0) : 0;
    if (user != 0) {
        const passwd* const named = getpwnam(session.user.c_str());
        const bool is_his = named && named->pw_uid == user;
        const passwd* const owner = is_his ? nullptr : getpwuid(user);
        name->second = owner ? owner->pw_name : full_name_of(session);
    }
    return name->second.empty() ? full_name_of(session) : name->second;
}

std::optional<std::vector<utab_entry>> read_session_table(bool* lacks_sessions) {
    if (talvendir.empty()) get_talven();
    const file_descriptor table(locked_table::path(), O_RDONLY);
    if (!table) return std::nullopt;
    std::vector<utab_entry> entries;
    session_owners owners;
    off_t at = 0;
    for (utab_record record; read(table.get(), record.data(), utab_bytes) == utab_bytes; at += utab_bytes) {
        if (ends_table(record, at)) {
            if (lacks_sessions) *lacks_sessions = true;
            break;
        }
        entries.push_back(get_utab_entry(record));
        entries.back().user = owners.owner_of(entries.back());
    }
    return entries;
}

bool process_exists(std::int32_t pid) {
    return pid > 0 && (kill(pid, 0) == 0 || errno == EPERM);
}

int zor_utab(const std::string& program, const std::string& directory) {
    const bool complete =
        hooks.use_network() == 1 || directory.starts_with('/') || directory.starts_with('\\');
    note_data_directory(directory.empty() || complete ? directory : current_directory());

    if (slot < 0) {
        if (program.empty()) return 0;
        hooks.zor_signal();
    }
    const table_error error = update_record(program, _zor_cwd);
    if (error.empty()) return 0;
    hooks.message(error);
    return -1;
}

void end_utab() {
    if (slot >= 0) zor_utab("", "");
    slot = -1;
}

void put_back_utab() {
    if (slot < 0) return;
    table_error error;
    {
        const locked_table table;
        utab_record changed;
        if (table.fd >= 0) is_still_there(table, changed);
        error = table.fd < 0 ? open_error() : write_record(table);
    }
    if (!error.empty()) hooks.message(error);
}

void set_utab_tty(const std::string& name) {
    terminal_override = name.substr(0, utab_tty_bytes - 1);
}

// --- what recovery keeps

constexpr char recovery_terminal[] = "<recovery>";
constexpr std::int32_t no_process = INT32_MAX;  // the system's numbers end long before

bool is_kept_for_recovery(const utab_entry& entry) {
    return entry.tty == recovery_terminal;
}

static utab_record recovery_record(const std::string& directory) {
    utab_record record = {};
    put_be32(record.data() + utab_pid, directory.empty() ? 0 : no_process);
    put_be32(record.data() + utab_login_time, static_cast<std::uint32_t>(std::time(nullptr)));
    put_text(bytes_of(record, utab_tty, utab_tty_bytes), recovery_terminal);
    put_text(bytes_of(record, utab_directory, utab_directory_bytes), directory);
    return record;
}

void keep_for_recovery(std::vector<std::string> directories) {
    const locked_table table;
    std::vector<off_t> unused;
    utab_record record;
    off_t end = 0;
    for (; table.read_at(end, record) && !ends_table(record, end); end += utab_bytes) {
        if (terminal_of(record) != recovery_terminal) continue;
        if (std::erase(directories, text_of(record, utab_directory, utab_directory_bytes)) == 0)
            unused.push_back(end);
    }
    for (const std::string& directory : directories) {
        record = recovery_record(directory);
        if (unused.empty()) {
            table.is_locked ? void(table.write_at(std::exchange(end, end + utab_bytes), record))
                            : void(table.append(record));
            continue;
        }
        table.write_at(unused.back(), record);
        unused.pop_back();
    }
    for (const off_t at : unused) table.write_at(at, recovery_record(""));
}

void also_keep_for_recovery(const std::string& directory) {
    const locked_table table;
    const utab_record wanted = recovery_record(directory);
    const std::string name = get_utab_entry(wanted).directory;  // as much of it as there is room for
    off_t end = 0;
    for (utab_record record; table.read_at(end, record) && !ends_table(record, end); end += utab_bytes)
        if (const utab_entry entry = get_utab_entry(record);
            is_kept_for_recovery(entry) && entry.directory == name)
            return;
    table.is_locked ? void(table.write_at(end, wanted)) : void(table.append(wanted));
}
