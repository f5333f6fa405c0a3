// zornotify: tells another user's session of new mail or of a conversation. It is set-user-id when the
// super-user installs, and so does nothing else. The status is 0 when the signal was sent.
#include <charconv>
#include <csignal>
#include <cstdio>
#include <string_view>

#include "lib/site/session_notices.h"

int main(int count, char** arguments) {
    const std::string_view number = count == 3 ? arguments[1] : "", name = count == 3 ? arguments[2] : "";
    pid_t process = 0;
    const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), process);
    if (error != std::errc() || end != number.data() + number.size() || (name != "USR1" && name != "USR2")) {
        std::fputs("Usage: zornotify PID USR1|USR2\n", stderr);
        return 2;
    }
    const int signal_number = name == "USR1" ? SIGUSR1 : SIGUSR2;
    return takes_notices(process, signal_number) && kill(process, signal_number) == 0 ? 0 : 1;
}
