// Lists a compiled program: list_table PROGRAM.op6
#include <cstdio>
#include <fstream>
#include <iterator>
#include <vector>

#include "tests/support/table_listing.h"

// Reads the whole file into memory and prints its listing only if view_table accepts the bytes;
// the exit status is 2 for a wrong number of arguments, 1 for a refused file and otherwise 0.
int main(int argc, char** argv) {
    if (argc != 2) {
        std::puts("Usage: list_table program.op6");
        return 2;
    }
    std::ifstream file(argv[1], std::ios::binary);
    const std::vector<char> bytes{std::istreambuf_iterator<char>(file), {}};
    table_view table;
    if (view_table({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()}, table) !=
        table_status::good) {
        std::printf("%s is no compiled program\n", argv[1]);
        return 1;
    }
    std::fputs(list_program(table).c_str(), stdout);
}
