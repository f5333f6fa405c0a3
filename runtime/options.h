// Reads the options before a program name. Letters may share an argument; those that take a value take the
// next arguments in their order: "-tp 5 out" is "-t 5 -p out".
#pragma once

#include <functional>
#include <span>
#include <string>
#include <vector>

enum class option_value {
    none,
    required,
    optional,  // whatever follows, if anything does
    digits
};  // digits: only when the next argument is a number or empty

struct option {
    char letter;
    option_value value;
    std::function<void(const std::string& value)> take;
};

// Loose: capitals stand for small letters. Exact: they don't, and a lone "-" is no option.
enum class option_style { loose, exact };

// Leaves the arguments behind the options. False for an unknown letter or a missing value.
bool read_options(std::vector<std::string>& arguments, std::span<const option> table,
                  option_style style = option_style::loose);
