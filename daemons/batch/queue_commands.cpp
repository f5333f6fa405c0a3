// What root does with queues: start a daemon for them, stop them and restart them. A request to a daemon is a
// rewritten lock file and a signal.
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <set>

#include "daemons/batch/commands.h"
#include "daemons/batch/daemon.h"
#include "dbaccess/remote/daemons.h"

// The numbers come in ascending order, so the messages and the rewriting of lock files follow the
// order of the queues, not the order in which they were typed.
static std::vector<int> numbers_of(queue_set queues) {
    std::vector<int> numbers;
    for (int queue = 0; queue < queue_count; ++queue)
        if (queues[static_cast<std::size_t>(queue)]) numbers.push_back(queue);
    return numbers;
}

// Returns in the parent when the daemon has claimed its queues and said so; ends as the daemon does when that
// gives up.
template <class Claim>
static void start_in_daemon(Claim claim_queues) {
    // Text still in the buffer at the fork would exist in both processes and could be printed
    // twice.
    std::fflush(stdout);
    const detached now = fork_daemon();
    if (now == detached::no_fork) batch_failure("Can't start the batch daemon (errno=%d)\n", errno);
    if (now == detached::daemon_failed) std::exit(-1);
    if (now == detached::daemon_runs) return;
    // Comes before the claim. Once the lock file holds this process number others may send
    // SIGUSR1, which by default would end the process.
    install_daemon_signals();
    if (chdir(batch_directory().c_str()) != 0)  // by which others know it
        batch_failure("Can't change directory to '%s'\n", batch_directory().c_str());
    // The claim has to end the process itself when it gets no queue. If it returns, the start is
    // announced and the parent reports success.
    claim_queues();
    announce_start(open_error_log());
    batch_daemon_loop();
}

// True when the queue is ready for jobs.
static bool claim_queue(int queue) {
    // The state outlives the call and is also the answer. If the lock file can't be written it
    // stays as it was.
    auto& state = queue_slots[static_cast<std::size_t>(queue)].state;
    const queue_lock lock = lock_status(queue);
    if (lock.status == queue_status::served) {
        std::printf("Daemon already present for batch %d\r\n", queue);
    } else if (lock.status == queue_status::stopped) {
        std::printf("Batch %d is currently stopped\r\nType 'zorbatch -r %d' to restart\r\n", queue, queue);
        // The sign of the number marks the queue as stopped and its size says whose it is: daemon
        // 812 writes -812 here, and a restart turns it back into 812. A queue taken this way does
        // not count as ready.
        if (lock.daemon == 0 && write_lock_file(queue, -getpid())) state = batch_queue_slot::stopped;
    } else if (write_lock_file(queue, getpid())) {
        state = batch_queue_slot::ready;
    }
    return state == batch_queue_slot::ready;
}

void start_daemon(queue_set queues) {
    start_in_daemon([&] {
        // Checked in the new process. `setuid` by an effective root sets the real user too, and
        // `getuid` confirms it.
        if (setuid(0) != 0 || getuid() != 0)
            batch_failure("ERROR: TALVEN batch daemon must run as super user\n");
        // Held from the first look at a lock file to the last write, and gone before the daemon's
        // loop begins, as it is local to this function.
        const queue_claims claims;
        bool any = false;
        // `|=` does not cut short, so the later queues are tried even when an earlier one was
        // claimed.
        for (const int queue : numbers_of(queues)) any |= claim_queue(queue);
        if (!any) batch_failure("No batch queues activated - aborting\r\n");
    });
}

static bool signal_daemon(pid_t daemon, int signal_number) {
    if (kill(daemon, signal_number) == 0) return true;
    std::printf("Error sending signal to batch daemon (errno=%d)\n", errno);
    return false;
}

bool stop_queues(queue_set queues) {
    if (getuid() != 0) batch_failure("You require super-user access to stop batch queues\n");
    // Counted, not asked for: naming every queue by hand is the same as naming none.
    const bool all = static_cast<int>(queues.count()) == queue_count;
    const queue_claims claims;
    // One daemon can serve several queues and must get a single signal. If 812 has queues 0, 1 and
    // 2, it is in here once.
    std::set<pid_t> daemons;
    bool done = true;
    for (const int queue : numbers_of(queues)) {
        const queue_lock lock = lock_status(queue);
        if (!all && lock.status == queue_status::stopped) {
            std::printf("Batch %d has already been stopped\n", queue);
        } else if (lock.daemon != 0) {
            // A 0 must stay out, since `kill` would take it for the whole process group of the
            // caller.
            daemons.insert(lock.daemon);
            if (all && read_job_pid(queue) != 0) std::printf("Batch %d ends behind its running job\n", queue);
            // When all end, the lock files stay untouched and SIGTERM says enough. Otherwise the
            // file is rewritten before the signal goes out below, so that the daemon finds the
            // request when it looks.
            const bool noted = all || write_lock_file(queue, -lock.daemon);
            if (!all && noted) std::printf("Batch %d stopped\n", queue);
            done &= noted;
        }
    }
    for (const pid_t daemon : daemons) done &= signal_daemon(daemon, all ? SIGTERM : SIGUSR1);
    if (all && done) std::printf("All batch daemons stopped\n");
    return done;
}

namespace {

// `without_daemon` is no failure: `restart_queues` gathers such queues and starts one new daemon
// for them.
enum class restart { done, failed, without_daemon };

}  // namespace

static restart restart_queue(int queue) {
    const queue_claims claims;
    const queue_lock lock = lock_status(queue);
    if (lock.status == queue_status::served) {
        std::printf("Batch %d is already active\n", queue);
        return restart::done;
    }
    if (lock.daemon == 0) return restart::without_daemon;
    // Signal 0 only tests whether the process exists and may be signalled. The lock file is
    // changed after that test, and the real signal follows the change.
    if (kill(lock.daemon, 0) != 0 || !write_lock_file(queue, lock.daemon)) {
        std::printf("You must be super-user to restart batch %d\n", queue);
        return restart::failed;
    }
    if (!signal_daemon(lock.daemon, SIGUSR1)) return restart::failed;
    std::printf("Batch %d restarted\n", queue);
    return restart::done;
}

bool restart_queues(queue_set queues) {
    if (getuid() != 0) batch_failure("You require super-user access to restart batch queues\n");
    std::vector<int> orphans;
    bool done = true;
    for (const int queue : numbers_of(queues)) {
        const restart result = restart_queue(queue);
        if (result == restart::without_daemon) orphans.push_back(queue);
        done &= result != restart::failed;
    }
    if (orphans.empty()) return done;
    // By now `restart_queue` has let go of its claims, so the new process can take them.
    start_in_daemon([&] {
        const queue_claims claims;
        bool any = false;
        for (const int queue : orphans) {
            // Between the two claims the lock files were free, so what was found before is looked
            // up again.
            if (lock_status(queue).daemon != 0) {  // another was quicker
                std::printf("Batch %d is already active\n", queue);
            } else if (write_lock_file(queue, getpid())) {
                queue_slots[static_cast<std::size_t>(queue)].state = batch_queue_slot::ready;
                std::printf("Batch %d started\n", queue);
                any = true;
            }
        }
        if (!any) std::exit(-1);
    });
    return done;
}
