// termdump [NAME|FILE]...: prints compiled terminal descriptions as source text, without arguments that of
// the terminal in use. An argument with a '/' is a file, any other a terminal of the installation.
#include <unistd.h>

#include <fstream>
#include <iostream>
#include <iterator>

#include "curses/terminfo_source.h"
#include "lib/site/paths.h"
#include "lib/standard_files.h"

namespace {

int dump(const std::string& name) {
    std::string path = name;
    if (name.find('/') == std::string::npos) path = talvendir + "terminfo/" + name.substr(0, 1) + "/" + name;
    std::ifstream file(path, std::ios::binary);
    if (!file) {
        std::cerr << "termdump: can't read " << path << '\n';
        return 1;
    }
    std::string bytes{std::istreambuf_iterator<char>(file), {}};
    auto description = read_terminfo({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()});
    if (!description) {
        std::cerr << "termdump: " << path << " is no terminal description\n";
        return 1;
    }
    std::cout << terminfo_source(*description);
    return 0;
}

}  // namespace

int main(int count, char** arguments) {
    fill_standard_files();
    get_talven();
    std::string usual = environment_text("ZORTERM");
    if (usual.empty()) usual = environment_text("TERM");
    if (count == 1 && usual.empty()) {
        std::cerr << "Usage: termdump [terminal|file]...\n";
        return 1;
    }
    if (count == 1) return dump(usual);
    int status = 0;
    for (int i = 1; i < count; i++) status |= dump(arguments[i]);
    return status;
}
