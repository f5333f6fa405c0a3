// What a job's owner, or root, does with a job that is queued: move it, raise it, hold it, cancel it.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>

#include "daemons/batch/commands.h"
#include "lib/site/error_log.h"
#include "lib/text.h"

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
static std::optional<found_job> find_job(const std::string& number) {
    constexpr std::size_t digits = 6;
    if (number.empty() || number.size() > digits) return std::nullopt;
    std::optional<found_job> found;
    for (const found_job& job : sound_jobs())
        if (job.name.digits() == std::string(digits - number.size(), '0') + number &&
            (!found || job.status.st_uid == getuid()))
            found = job;
    return found;
}

// `act` gives false when the job has changed its name in the meantime; it is then looked for again.
template <class Action>
static void for_each_job(job_numbers numbers, Action act) {
    for (std::string number : numbers) {
        map2upper(number);
        for (bool done = false; !done;) {
            const std::optional<found_job> job = find_job(number);
            done = true;
            if (!job)
                std::printf("Job '%s' does not exist\n", number.c_str());
            else if (getuid() != 0 && job->status.st_uid != getuid())
                std::printf("You must own or be super user to access job '%s'\n", number.c_str());
            else
                done = act(*job, number.c_str());
        }
    }
}

static bool refused_as_active(const batch_job_name& job, const char* number) {
    if (job.state == job_active) std::printf("Sorry, job '%s' is already active\n", number);
    return job.state == job_active;
}

// The formats take the job's number and the new value; that of a failure also the error.
struct change_texts {
    const char *already, *failed, *done;
};
static void change_jobs(job_numbers numbers, int batch_job_name::*what, int value,
                        const change_texts& texts) {
    for_each_job(numbers, [&](const found_job& found, const char* number) {
        const batch_job_name& job = found.name;
        if (refused_as_active(job, number)) return true;
        batch_job_name changed = job;
        changed.*what = value;
        const char* const text = job.*what == value         ? texts.already
                                 : rename_job(job, changed) ? texts.done
                                                            : texts.failed;
        if (text == texts.failed && errno == ENOENT) return false;
        std::printf(text, number, value, errno);
        return true;
    });
}

void move_jobs(job_numbers jobs, int queue) {
    change_jobs(jobs, &batch_job_name::queue, queue,
                {"Job '%s' already on batch queue %d\n", "Can't move job '%s' to batch %d (errno=%d)\n",
                 "Job '%s' moved to batch queue %d\n"});
}

void set_job_priority(job_numbers jobs, int priority) {
    change_jobs(jobs, &batch_job_name::priority, priority,
                {"Job '%s' already has priority %d\n", "Can't set job '%s' to priority %d (errno=%d)\n",
                 "Job '%s' now has a priority of %d\n"});
}

static void tell_hold_time(const char* number, std::time_t until) {
    if (until != 0)
        std::printf("Job '%s' held until %s", number, system_date_text(until).c_str());
    else
        std::printf("Job '%s' taken off hold\n", number);
}

void hold_jobs(job_numbers jobs, std::time_t until) {
    for_each_job(jobs, [&](const found_job& found, const char* number) {
        const batch_job_name& job = found.name;
        if (refused_as_active(job, number)) return true;
        struct stat status {};
        const file_descriptor file = open_job(job, O_RDWR, status);
        if (!file && errno == ENOENT) return false;
        batch_job_name changed = job;
        changed.state = until != 0 ? job_held : job_waiting;
        if (!file)
            std::printf("Can't open control file for job '%s'\n", number);
        else if (!write_all(file.get(), hold_time_text(until)))
            std::printf("Error writing to control file for job '%s'\n", number);
        else if (changed.state == job.state || rename_job(job, changed))
            tell_hold_time(number, until);
        else if (errno == ENOENT)
            return false;
        else
            std::printf("Can't change status of job '%s' (errno=%d)\n", number, errno);
        return true;
    });
}

// --- cancelling

static bool user_wants_to_kill(const char* number) {
    if (!is_on_terminal()) return false;
    std::printf("Job '%s' is active - kill it [y/n]? ", number);
    std::fflush(stdout);
    for (int answer; (answer = std::getchar()) != EOF;)
        if (std::string_view("yYnN").find(static_cast<char>(answer)) != std::string_view::npos)
            return answer == 'y' || answer == 'Y';
    return false;
}

static bool group_ends(pid_t group, int seconds) {
    constexpr int looks_a_second = 20;
    std::fflush(stdout);
    for (int look = 0; look < seconds * looks_a_second; ++look) {
        usleep(1'000'000 / looks_a_second);
        if (kill(-group, 0) != 0 && errno == ESRCH) return true;
    }
    return false;
}

static void kill_group(pid_t group, const char* number) {
    if (group == 0) return void(std::printf("Don't know process group ID of job - can't kill\n"));
    if (kill(-group, SIGTERM) != 0)
        return void(std::printf("Error %d encountered sending signal to process group %d\n", errno, group));
    if (!group_ends(group, 1)) {
        std::printf("Waiting for job to terminate\n");
        if (!group_ends(group, 31) && kill(-group, SIGKILL) == 0 && !group_ends(group, 1))
            return void(std::printf("Can't kill process group %d\n", group));
    }
    std::printf("Job '%s' terminated\n", number);
}

void cancel_jobs(job_numbers jobs) {
    for_each_job(jobs, [](const found_job& found, const char* number) {
        const batch_job_name& job = found.name;
        if (job.state != job_active) {
            if (unlink(job.path().c_str()) == 0)
                std::printf("Job '%s' cancelled\n", number);
            else if (errno == ENOENT)
                return false;
            else
                std::printf("You must own or be super user to access job '%s'\n", number);
        } else if (!user_wants_to_kill(number)) {
            std::printf("Active job '%s' not killed\n", number);
        } else {
            const pid_t group = process_of(found);
            // While the user was asked the job may have ended, and the queue have begun its next one.
            if (access(job.path().c_str(), F_OK) != 0) return false;
            std::printf("Attempting to kill active job '%s'\n", number);
            kill_group(group, number);
        }
        return true;
    });
}
