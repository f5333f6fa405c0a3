/*
 * Reads the site's command lines from a stream into entries, dropping those above the user's
 * level; the loader only picks the path and hands over the opened file.
 */
#include "display/widgets/command_list.h"

#include <array>
#include <cctype>
#include <cerrno>
#include <fstream>

#include "display/display.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"

namespace {

enum field { label, command, least_level, directory, mode, help, field_count };

}  // namespace

// Missing fields come out empty, since the clamp below leaves an empty rest after the last
// separator: "A||2" gives a label, no command, level 2 and three empty fields.
static std::array<std::string_view, field_count> split(std::string_view line, char separator) {
    std::array<std::string_view, field_count> fields;
    for (int i = 0; i < field_count; ++i) {
        const std::string_view text = line.substr(0, line.find(separator));
        line.remove_prefix(std::min(text.size() + 1, line.size()));
        fields[i] = i == label ? strip_trail(text) : trimmed(text);
    }
    return fields;
}

// Only the first character counts: "12" is level 1, and empty text or "x" is level 0.
static int level_of(std::string_view text) {
    return !text.empty() && std::isdigit(static_cast<unsigned char>(text[0])) ? text[0] - '0' : 0;
}

std::vector<site_command> read_commands(std::istream& lines, int level) {
    std::vector<site_command> commands;
    for (std::string line; std::getline(lines, line);) {
        // The first separator found rules the whole line, so a line split by '~' can hold '|' in
        // its shell command.
        const std::size_t first = line.find_first_of("|~");
        if (first == line.npos) continue;
        const auto fields = split(line, line[first]);
        if (trimmed(fields[label]).empty() || level_of(fields[least_level]) > level) continue;
        commands.push_back({.label = std::string(fields[label]),
                            .command = std::string(fields[command]),
                            .directory = std::string(fields[directory]),
                            .mode = fields[mode].empty() ? '\0' : fields[mode][0],
                            .help = std::string(fields[help])});
    }
    return commands;
}

std::vector<site_command> load_cmnd() {
    std::string path = environment_text("ZORCMND");
    if (path.empty()) path = talvenlib + "zorcmnd";
    std::ifstream file(path);
    // Reading then fails at once, which gives the empty list.
    if (!file) dispmsg("Error %d opening '%s'", errno, path.c_str());
    return read_commands(file, security);
}
