/*
 * Builds and keeps the list of reports for the screen and for runs over many of them. Names that
 * fit the pattern are checked one by one, counted and, if the owner fits, kept as entries; sorting
 * and filtering then fill the view with pointers to these. Tags point at the same entries, so an
 * entry has to leave the tags and the view before it is destroyed. Opening an entry again replaces
 * its facts with what the file now says, and removal by age decides on those fresh facts.
 */
#include "printmgr/reports/report_list.h"

#include <algorithm>
#include <ctime>
#include <tuple>

#include "printmgr/texts.h"

report_entries report_list::chosen() const {
    if (works_on_tags()) return tagged;
    return current_entry() ? report_entries{current_entry()} : report_entries{};
}

report_entries report_list::all() const {
    report_entries pointers;
    for (const auto& entry : entries) pointers.push_back(entry.get());
    return pointers;
}

std::string search_pattern(std::string typed) {
    if (typed.empty()) return "?*";
    if (typed.ends_with('$')) return typed.substr(0, typed.size() - 1);
    if (typed == "#P") return "#P*";
    // "12" becomes "12.xml" and "1?" becomes "1?.xml", while "#P12", "13*" and "*2.xml" are taken
    // as typed. A dollar sign at the end, itself dropped, keeps the ending from being added.
    const bool is_complete = typed.ends_with('*') || typed.starts_with('#') || typed.find('.') != typed.npos;
    return is_complete ? typed : typed + ".xml";
}

static void count_in(report_count& count, const file_status& status, int times = 1) {
    // Both sums stop at 0, because an entry's facts, and the size with them, may have been renewed
    // since it was counted.
    count.reports = std::max<std::int64_t>(count.reports + times, 0);
    count.kilobytes =
        count.reports ? std::max<std::int64_t>(count.kilobytes + times * status.kilobytes(), 0) : 0;
}

static void add_report(report_list& list, const std::string& name) {
    const auto is_anothers = [&](const file_status& status) {
        return !list.owner.empty() && !status.belongs_to(list.owner);
    };
    // Where the owner can be told without opening, somebody else's report is only counted. On a
    // file server this gives nothing, and the owner is compared after the opening.
    if (const auto status = list.owner.empty() ? std::nullopt : status_without_opening(name);
        status && is_anothers(*status))
        return count_in(list.total, *status);

    report_file report(name);
    if (!report) {
        if (!stored_file_exists(name)) return;  // somebody has just removed it
        ++list.inaccessible;
        // A file server doesn't tell whose it is.
        report.facts.status = status_without_opening(name).value_or(file_status{.owner = "?"});
    }
    count_in(list.total, report.facts.status);
    if (report && is_anothers(report.facts.status)) return;
    count_in(list.selected, report.facts.status);
    list.entries.push_back(std::make_unique<report_list_entry>(
        report_list_entry{.facts = std::move(report.facts), .accessible = static_cast<bool>(report)}));
}

report_list create_report_list(const std::string& pattern, const std::string& owner) {
    report_list list;
    list.pattern = pattern;
    list.owner = owner;
    for (const std::string& name : names_matching(pattern))
        if (is_report_name(name)) add_report(list, name);
    create_filter_list(list, false, false);
    return list;
}

static bool list_cmp(const report_facts& a, const report_facts& b, bool by_owner) {
    if (by_owner && (a.status.uid != b.status.uid || a.status.owner != b.status.owner))
        if (const int order = a.status.owner_text().compare(b.status.owner_text())) return order < 0;
    return std::tie(a.status.modified, a.name) < std::tie(b.status.modified, b.name);
}

void create_filter_list(report_list& list, bool unprinted_only, bool by_owner) {
    const report_list_entry* const was_current = list.current_entry();
    untag_all_report_list(list);
    std::ranges::sort(list.entries,
                      [by_owner](auto& a, auto& b) { return list_cmp(a->facts, b->facts, by_owner); });
    list.view.clear();
    for (const auto& entry : list.entries) {
        // The size of the view so far is the place that this entry gets. If the filter hides it,
        // the next one shown takes that place; if there is none, the last line of the function
        // steps back to the end of the view.
        if (entry.get() == was_current) list.current = list.size();
        if (!unprinted_only || entry->facts.state != report_state::printed) list.view.push_back(entry.get());
    }
    list.current = std::max(std::min(list.current, list.size() - 1), 0);
}

