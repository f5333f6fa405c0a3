// opstat PROGRAM...: the table version and the sizes of compiled programs.
#include <cstdio>

#include "dbutil/tools/table_file.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"

static void print_sizes(const std::uint8_t* header) {
    // The field is a template parameter because header fields differ in width. The braces of
    // unsigned{} refuse a narrowing conversion, and %u gets exactly the type it expects.
    const auto print = [&](const char* label, auto field) {
        std::printf("%s = %u\n", label, unsigned{get(header, field)});
    };
    print("Operations table version", op_header::h_version);
    print("Total fields", op_header::h_nfields);
    print("Total objects", op_header::h_nobjects);
    print("Total screens", op_header::h_nscreens);
    print("Total text message", op_header::h_ntext);
    print("Header area size", op_header::h_length);
    print("Data area size", op_header::h_dlength);
    std::puts("");
}

// print_sizes reads the raw header, so the tests before it must first find that header complete
// and its version known. Missing code isn't asked about: a table cut off behind its header still
// shows its sizes. Failures are only printed, and the status stays 0.
int main(int argc, char** argv) {
    fill_standard_files();
    print_plainly();
    for (int i = 1; i < argc; ++i) {
        std::printf("Program = %s\n", argv[i]);
        const table_file file(argv[i]);
        if (file.open_error != 0)
            std::printf("Can't open (errno=%d)\n", file.open_error);
        else if (file.status == table_status::short_header)
            std::puts("Error reading operations table");
        else if (!file.has_header())
            std::puts("Not operations table format");
        else if (!file.has_known_version())
            std::puts("Operations table version incorrect");
        else
            print_sizes(file.bytes.data());
    }
}
