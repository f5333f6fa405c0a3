// What every program needs of its standard files, however it was started.
#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>

// Whether all that was printed has arrived. Terminals don't count: whose is gone gets a signal.
inline bool output_arrived() {
    const bool flushed = std::fflush(stdout) == 0 && !std::ferror(stdout);
    return flushed || isatty(STDOUT_FILENO) || errno != ENOTTY;
}

inline void tell_of_lost_output(int status, void*) {
    if (output_arrived()) return;
    std::fputs("Error writing to standard output\n", stderr);
    if (status == 0) _exit(255);
}

// Each program's `main` begins with this. The first file that it opens would take the place of a closed
// standard output and get the program's messages between its data. And a program whose output is lost, for
// instance on a full disk, doesn't end with success.
inline void fill_standard_files() {
    int file = open("/dev/null", O_RDWR);
    while (file >= 0 && file <= STDERR_FILENO) file = open("/dev/null", O_RDWR);
    if (file >= 0) close(file);
    on_exit(tell_of_lost_output, nullptr);
}
