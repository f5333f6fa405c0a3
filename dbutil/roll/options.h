// The command line of zorroll.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

enum class roll_mode { unset, forward, back, look };  // `look`: see tell_log_end

struct roll_options {
    std::string program;
    roll_mode mode = roll_mode::unset;
    bool batch = false;
    bool scan = false;    // the logs are found through the session table
    bool bcheck = false;  // of every indexed file, before its first use
    bool verbose = false;
    std::optional<std::string> master;     // the machine that is mirrored
    std::optional<std::string> directory;  // only files below it are rolled forward
    std::optional<std::string> strip_to;   // where those are found instead
    std::optional<std::string> prefix;     // of every file name
    std::uint64_t start = 0;               // what the log has before it is in the files already
    std::string log;

    // Of three texts the one for this run.
    const char* by_mode(const char* back, const char* mirror, const char* forward) const {
        return mode == roll_mode::back ? back : master ? mirror : forward;
    }
};
extern roll_options options;

// Ends the program when they are wrong.
void read_options(int count, char** arguments);
