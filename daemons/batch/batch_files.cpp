#include "daemons/batch/batch_files.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <sstream>
#include <tuple>

#include "lib/file_rights.h"
#include "lib/site/error_log.h"
#include "lib/site/paths.h"
#include "lib/site/processes.h"
#include "lib/site/settings.h"
#include "lib/text.h"

int queue_count;

void get_queue_count() {
    constexpr int usual = 4;
    std::string record(sysctrl_bytes, '\0');
    std::ifstream file(talvenlib + "zorctrl", std::ios::binary);
    const int count = file.read(record.data(), sysctrl_bytes) ? record[ctrl_batch_queues] : 0;
    queue_count = count >= 1 && count <= most_queues ? count : usual;
}

std::string batch_directory() {
    return talvendir + "batch/";
}

void batch_failure(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    std::vprintf(format, arguments);
    va_end(arguments);
    std::exit(-1);
}

long get_number(std::string_view text, bool lenient) {
    constexpr long beyond_all = 99'999'999'999;
    long value = 0;
    for (const char c : text) {
        if (c >= '0' && c <= '9')
            value = std::min(value * 10 + (c - '0'), beyond_all);
        else if (c != '-' && !lenient)
            batch_failure("Invalid number specified '%s'\n", std::string(text).c_str());
    }
    return text.find('-') != text.npos ? -value : value;
}

// --- files that anybody may have made

static bool is_sound(const struct stat& status) {
    return S_ISREG(status.st_mode) && status.st_nlink == 1 && !(status.st_mode & (S_IWGRP | S_IWOTH));
}

bool is_job(const struct stat& status) {
    return S_ISREG(status.st_mode) && (status.st_mode & ALLPERMS) == job_mode;
}

static file_descriptor open_judged(const std::string& path, int access, struct stat& status,
                                   bool (*is_right)(const struct stat&)) {
    file_descriptor file(path, access | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY);
    if (!file || (fstat(file.get(), &status) == 0 && is_right(status))) return file;
    file.close();
    errno = EPERM;
    return file;
}

file_descriptor open_job(const batch_job_name& name, int access, struct stat& status) {
    return open_judged(name.path(), access, status, is_job);
}

file_descriptor open_sound(const std::string& path, int access, struct stat& status) {
    return open_judged(path, access, status, is_sound);
}

std::string folder_number(const std::string& directory) {
    struct stat status;
    // A new folder of somebody else's can get the number of one that is gone.
    return stat(directory.c_str(), &status) == 0
               ? std::to_string(status.st_ino) + ' ' + std::to_string(status.st_uid)
               : "";
}

void put_directory_aside(const std::string& path) {
    std::string place = batch_directory() + "TmpXXXXXX";
    if (mkdtemp(place.data()) && std::rename(path.c_str(), place.c_str()) != 0) rmdir(place.c_str());
}

// A reader that opens the file just before a writer replaces it finds it without any link, and looks again.
static file_descriptor open_roots(const std::string& path, int access, struct stat& status) {
    for (;;) {
        status.st_nlink = 1;
        file_descriptor file = open_sound(path, access, status);
        if (file || status.st_nlink != 0)
            return file && status.st_uid == 0 ? std::move(file) : file_descriptor();
    }
}

static bool replace_as_root(const std::string& path, std::string_view content) {
    std::string beside = batch_directory() + "TmpXXXXXX";
    const file_descriptor file(mkostemp(beside.data(), O_CLOEXEC));
    if (!file) return false;
    if (fchmod(file.get(), 0644) == 0 && write_all(file.get(), content)) {
        if (std::rename(beside.c_str(), path.c_str()) == 0) return true;
        // Somebody's directory is in the way, and gets the temporary name.
        if (renameat2(AT_FDCWD, beside.c_str(), AT_FDCWD, path.c_str(), RENAME_EXCHANGE) == 0) return true;
    }
    unlink(beside.c_str());
    return false;
}

// A backup may keep a link to the log, which then goes on in a new file. Another file that somebody has
// linked there shows nothing that he couldn't read.
static std::string log_so_far(const std::string& path) {
    const auto is_public = [](const struct stat& file) {
        constexpr off_t longest = 1 << 28;
        return S_ISREG(file.st_mode) && file.st_uid == 0 && (file.st_mode & S_IROTH) &&
               file.st_size <= longest;
    };
    struct stat status {};
    const file_descriptor log = open_judged(path, O_RDONLY, status, is_public);
    std::string text;
    const auto take = [&](std::string_view block) { return !(text += block).empty(); };
    return log && read_blocks(log.get(), take) ? text : "";
}

