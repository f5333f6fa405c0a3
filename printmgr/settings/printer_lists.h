// The printers that the user may choose from, and the kinds of printers that lib/printcap describes.
#pragma once

#include <string>
#include <string_view>
#include <vector>

inline constexpr int longest_printer_name = 15;

struct printcap_names {
    std::string name, short_alias, long_alias;
};

extern std::vector<std::string> pr_list;  // in lower case
extern std::vector<printcap_names> pc_list;

void get_printers();  // those of ZORPRINTERS, else all of lib/printers; then the terminal's own
void get_printcaps();

bool is_listed_printer(std::string_view name);
bool is_slave_name(std::string_view name);  // the word for the terminal's own printer
