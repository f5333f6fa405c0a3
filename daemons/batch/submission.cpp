// Puts a new job into a queue.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <set>

#include "daemons/batch/commands.h"
#include "lib/ascii.h"
#include "lib/file_rights.h"
#include "lib/open_to_others.h"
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

// Gives 0 for "0", which `submit_job` takes as not held. Four digits mean the next time the clock
// shows them, today or tomorrow; ten digits mean that very day.
std::time_t get_hold_time(const std::string& text) {
    if (text == "0") return 0;
    const bool has_date = text.size() == 10;
    if ((!has_date && text.size() != 4) || text.find_first_not_of("0123456789") != text.npos)
        refuse_time(text);
    // `pair(n)` reads the characters 2n and 2n+1: 0910160994 gives 9, 10, 16, 9 and 94, so hour,
    // minute, day, month and year.
    const auto pair = [&](std::size_t number) { return leading_number(text.substr(2 * number, 2)); };
    const auto day = has_date ? julian(pair(2), pair(3), pair(4))
                              : static_cast<std::uint16_t>(ztime() / seconds_per_day + day_of_1970);
    if (pair(0) > 23 || pair(1) > 59 || day <= day_of_1970) refuse_time(text);
    // Turning the day number back finds dates that do not exist: 310294 can't come back as day 31
    // of month 2. The year needs no such test.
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
        // A negative value lets `mktime` find out whether summer time holds on that day.
        local.tm_isdst = -1;
        return std::mktime(&local);
    };
    // At 18:00 a plain 1745 has passed and moves to tomorrow by the last line, while 1830 stays
    // today. With a date there is no other day to move to, so a past time is refused.
    if (on_day(day) >= std::time(nullptr)) return on_day(day);
    if (has_date) batch_failure("Hold time of '%s' is less than current time\n", text.c_str());
    return on_day(day + 1);
}

static void take_surroundings(batch_job_file& job) {
    // With /home/x as the current directory, "reports" becomes /home/x/reports and an empty name
    // becomes /home/x.
    if (!job.directory.starts_with('/'))  // the daemon stands elsewhere
        job.directory = current_directory() + (job.directory.empty() ? "" : '/' + job.directory);
    file_rights rights;
    // This and the `setenv` below must come before the loop, which copies the environment of this
    // very process into the job.
    unsetenv(folder_variable);  // of the job that queues this one
    if (read_rights(job.directory, rights) && !may_let_others(rights, S_IWOTH))
        setenv(folder_variable, folder_number(job.directory).c_str(), 1);
    for (char** variable = environ; *variable; ++variable) {
        const std::string entry = *variable;
        // An entry with a control character is left out without a word, whereas a line feed in an
        // argument ends the program in `refuse_line_feeds`. CWD is replaced only where it exists;
        // none is added.
        if (std::ranges::none_of(entry, is_below_blank))
            job.environment.push_back(entry.starts_with("CWD=") ? "CWD=" + job.directory : entry);
    }
}

// Runs after `take_surroundings`, because the directory may only then hold the current directory's
// name, with a line feed in it.
static void refuse_line_feeds(const batch_job_file& job) {
    const auto has_one = [](const std::string& text) { return text.find('\n') != text.npos; };
    if (has_one(job.directory) || has_one(job.output) || std::ranges::any_of(job.arguments, has_one))
        batch_failure("Sorry, arguments and file names of a batch job can not hold a line feed\n");
}

static bool write_control_file(const file_descriptor& file, const batch_job_file& job) {
    // The first step that fails stops the rest and makes the caller remove the file. `fsync` comes
    // before the renaming, so that after a crash the final name does not stand for a file whose
    // content never reached the disk.
    return fchown(file.get(), getuid(), getgid()) == 0 && write_all(file.get(), job.text()) &&
           fchmod(file.get(), job_mode) == 0 && fsync(file.get()) == 0;
}

// Others can have taken any of them, and those next to it. Who finds his own taken begins at a place that
// nobody can foresee.
static int free_number() {
    constexpr int numbers = 1'000'000;
    std::set<int> taken;
    // If the jobs can't be listed, none counts as taken. That is bearable, as the renaming in
    // `name_new_job` refuses a number in use.
    for (const found_job& job : find_jobs().value_or(std::vector<found_job>())) taken.insert(job.name.number);
    // Process 1234567 starts at 234567.
    int number = getpid() % numbers;
    if (taken.contains(number)) number = static_cast<int>(std::random_device()() % numbers);
    // Goes round from 999999 to 0. The count of steps ends the search when all numbers are taken;
    // the number returned is then a taken one and the renaming fails.
    for (int passed = 0; taken.contains(number) && passed < numbers; ++passed)
        number = (number + 1) % numbers;
    return number;
}

static void name_new_job(const batch_job_file& job, batch_job_name& name) {
    // Made in the batch directory itself, since a rename works only within one file system. The
    // job thus appears under its final name complete or not at all.
    std::string temporary = batch_directory() + "TmpXXXXXX";
    const file_descriptor file(mkostemp(temporary.data(), O_CLOEXEC));
    if (!file || !write_control_file(file, job)) {
        if (file) unlink(temporary.c_str());
        batch_failure("Can't create temp file '%s'\n", temporary.c_str());
    }
    constexpr int attempts = 100;
    int error = EEXIST;
    // Another process may take the number between the search and the renaming. Only that error
    // leads to a new attempt, with a fresh list of the taken numbers; any other ends the loop at
    // once.
    for (int attempt = 0; attempt < attempts && error == EEXIST; ++attempt) {
        name.number = free_number();
        if (renameat2(AT_FDCWD, temporary.c_str(), AT_FDCWD, name.path().c_str(), RENAME_NOREPLACE) == 0)
            return;
        // Kept here because `unlink` below may change `errno`.
        error = errno;
    }
    unlink(temporary.c_str());
    batch_failure("Can't link '%s' to '%s' (errno=%d)\n", temporary.c_str(), name.path().c_str(), error);
}

void submit_job(batch_job_file job, batch_job_name name) {
    if (getuid() == 0 || geteuid() == 0) batch_failure("Sorry, super user jobs can not be run in batch\n");
    zor_user();  // ends the program for a stranger
    take_surroundings(job);
    refuse_line_feeds(job);
    // Comes after all refusals, so that a refused job leaves no folder behind.
    job.mark = make_job_mark(user_name);
    if (job.mark.empty())
        batch_failure("Can't make a folder in '%s' (errno=%d)\n", batch_directory().c_str(), errno);
    // Must be set before `name_new_job`, which makes the path from the name.
    name.state = job.hold_time != 0 ? job_held : job_waiting;
    name_new_job(job, name);
    std::printf("Job ID %d on batch queue %d\n", name.number, name.queue);
    // Only a warning: the job is in the queue already and stays there.
    if (lock_status(name.queue).status != queue_status::served)
        std::printf("WARNING: Batch queue %d is not active at present\n", name.queue);
}
