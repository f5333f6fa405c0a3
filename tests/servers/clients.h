// Processes that use the file server's files, as one of its users.
#pragma once

#include "dbaccess/remote/server_link.h"
#include "tests/support/server_fixture.h"
#include "tests/support/test_program.h"

// Runs something as a user of the server, in a process of its own; its status, or -signal.
inline pid_t start_client(const std::function<int()>& work) {
    const pid_t child = fork();
    if (child != 0) return child;
    const passwd* user = getpwnam(session_user);
    if (setgid(user->pw_gid) != 0 || setuid(user->pw_uid) != 0) _exit(98);
    hooks.ioerror = throw_ioerror;
    hooks.miscerror = throw_text;
    use_network = -1;
    _batched = 1;
    int status = 97;
    try {
        status = work();
        close_all(true);
        io_terminate(0);
    } catch (const program_ended& end) {
        std::fprintf(stderr, "client ended: %s (%d)\n", end.text.c_str(), iserrno);
        status = 97;
    }
    _exit(testing::Test::HasFailure() ? 96 : status);
}

inline int client_status(pid_t child) {
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}

struct server_clients : file_server {
    void SetUp() override {
        file_server::SetUp();
        setenv("ZORSERVER", ("localhost:" + data.string()).c_str(), 1);
    }
    void TearDown() override {
        unsetenv("ZORSERVER");
        file_server::TearDown();
    }
};
