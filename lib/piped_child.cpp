/*
 * Starts a program with one end of a pipe as its input or output, and keeps the other end and the
 * process number. The parent writes or reads there until it calls `wait`, which closes the pipe
 * first: a child that reads to the end of its input would otherwise never finish, and both would
 * wait for each other.
 */
#include "lib/piped_child.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

#include "lib/pipe_signal.h"

piped_child::piped_child(const std::vector<std::string>& arguments, pipe_end end) {
    int ends[2];
    // The copies that `dup2` makes for the child stay open, the originals close when it starts. If
    // it kept the writing end of its own input, it would never see the end.
    if (pipe2(ends, O_CLOEXEC) != 0) return;
    const file_descriptor childs_end(ends[end == to_input ? 0 : 1]);
    pipe = file_descriptor(ends[end == to_input ? 1 : 0]);

    std::vector<char*> words;
    for (const std::string& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
    words.push_back(nullptr);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, childs_end.get(),
                                     end == to_input ? STDIN_FILENO : STDOUT_FILENO);
    if (end == to_input)
        for (const int file : {STDOUT_FILENO, STDERR_FILENO})
            posix_spawn_file_actions_addopen(&files, file, "/dev/null", O_WRONLY, 0);
    if (end == from_all_output) {
        posix_spawn_file_actions_adddup2(&files, childs_end.get(), STDERR_FILENO);
        posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    }
    posix_spawnattr_t rights;
    posix_spawnattr_init(&rights);
    const int own_session = end == from_all_output ? POSIX_SPAWN_SETSID : 0;
    posix_spawnattr_setflags(&rights, static_cast<short>(POSIX_SPAWN_RESETIDS | own_session));

    std::signal(SIGCHLD, SIG_DFL);  // a child whose end is ignored can't be waited for
    const int error = posix_spawnp(&child, words[0], &files, &rights, words.data(), environ);
    posix_spawnattr_destroy(&rights);
    posix_spawn_file_actions_destroy(&files);
    if (error == 0) return;
    child = -1;
    pipe.close();
    // `posix_spawnp` returns its error instead of setting `errno`; it is stored last, as the
    // clean-up before may change that.
    errno = error;
}

bool piped_child::write(std::string_view bytes) {
    return without_pipe_signal([&] { return write_all(pipe.get(), bytes); });
}

void piped_child::end_if_stopped() {
    // With WNOHANG, `waitid` also returns 0 when nothing has stopped; `si_pid` then stays 0 and
    // doesn't match. The killed child is still to be collected by `wait`.
    siginfo_t stopped{};
    if (child > 0 && waitid(P_PID, static_cast<id_t>(child), &stopped, WSTOPPED | WNOHANG) == 0 &&
        stopped.si_pid == child)
        kill(child, SIGKILL);
}

int piped_child::wait() {
    pipe.close();
    // A second call, such as the destructor's, finds -1 and can't wait for another process that
    // has got the same number.
    const pid_t running = std::exchange(child, -1);
    if (running <= 0) return -1;
    int status = 0;
    while (waitpid(running, &status, 0) < 0)
        if (errno != EINTR) return -1;
    return status;
}
