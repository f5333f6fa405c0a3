// The process of a job, from the daemon's fork to the start of the job's program. It touches nothing that the
// control file names before it has become the job's owner.
#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "daemons/batch/daemon.h"
#include "dbaccess/remote/accounts.h"
#include "dbaccess/remote/daemons.h"
#include "display/process/child_process.h"
#include "lib/access_grants.h"
#include "lib/file_rights.h"
#include "lib/open_to_others.h"
#include "lib/rightful_names.h"
#include "lib/site/error_log.h"
#include "lib/site/paths.h"
#include "lib/text.h"

// Into the job's output. What the daemon does at its end is not for this process.
[[noreturn]] static void give_up(const std::string& text) {
    write_all(STDOUT_FILENO, text);
    _exit(255);
}

// With all his groups, as after a login: some may be there to keep him out of a file that is open to others.
static void become_owner(const running_job& job) {
    constexpr gid_t no_group = 65534;
    const std::optional<account> owner = find_account(job.owner);
    const std::vector<gid_t> his = owner ? groups_of(*owner) : std::vector<gid_t>();
    const auto is_foreign = [&](gid_t group) { return std::ranges::find(his, group) == his.end(); };
    const gid_t group = !is_foreign(job.group) ? job.group : owner ? owner->group : no_group;
    note_login(job.owner);
    if (take_identity(job.owner, group, his) != 0 || geteuid() == 0 || getegid() == 0)
        give_up("Sorry, super user jobs are not allowed in batch\n");
    const std::string mask = job.content.variable("UMASK");
    umask(mask.empty() ? 002 : static_cast<mode_t>(std::strtoul(mask.c_str(), nullptr, 8)) & 0777);
}

// The programs that work for him show him theirs, and the daemon's may hold secrets.
static void take_environment(const running_job& job) {
    clearenv();
    for (const std::string& entry : job.content.environment) putenv(const_cast<char*>(entry.c_str()));
    setenv("TALVEN", talvendir.c_str(), 1);
}

static void write_to(int file) {
    dup2(file, STDOUT_FILENO);
    dup2(file, STDERR_FILENO);
}

static bool has_full_path(const std::string& output) {
    return output.starts_with('/') || output.starts_with('\\');
}

static std::string own_output_path(const batch_job_file& job) {
    return has_full_path(job.output) ? job.output : job.directory + '/' + job.output;
}

static bool may_write_beside(const std::string& path) {
    const rightful_place place(path);
    return place.folder && faccessat(place.folder.get(), ".", W_OK, AT_EACCESS) == 0;
}

// Others would see the output in a file that they have made, and in one of the user's that they may read and
// have put there.
static bool is_his_choice(int file, const std::string& path) {
    file_rights status;
    if (!read_rights(file, status) || !S_ISREG(status.st_mode)) return true;
    return is_in_users_place(path) ? !is_colleague(status.st_uid)
                                   : status.st_uid == geteuid() && !may_let_others(status, S_IROTH);
}

// Where neither he nor they can make a file, he has chosen what is there, such as one of root's.
static file_descriptor open_output(const std::string& path) {
    file_descriptor output(open_rightly_named(path, O_WRONLY | O_CREAT | O_NOCTTY, 0600));
    struct stat status;
    if (!output || fstat(output.get(), &status) != 0 || !S_ISREG(status.st_mode)) return output;
    const bool is_chosen = is_his_choice(output.get(), path);
    if (!(is_chosen && status.st_uid == geteuid()) && may_write_beside(path))
        return create_for_user_alone(path);
    if (!is_chosen) errno = EACCES;
    if (!is_chosen || ftruncate(output.get(), 0) != 0) output = {};
    return output;
}

static void open_own_output(const batch_job_file& job, bool is_in_folder) {
    const std::string path = own_output_path(job);
    const file_descriptor output =
        open_output(is_in_folder && !has_full_path(job.output) ? job.output : path);
    if (!output)
        give_up(text_format("Could not open output log file '%s' (errno=%d)\nBatch job aborted!\n",
                            path.c_str(), errno));
    write_to(output.get());
}

