/*
 * Resolves links with the driver's extension appended, since the file itself may be the link, then
 * cuts the extension off again.
 */
#include "dbaccess/file_links.h"

#include <filesystem>
#include <string_view>

#include "dbaccess/log/other_folders.h"

std::string without_links(const std::string& path, char file_type) {
    const std::string_view extension = extension_of(file_type);
    std::error_code error;
    const std::filesystem::path file = std::filesystem::absolute(path + std::string(extension), error);
    const std::string found = std::filesystem::weakly_canonical(file, error).string();
    // A target with another ending keeps its whole name.
    return found.ends_with(extension) ? found.substr(0, found.size() - extension.size()) : found;
}
