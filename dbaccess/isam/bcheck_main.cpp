// bcheck: compares the indexes of files with their records. With -y it makes them anew when they disagree,
// else it only reads. Ends with 0 when all files are good, 1 when something was mended, 2 when something
// remains wrong.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "dbaccess/isam/check.h"
#include "dbaccess/isam/files.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"

namespace {

// The order matters: main keeps the greatest with std::max and returns it as the exit status 0, 1
// or 2.
enum outcome { good, mended, wrong };

}  // namespace

static void print(const std::string& line) {
    std::printf("    %s\n", line.c_str());
}

static const char* reason(int error) {
    // The library's own numbers count from ISERR_DUPLICATE, which has entry 0 of is_errlist;
    // others, such as ENOENT, come from the system.
    if (error >= ISERR_DUPLICATE && error <= is_nerr) return is_errlist[error - ISERR_DUPLICATE];
    return std::strerror(error);
}

static outcome give_up(const char* what, int error) {
    std::printf("    %s: %s (error %d)\n", what, reason(error), error);
    return wrong;
}

static outcome check_open(isam_file& file, bool mends) {
    std::printf("    record length %d, %d indexes\n", file.record_length, static_cast<int>(file.keys.size()));
    check_counts counts;
    outcome found = good;
    // Taken before the comparison, so that still_valid can afterwards tell real faults from those
    // a writer caused in between.
    const page_view begun = begin_view(file);
    if (!verify_indexes(file, print, &counts)) {
        // Whoever may only read it can't prevent that.
        if (!mends && !still_valid(begun)) return give_up("Somebody has changed it meanwhile", ISERR_LOCKED);
        if (!mends) {
            print(counts.lost > 0 ? "Restore the backup: bcheck -y would go on without them"
                                  : "bcheck -y makes the indexes anew");
            return wrong;
        }
        // New indexes don't count as mended until a second comparison has agreed with them.
        if (int error = rebuild_indexes(file)) return give_up("Cannot rebuild", error);
        if (!verify_indexes(file, print, &counts)) return wrong;
        found = mended;
    }
    // Reached just with indexes that agree with the records; without -y nothing is to be written,
    // hence no vouching.
    if (mends) vouch_for_indexes(file);
    // Duplicates leave the file wrong even when the comparison succeeded or the indexes are new.
    if (counts.duplicates > 0) return wrong;
    print(found == good ? "good" : "mended");
    return found;
}

static outcome check_file(std::string path, bool mends) {
    // Either file's name will do. Since .dat is tried first, a.idx.dat becomes a, but a.dat.idx
    // becomes a.dat.
    for (const char* extension : {".dat", ".idx"})
        if (path.ends_with(extension)) path.resize(path.size() - std::strlen(extension));
    std::printf("%s\n", path.c_str());
    isam_file* file = nullptr;
    const file_use use = mends ? file_use::repair : file_use::check;
    int error = open_file(std::filesystem::absolute(path), use, mends, file);
    if (error != 0) return give_up("Cannot open", error);
    outcome found = check_open(*file, mends);
    close_file(*file, mends);
    return found;
}

int main(int count, char** arguments) {
    fill_standard_files();
    print_plainly();
    std::vector<std::string> names(arguments + 1, arguments + count);
    const bool mends = !names.empty() && names[0] == "-y";
    if (mends) names.erase(names.begin());
    if (names.empty()) {
        std::printf("Usage: %s [-y] files\n", arguments[0]);
        return wrong;
    }
    outcome worst = good;
    // A bad file doesn't stop the rest; one good, one mended and one wrong end with 2.
    for (const std::string& name : names) worst = std::max(worst, check_file(name, mends));
    return worst;
}
