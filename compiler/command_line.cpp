/*
 * Turns the compiler's arguments into cmp_options, the two message switches and the list of
 * sources. Each argument that starts with a dash is a cluster of letters: read_cluster sets the
 * plain switches at once and collects the letters that need a value, then read_command_line hands
 * the arguments that follow to take_value. The first argument without a dash in an option's place
 * ends the options. A false result means that the line can't be used, though options read up to
 * then stay set.
 */
#include <algorithm>
#include <string_view>

#include "compiler/compiler.h"
#include "compiler/driver.h"
#include "language/compile_messages.h"
#include "lib/site/paths.h"
#include "lib/text.h"

const char* const usage_text =
    "Usage: zorcmp [-dsnclwi] [-p sys] [-g dict] [-u dict]\n"
    "              [-o dir] file.spl ...\n";

// Set when a directory is dropped because the list already holds most_include_directories.
bool include_directories_ignored;

static void add_include_directory(const std::string& directory) {
    if (cmp_options.include_directories.size() < most_include_directories)
        cmp_options.include_directories.push_back(directory);
    else
        include_directories_ignored = true;
}

// I, i and w only count as written.
static char option_letter(char letter) {
    // Setting bit 0x20 turns a capital into its small letter: 'D' (0x44) becomes 'd' (0x64). 'I'
    // must stay apart from 'i', and an unchanged 'W' is refused by read_cluster.
    return letter == 'I' || letter == 'W' ? letter : static_cast<char>(letter | 0x20);
}

// Sets what needs no value and collects the letters that take one.
static bool read_cluster(std::string_view letters, std::string& with_value) {
    for (char written : letters) {
        const char letter = option_letter(written);
        switch (letter) {
            case 'd': cmp_options.debug = true; break;
            case 's': cmp_options.summary = true; break;
            case 'n': cmp_options.need_dict = false; break;
            case 'l': cmp_options.use_disp_int = false; break;
            case 'c': cmp_options.check_offsets = false; break;
            case 't': cmp_options.test_compile = true; break;
            // Turning off warnings turns off the informational messages too.
            case 'w': no_warnings = true; [[fallthrough]];
            case 'i': no_informational = true; break;
            case 'p':
            case 'g':
            case 'u':
            case 'x':
            case 'o':
            // A letter is added each time it occurs, so "-II" asks for two directories.
            case 'I': with_value += letter; break;
            default: return false;
        }
    }
    // A dash alone is an error.
    return !letters.empty();
}

static void take_value(char letter, const std::string& value) {
    switch (letter) {
        case 'p':
            cmp_options.prog_object = true;
            cmp_options.sysname = value;
            break;
        case 'g': cmp_options.global_dict = value; break;
        case 'u': cmp_options.user_dict = value; break;
        case 'x': cmp_options.cmp_debug_level = leading_number(value); break;
        case 'o': cmp_options.output_directory = value; break;
        case 'I': add_include_directory(value); break;
    }
}

bool read_command_line(const std::vector<std::string>& arguments, std::vector<std::string>& sources) {
    auto argument = arguments.begin();
    while (argument != arguments.end() && argument->starts_with('-')) {
        std::string with_value;
        if (!read_cluster(std::string_view(*argument++).substr(1), with_value)) return false;
        // Several values of one cluster follow in this order, whatever the order of the letters.
        for (char letter : std::string_view("pguxoI")) {
            // For "-op A B" the program name is A and the output directory B, since p comes before
            // o in the list. A value is taken as it stands, even if it starts with a dash; a
            // missing one makes the line invalid.
            for (auto count = std::count(with_value.begin(), with_value.end(), letter); count > 0; count--) {
                if (argument == arguments.end()) return false;
                take_value(letter, *argument++);
            }
        }
    }
    // All that is left counts as a source, including arguments with a dash behind the first
    // source.
    sources.assign(argument, arguments.end());
    if (const std::string directory = environment_text("ZORCMPINC"); !directory.empty())
        add_include_directory(directory);
    // Naming a dictionary with -g or -u contradicts -n, so the two together are refused.
    const bool names_dictionary = !cmp_options.global_dict.empty() || !cmp_options.user_dict.empty();
    return !sources.empty() && (cmp_options.need_dict || !names_dictionary);
}
