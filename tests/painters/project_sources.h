// The programs that the project has: those of the sample and of the language tests.
#pragma once

#include <filesystem>
#include <utility>
#include <vector>

#include "painter/common/source_file.h"

// Those that expect errors of the compiler are left out.
inline std::vector<painter::source_file> compiling_sources() {
    std::vector<painter::source_file> sources;
    for (const char* folder : {examples_folder, project_folder "/tests/4gl"}) {
        for (const auto& entry : std::filesystem::directory_iterator(folder)) {
            if (entry.path().extension() != ".spl") continue;
            painter::source_file source = painter::read_source(entry.path()).value();
            if (source.text.find("expect: ERROR") == std::string::npos &&
                source.text.find("expect: FATAL") == std::string::npos)
                sources.push_back(std::move(source));
        }
    }
    return sources;
}
