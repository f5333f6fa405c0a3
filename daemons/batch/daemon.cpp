// The daemon's loop. It looks for work every 30 seconds, and at once when a job has ended or a request has
// come.
#include "daemons/batch/daemon.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <set>
#include <utility>

#include "dbaccess/remote/accounts.h"
#include "lib/held_signals.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"

std::array<batch_queue_slot, most_queues> queue_slots;

const std::string output_prefix = "/tmp/Blog";

// --- signals

constexpr std::initializer_list<int> waking_signals = {SIGUSR1, SIGTERM, SIGCHLD};
static volatile std::sig_atomic_t has_request, is_ending, is_woken;

static void batch_signal(int signal_number) {
    if (signal_number == SIGUSR1) has_request = 1;
    if (signal_number == SIGTERM) is_ending = 1;
    is_woken = 1;
}

// A signal that came since the last wait ends this one at once.
static void wait_for_signal(int seconds) {
    const held_signals waking(waking_signals);
    const timespec limit{seconds, 0};
    if (!is_woken) ppoll(nullptr, 0, &limit, &waking.usual());
    is_woken = 0;
}

// --- queues

static batch_queue_slot& slot_of(int queue) {
    return queue_slots[static_cast<std::size_t>(queue)];
}

static bool is_leaving = false;  // it serves only queues whose jobs still run

static void release_queue(int queue) {
    auto& state = slot_of(queue).state;
    if (state == batch_queue_slot::stopped)
        write_lock_file(queue, 0);
    else
        remove_lock_file(queue);
    state = batch_queue_slot::not_served;
}

// Another daemon may serve the idle queues from now on. One with a running job counts as stopped meanwhile,
// and a restart keeps this daemon for it.
static void leave_queues() {
    is_leaving = true;
    const queue_claims claims;
    for (int queue = 0; queue < queue_count; ++queue) {
        const queue_lock lock = lock_status(queue);
        if (lock.daemon != getpid()) continue;
        if (lock.status == queue_status::stopped) slot_of(queue).state = batch_queue_slot::stopped;
        if (slot_of(queue).job)
            write_lock_file(queue, -getpid());
        else
            release_queue(queue);
    }
}

[[noreturn]] static void release_queues_and_end(int status) {
    for (int queue = 0; queue < queue_count; ++queue)
        if (lock_status(queue).daemon == getpid()) release_queue(queue);
    std::exit(status);
}

[[noreturn]] static void end_daemon(int status) {
    if (!is_leaving) leave_queues();
    const queue_claims claims;
    release_queues_and_end(status);
}

static bool has_restarted_queue() {
    for (int queue = 0; queue < queue_count; ++queue) {
        const queue_lock lock = lock_status(queue);
        if (lock.status != queue_status::stopped && lock.daemon == getpid()) return true;
    }
    return false;
}

static void end_unless_restarted() {
    const queue_claims claims;  // who has just asked for a restart has been told that it is done
    if (!has_restarted_queue()) release_queues_and_end(SIGTERM);
    has_request = 1;  // also if its signal was lost
}

static void check_queue_requests() {
    const queue_claims claims;
    // Before any queue is looked at: those that weren't restarted are stopped from now on.
    if (is_leaving && has_restarted_queue()) {
        is_leaving = false;
        is_ending = 0;
    }
    for (int queue = 0; queue < queue_count; ++queue) {
        auto& state = slot_of(queue).state;
        if (state == batch_queue_slot::not_served) continue;
        const queue_lock lock = lock_status(queue);
        if (lock.status == queue_status::stopped && state == batch_queue_slot::ready && !is_leaving) {
            state = batch_queue_slot::stopped;
            write_lock_file(queue, -getpid());
        } else if (lock.status != queue_status::stopped && lock.daemon == getpid()) {
            state = batch_queue_slot::ready;
        }
    }
}

// --- starting jobs

template <class... Arguments>
static bool discard(const batch_job_name& name, const char* format, Arguments... arguments) {
    log_error(format, arguments...);
    unlink(name.path().c_str());
    return false;
}

constexpr char unreadable[] = "Error reading job control file '%s'\n";
constexpr char no_job[] = "'%s' is no job of its owner's, or of an older version: queue it again\n";

