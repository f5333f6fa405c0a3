// Quick links: entries of a site-wide table that belong to a data file or to one of its records. The window
// is told whether there are any, and the program "quicklinks" uses and maintains them.
#pragma once

#include "runtime/program/program_state.h"

enum quick_links_level { links_of_all_records = -1, links_of_record = 0, links_of_file = 1 };

// Whether there are links for the selection's main object. `build_only` just makes the key.
bool quick_links_lookup(sel_state* selection, quick_links_level level, bool build_only = false);
int run_talven_quick_links(int maintain);
void close_quick_links();
