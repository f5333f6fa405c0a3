// lib/zorapi.conf: for each dataset its broker, its directory and its services. The services and their
// manager both read it.
#pragma once

#include <optional>
#include <string>
#include <vector>

// Here and below a text is empty when its key is not given.
struct api_service_rec {
    std::string program, parameters, login, min, max;
};

struct ZorAPIConfig {
    std::string host, port, user;  // of the broker
    std::vector<api_service_rec> services;
    std::string timeout, max_connections, data_dir, max_kbps;
};

inline constexpr int default_api_timeout = 300;  // seconds
inline constexpr char default_qob_host[] = "localhost";

std::string api_config_path();

// The lines of a file that are not empty; one that is too long counts as several. None when it can't be read.
inline constexpr std::size_t longest_config_line = 4094;
std::optional<std::vector<std::string>> ZorAPIConfig_ReadFromFile(const std::string& path,
                                                                  std::size_t longest = longest_config_line);
// A dataset without a section has nothing.
ZorAPIConfig ZorAPIConfig_Create(const std::vector<std::string>& lines, const std::string& data_set);

int positive_or(const std::string& setting, int otherwise);
std::string data_set_directory(const ZorAPIConfig& config);  // empty: the current one
