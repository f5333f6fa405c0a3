// A file that is held from when its rights are judged until it is read: others may put another one in its
// place meanwhile.
#pragma once

#include <fcntl.h>

#include <string>
#include <utility>

#include "lib/descriptor.h"
#include "lib/rightful_names.h"

// The name that leads to an open file, or to one that is open as a place only, whatever its own leads to by
// now.
inline std::string system_name(int file) {
    return "/proc/self/fd/" + std::to_string(file);
}

struct held_file {
    std::string name;
    file_descriptor file;  // as a place only

    explicit held_file(const std::string& path)
        : held_file(path, file_descriptor(open_rightly_named(path, O_PATH | O_CLOEXEC))) {}
    held_file(std::string path, file_descriptor opened) : name(std::move(path)), file(std::move(opened)) {}

    // That leads to this very file.
    std::string path() const { return file ? system_name(file.get()) : name; }
};
