// bcheck: compares the indexes of files with their records, and makes them anew when they disagree. Ends with
// 0 when all files are good, 1 when something was mended, 2 when something remains wrong.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <iostream>
#include <string>
#include <vector>

#include "dbaccess/isam/check.h"
#include "dbaccess/isam/files.h"
#include "lib/standard_files.h"

enum outcome { good, mended, wrong };

static bool ask(const std::string& question, bool always_yes) {
    std::printf("%s [y/n] ? ", question.c_str());
    if (always_yes) {
        std::printf("y\n");
        return true;
    }
    std::fflush(stdout);
    std::string answer;
    return std::getline(std::cin, answer) && (answer.starts_with('y') || answer.starts_with('Y'));
}

static void print(const std::string& line) {
    std::printf("    %s\n", line.c_str());
}

static const char* reason(int error) {
    if (error >= ISERR_DUPLICATE && error <= is_nerr) return is_errlist[error - ISERR_DUPLICATE];
    return std::strerror(error);
}

static outcome give_up(const char* what, int error) {
    std::printf("    %s: %s (error %d)\n", what, reason(error), error);
    return wrong;
}

static outcome check_open(isam_file& file, bool always_yes) {
    std::printf("    record length %d, %d indexes\n", file.record_length, static_cast<int>(file.keys.size()));
    int duplicates = 0;
    outcome found = good;
    if (!verify_indexes(file, print, &duplicates)) {
        if (!ask("    Rebuild the indexes", always_yes)) return wrong;
        if (int error = rebuild_indexes(file)) return give_up("Cannot rebuild", error);
        duplicates = 0;
        if (!verify_indexes(file, print, &duplicates)) return wrong;
        found = mended;
    }
    vouch_for_indexes(file);
    if (duplicates > 0) return wrong;
    std::printf("    %s\n", found == good ? "good" : "mended");
    return found;
}

static outcome check_file(std::string path, bool always_yes) {
    for (const char* extension : {".dat", ".idx"})
        if (path.ends_with(extension)) path.resize(path.size() - std::strlen(extension));
    std::printf("%s\n", path.c_str());
    isam_file* file = nullptr;
    int error = open_file(std::filesystem::absolute(path), file_use::repair, true, file);
    if (error != 0) return give_up("Cannot open", error);
    outcome found = check_open(*file, always_yes);
    close_file(*file, true);
    return found;
}

int main(int count, char** arguments) {
    fill_standard_files();
    std::vector<std::string> names(arguments + 1, arguments + count);
    bool always_yes = !names.empty() && names[0] == "-y";
    if (always_yes) names.erase(names.begin());
    if (names.empty()) {
        std::printf("Usage: %s [-y] files\n", arguments[0]);
        return wrong;
    }
    outcome worst = good;
    for (const std::string& name : names) worst = std::max(worst, check_file(name, always_yes));
    return worst;
}
