// For programs started without a standard input or output.
#pragma once

#include <fcntl.h>
#include <unistd.h>

// Each program's `main` begins with this: the first file that it opens would take the place of a closed
// standard output and get the program's messages between its data.
inline void fill_standard_files() {
    int file = open("/dev/null", O_RDWR);
    while (file >= 0 && file <= STDERR_FILENO) file = open("/dev/null", O_RDWR);
    if (file >= 0) close(file);
}
