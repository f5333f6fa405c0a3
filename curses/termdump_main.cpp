// termdump [NAME|FILE]...: prints compiled terminal descriptions as source text, without arguments that of
// the terminal in use. An argument with a '/' is a file, any other a terminal of the installation.
#include <unistd.h>

#include <cstdio>
#include <iterator>

#include "curses/terminfo_source.h"
#include "lib/file_contents.h"
#include "lib/site/paths.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"

static int dump(const std::string& name) {
    std::string path = name;
    if (name.find('/') == std::string::npos) path = talvendir + "terminfo/" + name.substr(0, 1) + "/" + name;
    const std::optional<std::string> bytes = file_contents(path);
    if (!bytes) {
        std::fprintf(stderr, "termdump: can't read %s\n", path.c_str());
        return 1;
    }
    auto description = read_terminfo({reinterpret_cast<const std::uint8_t*>(bytes->data()), bytes->size()});
    if (!description) {
        std::fprintf(stderr, "termdump: %s is no terminal description\n", path.c_str());
        return 1;
    }
    std::fputs(terminfo_source(*description).c_str(), stdout);
    return 0;
}

int main(int count, char** arguments) {
    fill_standard_files();
    print_plainly();
    get_talven();
    const std::string usual = terminal_type();
    if (count == 1 && usual.empty()) {
        std::fputs("Usage: termdump [terminal|file]...\n", stderr);
        return 1;
    }
    if (count == 1) return dump(usual);
    int status = 0;
    for (int i = 1; i < count; i++) status |= dump(arguments[i]);
    return status;
}
