// A user's own settings: one text file of "[section]" headers and "key=value" lines, where a section reaches
// to the next empty line. The file is read on first use and kept in memory; changes reach it with a commit.
//
// A process works on one profile at a time: the kept lines don't know which file they came from.
#pragma once

#include <optional>
#include <string>
#include <string_view>

// TALVENPROFILE, else .talven in the home directory. Empty, and neither read nor written, without both.
std::string profile_path();

std::string get_profile_string(std::string_view section, std::string_view key,
                               std::string_view otherwise = {});
std::string get_private_profile_string(std::string_view section, std::string_view key,
                                       std::string_view otherwise, const std::string& path);

// Without a value the entry is removed, without a key the whole section. A value ends at a control character.
using profile_text = std::optional<std::string_view>;
void write_profile_string(std::string_view section, profile_text key, profile_text value);
void write_private_profile_string(std::string_view section, profile_text key, profile_text value,
                                  const std::string& path);

void read_profile_cache(const std::string& path);  // a missing file has no lines
// The commit: writes the kept lines and forgets them. False when there were none, or the file could not be
// written, which then stays as it was.
bool write_profile_cache(const std::string& path = profile_path());
void flush_profile_cache();  // forgets them unwritten, so that the next use reads the file again

// Whether the line is the header of that section; the value when it is an entry of that key.
bool find_profile_string(std::string_view section, std::string_view line);
profile_text find_profile_entry(std::string_view key, std::string_view line);

// Token `number`, from 0, of a value. Separators between single or double quotes don't count, and the quotes
// are left out.
std::string get_token_string(std::string_view text, char separator, int number);
