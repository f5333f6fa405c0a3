#include "lib/site/data_directory.h"

#include "lib/file_rights.h"
#include "lib/site/paths.h"

static struct {
    std::string name;
    struct stat folder {};
} entered;

// Nor is a server's directory entered here, or that of a tool which works from elsewhere.
static bool is_entered(const std::string& name) {
    struct stat found;
    return stat(name.c_str(), &found) == 0 && is_same_file(found, entered.folder) &&
           found.st_uid == entered.folder.st_uid;  // a new folder can get the number of one that is gone
}

void note_data_directory(const std::string& directory) {
    _zor_cwd = directory;
    if (directory == entered.name && is_entered(".")) return;  // its name may be another's by now
    entered.name = stat(".", &entered.folder) == 0 && is_entered(directory) ? directory : "";
}

std::string data_directory() {
    const bool was_moved =
        !entered.name.empty() && entered.name == _zor_cwd && !is_entered(_zor_cwd) && is_entered(".");
    return was_moved ? current_directory() : _zor_cwd;
}