static std::set<int> told;  // the jobs that are known to wait

// What can't be judged just now may be a true job. It waits.
static bool leave(const batch_job_name& name, const char* why) {
    if (told.insert(name.number).second) log_error("Job %s waits: %s\n", name.digits().c_str(), why);
    return false;
}

// False for one that can't be started. If it is no true job, it is removed.
static bool load_job(running_job& job) {
    const std::string name = job.name.text();
    struct stat status {};
    const file_descriptor file = open_job(job.name, O_RDONLY, status);
    if (!file && (errno == EMFILE || errno == ENFILE || errno == ENOMEM))
        return leave(job.name, "too many files are open");
    if (!file) return discard(job.name, "Can't open control file '%s'\n", name.c_str());
    if (status.st_uid == 0 || status.st_gid == 0) return discard(job.name, "%s", "Got UID/GID 0 batch job\n");
    const std::optional<batch_job_file> start = read_job_start(file.get());
    if (!start || !start->directory.starts_with('/')) return discard(job.name, unreadable, name.c_str());
    const std::optional<account> owner = find_account(status.st_uid);
    if (!owner) return leave(job.name, "its owner is not known");  // whoever knows the users may be away
    user_entry registered;
    if (!is_job_mark_of(start->mark, owner->name, status.st_uid))
        return discard(job.name, no_job, name.c_str());
    if (access((talvenlib + "zoruser").c_str(), R_OK) != 0) return leave(job.name, "lib/zoruser is missing");
    if (has_expired(*owner) || get_zor_user(owner->name, registered) != 0)
        return discard(job.name, "'%s' is a job of '%s', who may not work here any more\n", name.c_str(),
                       owner->name.c_str());
    std::optional<batch_job_file> content = read_job(file.get());
    if (!content) return discard(job.name, unreadable, name.c_str());
    job.content = std::move(*content);
    job.owner = status.st_uid;
    job.group = status.st_gid;
    return true;
}

static bool change_state(batch_job_name& name, job_state state) {
    batch_job_name changed = name;
    changed.state = state;
    struct stat status {};
    if (lstat(changed.path().c_str(), &status) == 0 && S_ISDIR(status.st_mode))
        put_directory_aside(changed.path());
    if (!rename_job(name, changed)) {
        // A job that is gone was moved or cancelled by its owner.
        if (errno != ENOENT)
            log_error("Can't link '%s' to '%s'\n", name.text().c_str(), changed.text().c_str());
        return false;
    }
    name = changed;
    return true;
}

static bool release_held_job(batch_job_name& name) {
    struct stat status {};
    const file_descriptor file = open_job(name, O_RDONLY, status);
    return file && read_hold_time(file.get()) <= std::time(nullptr) && change_state(name, job_waiting);
}

static bool make_output(running_job& job) {
    job.output_name = output_prefix + "XXXXXX";
    job.output = file_descriptor(mkostemp(job.output_name.data(), O_CLOEXEC | O_APPEND));
    return job.output && fchown(job.output.get(), job.owner, static_cast<gid_t>(-1)) == 0;
}

// False when the queue's next job is to be tried. One that stays active without a process is tried again by
// the next scan.
static bool start_job(batch_job_name name) {
    if (name.state != job_active && !change_state(name, job_active)) return false;
    running_job job;
    job.name = name;
    if (!load_job(job)) {
        change_state(name, job_waiting);  // if it is still there
        return false;
    }
    std::fflush(nullptr);
    job.process = make_output(job) ? fork() : -1;
    if (job.process == 0) run_job(job);
    if (job.process > 0) {
        slot_of(name.queue).job = std::move(job);
    } else {
        log_error("Can't start job '%s' (errno=%d)\n", name.text().c_str(), errno);
        if (job.output) unlink(job.output_name.c_str());
    }
    return true;
}

// The output of a job that another daemon has started is what its process writes to, if that is its owner's.
static void find_output(running_job& job) {
    std::error_code failure;
    const std::string name =
        std::filesystem::read_symlink("/proc/" + std::to_string(job.process) + "/fd/1", failure);
    if (!name.starts_with(output_prefix) || name.find('/', output_prefix.size()) != name.npos) return;
    struct stat status {};
    file_descriptor output = open_sound(name, O_RDONLY, status);
    if (!output || status.st_uid != job.owner) return;
    job.output_name = name;
    job.output = std::move(output);
}

