/*
 * Fills the global `options` from the command line, or ends the program with a message.
 * read_options takes words off the front of a shrinking span and passes each option letter to
 * read_letter, which may take further words as values. Checks between options wait until all have
 * been read, so their order doesn't matter. The program's name is taken first because the messages
 * print it.
 */
#include "dbutil/roll/options.h"

#include <unistd.h>

#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <span>
#include <string_view>

#include "lib/site/paths.h"
#include "lib/text.h"

roll_options options;

[[noreturn]] static void usage() {
    const char* name = options.program.c_str();
    std::fprintf(stderr,
                 "Usage: %s -f|F [-x] [-s] [-d <dir-path>] [log-file-name]\r\n"
                 "       %s -f|F [-x] [-d <dir-path>] [-p <prefix>] [-o <place>] [log-file-name]\r\n"
                 "       %s -m server [-x] [log-file-name]\r\n"
                 "       %s -b [-x] [log-file-name]\r\n"
                 "       %s -c|C [-x]\r\n"
                 "       %s -e [log-file-name]   (where the log ends, and what is open there)\r\n",
                 name, name, name, name, name, name);
    std::exit(-1);
}

[[noreturn]] static void refuse(const std::string& reason) {
    std::fprintf(stderr, "%s: %s\n", options.program.c_str(), reason.c_str());
    std::exit(-1);
}

static void set_mode(roll_mode mode) {
    // The letters f, F, b, c, C, e and m exclude each other, and giving one of them twice fails
    // too.
    if (options.mode != roll_mode::unset) usage();
    options.mode = mode;
}

static std::string take_word(std::span<char*>& words) {
    if (words.empty()) usage();
    const char* word = words.front();
    // The span is the caller's own, so the word is gone for whoever reads next.
    words = words.subspan(1);
    return word;
}

static std::uint64_t take_number(std::span<char*>& words) {
    const std::string word = take_word(words);
    std::uint64_t number = 0;
    // The whole word must be a decimal number: "12k", "-1" and what doesn't fit in 64 bits all end
    // in the usage text.
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
    if (error != std::errc() || end != word.data() + word.size()) usage();
    return number;
}

static void read_letter(char letter, std::span<char*>& words) {
    switch (letter) {
        case 'F': options.batch = true; [[fallthrough]];
        case 'f': set_mode(roll_mode::forward); break;
        case 'b': set_mode(roll_mode::back); break;
        case 'C': options.bcheck = true; [[fallthrough]];
        case 'c':
            set_mode(roll_mode::back);
            if (getuid() != 0 && geteuid() != 0) refuse("you must be super user to use the -c option");
            options.scan = options.batch = true;
            break;
        case 'e':
            set_mode(roll_mode::look);
            options.batch = true;
            break;
        case 'm':
            set_mode(roll_mode::forward);
            options.master = take_word(words);
            break;
        case 'd': options.directory = take_word(words); break;
        case 'p': options.prefix = take_word(words); break;
        case 's':
            options.strip_to = current_directory();
            if (options.strip_to->empty()) refuse(text_format("getcwd error %d", errno));
            break;
        case 'o': options.start = take_number(words); break;
        case 'x': options.verbose = true; break;
        default: usage();
    }
}

void read_options(int count, char** arguments) {
    std::span<char*> words(arguments, static_cast<std::size_t>(count));
    options.program = take_word(words);
    // An option word is off the span before its letters are read, so values come from the words
    // after it: in "-dp a b", d gets a and p gets b. A lone "-" is skipped.
    while (!words.empty() && words.front()[0] == '-')
        for (const char letter : take_word(words).substr(1)) read_letter(letter, words);
    if (words.size() > 1) usage();
    if (options.scan && !words.empty()) refuse("you cannot specify a log file with -c");
    if (!words.empty()) options.log = words.front();
    if (options.mode == roll_mode::unset) usage();
    if (options.strip_to && !options.directory) refuse("-s must be specified with -d");
    // An -o of 0 equals none and passes in any mode. -s isn't named, as it was refused above
    // without -d.
    if ((options.directory || options.prefix || options.start != 0) &&
        (options.mode != roll_mode::forward || options.master))
        usage();
    if (options.strip_to && options.prefix) usage();
}
