// The reports that fit a pattern and an owner, the part of them that the screen shows, and those that the
// user has tagged. View and tags point at entries, so sorting and removing never make them mean other
// reports.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "printmgr/reports/report_file.h"

struct report_list_entry {
    report_facts facts;  // as the file was when last opened
    bool accessible = false;
    int tag = 0;  // from 1, in the order of tagging
};
using report_entries = std::vector<report_list_entry*>;

struct report_count {
    std::int64_t reports = 0, kilobytes = 0;
};

struct report_list {
    std::string pattern, owner;  // what it was built for; no owner: everybody
    std::vector<std::unique_ptr<report_list_entry>> entries;
    report_entries view;
    report_entries tagged;
    int current = 0;  // in the view
    int tag_sequence = 0;
    bool tag_mode = false;  // actions take the tagged reports, if there are any

    report_count total, selected;  // all that fit the pattern; the owner's among them
    int inaccessible = 0;

    int size() const { return static_cast<int>(view.size()); }
    report_list_entry* current_entry() const {
        return current >= 0 && current < size() ? view[current] : nullptr;
    }
    bool works_on_tags() const { return tag_mode && !tagged.empty(); }
    report_entries chosen() const;  // what an action works on
    report_entries all() const;
};

// What a user's pattern means: a bare number names an XML report, "#P" all text reports, nothing everything.
std::string search_pattern(std::string typed);
// Oldest first. The pattern is one of `names_matching`.
report_list create_report_list(const std::string& pattern, const std::string& owner);

// Sorts, and shows all entries or those not yet printed. Tags are lost; the current report stays so if it
// can.
void create_filter_list(report_list& list, bool unprinted_only, bool by_owner);
void toggle_report_list_tag(report_list& list, report_list_entry& entry);
void untag_all_report_list(report_list& list);
void delete_report_list_entry(report_list& list, report_list_entry* entry);

std::optional<report_file> open_entry(report_list_entry& entry, int options);
// For a run over a whole list. A report that the user may not handle is counted; one that is gone is passed
// over.
std::optional<report_file> open_listed(report_list_entry& entry, int& not_owned);
std::string common_form(const report_entries& entries);  // empty unless all name the same

// The report of an entry and the entry go; `errno` tells why not.
bool erase_entry(report_list& list, report_list_entry* entry);
// Removes reports of more than that age, 0 for any, and tells how many.
bool del_reports(report_list& list, bool unprinted_too, std::int64_t days);  // false: a due one stays
