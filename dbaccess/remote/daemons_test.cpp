/*
 * Runs real child processes and loopback sockets to see which clients a daemon cuts short, when a
 * program gives up on a server, and which ports can be taken. The first test reads the children's
 * fate from their wait status. The other two bind to port 0 and ask for the number afterwards, so
 * that they don't depend on a fixed port being free. The last has to call `close_socket` after a
 * success, since that socket is held outside the test.
 */
#include "dbaccess/remote/daemons.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <vector>

#include "dbaccess/remote/sockets.h"
#include "lib/descriptor.h"

TEST(clients, who_say_nothing_make_room_for_others_and_sessions_stay) {
    constexpr int most = 100;
    int logged_in[2];
    ASSERT_EQ(pipe(logged_in), 0);
    std::vector<pid_t> processes;
    // Of the 102 children the latest hundred, 2 to 101, keep their full time. Child 0 is older but
    // has ended its login time, so only child 1 can be cut short.
    for (int number = 0; number < most + 2; ++number) {
        const pid_t process = fork_for_client([](int) {});
        if (process == 0 && number == 0) {
            end_login_time();
            if (write(logged_in[1], "!", 1) != 1) _exit(1);
        }
        while (process == 0) pause();
        processes.push_back(process);
        char byte;
        // Waits until the first child has ended its login time. Otherwise the later forks could
        // cut it short as well.
        if (number == 0) {
            ASSERT_EQ(read(logged_in[0], &byte, 1), 1);
        }
    }
    int status = 0;
    EXPECT_EQ(waitpid(processes[1], &status, 0), processes[1]);
    EXPECT_EQ(WTERMSIG(status), SIGALRM);
    // 0 means that there are children left, but none that has ended.
    EXPECT_EQ(waitpid(-1, &status, WNOHANG), 0) << "nobody else";
    for (const pid_t process : processes)
        if (process != processes[1]) kill(process, SIGKILL);
    while (wait(nullptr) > 0) continue;
}

TEST(servers, that_take_no_call_are_given_up_soon) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    auto* const place = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    const auto new_socket = [](int flags) {
        return file_descriptor(socket(AF_INET, SOCK_STREAM | flags, 0));
    };
    const file_descriptor listening = new_socket(0);
    ASSERT_EQ(bind(listening.get(), place, size), 0);
    ASSERT_EQ(listen(listening.get(), 0), 0);
    getsockname(listening.get(), place, &size);
    std::vector<file_descriptor> waiting;
    // Nobody accepts these calls, so they fill the queue. They must not block, or the test would
    // hang here instead of in `open_server`.
    for (int number = 0; number < 4; ++number) {
        waiting.push_back(new_socket(SOCK_NONBLOCK));
        connect(waiting.back().get(), place, size);
    }

    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(open_server("127.0.0.1", ntohs(address.sin_port), nullptr), -1);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::minutes(1));
}

TEST(ports, are_taken_at_the_newer_addresses_too_unless_the_operator_answers_there) {
    const auto listen_at = [](int family, in_port_t port) {
        sockaddr_in6 address{};  // begins like the older kind
        address.sin6_family = static_cast<sa_family_t>(family);
        address.sin6_port = port;
        const socklen_t size = family == AF_INET ? sizeof(sockaddr_in) : sizeof address;
        file_descriptor made(socket(family, SOCK_STREAM, 0));
        const int on = 1;
        // Without this the socket would claim the older addresses too and collide with
        // `earlier_server`.
        if (made && family == AF_INET6) setsockopt(made.get(), IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
        if (made && (bind(made.get(), reinterpret_cast<const sockaddr*>(&address), size) != 0 ||
                     listen(made.get(), 1) != 0))
            made.close();
        return made;
    };
    file_descriptor earlier_server = listen_at(AF_INET, 0);
    sockaddr_in address{};
    socklen_t size = sizeof address;
    ASSERT_EQ(getsockname(earlier_server.get(), reinterpret_cast<sockaddr*>(&address), &size), 0);
    const std::uint16_t port = ntohs(address.sin_port);
    EXPECT_FALSE(listen_for_clients(port, nullptr));
    file_descriptor forwarder = listen_at(AF_INET6, address.sin_port);
    const bool has_newer_addresses = static_cast<bool>(file_descriptor(socket(AF_INET6, SOCK_STREAM, 0)));
    // The refused call must have let go of the newer addresses. A host without them can't have a
    // forwarder either.
    EXPECT_EQ(static_cast<bool>(forwarder), has_newer_addresses) << "nothing stays taken";
    earlier_server.close();
    EXPECT_TRUE(listen_for_clients(port, nullptr)) << "this user's own forwarder does no harm";
    close_socket();
    forwarder.close();
    EXPECT_TRUE(listen_for_clients(port, nullptr));
    // Now the daemon's own socket holds the newer addresses.
    EXPECT_FALSE(listen_at(AF_INET6, address.sin_port));
    close_socket();
}
