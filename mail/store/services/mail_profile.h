// The user's defaults, in his profile here or with the mail daemon.
#pragma once

#include <string>

std::string read_profile(bool verbose, const std::string& section, const std::string& key,
                         const std::string& fallback);
void write_profile(bool verbose, const std::string& section, const std::string& key,
                   const std::string& value);
void flush_mail_profile();
