// termcomp SOURCE...: compiles terminal descriptions into the installation's terminfo directory, or into the
// directory that -o names. Each entry is found under all its names: DIRECTORY/FIRST LETTER/NAME.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <iterator>

#include "curses/terminfo_source.h"
#include "lib/file_contents.h"
#include "lib/new_file.h"
#include "lib/site/paths.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"

// Written beside the old file and renamed over it: a program that starts meanwhile finds one of the two.
static void write_entry(const std::filesystem::path& directory, const std::string& name,
                        const std::vector<std::uint8_t>& bytes) {
    // A name such as vt100 goes to v/vt100 below the directory. The name must have passed
    // is_file_name, so it has a first letter and no slash.
    std::filesystem::path folder = directory / name.substr(0, 1);
    std::filesystem::create_directories(folder);
    if (!replace_file(folder / name, {reinterpret_cast<const char*>(bytes.data()), bytes.size()}))
        throw std::runtime_error("can't write " + (folder / name).string());
}

// A slash or a leading dot could lead out of the letter's folder, as with "..".
static bool is_file_name(const std::string& name) {
    bool capitals = std::any_of(name.begin(), name.end(), [](char c) { return c >= 'A' && c <= 'Z'; });
    return !name.empty() && name[0] != '.' && name.find('/') == std::string::npos && !capitals;
}

// Gives 1 if there were complaints, and throws if the source can't be read, which ends the whole
// run. A complaint from the parser keeps every entry from being written. A later one stops its own
// entry and those after it, which are still checked so that all complaints appear together;
// entries written before it stay.
static int compile(const char* source, const std::filesystem::path& directory) {
    const std::optional<std::string> text = file_contents(source);
    if (!text) throw std::runtime_error("can't read " + std::string(source));
    std::vector<std::string> complaints;
    auto entries = parse_terminfo(*text, complaints);
    for (auto& entry : entries) {
        auto bytes = write_terminfo(entry);
        if (!bytes) complaints.push_back(entry.names + ": longer than 4096 bytes");
        for (auto& name : terminal_names(entry))
            if (!is_file_name(name)) complaints.push_back("'" + name + "' can't name a terminal");
        if (!complaints.empty()) continue;
        // An entry that is too long has left a complaint, so bytes holds a value here.
        for (auto& name : terminal_names(entry)) write_entry(directory, name, *bytes);
    }
    for (auto& complaint : complaints) std::fprintf(stderr, "%s: %s\n", source, complaint.c_str());
    return complaints.empty() ? 0 : 1;
}

int main(int count, char** arguments) try {
    fill_standard_files();
    print_plainly();
    std::filesystem::path directory;
    int option;
    while ((option = getopt(count, arguments, "o:")) == 'o') directory = optarg;
    // Anything but -1 is an option getopt didn't accept; optind equal to count means that no
    // source was named.
    if (option != -1 || optind == count) {
        std::fputs("Usage: termcomp [-o directory] source...\n", stderr);
        return 1;
    }
    if (directory.empty()) {
        get_talven();
        // No slash is put in between, so talvendir has to end with its own.
        directory = talvendir + "terminfo";
    }
    int status = 0;
    // One source with complaints makes the status 1 for good, but the next ones are still
    // compiled.
    for (int i = optind; i < count; i++) status |= compile(arguments[i], directory);
    return status;
} catch (const std::exception& error) {
    std::fprintf(stderr, "termcomp: %s\n", error.what());
    return 1;
}
