#include "runtime/program/error_mail.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>

#include "lib/site/paths.h"
#include "lib/site/user_registration.h"

static int mail_pipe = -1;
static pid_t sender = 0;

static std::string administrator() {
    constexpr std::size_t longest = 198;
    std::string address;
    std::getline(std::ifstream(nettalvenlib + "admin.usr"), address);
    if (address.size() > longest) address.resize(longest);
    return address;
}

static bool start_sender(const std::string& address, int input) {
    const std::string program = talvendir + "bin/zorsendmail";
    char* const arguments[] = {const_cast<char*>(program.c_str()), const_cast<char*>(address.c_str()),
                               nullptr};
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, input, STDIN_FILENO);
    posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
    const int error = posix_spawn(&sender, program.c_str(), &files, nullptr, arguments, environ);
    posix_spawn_file_actions_destroy(&files);
    return error == 0;
}

void start_error_mail(const std::string& header) {
    constexpr int developer = 9;
    if (security >= developer) return;
    const std::string address = administrator();
    if (address.empty() || address.substr(0, address.find('@')).substr(0, 29) == user_name) return;
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return;
    const bool started = start_sender(address, ends[0]);
    close(ends[0]);
    if (!started) {
        close(ends[1]);
        return;
    }
    mail_pipe = ends[1];
    mail_error_text("The following error occurred:\n\n" + header);
}

void mail_error_text(const std::string& text) {
    if (mail_pipe < 0) return;
    // A sender that has gone away must not end the program that reports.
    struct sigaction ignored {
    }, before{};
    ignored.sa_handler = SIG_IGN;
    sigaction(SIGPIPE, &ignored, &before);
    const bool written = write(mail_pipe, text.data(), text.size()) == static_cast<ssize_t>(text.size());
    sigaction(SIGPIPE, &before, nullptr);
    if (!written) end_error_mail();
}

void end_error_mail() {
    if (mail_pipe < 0) return;
    close(mail_pipe);
    mail_pipe = -1;
    waitpid(sender, nullptr, 0);
}
