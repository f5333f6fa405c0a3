// A text that its user reads, changes for a while and puts back. Meanwhile others may give its name to a copy
// that they can read: what was opened says who may read the new text.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "lib/held_file.h"

struct source_file {
    std::string path;
    std::string text{};  // as it was read, or last saved
    held_file held{std::string(), file_descriptor()};
};

// None, with the reason in `errno`, when the file can't be read.
std::optional<source_file> read_source(const std::string& path);
// False, with the same, for one that can't be read again. It stays as it is.
bool read_again(source_file& file);

// Gives the file the new text, with its rights, through a symbolic link too; `file.text` follows. One that no
// longer holds what was read from it is not replaced. A failure leaves its reason in `errno`.
enum class save_status { saved, unchanged, changed_by_another, failed };
save_status replace_source(source_file& file, std::string_view new_text);
