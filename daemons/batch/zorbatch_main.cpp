// zorbatch queues 4GL programs, enquiries and commands to run later and without a terminal, looks after the
// queued jobs, and is the daemon that runs them. The first option says which.
#include <sys/stat.h>
#include <sys/wait.h>

#include <cctype>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "daemons/batch/commands.h"
#include "display/process/child_process.h"
#include "lib/ascii.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"
#include "lib/text.h"

[[noreturn]] static void batch_usage() {
    std::printf(
        "Usage: zorbatch -q s|q|c [-h home] [-b batch] [-t time]\n"
        "                         [-p pri] [-o log-file] [-z] args\n"
        "       zorbatch -t time jobs\n"
        "       zorbatch -b batch jobs\n"
        "       zorbatch -p priority jobs\n"
        "       zorbatch -c jobs\n"
        "       zorbatch -s [batch-numbers]\n"
        "       zorbatch -r [batch-numbers]\n"
        "       zorbatch -d [batch-numbers]\n"
        "       zorbatch -l [batch-numbers]\n");
    std::exit(-1);
}

static int queue_number(const std::string& text) {
    const long number = get_number(text, false);
    // Tested as a long, before the cast could cut a large number down to a valid one. `main` calls
    // `get_queue_count` before it reads the options, since the limit is used here.
    if (number < 0 || number >= queue_count)
        batch_failure("Batch queue numbers must be between 0 and %d\n", queue_count - 1);
    return static_cast<int>(number);
}

static int priority(const std::string& text) {
    const long number = get_number(text, false);
    if (number < 0 || number > 9) batch_failure("Priority must be between 0 and 9\n");
    return static_cast<int>(number);
}

static char job_kind(const std::string& text) {
    // "p" is another word for "s", and only the first letter counts, large or small. An empty word
    // gives a zero character and ends in the usage text.
    const char kind = lower_letter(text[0]) == 'p' ? 's' : lower_letter(text[0]);
    if (kind != 's' && kind != 'q' && kind != 'c') batch_usage();
    return kind;
}

static queue_set queues_named(std::span<const std::string> numbers) {
    queue_set queues;
    for (const std::string& number : numbers) queues.set(static_cast<std::size_t>(queue_number(number)));
    // No number means every queue: with 3 queues, (1 << 3) - 1 is 7, which sets the bits 0, 1 and
    // 2. A number given twice sets the same bit again.
    return numbers.empty() ? queue_set((1UL << queue_count) - 1) : queues;
}

namespace {

// What the words have said so far. `rest` only looks at the caller's strings, so these must
// outlive it; in `main` they do.
struct command_line {
    char mode = 0;
    batch_job_file job;
    batch_job_name name;
    std::span<const std::string> rest;

    const std::string& next() {
        if (rest.empty()) batch_usage();
        // Moves `rest` on by one and returns the first word of the old view. The reference stays
        // good, as it points to the caller's string and not into the view.
        return std::exchange(rest, rest.subspan(1)).front();
    }
    void take(char option);
};

}  // namespace

void command_line::take(char option) {
    // The first option sets the mode and decides what may follow. After -q come the details of a
    // job, after any other mode nothing: "-b 2 -p 3 17" is refused, and so is a second -q.
    const std::string_view allowed = mode == 0 ? "qbptclsrd" : mode == 'q' ? "bpthon" : "";
    if (allowed.find(option) == allowed.npos || (option == 'h' && !job.directory.empty())) batch_usage();
    // Set before the value is read, as the first option can be mode and value in one: "-b 2 17"
    // moves job 17 to queue 2.
    if (mode == 0) mode = option;
    switch (option) {
        case 'q': job.kind = job_kind(next()); break;
        case 'b': name.queue = queue_number(next()); break;
        case 'p': name.priority = priority(next()); break;
        case 't': job.hold_time = get_hold_time(next()); break;
        case 'h': job.directory = next(); break;
        case 'o': job.output = next(); break;
        // Its value is read and dropped, so that it isn't taken for the first argument of the job.
        case 'n': next(); break;
        default: break;
    }
}

static command_line read_command_line(std::span<const std::string> arguments) {
    command_line line;
    line.rest = arguments;
    while (!line.rest.empty() && line.rest[0].starts_with('-')) {
        const std::string& word = line.next();
        // A value has to be a word of its own: "-b2" ends in the usage text.
        if (word.size() != 2) batch_usage();
        const char option = lower_letter(word[1]);
        // Ends the options, so that the job's own arguments may begin with a dash: "-q c -z -x"
        // passes on "-x".
        if (option == 'z') break;
        // These two are passed over wherever they stand, even before the mode, and take no value.
        if (option != 'm' && option != 'w') line.take(option);
    }
    const bool is_for_queues = std::string_view("lsrd").find(line.mode) != std::string_view::npos;
    // Job commands need at least one word. Queue commands do without, which then means all queues.
    if (line.mode == 0 || (line.rest.empty() && !is_for_queues)) batch_usage();
    return line;
}

// A site may queue jobs by other means.
static int run_replacement(const std::string& program, arg_vector arguments) {
    // The program's own name goes in front, as the first word by which a program is called.
    arguments.insert(arguments.begin(), program);
    const int status = fexecw(program, arguments);
    if (status == -1) batch_failure("Error executing '%s' (errno=%d)\n", program.c_str(), errno);
    // An exit status of 3 is handed on as 3. A program ended by a signal has none and gives -1.
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

// A job's environment takes the user's own file mask along. `zor_ctrl` changes that of this program.
static void note_file_mask() {
    // The mask can be read only by setting another, so a strict one stands in for a moment. A mask
    // of 022 is noted as "022".
    const mode_t mask = umask(077);
    umask(mask);
    setenv("UMASK", text_format("%03o", mask).c_str(), 1);
}

int main(int count, char** words) {
    fill_standard_files();
    print_plainly();
    _batched = 1;
    const std::vector<std::string> arguments(words + 1, words + count);
    // Looked up before the options are read, so the other program gets the words just as they were
    // typed.
    if (const std::string program = environment_text("ZORBATCH"); !program.empty())
        return run_replacement(program, arguments);
    note_file_mask();
    zor_ctrl();
    get_queue_count();
    command_line line = read_command_line(arguments);
    bool done = true;
    switch (line.mode) {
        case 'q':
            // In this mode the words left over are the job's own, while in the others they are the
            // jobs or queues to work on.
            line.job.arguments.assign(line.rest.begin(), line.rest.end());
            submit_job(line.job, line.name);
            break;
        case 'b': done = move_jobs(line.rest, line.name.queue); break;
        case 'p': done = set_job_priority(line.rest, line.name.priority); break;
        case 't': done = hold_jobs(line.rest, line.job.hold_time); break;
        case 'c': done = cancel_jobs(line.rest); break;
        case 'l': list_jobs(queues_named(line.rest)); break;
        case 's': done = stop_queues(queues_named(line.rest)); break;
        case 'r': done = restart_queues(queues_named(line.rest)); break;
        // Only -d gets here: a missing mode was refused, and the other eight letters have their
        // own case.
        default: start_daemon(queues_named(line.rest));
    }
    return done ? 0 : -1;
}
