// zorexec PROGRAM [ARGUMENTS]: runs the program, waits for a key and ends with the program's status.
#include <cstdio>
#include <string>

#include "display/process/child_process.h"
#include "lib/standard_files.h"

int main(int argc, char** argv) {
    fill_standard_files();
    if (argc < 2) return 1;
    const arg_vector arguments(argv + 1, argv + argc);
    const int status = fexecw(arguments[0], arguments);
    std::fputs("\nPress RETURN to continue ", stdout);
    std::fflush(stdout);
    for (int c = std::getchar(); c != '\n' && c != EOF; c = std::getchar()) {
    }
    return status == -1 ? 127 : shell_status(status);
}
