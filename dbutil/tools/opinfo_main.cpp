// opinfo [-e|-a] PROGRAM...: where compiled programs come from and what they were compiled with; with -e
// their exported routines, with -a their API routines.
#include <cstdio>
#include <string_view>
#include <utility>

#include "dbutil/tools/table_file.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"

// Set once by main to "-e" or "-a", and empty without an option. It points into argv, which lasts
// as long as the program.
static std::string_view option;

// Texts of a table end with a NUL.
static const char* text_at(const table_view& table, std::uint32_t link) {
    // A link of 0 stands for no text and gives an empty one, so callers can print the result
    // without a test.
    return link == 0 ? "" : table.text(link).data();
}

static void print_origin(const table_view& table) {
    constexpr std::uint32_t mark_length = 5;  // "@(#) ", for tools that search files for it
    const std::uint32_t identity = table.header(op_header::h_ident);
    // The mark is skipped: "@(#) abc" is printed as "abc". The test for 0 has to come before the
    // addition, as text_at would take 0 + 5 for a real link.
    std::printf("    %s", identity == 0 ? "" : text_at(table, identity + mark_length));
    const int flags = table.header(op_header::h_flags);
    // The official flag counts only when source_known is set as well; without that the source is
    // unknown, whatever the other flag says.
    std::puts(!(flags & op_header::source_known) ? "    Unknown Source of Release"
              : flags & op_header::official      ? "    TALVEN Official Release"
                                                 : "    Customer Local Version");
}

static void print_dictionaries(const table_view& table) {
    for (const auto& [name, version] : {std::pair(op_header::h_dict1, op_header::h_dictver1),
                                        std::pair(op_header::h_dict2, op_header::h_dictver2),
                                        std::pair(op_header::h_dict3, op_header::h_dictver3)}) {
        // An empty place is passed over and doesn't end the loop, so a third dictionary is shown
        // even where the second is missing.
        if (table.header(name) == 0) continue;
        std::printf("    Dictionary %s", text_at(table, table.header(name)));
        if (table.header(version) != 0) std::printf(" (%s)", text_at(table, table.header(version)));
        std::puts("");
    }
}

static void print_versions(const table_view& table) {
    const std::uint32_t first = table.header(op_header::h_versions);
    if (first == 0) std::puts("    No Program Version Information Found");
    for (const auto entry : table_list(table, first, version_rec::next))
        std::printf("    %s version = %s\n", text_at(table, table.get(entry, version_rec::what)),
                    text_at(table, table.get(entry, version_rec::version)));
}

static void print_name(const table_view& table, std::uint32_t record, be24_at name) {
    std::printf("       %s\n", text_at(table, table.get(record, name)));
}

// The libraries, and the fact that there are exports, are printed with any option. The names of
// the exports need -e, the API routines -a.
static void print_routines(const table_view& table) {
    const std::uint32_t libraries = table.header(op_header::h_libraries),
                        exports = table.header(op_header::h_exports);
    if (libraries != 0) std::puts("    Component libraries used:");
    for (const auto library : table_list(table, libraries, library_rec::next))
        print_name(table, library, library_rec::name);
    if (exports != 0)
        std::puts(option == "-e" ? "    Exported routines:"
                                 : "    Operations table contains exported routines");
    // An export record doesn't hold the name itself: it links to the routine's screen record, and
    // the name is taken from there.
    if (option == "-e")
        for (const auto entry : table_list(table, exports, export_rec::next))
            print_name(table, table.get(entry, export_rec::routine), screen_rec::s_name);
    if (option != "-a") return;
    std::puts("\n    API routines defined:");
    // API routines stand in the same list as the screens, and the api flag picks them out.
    for (const auto routine : table_list(table, table.header(op_header::h_screens), screen_rec::s_next))
        if (table.get(routine, screen_rec::s_flags) & screen_rec::api)
            print_name(table, routine, screen_rec::s_name);
}

// False when a link leads out of the table.
static bool print_table(const table_view& table) {
    // Links are followed while printing, so a bad one may show up after some lines are out. Those
    // lines stay, print_program adds an error below them, and the next program still gets its
    // turn.
    try {
        print_origin(table);
        print_dictionaries(table);
        print_versions(table);
        print_routines(table);
        std::puts("");
        return true;
    } catch (const bad_table_link&) {
        return false;
    }
}

// The order of the tests matters: the magic number may be read only once the header is known to be
// complete, and print_table needs the code.
static void print_program(const char* name) {
    std::printf("Program: %s\n", name);
    const table_file file(name);
    if (file.open_error != 0)
        std::printf("Can't open %s (errno=%d)\n", file.path.c_str(), file.open_error);
    else if (file.status == table_status::short_header)
        std::puts("Error reading header");
    else if (!file.has_header())
        std::printf("Not the correct operation table format\nMagic number was 0x%x (needed 0x%x)\n",
                    get(file.bytes.data(), op_header::h_magic), get_be32(table_magic));
    else if (!file.has_code() || !print_table(file.view()))
        std::puts("Error reading header info.");
}

// An option has to be the first argument, as later ones are taken for programs. A program that
// can't be shown doesn't change the status, which stays 0.
int main(int argc, char** argv) {
    fill_standard_files();
    print_plainly();
    int next = 1;
    if (argc > 1 && argv[1][0] == '-') {
        option = argv[next++];
        if (option != "-e" && option != "-a") {
            std::printf("Usage: %s [-e|-a] <program list>\n", argv[0]);
            return 1;
        }
    }
    for (; next < argc; ++next) print_program(argv[next]);
}
