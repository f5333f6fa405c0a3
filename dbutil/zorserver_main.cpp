#include "dbutil/file_server.h"

int main(int argc, char** argv) {
    return run_file_server(argc, argv);
}
