/*
 * Turns the configuration text into a ZorAPIConfig. The file is read into lines, a section is
 * found by its header, and each of its lines becomes a list of keys and values. The dataset's
 * section comes first, because its values "broker" and "services" name the other sections to read.
 * An unreadable file gives none, while a missing section or key only leaves texts empty.
 */
#include "runtime/qob/protocol/config.h"

#include <fcntl.h>

#include <algorithm>

#include "lib/descriptor.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "runtime/qob/protocol/properties.h"

using config_lines = std::vector<std::string>;

std::string api_config_path() {
    return environment_text("TALVEN") + "/lib/zorapi.conf";
}

std::optional<config_lines> ZorAPIConfig_ReadFromFile(const std::string& path, std::size_t longest) {
    // Starts with one empty line, so that lines.back() exists, and a line may go on from one block
    // into the next.
    config_lines lines(1);
    const auto take = [&](std::string_view block) {
        for (const char c : block) {
            // With a limit of 4, "abcdefg" becomes "abcd" and "efg".
            if (c == '\n' || lines.back().size() == longest) lines.emplace_back();
            if (c != '\n') lines.back() += c;
        }
        return true;
    };
    const file_descriptor file(path, O_RDONLY);
    if (!file || !read_blocks(file.get(), take)) return std::nullopt;
    std::erase(lines, "");
    return lines;
}

// Only the first word in the brackets counts, without regard to case: "[ dataset.shop main ]" is
// the header of "Dataset.shop". A line without brackets gives an empty word.
static bool api_conf_header_is(std::string_view line, std::string_view name) {
    std::string_view inside = trimmed(embraced(trimmed(line), '[', ']').value_or(""));
    return same_word(take_until(inside, " \t"), name);
}

// Each line of the section "KIND.NAME", or "KIND" without a name, as a list.
static std::optional<std::vector<ZorAPIProperties>> api_conf_section(const config_lines& lines,
                                                                     std::string kind,
                                                                     const std::string& name) {
    if (!name.empty()) kind += '.' + name;
    // The first section with this header is used, and a later one of the same name is never
    // reached.
    auto line = std::ranges::find_if(lines, [&](const auto& text) { return api_conf_header_is(text, kind); });
    if (line == lines.end()) return std::nullopt;
    std::vector<ZorAPIProperties> section;
    while (++line != lines.end()) {
        const std::string_view text = trimmed(*line);
        // The next header ends the section, whatever its kind.
        if (text.starts_with('[')) break;
        if (text.empty() || text.starts_with('#')) continue;
        ZorAPIProperties_AddElementsFromString(section.emplace_back(), text);
    }
    return section;
}

static std::string setting(const std::optional<std::vector<ZorAPIProperties>>& section,
                           std::string_view key) {
    // The first line with a value that is not empty decides, so the settings may stand on one line
    // or on several.
    if (!section) return {};
    for (const ZorAPIProperties& line : *section)
        if (std::string value = ZorAPIProperties_GetPropertyValue(line, key); !value.empty()) return value;
    return {};
}

ZorAPIConfig ZorAPIConfig_Create(const config_lines& lines, const std::string& data_set) {
    ZorAPIConfig config;
    const auto own = api_conf_section(lines, "Dataset", data_set);
    if (!own) return config;
    config.timeout = setting(own, "timeout");
    config.max_connections = setting(own, "max-connections");
    config.data_dir = setting(own, "data-dir");
    config.max_kbps = setting(own, "max-kbps");

    // With broker=main this reads "[Broker.main]"; without a value it reads plain "[Broker]". The
    // services are found in the same way.
    const auto broker = api_conf_section(lines, "Broker", setting(own, "broker"));
    config.host = setting(broker, "Host");
    config.port = setting(broker, "Port");
    config.user = setting(broker, "User");

    const auto services = api_conf_section(lines, "Services", setting(own, "services"));
    if (!services) return config;
    // Here each line is a service of its own, so its keys must stand together on that line.
    for (const ZorAPIProperties& line : *services) {
        const auto value = [&](const char* key) { return ZorAPIProperties_GetPropertyValue(line, key); };
        config.services.push_back(
            {value("program"), value("parameters"), value("login"), value("min"), value("max")});
    }
    return config;
}

// Zero and negative numbers give `otherwise` as well.
int positive_or(const std::string& setting, int otherwise) {
    const int number = leading_number(setting);
    return number >= 1 ? number : otherwise;
}

// Backslashes become slashes, so "data\shop" is read as "data/shop". This applies to DATADIR too.
std::string data_set_directory(const ZorAPIConfig& config) {
    std::string directory = config.data_dir.empty() ? environment_text("DATADIR") : config.data_dir;
    std::ranges::replace(directory, '\\', '/');
    return directory;
}
