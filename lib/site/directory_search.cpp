// The one walk through a directory that a process has at a time.
#include <dirent.h>

#include <memory>

#include "lib/site/paths.h"
#include "lib/text.h"

namespace {

struct directory_closer {
    void operator()(DIR* directory) const { closedir(directory); }
};

}  // namespace

static std::unique_ptr<DIR, directory_closer> open_directory;
static std::string wanted_pattern;

int set_search(const std::string& directory, std::string_view pattern) {
    wanted_pattern = pattern;
    open_directory.reset(opendir(directory.empty() ? "." : directory.c_str()));
    return open_directory ? 0 : -1;
}

std::optional<std::string> nxt_match() {
    if (!open_directory) return {};
    while (const dirent* entry = readdir(open_directory.get()))
        if (wanted_pattern.empty() || match(entry->d_name, wanted_pattern)) return entry->d_name;
    fin_search();
    return {};
}

long save_search() {
    if (!open_directory) return -1;
    const long position = telldir(open_directory.get());
    fin_search();
    return position;
}

int restart_search(const std::string& directory, std::string_view pattern, long position) {
    if (set_search(directory, pattern) != 0) return -1;
    seekdir(open_directory.get(), position);
    return 0;
}

void fin_search() {
    open_directory.reset();
}
