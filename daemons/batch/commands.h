// The modes of zorbatch. Their messages go to the standard output.
#pragma once

#include <bitset>
#include <span>

#include "daemons/batch/batch_files.h"

using queue_set = std::bitset<most_queues>;
using job_numbers = std::span<const std::string>;  // as typed

std::time_t get_hold_time(const std::string& text);  // "hhmm[ddmmyy]" or "0"
void submit_job(batch_job_file job, batch_job_name name);

// False when a job is left as it was, which they have told.
bool move_jobs(job_numbers jobs, int queue);
bool set_job_priority(job_numbers jobs, int priority);
bool hold_jobs(job_numbers jobs, std::time_t until);
bool cancel_jobs(job_numbers jobs);
void list_jobs(queue_set queues);

void start_daemon(queue_set queues);
bool stop_queues(queue_set queues);  // as above
bool restart_queues(queue_set queues);

bool is_on_terminal();
std::vector<found_job> sound_jobs();  // ends the program when the directory can't be read
