// The daemon that runs the jobs of its queues, one at a time for each.
#pragma once

#include <array>
#include <functional>

#include "daemons/batch/batch_files.h"

// A job from its start to the mail of its output.
struct running_job {
    batch_job_name name;
    batch_job_file content;
    uid_t owner = 0;
    gid_t group = 0;  // of its file
    pid_t process = 0;
    bool is_child = true;  // false: a daemon before this one has started it
    // The owner may do with the name what he likes: the daemon reads only through its descriptor.
    std::string output_name;
    file_descriptor output;
};

struct batch_queue_slot {
    enum { not_served, ready, stopped } state = not_served;  // a job that runs when it is stopped goes on
    std::optional<running_job> job;
};
extern std::array<batch_queue_slot, most_queues> queue_slots;

void install_daemon_signals();
[[noreturn]] void batch_daemon_loop();

[[noreturn]] void run_job(const running_job& job);  // in the job's process
// In a process of its own, with the rights of the job's owner: false when that fails.
bool do_as_owner(const running_job& job, const std::function<bool()>& work);
// Behind what the job has written to the file that `-o` names, as its owner.
void add_to_own_output(const running_job& job, const std::string& text);
// From a process of its own: a user who holds his mailbox locked must not stop everybody's jobs.
void report_job(const running_job& job, int wait_status);
