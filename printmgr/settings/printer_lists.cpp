/*
 * Builds the lists of printers and printer kinds from the environment or from the site's files.
 * Both lists are emptied and filled again on a call. The order matters: get_user_defaults takes
 * the first printer when the user has none of his own, so get_printers must run before it.
 */
#include "printmgr/settings/printer_lists.h"

#include <algorithm>
#include <cctype>
#include <fstream>

#include "curses/pass_through.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/profile.h"
#include "lib/text.h"
#include "printmgr/texts.h"
#include "spool/printing/printing.h"

std::vector<std::string> pr_list;
std::vector<printcap_names> pc_list;

// The lines of a capability file that begin an entry, up to their first comma.
static std::vector<std::string> entry_names(const char* name, txt when_missing) {
    const std::string path = nettalvenlib + name;
    std::ifstream file(path);
    // After the message the loop below finds nothing to read, so a missing file gives an empty
    // list.
    if (!file) mess(when_missing, in_quotes(path));
    std::vector<std::string> lines;
    for (std::string line; std::getline(file, line);)
        if (std::isalnum(static_cast<unsigned char>(line[0])))
            lines.push_back(line.substr(0, line.find(',')));
    return lines;
}

static void add_printer(const std::string& name) {
    // A name of 15 characters fits and one of 16 is left out with a message. In batch mode the
    // length isn't tested.
    if (name.size() > longest_printer_name && !_batched)
        mess(txt::printer_name, in_quotes(name), txt::exceeds, longest_printer_name, txt::characters_ignored);
    else if (!is_listed_printer(lower_case(name)))
        pr_list.push_back(lower_case(name));
}

void get_printers() {
    pr_list.clear();
    if (const std::string given = environment_text("ZORPRINTERS"); !given.empty()) {
        // "lp1:lp2,lp3" gives three names, and those for which printers returns something other
        // than 0 are passed over.
        for (const std::string& name : words_of(given, ":,"))
            if (printers(name) == 0) add_printer(name);
    } else {
        // The first word is sure to exist, because entry_names keeps only lines that begin with a
        // letter or digit.
        for (const std::string& names : entry_names("printers", txt::cannot_open_printers))
            add_printer(words_of(names, "|")[0]);
    }
    if (!_batched && have_slave()) add_printer(phrase(txt::slave));
}

void get_printcaps() {
    pc_list.clear();
    for (const std::string& names : entry_names("printcap", txt::cannot_open_printcap)) {
        const auto part = [&](int number) {
            return std::string(trimmed(get_token_string(names, '|', number)));
        };
        pc_list.push_back({part(0), part(1), part(2)});
    }
}

bool is_listed_printer(std::string_view name) {
    // The comparison is exact and the list is in lower case, so "LP1" isn't found where "lp1" is
    // listed.
    return std::ranges::find(pr_list, name) != pr_list.end();
}

bool is_slave_name(std::string_view name) {
    return name == phrase(txt::slave);
}
