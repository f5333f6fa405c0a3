// The screens on which the user meets reports. The main screen leads to the report screen when one report
// fits and to the list when more do; each of these two opens the other, and both offer the actions of
// printmgr/actions/actions.h.
#pragma once

#include <string>

#include "printmgr/actions/actions.h"
#include "printmgr/screens/parts.h"

void print_utility(const std::string& named_report);  // the main screen; the name may be empty

void show_report_frame(di_window* window);  // the directory and the prompts of main and report screen
// Makes the setup that of the current report, or only resets its range. False when the report can't be
// opened.
bool read_rl(report_list& list, print_setup& setup, int options, bool keep_form_and_printer = false);

enum class screen_end {
    left,        // by Escape, or because the report is gone after it was shown or printed
    to_correct,  // the user wants the main screen's fields
    list_changed,
};
screen_end report_screen(di_window* window, workplace place);

// Shows the list, all of it or what is unprinted, until the user leaves.
void list_screen(report_list& list, const print_setup& setup, bool unprinted_only);

// The buttons where there is no report. True when the user has chosen the one that `way_on` describes, false
// for Escape.
bool admin_row(di_window* window, workplace place, const button& way_on);

// Print and Show in the user's order, with the given help texts.
buttons first_buttons(workplace& place, txt print_help, txt show_help);
int window_button_level(const report_list& list);

void user_summary(workplace& place);
bool in_user_summary();
void forget_vanished_reports(report_list& list);  // after another list of them was open
