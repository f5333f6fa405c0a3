// Writing into pipes, at whose other end nobody may be left.
#pragma once

#include <csignal>

// A reader that has gone only makes a write fail. The signal that comes with it means a lost terminal to
// programs.
template <typename Write>
auto without_pipe_signal(Write write) {
    struct sigaction ignored {
    }, before{};
    ignored.sa_handler = SIG_IGN;
    sigaction(SIGPIPE, &ignored, &before);
    const auto result = write();
    sigaction(SIGPIPE, &before, nullptr);
    return result;
}