bool do_as_owner(const running_job& job, const std::function<bool()>& work) {
    std::fflush(nullptr);
    const pid_t worker = fork();
    if (worker == 0) {
        become_owner(job);
        take_environment(job);
        _exit(work() ? 0 : 1);
    }
    int status = -1;
    while (worker > 0 && waitpid(worker, &status, 0) < 0 && errno == EINTR) {
    }
    return status == 0;
}

void add_to_own_output(const running_job& job, const std::string& text) {
    do_as_owner(job, [&] {
        const std::string path = own_output_path(job.content);
        constexpr int flags = O_WRONLY | O_APPEND | O_NOCTTY | O_NONBLOCK;  // a pipe may have no reader
        const file_descriptor output(open_rightly_named(path, flags));
        return output && is_his_choice(output.get(), path) && write_all(output.get(), text);
    });
}

static std::string find_command(const batch_job_file& job) {
    const std::string& command = job.arguments[0];
    const bool is_here = command.find('/') != command.npos && access(command.c_str(), F_OK) == 0;
    const std::string file = is_here ? command : find_program_file(command, job.variable("PATH"));
    if (file.empty()) give_up("Can't find program '" + command + "'\n");
    return file;
}

static std::string installed_program(const batch_job_file& job) {
    std::string installation = job.variable("TALVEN");
    if (installation.empty()) installation = talvendir;
    if (!installation.ends_with('/') && !installation.ends_with('\\')) installation += '/';
    return installation + (job.kind == 's' ? "bin/zorspl" : "bin/zorsql");
}

static void write_heading(const batch_job_file& job) {
    constexpr std::size_t room = 65;
    std::string shown;
    for (const std::string& argument : job.arguments) {
        if (shown.size() + argument.size() + 1 > room) break;
        shown += ' ' + argument;
    }
    const char* const title = job.kind == 's'   ? "Program      :"
                              : job.kind == 'q' ? "Enquiry      :"
                                                : "Command      :";
    write_all(STDOUT_FILENO,
              title + shown + "\nJob started  : " + system_date_text(std::time(nullptr)) + '\n');
}

void run_job(const running_job& job) {
    const batch_job_file& content = job.content;
    restore_signals();
    setpgid(0, 0);
    write_job_pid(job.name.queue);
    std::fflush(stdout);
    write_to(job.output.get());
    closefrom(STDERR_FILENO + 1);
    become_owner(job);
    // Others may give its name to another folder at any moment, so it is judged from inside.
    const std::string folder = content.variable(folder_variable);
    const bool is_in_folder = !content.directory.empty() && chdir_rightly_named(content.directory) == 0;
    const int reason = errno;
    if (is_in_folder && !folder.empty() && folder != folder_number("."))
        give_up("'" + content.directory + "' is another folder than when the job was queued\n");
    if (!content.output.empty()) open_own_output(content, is_in_folder);
    if (!content.is_whole) give_up("Error reading job control file '" + job.name.text() + "'\n");
    if (!content.directory.empty() && !is_in_folder)
        give_up(
            text_format("Can't change directory to '%s' (errno=%d)\n", content.directory.c_str(), reason));

    const bool is_command = content.kind != 's' && content.kind != 'q';
    const std::string program = whole_path(is_command ? find_command(content) : installed_program(content));
    arg_vector arguments;
    if (!is_command) arguments = {program, "-b"};
    // Either would take a name of digits for the value of that option.
    if (!is_command && content.arguments[0].find_first_not_of("0123456789") == std::string::npos)
        arguments.push_back("0");
    arguments.insert(arguments.end(), content.arguments.begin(), content.arguments.end());
    if (content.output.empty()) write_heading(content);
    overlay(program, arguments, &content.environment);
    give_up(text_format("Can't overlay to '%s' (errno=%d)\n", program.c_str(), errno));
}