void toggle_report_list_tag(report_list& list, report_list_entry& entry) {
    // Numbers aren't used again while tags remain: when 2 is taken off from 1, 2 and 3, the next
    // tag is 4.
    entry.tag = entry.tag ? 0 : ++list.tag_sequence;
    if (entry.tag)
        list.tagged.push_back(&entry);
    else
        std::erase(list.tagged, &entry);
    if (list.tagged.empty()) list.tag_sequence = 0;
}

void untag_all_report_list(report_list& list) {
    for (report_list_entry* entry : list.tagged) entry->tag = 0;
    list.tagged.clear();
    list.tag_sequence = 0;
}

// When the current report goes, the one behind it becomes current.
void delete_report_list_entry(report_list& list, report_list_entry* entry) {
    count_in(list.total, entry->facts.status, -1);
    count_in(list.selected, entry->facts.status, -1);
    if (entry->tag) toggle_report_list_tag(list, *entry);
    if (const auto shown = std::ranges::find(list.view, entry); shown != list.view.end()) {
        // With place 5 current and place 2 removed, the same report now stands at 4.
        if (shown - list.view.begin() < list.current) --list.current;
        list.view.erase(shown);
    }
    // The entry must be in the list. This destroys it, so it comes after the last use of the
    // pointer.
    list.entries.erase(std::ranges::find(list.entries, entry, &std::unique_ptr<report_list_entry>::get));
}

// The list shows the user from now on what has the name.
std::optional<report_file> open_entry(report_list_entry& entry, int options) {
    std::optional<report_file> report = stat_report(entry.facts.name, options);
    if (!report) return report;
    // Compared before the facts are replaced, or the file would be compared with itself. After an
    // exchange the entry describes the new file, so the next opening accepts it.
    const bool is_chosen = options == open_quietly || is_chosen_report(entry.facts, report->facts.status);
    entry.facts = report->facts;
    return is_chosen ? std::move(report) : std::nullopt;
}

std::optional<report_file> open_listed(report_list_entry& entry, int& not_owned) {
    std::optional<report_file> report = open_entry(entry, with_security);
    if (!report && stored_file_exists(entry.facts.name)) ++not_owned;
    return report;
}

std::string common_form(const report_entries& entries) {
    const std::string form = entries.empty() ? "" : entries[0]->facts.form;
    // With no entries the form is empty, and so is the result.
    const bool is_common =
        std::ranges::all_of(entries, [&](auto* entry) { return entry->facts.form == form; });
    return is_common && form != no_form_name() ? form : "";
}

bool erase_entry(report_list& list, report_list_entry* entry) {
    if (!remove_report(entry->facts)) return false;
    delete_report_list_entry(list, entry);
    return true;
}

bool del_reports(report_list& list, bool unprinted_too, std::int64_t days) {
    constexpr std::int64_t seconds_a_day = 86400;
    const std::int64_t cut_off = std::time(nullptr) - days * seconds_a_day;
    int removed = 0, not_owned = 0;
    bool all_gone = true;
    // The pointers are a copy, so entries can be removed from the list during the loop.
    for (report_list_entry* entry : list.all()) {
        if (!open_listed(*entry, not_owned)) continue;
        const report_facts& report = entry->facts;
        // With 2 days, a report is due when it was changed more than 172800 seconds ago; with 0
        // its time isn't looked at.
        const bool is_due = (unprinted_too || report.state == report_state::printed) &&
                            (days == 0 || report.status.modified < cut_off);
        if (!is_due || (report.is_xml && !report.has_head)) continue;
        if (erase_entry(list, entry))
            ++removed;
        else
            all_gone = false;
    }
    tell_count(removed, txt::deleted, not_owned, txt::not_owned_not_deleted);
    if (!all_gone) mess(txt::cannot_remove);
    return all_gone;
}
