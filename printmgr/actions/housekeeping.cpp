// Removing reports and changing their mark, and which reports an action takes.
#include <algorithm>
#include <cerrno>

#include "lib/program_hooks.h"
#include "printmgr/actions/actions.h"
#include "printmgr/screens/validators.h"

// Only a user at a screen can be asked.
static bool warn_report_status(const report_facts& report, txt question, txt yes_help, txt no_help) {
    constexpr int yes_button = 0, no_button = 1;
    if (report.state != report_state::being_spooled || _batched) return true;
    return ask({}, {phrase(txt::still_spooled), phrase(question)}, {{txt::yes, yes_help}, {txt::no, no_help}},
               no_button) == yes_button;
}

bool may_go_on_with(const report_facts& report) {
    return warn_report_status(report, txt::continue_question, txt::continue_help, txt::stop_help);
}

bool change_mode(report_list_entry& entry, report_file& report, bool printed) {
    const bool changed = warn_report_status(report.facts, txt::change_status_question,
                                            txt::change_status_help, txt::keep_status_help) &&
                         report.change_mode(printed);
    entry.facts = report.facts;
    return changed;
}

// What is wrong with one of many tagged reports isn't told.
static int options_for(const report_list& list) {
    return list.works_on_tags() ? with_security : with_security | with_messages;
}

action_counts for_chosen_reports(report_list& list, const std::function<bool(report_file&)>& take) {
    action_counts result;
    for (report_list_entry* entry : list.chosen()) {
        std::optional<report_file> report = open_entry(*entry, options_for(list));
        if (!report) continue;
        if (list.works_on_tags() ? report->facts.state != report_state::being_spooled
                                 : may_go_on_with(report->facts))
            ++(take(*report) ? result.done : result.failed);
    }
    return result;
}

void toggle_marked(report_list& list) {
    for (report_list_entry* entry : list.chosen())
        if (std::optional<report_file> report = open_entry(*entry, options_for(list)))
            change_mode(*entry, *report, report->facts.state != report_state::printed);
}

static bool erase_or_tell(report_list& list, report_list_entry* entry) {
    if (erase_entry(list, entry)) return true;
    const int error = errno;
    mess(txt::cannot_remove, entry->facts.name, errno_note(error));
    return false;
}

// The report behind the last tagged one becomes current.
static void remove_tagged(report_list& list) {
    report_entries tagged;
    for (int index = 0; index < list.size(); ++index) {
        if (!list.view[index]->tag) continue;
        tagged.push_back(list.view[index]);
        list.current = index;
    }
    int removed = 0;
    for (report_list_entry* entry : tagged) {
        if (!open_entry(*entry, with_security)) continue;
        if (!erase_or_tell(list, entry)) break;
        ++removed;
    }
    mess(txt::reports_deleted, "=", removed);
}

void rem_marked(report_list& list, bool ask_first) {
    if (restricted_access || !list.current_entry()) return;
    if (list.works_on_tags()) {
        if (!ask_first || user_confirms(txt::remove_tagged_question)) remove_tagged(list);
    } else if (open_entry(*list.current_entry(), with_messages | with_security) &&
               (!ask_first || user_confirms(txt::remove_question))) {
        erase_or_tell(list, list.current_entry());
    }
}

void remove_by_age(report_list& list) {
    constexpr int all_button = 1;
    const bool names_one = list.pattern.find_first_of("?*") == std::string::npos;
    if (list.owner.empty() && !names_one) mess(txt::all_users_warning);
    const int scope = ask(phrase(txt::delete_title), {phrase(txt::delete_question)},
                          {{txt::printed, txt::delete_printed_help}, {txt::all, txt::delete_all_help}}, 0);
    if (scope < 0) return;
    std::string days(scope == all_button ? "7" : "0");
    if (!form_accepted({phrase(txt::age_title),
                        4,
                        46,
                        {{txt::age_prompt, 1, 17, days, number_width, dayval, txt::age_help}},
                        true}))
        return;
    show_progress(phrase(txt::searching));
    del_reports(list, scope == all_button, leading_number(days));
    clrmsg();
}
