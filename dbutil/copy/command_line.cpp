// The options of zorcopy. Of two that contradict each other the later one holds.
#include <algorithm>
#include <cstdlib>

#include "curses/curses.h"
#include "dbutil/copy/children.h"
#include "dbutil/copy/copy_run.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "runtime/options.h"

namespace zorcopy {

copy_settings settings;
std::string home;

static bool is_number(const std::string& text) {
    return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
}

// One letter can have several effects: the switch sets what belongs to it alone, the tests below
// what it shares with others. So 'x' sets unloaddata, overwrt and print_format, and pauses only
// after trouble.
static void take_flag(char letter) {
    copy_settings& set = settings;
    switch (letter) {
        case 'b': _batched = 1; break;
        case 'i': set.loadrdbms = loading::from_plain_names; break;
        case 'l': set.loadrdbms = loading::from_dif_files; break;
        case 'm': set.merge = true; break;
        case 'r': set.reverse = true; break;
        case 'v': set.verbose = true; break;
        case 'x': set.unloaddata = true; break;
        case 'z':
        case 'Z': set.copy_data_area = true; break;
        default: break;
    }
    const auto among = [=](std::string_view letters) { return letters.find(letter) != letters.npos; };
    if (among("uyYil")) set.newver = true;
    if (among("txzZ")) set.overwrt = true;
    if (among("plx")) set.print_format = true;
    // Each such letter overwrites dontstop, so the last one counts: -b -n pauses after trouble, -n
    // -b never.
    if (among("nxy")) set.dontstop = pausing::after_trouble;
    if (among("bilNYzZ")) set.dontstop = pausing::never;
}

static bool become_child(const std::string& log) {
    // A value that starts with a dash is more likely the next option than a name, and an empty one
    // would leave is_child() false.
    if (log.empty() || log.starts_with('-')) return false;
    settings.tmp_logname = log;
    _no_output = 1;
    take_flag('b');
    return true;
}

// -c, -s and -I are taken without effect: there is no database to commit to, and indexes always grow record
// by record.
bool read_settings(const std::string& program, std::vector<std::string>& arguments) {
    // The handlers can only turn this to false, so one bad value spoils the whole line, whatever
    // follows it.
    bool values_are_good = true;
    std::vector<option> options = {
        {'c', option_value::required, [&](const std::string& count) { values_are_good &= is_number(count); }},
        {'d', option_value::required, [](const std::string& name) { settings.dict = name; }},
        {'f', option_value::required, [&](const std::string& log) { values_are_good &= become_child(log); }},
        {'w', option_value::required, [](const std::string& name) { settings.diffdir = name; }},
    };
    for (const char letter : std::string_view("INYZbilmnprstuvxyz"))
        options.push_back({letter, option_value::none, [=](const std::string&) { take_flag(letter); }});
    // A copy from before read_options takes the options off, as children need them too.
    settings.command = arguments;
    if (!read_options(arguments, options, option_style::exact)) return false;
    // What read_options has left are the arguments behind the options. Of 5 with 2 left, the first
    // 3 stay in the command, and the program's name goes in front of them.
    settings.command.resize(settings.command.size() - arguments.size());
    settings.command.insert(settings.command.begin(), program);
    if (settings.dict.empty()) settings.dict = environment_text("ZORDICT");
    // -x with -l clashes because 'l' also sets newver; -i with -z clashes because loading has no
    // old files to keep in use.
    const bool clashes = (settings.unloaddata && (settings.newver || settings.copy_data_area)) ||
                         (settings.loads() && settings.copy_data_area);
    return values_are_good && !clashes;
}

// Call it after read_settings, which sets is_child() and dontstop. A leading number wins over the
// environment and is taken off even when it has no effect, so that only the other arguments
// remain.
void take_number_of_children(std::vector<std::string>& arguments) {
    std::string wanted = environment_text("ZORCOPY_PROCESSES");
    if (!arguments.empty() && is_number(arguments[0])) {
        wanted = arguments[0];
        arguments.erase(arguments.begin());
    }
    // An empty text gives 0 and "12" gives 8, the size of the slot table.
    const long count = std::min<long>(std::strtol(wanted.c_str(), nullptr, 10), most_children);
    // Below 2 num_zorcopys stays 0. A child stops here too, or it would start children of its own
    // from the environment it inherits.
    if (count < 2 || settings.is_child()) return;
    settings.num_zorcopys = static_cast<int>(count);
    if (settings.dontstop == pausing::always) settings.dontstop = pausing::after_trouble;
}

}  // namespace zorcopy
