// The batch directory, the only channel between users and the daemons that run their jobs.
//
// 1. Every user can put anything there. A file is opened without following links and without waiting, and
//    judged by its descriptor: regular, writable for its owner only, and but for jobs, which a backup may
//    keep under a second name, with one link.
// 2. A job is a control file, and runs as that file's owner. Whoever may write to a folder can move files of
//    others from there to here, and may have had a say in their text. So a job has `job_mode`, which no other
//    file has, only its owner can give it, and which keeps the file from being copied by others.
//    After `chown` such a file may still be another's work. So it also holds a word out of a folder here that
//    is the owner's and closed to all others: nobody else can read it, or move a folder of his own here. That
//    has the login name of its maker, whose number may be a new user's by now. The daemon
//    removes a folder for another name, such as a successor's.
// 3. Its name tells state, queue, priority and number, and changes by one rename that replaces nothing: of
//    two who want it changed, one succeeds.
// 4. A queue's lock file, its job pid file and the error log count only when they belong to root. They are
//    written beside and renamed, and whatever else has their name gets out of the way.
// 5. Whoever decides by a lock file what to write into it holds a `queue_claims`.
#pragma once

#include <sys/stat.h>

#include <ctime>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/descriptor.h"

inline constexpr int most_queues = 26;
extern int queue_count;
void get_queue_count();
std::string batch_directory();  // ends with '/'

// Says it, and ends with -1.
[[noreturn, gnu::format(printf, 1, 2)]] void batch_failure(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void log_error(const char* format, ...);
file_descriptor open_error_log();

// Digits count, a '-' anywhere makes the number negative. Unless lenient, other characters end the program.
long get_number(std::string_view text, bool lenient);

// --- jobs

enum job_state : char { job_waiting = 'S', job_held = 'H', job_active = 'A' };

struct batch_job_name {
    job_state state = job_waiting;
    int queue = 0, priority = 1, number = 0;

    std::string digits() const;  // of the number, all six
    std::string text() const;
    std::string path() const { return batch_directory() + text(); }
};

struct found_job {
    batch_job_name name;
    struct stat status;
};
// Everything that has a job's name, sound or not. Nothing, with `errno` set, when the directory can't be
// read.
std::optional<std::vector<found_job>> find_jobs();
inline constexpr mode_t job_mode = S_ISVTX | S_IRUSR | S_IWUSR;
bool is_job(const struct stat& status);
bool runs_before(const found_job& one, const found_job& other);  // by priority, then by age
bool rename_job(const batch_job_name& from, const batch_job_name& to);
// Both are closed, with `errno` set, when the file can't be opened or isn't what it should be.
file_descriptor open_job(const batch_job_name& name, int access, struct stat& status);
file_descriptor open_sound(const std::string& path, int access, struct stat& status);
void put_directory_aside(const std::string& path);

struct batch_job_file {
    std::time_t hold_time = 0;
    std::string directory;
    std::string mark;
    std::string output;  // empty: it is mailed
    char kind = 0;       // 's' 4GL program, 'q' enquiry, 'c' command
    std::vector<std::string> arguments, environment;
    bool is_whole = true;  // false: the file ends before its last argument

    std::string text() const;
    std::string variable(std::string_view name) const;  // of the job's environment
};
// A job's folder that was closed to others when it was queued stands in its environment by number, too: they
// may give the name to one of theirs before it runs.
inline constexpr char folder_variable[] = "JOB_FOLDER";
std::string folder_number(const std::string& directory);
std::string hold_time_text(std::time_t time);  // the file's first ten bytes
std::time_t read_hold_time(int file);
// Nothing when not even the fourth line is there, which once held groups. Anybody can leave long files here:
// the start has the mark, and what a list shows.
std::optional<batch_job_file> read_job(int file);
std::optional<batch_job_file> read_job_start(int file);

std::string make_job_mark(
    const std::string& user);  // for this process's user; empty, with `errno`, on failure
bool is_job_mark_of(const std::string& mark, const std::string& user, uid_t number);
void remove_false_marks();  // the daemon's, as rule 2 says

// --- queues

enum class queue_status { no_daemon = -1, stopped = 0, served = 1 };
struct queue_lock {
    queue_status status;
    // The living daemon that serves the queue or holds it stopped, perhaps this process; else 0.
    pid_t daemon;
};
queue_lock lock_status(int queue);
bool write_lock_file(int queue, pid_t content);  // negative or 0: the queue is stopped
void remove_lock_file(int queue);

bool write_job_pid(int queue);
pid_t read_job_pid(int queue);  // 0 unless that process still runs
// Anybody can name a file like an active job, and a killed daemon leaves one so: 0 unless the process that
// the queue runs can be this job's.
pid_t process_of(const found_job& job);
void remove_job_pid(int queue);

// Keeps other processes of root's from the lock files. It lies in lib, where no user can hold it.
class queue_claims {
  public:
    queue_claims();

  private:
    file_descriptor lock;
};