file_descriptor open_error_log() {
    const std::string path = batch_directory() + "error.log";
    struct stat status {};
    file_descriptor log = open_roots(path, O_WRONLY | O_APPEND, status);
    if (!log && geteuid() == 0 && replace_as_root(path, log_so_far(path)))
        log = open_roots(path, O_WRONLY | O_APPEND, status);
    return log;
}

void log_error(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string entry =
        '\n' + system_date_text(std::time(nullptr)) + '\n' + text_vformat(format, arguments);
    va_end(arguments);
    if (const file_descriptor log = open_error_log()) write_all(log.get(), entry);
}

// --- names of jobs

std::string batch_job_name::digits() const {
    return text_format("%06d", number);
}

std::string batch_job_name::text() const {
    return text_format("%c%c%d", state, 'A' + queue, priority) + digits();
}

static std::optional<batch_job_name> parse_job_name(std::string_view text) {
    if (text.size() != 9 || std::string_view("SHA").find(text[0]) == text.npos || text[1] < 'A' ||
        text[1] > 'Z' || text.find_first_not_of("0123456789", 2) != text.npos)
        return std::nullopt;
    return batch_job_name{static_cast<job_state>(text[0]), text[1] - 'A', text[2] - '0',
                          leading_number(text.substr(3))};
}

