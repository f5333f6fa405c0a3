#include "dbaccess/remote/daemons.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <vector>

TEST(clients, who_say_nothing_make_room_for_others_and_sessions_stay) {
    constexpr int most = 100;
    int logged_in[2];
    ASSERT_EQ(pipe(logged_in), 0);
    std::vector<pid_t> processes;
    for (int number = 0; number < most + 2; ++number) {
        const pid_t process = fork_for_client([](int) {});
        if (process == 0 && number == 0) {
            end_login_time();
            if (write(logged_in[1], "!", 1) != 1) _exit(1);
        }
        while (process == 0) pause();
        processes.push_back(process);
        char byte;
        if (number == 0) {
            ASSERT_EQ(read(logged_in[0], &byte, 1), 1);
        }
    }
    int status = 0;
    EXPECT_EQ(waitpid(processes[1], &status, 0), processes[1]);
    EXPECT_EQ(WTERMSIG(status), SIGALRM);
    EXPECT_EQ(waitpid(-1, &status, WNOHANG), 0) << "nobody else";
    for (const pid_t process : processes)
        if (process != processes[1]) kill(process, SIGKILL);
    while (wait(nullptr) > 0) continue;
}
