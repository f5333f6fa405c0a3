// The row of buttons on which a screen offers its modes.
#pragma once

#include <string>

#include "runtime/program/program_state.h"

// Lays the bar out and draws it. Modes that only move between records are left off it unless `show_all`.
void show_modes(op_link routine, bool show_all = false);
// Shows which mode is current, as `chosen` while it runs.
void mark_current_mode(op_link routine, bool chosen);

// While the user is on the bar of a screen that another one has called into its window, that one's is away.
// It draws its own again when it finds it gone. False when there is none.
bool clear_callers_bar();
void clear_own_bar();

std::string mode_prompt(const mode_entry& mode);
bool mode_disabled(const mode_entry& mode);  // or not on the bar
bool is_under_mouse(const mode_entry& mode);

// These change the current mode.
void next_mode();
void prev_mode();
bool find_mode(int letter);  // true when only one mode has this hot letter

// The workstation client's buttons.
enum mode_buttons { modes_hidden = -1, modes_as_usable = 0, modes_disabled = 1 };
void mode_buttons_state(op_link routine, mode_buttons state);
