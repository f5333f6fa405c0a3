// The preprocessor of 4GL and enquiry sources, started by the compiler and the enquiry runner.
//   zorpp [-p] [-fdescriptor] [-Dname[=value]]... [-Idirectory]... [-o errorfile] source output
// With -p, the output tells which files were read. With -f, the source is the file that its caller has open
// as this. Ends with 0 when the output is complete. The error file appears with the first message.
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "language/compile_messages.h"
#include "language/error_file.h"
#include "language/preprocessor.h"
#include "language/scanner.h"
#include "lib/file_rights.h"
#include "lib/new_file.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"

constexpr char usage[] =
    "Usage: zorpp [-p] [-Dname[=value]]... [-Idirectory]... [-o errorfile] source output";

static bool define_from_argument(macro_table& macros, std::string definition) {
    const std::size_t equals = definition.find('=');
    if (equals == std::string::npos)
        definition += " 1";
    else
        definition[equals] = ' ';
    return define_macro(macros, definition);
}

static bool take_options(preprocessor& work, file_descriptor& source, int argc, char** argv, int& next) {
    for (; next < argc && argv[next][0] == '-'; ++next) {
        const std::string_view option = std::string_view(argv[next]).substr(0, 2);
        if (argv[next] == std::string_view("-p")) {
            work.tells_files = true;
            continue;
        }
        const char* value = argv[next] + option.size();
        if (*value == '\0' && ++next < argc) value = argv[next];
        if (*value == '\0') return false;
        if (option == "-D") {
            if (!define_from_argument(work.macros, value)) return false;
        } else if (option == "-f") {
            source = file_descriptor(std::atoi(value));
        } else if (option == "-I") {
            work.include_directories.push_back(value);
        } else if (option == "-o") {
            gw_err_file = value;
        } else {
            return false;
        }
    }
    return next + 2 == argc;
}

int main(int argc, char** argv) {
    fill_standard_files();
    print_plainly();
    preprocessor work;
    file_descriptor given;
    int next = 1;
    if (!take_options(work, given, argc, argv, next)) {
        std::puts(usage);
        return 1;
    }
    const held_file source = given ? held_file(argv[next], std::move(given)) : held_file(argv[next]);
    keep_messages_as_private_as(source.path());
    preprocess(work, source);
    if (errflg == 0 &&
        !write_named_output(argv[next + 1], work.output, mode_of_copy(source.path(), argv[next + 1])))
        err_msg("Can't write file" + note_on_obstacle(argv[next + 1]), argv[next + 1]);
    if (errflg != 0) err_print("\n");
    close_err_file();
    return errflg != 0;
}