std::optional<std::vector<found_job>> find_jobs() {
    const std::unique_ptr<DIR, int (*)(DIR*)> directory(opendir(batch_directory().c_str()), closedir);
    if (!directory) return std::nullopt;
    std::vector<found_job> jobs;
    bool one_has_moved = true;  // between reading its name and looking at it: it may be there under another
    for (int round = 0; round < 5 && one_has_moved; ++round) {
        jobs.clear();
        one_has_moved = false;
        rewinddir(directory.get());
        while (const dirent* const entry = readdir(directory.get())) {
            const std::optional<batch_job_name> name = parse_job_name(entry->d_name);
            if (!name) continue;
            struct stat status {};
            if (fstatat(dirfd(directory.get()), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0)
                jobs.push_back({*name, status});
            else if (errno == ENOENT)
                one_has_moved = true;
            else
                log_error("Can't stat '%s' (errno=%d)\n", entry->d_name, errno);
        }
    }
    return jobs;
}

bool runs_before(const found_job& one, const found_job& other) {
    const auto rank = [](const found_job& job) {
        return std::tuple(-job.name.priority, job.status.st_mtim.tv_sec, job.status.st_mtim.tv_nsec,
                          job.name.number);
    };
    return rank(one) < rank(other);
}

bool rename_job(const batch_job_name& from, const batch_job_name& to) {
    return renameat2(AT_FDCWD, from.path().c_str(), AT_FDCWD, to.path().c_str(), RENAME_NOREPLACE) == 0;
}

// --- control files

std::string hold_time_text(std::time_t time) {
    return text_format("%10lu", static_cast<unsigned long>(time));
}

static std::string read_start(int file, std::size_t length) {
    std::string text(length, '\0');
    const std::int64_t got = read_at(file, 0, {reinterpret_cast<std::uint8_t*>(text.data()), text.size()});
    return text.substr(0, static_cast<std::size_t>(std::max<std::int64_t>(got, 0)));
}

std::time_t read_hold_time(int file) {
    return get_number(read_start(file, hold_time_text(0).size()), true);
}

std::string batch_job_file::text() const {
    std::string lines = hold_time_text(hold_time) + '\n' + directory + '\n' + mark + "\n\n" + output + '\n' +
                        kind + '\n' + std::to_string(arguments.size()) + '\n';
    for (const auto* list : {&arguments, &environment})
        for (const std::string& line : *list) lines += line + '\n';
    return lines;
}

std::string batch_job_file::variable(std::string_view name) const {
    for (const std::string& entry : environment)
        if (entry.starts_with(std::string(name) + '=')) return entry.substr(name.size() + 1);
    return {};
}

static std::optional<batch_job_file> parse_job(std::string text) {
    std::istringstream lines(std::move(text));
    batch_job_file job;
    std::string hold, groups, kind, count, line;
    for (std::string* const part : {&hold, &job.directory, &job.mark, &groups})
        if (!std::getline(lines, *part)) return std::nullopt;
    job.hold_time = get_number(hold, true);

    for (std::string* const part : {&job.output, &kind, &count}) std::getline(lines, *part);
    job.kind = kind[0];
    for (long left = get_number(count, true); left > 0 && std::getline(lines, line); --left)
        job.arguments.push_back(line);
    job.is_whole = lines && !job.arguments.empty();
    while (std::getline(lines, line)) job.environment.push_back(line);
    return job;
}

std::optional<batch_job_file> read_job_start(int file) {
    constexpr std::size_t enough = 1 << 14;
    return parse_job(read_start(file, enough));
}

std::optional<batch_job_file> read_job(int file) {
    constexpr off_t largest = 8 << 20;  // more than any program can be started with
    struct stat status {};
    if (fstat(file, &status) != 0 || status.st_size > largest) return std::nullopt;
    return parse_job(read_start(file, static_cast<std::size_t>(status.st_size)));
}

// --- lock and job pid files

static std::string lock_path(int queue) {
    return batch_directory() + "LOCK_" + static_cast<char>('A' + queue);
}
static std::string job_pid_path(int queue) {
    return batch_directory() + "PID_" + static_cast<char>('A' + queue);
}

static bool write_pid(const std::string& path, pid_t content, const char* what) {
    if (replace_as_root(path, text_format("%10d\n", content))) return true;
    std::printf("Can't create %s file (%s)\n", what, path.c_str());
    return false;
}

// Root also for a process that runs a set-user-id program.
static std::optional<uid_t> user_of(pid_t process) {
    struct stat status {};
    if (stat(("/proc/" + std::to_string(process)).c_str(), &status) != 0) return std::nullopt;
    return status.st_uid;
}

// The number in a lock file may be another process's by now, even another installation's daemon, and the
// clock is often set just after the machine has started one, which then seems younger than the file. So a
// daemon is known by its looks, which neither a user's process nor a command of root's has, by where it works
// and by its program: any user can start a set-user-id one under this name. Only root can see these, and only
// he signals it.
static bool looks_like_daemon(pid_t process) {
    const std::string about = "/proc/" + std::to_string(process);
    std::string name;
    std::getline(std::ifstream(about + "/comm"), name);
    if (name != "zorbatch" || user_of(process) != 0U || getsid(process) != process) return false;
    if (geteuid() != 0) return true;
    struct stat here {
    }, own{};
    std::error_code unknown;  // by its name, as a newer one may have taken its place
    const std::string program = std::filesystem::read_symlink(about + "/exe", unknown).filename();
    return program.starts_with("zorbatch") && process != getppid() &&
           stat((about + "/cwd").c_str(), &here) == 0 && stat(batch_directory().c_str(), &own) == 0 &&
           is_same_file(here, own);
}

namespace {

struct named_process {
    long content;
    pid_t living;  // 0 when the process that was meant is gone
};

}  // namespace

static std::optional<named_process> read_pid(const std::string& path, bool names_daemon) {
    struct stat status {};
    const file_descriptor file = open_roots(path, O_RDONLY, status);
    if (!file) return std::nullopt;
    char text[48];
    const std::string_view start(
        text, static_cast<std::size_t>(std::max<ssize_t>(read(file.get(), text, sizeof text), 0)));
    const long content = get_number(start.substr(0, start.find('\n')), true);
    const auto process = static_cast<pid_t>(std::min<long>(std::abs(content), INT32_MAX));
    if (process < 2) return named_process{content, 0};
    if (names_daemon && user_of(process) && !looks_like_daemon(process)) return named_process{content, 0};
    const timespec soon{std::time(nullptr) + 1, 0};
    return named_process{content,
                         process_predates(process, names_daemon ? soon : status.st_mtim) ? process : 0};
}

queue_lock lock_status(int queue) {
    const std::optional<named_process> lock = read_pid(lock_path(queue), true);
    struct stat status {};
    if (!lock && errno == EACCES && lstat(lock_path(queue).c_str(), &status) == 0 && status.st_uid == 0) {
        std::printf("Can't access lock file for batch %d\n", queue);
        return {queue_status::served, 0};
    }
    if (!lock) return {queue_status::no_daemon, 0};
    if (lock->content <= 0) return {queue_status::stopped, lock->living};
    return {lock->living != 0 && lock->living != getpid() ? queue_status::served : queue_status::no_daemon,
            lock->living};
}

bool write_lock_file(int queue, pid_t content) {
    return write_pid(lock_path(queue), content, "batch lock");
}

void remove_lock_file(int queue) {
    unlink(lock_path(queue).c_str());
}

bool write_job_pid(int queue) {
    return write_pid(job_pid_path(queue), getpid(), "job pid");
}

pid_t read_job_pid(int queue) {
    const std::optional<named_process> job = read_pid(job_pid_path(queue), false);
    return job && job->content > 0 ? job->living : 0;
}

pid_t process_of(const found_job& job) {
    const pid_t process = job.name.state == job_active ? read_job_pid(job.name.queue) : 0;
    const std::optional<uid_t> user = user_of(process);
    return user == job.status.st_uid || user == 0U ? process : 0;
}

void remove_job_pid(int queue) {
    unlink(job_pid_path(queue).c_str());
}

queue_claims::queue_claims() : lock(talvenlib + "zorbatch.lok", O_RDONLY | O_CREAT | O_NOFOLLOW, 0600) {
    while (lock && flock(lock.get(), LOCK_EX) != 0 && errno == EINTR) continue;
}
