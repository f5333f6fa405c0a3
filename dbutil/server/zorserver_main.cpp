/*
 * Sets up the standard files, then leaves everything to run_file_server.
 */
#include "dbutil/server/file_server.h"
#include "lib/standard_files.h"

int main(int argc, char** argv) {
    fill_standard_files();
    return run_file_server(argc, argv);
}
