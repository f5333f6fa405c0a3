// Puts a new job into a queue.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "daemons/batch/commands.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "lib/values/dates.h"

[[noreturn]] static void refuse_time(const std::string& text) {
    batch_failure(
        "Hold time of '%s' is invalid.\nThe format is hhmm[ddmmyy], e.g.\n     5:45 PM today is 1745\n"
        "     9:10 AM Sep 16, 1994 is 0910160994\nA time of 0 will take the job off hold.\n",
        text.c_str());
}

std::time_t get_hold_time(const std::string& text) {
    if (text == "0") return 0;
    const bool has_date = text.size() == 10;
    if ((!has_date && text.size() != 4) || text.find_first_not_of("0123456789") != text.npos)
        refuse_time(text);
    const auto pair = [&](std::size_t number) { return leading_number(text.substr(2 * number, 2)); };
    const auto day = has_date ? julian(pair(2), pair(3), pair(4))
                              : static_cast<std::uint16_t>(ztime() / seconds_per_day + day_of_1970);
    if (pair(0) > 23 || pair(1) > 59 || day <= day_of_1970) refuse_time(text);
    if (has_date && (convdate(day).day != pair(2) || convdate(day).month != pair(3))) refuse_time(text);

    // By the calendar, since the clocks may change before then.
    const auto on_day = [&](int day_number) {
        const calendar_date date = convdate(static_cast<std::uint16_t>(day_number));
        std::tm local{};
        local.tm_year = date.year - 1900;
        local.tm_mon = date.month - 1;
        local.tm_mday = date.day;
        local.tm_hour = pair(0);
        local.tm_min = pair(1);
        local.tm_isdst = -1;
        return std::mktime(&local);
    };
    if (on_day(day) >= std::time(nullptr)) return on_day(day);
    if (has_date) batch_failure("Hold time of '%s' is less than current time\n", text.c_str());
    return on_day(day + 1);
}

static void take_surroundings(batch_job_file& job) {
    if (!job.directory.starts_with('/'))  // the daemon stands elsewhere
        job.directory = current_directory() + (job.directory.empty() ? "" : '/' + job.directory);
    job.groups.resize(static_cast<std::size_t>(getgroups(0, nullptr)));
    const int groups = getgroups(static_cast<int>(job.groups.size()), job.groups.data());
    job.groups.resize(std::min(static_cast<std::size_t>(std::max(groups, 0)), most_job_groups));
    for (char** variable = environ; *variable; ++variable) {
        const std::string entry = *variable;
        if (std::ranges::all_of(entry, [](char c) { return c >= ' ' && c <= '~'; }))
            job.environment.push_back(entry.starts_with("CWD=") ? "CWD=" + job.directory : entry);
    }
}

static void refuse_line_feeds(const batch_job_file& job) {
    const auto has_one = [](const std::string& text) { return text.find('\n') != text.npos; };
    if (has_one(job.directory) || has_one(job.output) || std::ranges::any_of(job.arguments, has_one))
        batch_failure("Sorry, arguments and file names of a batch job can not hold a line feed\n");
}

static bool write_control_file(const file_descriptor& file, const batch_job_file& job) {
    return fchown(file.get(), getuid(), getgid()) == 0 && write_all(file.get(), job.text()) &&
           fchmod(file.get(), job_mode) == 0 && fsync(file.get()) == 0;
}

static bool is_taken(int number) {
    const auto jobs = find_jobs();
    return jobs &&
           std::ranges::any_of(*jobs, [&](const found_job& job) { return job.name.number == number; });
}

// The temporary file is named after the number, which keeps others from it until the job is there.
static void name_new_job(const batch_job_file& job, batch_job_name& name) {
    constexpr int attempts = 1001, numbers = 1'000'000;
    std::string temporary;
    int error = EEXIST;
    for (int attempt = 0; attempt < attempts && error == EEXIST; ++attempt) {
        name.number = (getpid() + attempt) % numbers;
        temporary = batch_directory() + "Tmp" + name.digits();
        const file_descriptor file(temporary, O_WRONLY | O_CREAT | O_EXCL, 0600);
        if (!file && errno == EEXIST) continue;
        if (!file || !write_control_file(file, job)) {
            if (file) unlink(temporary.c_str());
            batch_failure("Can't create temp file '%s'\n", temporary.c_str());
        }
        if (!is_taken(name.number)) {
            if (renameat2(AT_FDCWD, temporary.c_str(), AT_FDCWD, name.path().c_str(), RENAME_NOREPLACE) == 0)
                return;
            error = errno;
        }
        unlink(temporary.c_str());
    }
    batch_failure("Can't link '%s' to '%s' (errno=%d)\n", temporary.c_str(), name.path().c_str(), error);
}

void submit_job(batch_job_file job, batch_job_name name) {
    if (getuid() == 0 || geteuid() == 0) batch_failure("Sorry, super user jobs can not be run in batch\n");
    zor_user();  // ends the program for a stranger
    take_surroundings(job);
    refuse_line_feeds(job);
    job.mark = make_job_mark(user_name);
    if (job.mark.empty())
        batch_failure("Can't make a folder in '%s' (errno=%d)\n", batch_directory().c_str(), errno);
    name.state = job.hold_time != 0 ? job_held : job_waiting;
    name_new_job(job, name);
    std::printf("Job ID %d on batch queue %d\n", name.number, name.queue);
    if (lock_status(name.queue).status != queue_status::served)
        std::printf("WARNING: Batch queue %d is not active at present\n", name.queue);
}
