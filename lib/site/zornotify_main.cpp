// zornotify: tells another user's session of new mail or of a conversation. It is set-user-id when the
// super-user installs, and so does little else: it removes a call that its killed caller has left on the
// session's line. The status is 0 when that is done.
#include <sys/stat.h>
#include <unistd.h>

#include <charconv>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <string_view>

#include "lib/site/paths.h"
#include "lib/site/session_notices.h"
#include "lib/standard_files.h"

static bool belongs_to_owner(const char* directory) {
    struct stat status {};
    return stat(directory, &status) == 0 && status.st_uid == geteuid() && !(status.st_mode & S_IWOTH);
}

// The installation says which processes may be signalled, and is found by this program's own path, which a
// hard link lets a stranger choose. It is entered first, so that no renaming can change what was checked.
static bool enter_trusted_installation() {
    get_talven();
    if (chdir(talvenbin.c_str()) != 0) return false;
    talvenbin = "./";
    talvenlib = "../lib/";
    std::error_code error;
    return belongs_to_owner(".") && belongs_to_owner("..") &&
           std::filesystem::equivalent("zornotify", "/proc/self/exe", error);
}

int main(int count, char** arguments) {
    fill_standard_files();
    const std::string_view number = count == 3 ? arguments[1] : "", name = count == 3 ? arguments[2] : "";
    pid_t process = 0;
    const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), process);
    if (error != std::errc() || end != number.data() + number.size() ||
        (name != "USR1" && name != "USR2" && name != "LINE")) {
        std::fputs("Usage: zornotify PID USR1|USR2|LINE\n", stderr);
        return 2;
    }
    if (runs_with_raised_rights() && !enter_trusted_installation()) {
        std::fputs("zornotify: the installation and its bin directory must belong to this program's owner\n",
                   stderr);
        return 1;
    }
    if (name == "LINE") return free_line(process) ? 0 : 1;
    const int signal_number = name == "USR1" ? SIGUSR1 : SIGUSR2;
    return signal_session(process, signal_number) ? 0 : 1;
}
