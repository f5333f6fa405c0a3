// zorbatch -l: a line for every job, in the order in which they will run.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <iostream>

#include "daemons/batch/commands.h"
#include "dbaccess/remote/accounts.h"
#include "lib/ascii.h"
#include "lib/character_columns.h"
#include "lib/site/error_log.h"
#include "lib/terminal_text.h"
#include "lib/text.h"

// Prints a table of the jobs in the chosen queues, page by page on a terminal, and below it which
// of these queues are stopped or have no daemon. list_jobs sorts the jobs and gives them to
// print_job, which joins what the name and file status tell with what the caller may read in the
// file. The resulting texts go to job_list, which sets them in columns and counts the lines for
// paging. Texts pass through printable before they are measured or shown.
constexpr std::size_t line_width = 160, command_column = 61;
// The size of this array fixes how many texts a line takes. A new column needs one in the heading
// and one in print_job; a text left out there is printed empty.
constexpr std::size_t columns[] = {0, 6, 14, 25, 38, 42, 52, command_column};

// Up to the first control character of ASCII. Others are replaced.
static std::string printable(std::string_view text) {
    const auto end = std::ranges::find_if(text, is_control);
    return terminal_text(text.substr(0, static_cast<std::size_t>(end - text.begin())));
}

namespace {

class job_list {
  public:
    void print(const std::array<std::string, std::size(columns)>& texts) {
        std::string line;
        for (std::size_t i = 0; i < texts.size(); ++i) {
            line = fitted_columns(line, columns[i]);
            line += printable(texts[i]);
        }
        constexpr int page = 22;
        // The heading counts as well: with it and 22 short jobs, lines is 23 and the next line
        // waits.
        if (paging && lines > page) wait_for_user();
        // A line of more than 79 columns is taken to fill two rows of the screen.
        lines += text_columns(strip_trail(line)) > 79 ? 2 : 1;
        std::puts(line.c_str());
    }

  private:
    void wait_for_user() {
        std::printf("Press RETURN (q to quit)");
        std::fflush(stdout);
        std::string answer;
        // The end of the input quits as "q" does. For a plain RETURN answer[0] is the null
        // character, so the list goes on.
        if (!std::getline(std::cin, answer) || answer[0] == 'q' || answer[0] == 'Q' || answer[0] == '\x7F')
            std::exit(0);
        lines = 0;
    }

    const bool paging = is_on_terminal();
    int lines = 0;
};

}  // namespace

static std::string command_text(const std::vector<std::string>& arguments) {
    constexpr std::size_t longest = 50;
    constexpr int room = line_width - command_column;
    std::string text;
    for (const std::string& argument : arguments) {
        const std::string whole = printable(argument);
        const std::string_view shown = text_in_columns(whole, longest);
        // The room is 160 - 61 = 99 columns. Of two arguments of 50 columns only the first is
        // shown: with its blank it takes 51, and 51 + 50 is too much. Stopping here, instead of
        // trying shorter ones further on, keeps the shown part a true beginning of the command.
        if (text_columns(text) + text_columns(shown) > room) break;
        if (!shown.empty()) text.append(shown) += ' ';
    }
    return text;
}

static void print_job(job_list& list, const found_job& job) {
    struct stat status {};
    const file_descriptor file = open_job(job.name, O_RDONLY, status);
    // What is in a job is for its owner's eyes only.
    if (!file && errno != EACCES) {
        // A job that has ended or been renamed since the search is left out without a word.
        if (errno != ENOENT) std::printf("Can't open job file '%s'\n", job.name.text().c_str());
        return;
    }
    // Without the right to read the file, the line is made from the name and the status, with
    // default content.
    const batch_job_file content =
        (file ? read_job_start(file.get()) : std::nullopt).value_or(batch_job_file{});
    const job_state state = job.name.state;
    // A hold time is found only inside the file, so it stays blank for those who can't read that.
    // Other states show when the file was last modified.
    const std::string time = state != job_held ? system_date_text(job.status.st_mtime)
                             : file            ? system_date_text(content.hold_time)
                                               : "";
    const std::optional<account> owner = find_account(job.status.st_uid);
    // The min for the time is needed because substr throws when it starts beyond the end, as it
    // would with an empty time.
    list.print({text_format("%3d", job.name.queue), job.name.digits(),
                state == job_waiting  ? "Waiting"
                : state == job_active ? "Active"
                                      : "Held until",
                time.substr(std::min<std::size_t>(4, time.size()), 12), text_format("%2d", job.name.priority),
                owner ? std::string(text_in_columns(owner->name, 8)) : std::to_string(job.status.st_uid),
                content.kind == 's'   ? "Program"
                : content.kind == 'q' ? "Query"
                : content.kind == 'c' ? "Command"
                                      : "Unknown",
                command_text(content.arguments)});
}

// The pairs compare the queue first, then false before true: (1, false), active in queue 1, comes
// before (1, true), and that before (2, false). Within a group runs_before decides.
static bool compare_jobs(const found_job& one, const found_job& other) {
    const auto group = [](const found_job& job) {
        return std::pair(job.name.queue, job.name.state != job_active);
    };
    return group(one) != group(other) ? group(one) < group(other) : runs_before(one, other);
}

void list_jobs(queue_set queues) {
    job_list list;
    list.print({"BATCH", "JOB-ID", "STATUS", "TIME", "PRI", "USER", "TYPE", "COMMAND"});
    if (chdir(batch_directory().c_str()) != 0)
        batch_failure("Can't change directory to '%s'\n", batch_directory().c_str());
    std::vector<found_job> jobs = sound_jobs();
    std::ranges::sort(jobs, compare_jobs);
    // The list of all queues also has the jobs of those that the installation has given up since.
    const bool of_all = static_cast<int>(queues.count()) == queue_count;
    for (const found_job& job : jobs)
        if (of_all || queues[static_cast<std::size_t>(job.name.queue)]) print_job(list, job);

    for (int queue = 0; queue < queue_count; ++queue) {
        if (!queues[static_cast<std::size_t>(queue)]) continue;
        // A queue in another state than these two gets no line.
        const queue_status status = lock_status(queue).status;
        if (status == queue_status::stopped) std::printf("Batch queue %d is currently stopped\n", queue);
        if (status == queue_status::no_daemon) std::printf("No daemon present for batch queue %d\n", queue);
    }
}
