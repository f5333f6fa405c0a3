#include "dbaccess/remote/daemons.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "lib/text.h"

[[noreturn]] static void fail(const std::string& program, const char* what, const std::string& path) {
    std::fprintf(stderr, "%s: can't %s '%s' (errno=%d)\r\n", program.c_str(), what, path.c_str(), errno);
    std::exit(-1);
}

void write_pid_file(const std::string& program, const std::string& path) {
    unlink(path.c_str());
    const int fd = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644);
    const std::string text = text_format("%10d\n", getpid());
    if (fd < 0 || fchmod(fd, 0644) != 0 || write(fd, text.data(), text.size()) < 0)
        fail(program, "create", path);
    close(fd);
}

void stop_daemon(const std::string& program, const std::string& path) {
    const int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (fd < 0) fail(program, "open", path);
    std::array<char, 32> text{};
    const ssize_t length = read(fd, text.data(), text.size());
    if (length < 0) fail(program, "read", path);
    close(fd);
    const int pid = leading_number({text.data(), static_cast<std::size_t>(length)});
    const char* name = program.c_str();
    if (pid < 2)
        std::fprintf(stderr, "%s: don't know pid of server daemon\r\n", name);
    else if (kill(pid, SIGTERM) != 0)
        std::fprintf(stderr, "%s: error %d encountered killing pid %d\r\n", name, errno, pid);
    else
        std::fprintf(stderr, "%s: server (pid %d) killed\r\n", name, pid);
    std::exit(0);
}
