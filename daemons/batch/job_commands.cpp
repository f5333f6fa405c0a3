// What a job's owner, or root, does with a job that is queued: move it, raise it, hold it, cancel it.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>

#include "daemons/batch/commands.h"
#include "lib/site/error_log.h"
#include "lib/site/processes.h"
#include "lib/text.h"

// The commands here send their job numbers through for_each_job, which looks a job up, checks the
// caller's right to it and hands it to an action that answers done, refused or renamed. Queue,
// priority and state are part of a job file's name, so a change is a rename, and a name that has
// gone (ENOENT) starts the search for that number again. Cancelling removes the file of a job that
// isn't active; an active one is signalled after a question on the terminal. Refusals are printed
// at once, and a command gives true only when each number ended as done.
bool is_on_terminal() {
    return isatty(STDIN_FILENO) && isatty(STDOUT_FILENO);
}

std::vector<found_job> sound_jobs() {
    auto jobs = find_jobs();
    if (!jobs) batch_failure("Can't access batch directory '%s'\n", batch_directory().c_str());
    std::erase_if(*jobs, [](const found_job& job) { return !is_job(job.status); });
    return *jobs;
}

// Somebody else may have given a file of his the same number: the caller's own comes first.
static std::vector<found_job> jobs_called(const std::string& number) {
    constexpr std::size_t digits = 6;
    // Nothing longer can match, and the unsigned subtraction below would wrap around.
    if (number.empty() || number.size() > digits) return {};
    std::vector<found_job> found = sound_jobs();
    // Leading zeros may be left out: "42" is padded to "000042" before it is compared.
    std::erase_if(found, [&](const found_job& job) {
        return job.name.digits() != std::string(digits - number.size(), '0') + number;
    });
    // A job of the caller's own is returned alone. Without one all matches go back, so that
    // for_each_job can see whether they have different owners.
    const auto own =
        std::ranges::find(found, getuid(), [](const found_job& job) { return job.status.st_uid; });
    return own == found.end() ? found : std::vector{*own};
}

namespace {

enum class job_result {
    done,
    refused,  // which the user has been told
    renamed   // in the meantime: the job is looked for again
};

}  // namespace

// Both values go to printf whatever the format asks for; it ignores surplus arguments, so a format
// may leave out the error.
static job_result refuse(const char* format, const char* number, int error = 0) {
    std::printf(format, number, error);
    return job_result::refused;
}

static job_result refuse_stranger(const char* number) {
    return refuse("You must own or be super user to access job '%s'\n", number);
}

// Gives whether all was done.
template <class Action>
static bool for_each_job(job_numbers numbers, Action act) {
    bool all_done = true;
    for (std::string text : numbers) {
        map2upper(text);
        const char* const number = text.c_str();
        job_result result;
        // After renamed the search and the checks of ownership are made anew, so the action gets
        // the job's present name and state.
        do {
            const std::vector<found_job> jobs = jobs_called(text);
            result = jobs.empty() ? refuse("Job '%s' does not exist\n", number)
                     : getuid() != 0 && jobs[0].status.st_uid != getuid() ? refuse_stranger(number)
                     : jobs.back().status.st_uid != jobs[0].status.st_uid
                         ? refuse("Several users have a job '%s': remove the wrong file\n", number)
                         : act(jobs[0], number);
        } while (result == job_result::renamed);
        // A refused number spoils the result but doesn't stop the numbers behind it.
        all_done &= result == job_result::done;
    }
    return all_done;
}

static job_result refuse_active(const char* number) {
    return refuse("Sorry, job '%s' is already active\n", number);
}

namespace {

// The formats take the job's number and the new value; that of a failure also the error.
struct change_texts {
    const char *already, *failed, *done;
};

}  // namespace

// The member pointer picks the one field that differs between the old and the new name, which lets
// queue and priority share this code.
static bool change_jobs(job_numbers numbers, int batch_job_name::*what, int value,
                        const change_texts& texts) {
    return for_each_job(numbers, [&](const found_job& found, const char* number) {
        const batch_job_name& job = found.name;
        if (job.state == job_active) return refuse_active(number);
        batch_job_name changed = job;
        changed.*what = value;
        // A job that has the value already isn't renamed, yet it counts as done.
        const char* const text = job.*what == value         ? texts.already
                                 : rename_job(job, changed) ? texts.done
                                                            : texts.failed;
        // This compares addresses, not words: it is true just when the failure format was picked
        // above.
        const bool has_failed = text == texts.failed;
        // errno is still that of rename_job here; a call put in between could change it.
        if (has_failed && errno == ENOENT) return job_result::renamed;
        std::printf(text, number, value, errno);
        return has_failed ? job_result::refused : job_result::done;
    });
}

bool move_jobs(job_numbers jobs, int queue) {
    return change_jobs(
        jobs, &batch_job_name::queue, queue,
        {"Job '%s' already on batch queue %d\n", "Can't move job '%s' to batch %d (errno=%d)\n",
         "Job '%s' moved to batch queue %d\n"});
}

bool set_job_priority(job_numbers jobs, int priority) {
    return change_jobs(
        jobs, &batch_job_name::priority, priority,
        {"Job '%s' already has priority %d\n", "Can't set job '%s' to priority %d (errno=%d)\n",
         "Job '%s' now has a priority of %d\n"});
}

