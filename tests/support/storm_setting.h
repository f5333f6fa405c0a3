// Storms are short in every run of the tests; a variable makes one longer, or gives it another seed.
#pragma once

#include <cstdlib>

inline int setting(const char* name, int otherwise) {
    const char* const value = std::getenv(name);
    return value ? std::atoi(value) : otherwise;
}