// A daemon that was killed may have left the queue's job running, also in a stopped queue. If nobody saw
// its end, it would run again.
static bool take_over_job(int queue, const std::vector<found_job>& jobs) {
    const pid_t process = read_job_pid(queue);
    if (process == 0) return false;
    for (const found_job& found : jobs) {
        if (found.name.queue != queue || process_of(found) != process) continue;
        running_job job;
        job.name = found.name;
        job.process = process;
        job.is_child = false;
        if (!load_job(job)) continue;
        find_output(job);
        slot_of(queue).job = std::move(job);
        break;
    }
    return true;
}

static std::vector<found_job> jobs_in_order() {
    constexpr int most_failures = 10;
    static int failures = 0;
    std::optional<std::vector<found_job>> jobs = find_jobs();
    if (!jobs && ++failures == most_failures) {
        log_error("Can't access batch directory '%s' (errno=%d)\n", batch_directory().c_str(), errno);
        end_daemon(-1);
    }
    if (!jobs) {
        wait_for_signal(10);
        is_woken = 1;
        return {};
    }
    failures = 0;
    std::erase_if(told, [&](int number) {
        return std::ranges::none_of(*jobs, [=](const found_job& job) { return job.name.number == number; });
    });
    std::erase_if(*jobs, [](const found_job& job) {
        if (slot_of(job.name.queue).state == batch_queue_slot::not_served || S_ISDIR(job.status.st_mode))
            return true;
        return !is_job(job.status) && !discard(job.name, no_job, job.name.text().c_str());
    });
    std::ranges::sort(*jobs, runs_before);
    return *jobs;
}

static void scan_queues() {
    remove_false_marks();
    std::vector<found_job> jobs = jobs_in_order();
    for (int queue = 0; queue < queue_count; ++queue) {
        const batch_queue_slot& slot = slot_of(queue);
        if (slot.state == batch_queue_slot::not_served || slot.job) continue;
        if (take_over_job(queue, jobs) || slot.state == batch_queue_slot::stopped) continue;
        bool started = false;
        for (found_job& job : jobs) {
            if (job.name.queue != queue || (job.name.state == job_held && !release_held_job(job.name)))
                continue;
            started = started || start_job(job.name);
        }
    }
}

// --- jobs that have ended

static void check_running_jobs() {
    for (int queue = 0; queue < queue_count; ++queue) {
        std::optional<running_job>& job = slot_of(queue).job;
        int status = 0;
        if (!job || (job->is_child ? waitpid(job->process, &status, WNOHANG) == 0
                                   : read_job_pid(queue) == job->process))
            continue;
        // First, so that a daemon that is killed while it mails doesn't leave the job to be run again.
        unlink(job->name.path().c_str());
        remove_job_pid(queue);
        report_job(*job, status);
        job.reset();
        is_woken = 1;
    }
}

void install_daemon_signals() {
    struct sigaction action {};
    action.sa_handler = batch_signal;
    action.sa_flags = SA_RESTART | SA_NOCLDSTOP;
    sigset_t waking;
    sigemptyset(&waking);
    for (const int signal_number : waking_signals) {
        sigaction(signal_number, &action, nullptr);
        sigaddset(&waking, signal_number);
    }
    sigprocmask(SIG_UNBLOCK, &waking, nullptr);
}

void batch_daemon_loop() {
    constexpr int seconds_between_scans = 30;
    if (chdir(batch_directory().c_str()) != 0) {
        log_error("Can't change directory to '%s'\n", batch_directory().c_str());
        end_daemon(-1);
    }
    for (;;) {
        check_running_jobs();
        if (has_request) {
            has_request = 0;
            check_queue_requests();
        }
        if (is_ending && !is_leaving) leave_queues();
        if (!is_ending)
            scan_queues();
        else if (std::ranges::none_of(queue_slots,
                                      [](const batch_queue_slot& slot) { return slot.job.has_value(); }))
            end_unless_restarted();
        wait_for_signal(seconds_between_scans);
    }
}