static void tell_hold_time(const char* number, std::time_t until) {
    if (until != 0)
        std::printf("Job '%s' held until %s", number, system_date_text(until).c_str());
    else
        std::printf("Job '%s' taken off hold\n", number);
}

bool hold_jobs(job_numbers jobs, std::time_t until) {
    return for_each_job(jobs, [&](const found_job& found, const char* number) {
        const batch_job_name& job = found.name;
        if (job.state == job_active) return refuse_active(number);
        struct stat status {};
        const file_descriptor file = open_job(job, O_RDWR, status);
        // The file was renamed or removed after the search, so this is no failure yet: the next
        // round finds out which.
        if (!file && errno == ENOENT) return job_result::renamed;
        batch_job_name changed = job;
        // A time of 0 takes the job off hold.
        changed.state = until != 0 ? job_held : job_waiting;
        if (!file) return refuse("Can't open control file for job '%s'\n", number);
        // The time goes into the file before the name says "held", so whoever sees the new name
        // finds the time in place.
        if (!write_all(file.get(), hold_time_text(until)))
            return refuse("Error writing to control file for job '%s'\n", number);
        // A job that is held already just gets another time and keeps its name. If the name is
        // gone by now, the next round writes the time again under the new one.
        if (changed.state != job.state && !rename_job(job, changed))
            return errno == ENOENT ? job_result::renamed
                                   : refuse("Can't change status of job '%s' (errno=%d)\n", number, errno);
        tell_hold_time(number, until);
        return job_result::done;
    });
}

// --- cancelling

static bool user_wants_to_kill(const char* number) {
    // Without a terminal for both input and output nobody can answer, which counts as a no.
    if (!is_on_terminal()) return false;
    std::printf("Job '%s' is active - kill it [y/n]? ", number);
    std::fflush(stdout);
    // Other characters are skipped, such as the line end that an earlier "y" has left in the
    // buffer. The end of the input is a no.
    for (int answer; (answer = std::getchar()) != EOF;)
        if (std::string_view("yYnN").find(static_cast<char>(answer)) != std::string_view::npos)
            return answer == 'y' || answer == 'Y';
    return false;
}

namespace {

struct job_processes {
    pid_t group;
    file_descriptor first;  // the job's own process, which may have joined another group

    // Signal 0 delivers nothing and just tests whether anybody is there, as end_within does. After
    // false the callers read errno.
    bool reach(int signal) const {
        // A negative number addresses the whole process group.
        const bool is_there = kill(-group, signal) == 0;
        // When the first process is still in its own group, the call above has reached it too.
        if (is_there && getpgid(group) == group) return true;  // a second signal would end it untidily
        return (first && signal_held(first, signal)) || is_there;
    }
    bool end_within(int seconds) const;
};

}  // namespace

bool job_processes::end_within(int seconds) const {
    constexpr int looks_a_second = 20;
    // Messages without a flush could stay in the buffer for as long as the wait lasts.
    std::fflush(stdout);
    for (int look = 0; look < seconds * looks_a_second; ++look) {
        usleep(1'000'000 / looks_a_second);
        // ESRCH alone means that the job is gone; with EPERM, for example, there is still a
        // process. At 20 looks a second, 31 seconds make 620 looks, 50 ms apart.
        if (!reach(0) && errno == ESRCH) return true;
    }
    return false;
}

static bool end_job(const job_processes& job, const char* number) {
    // Group 0 must not get further: kill(0, ...) would signal the caller's own group.
    if (job.group == 0) return std::printf("Don't know process group ID of job - can't kill\n"), false;
    if (!job.reach(SIGTERM)) {
        std::printf("Error %d encountered sending signal to process group %d\n", errno, job.group);
        return false;
    }
    // The first second passes in silence, then come a message, 31 more seconds, SIGKILL and a last
    // second, 33 in all. A SIGKILL that no longer finds anybody counts as an end.
    if (!job.end_within(1)) {
        std::printf("Waiting for job to terminate\n");
        if (!job.end_within(31) && job.reach(SIGKILL) && !job.end_within(1))
            return std::printf("Can't kill process group %d\n", job.group), false;
    }
    std::printf("Job '%s' terminated\n", number);
    return true;
}

static job_result kill_job(const found_job& job, const char* number) {
    if (!user_wants_to_kill(number)) return refuse("Active job '%s' not killed\n", number);
    const pid_t process = process_of(job);
    // The process is held before the test below: if that still finds the same file and number, it
    // vouches for the process held here.
    const job_processes running{process, hold_process(process)};
    // While the user was asked the job may have ended, and the queue have begun its next one.
    if (access(job.name.path().c_str(), F_OK) != 0 || process_of(job) != process) return job_result::renamed;
    std::printf("Attempting to kill active job '%s'\n", number);
    return end_job(running, number) ? job_result::done : job_result::refused;
}

bool cancel_jobs(job_numbers jobs) {
    return for_each_job(jobs, [](const found_job& job, const char* number) {
        if (job.name.state == job_active) return kill_job(job, number);
        // Removing the file is all it takes for a job that isn't active. If it started in the
        // meantime and its name changed, the next round finds it active and asks the user.
        if (unlink(job.name.path().c_str()) != 0)
            return errno == ENOENT ? job_result::renamed : refuse_stranger(number);
        std::printf("Job '%s' cancelled\n", number);
        return job_result::done;
    });
}
