// What the buttons and the extra menu do. An action works on the current report, or in the list on the tagged
// ones, asks for its options, and tells the user how it went.
#pragma once

#include <functional>
#include <string>

#include "printmgr/output/conversion.h"
#include "printmgr/reports/report_list.h"
#include "printmgr/settings/print_setup.h"

extern bool restricted_access;  // the user gets one report, which he can't remove or flag

enum class origin { report_screen, report_list, detail };

struct workplace {
    report_list& list;
    print_setup& setup;
    origin from;
};

void xtra_menu(workplace& place);

// --- housekeeping.cpp ---

void rem_marked(report_list& list, bool ask_first = true);
void toggle_marked(report_list& list);
void remove_by_age(report_list& list);

bool change_mode(report_list_entry& entry, report_file& report, bool printed);
bool may_go_on_with(const report_facts& report);  // asks about one that is still being written

// Opens each chosen report that the user may handle, and hands it to `take`, which gives false when it fails.
struct action_counts {
    int done = 0, failed = 0;
};
action_counts for_chosen_reports(report_list& list, const std::function<bool(report_file&)>& take);

// --- print_actions.cpp ---

void print_file(workplace& place, bool on_other_printer);
void print_all(workplace& place);
void form_type(const print_setup& setup);
void show_status(const print_setup& setup);
void cancel_job(const print_setup& setup);

// --- viewer.cpp, xml_viewer.cpp ---

void type_file(workplace& place, bool wide);
enum class viewing { failed, done, to_be_discarded };
viewing type_xml_file(report_file& report);

// --- file_actions.cpp ---

void text_file(report_list& list);
enum class text_result { created, incomplete, not_written };
text_result write_text_file(report_list& list, const std::string& path, converted_form format,
                            page_breaks breaks);
void send2zorterm(report_list& list);
void hp_form_file();

// --- mail_actions.cpp ---

void mail_reports(report_list& list);
void user_access(report_list& list);

// --- settings_actions.cpp ---

void user_defaults(workplace& place);
void forms_maint(const report_list& list);
