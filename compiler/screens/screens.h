// Routines (screens, menus, procedures, API routines) and entry modes, as other statements refer to them.
#pragma once

#include <string_view>

#include "compiler/output/emission.h"

// The routine of that name, entered when it is new. A definition moves it behind the routines defined so far.
// An empty name always makes a new one, which carries the current word as its name and is never found by it.
code_link getscreen(std::string_view name, bool defining);
bool is_screen_known(std::string_view name);

// The mode of that name. An unknown one is reported and entered, so that it is reported once.
code_link getmode(std::string_view name);

// Adds a mode to a list_rec list, whose first link is at `head`, unless one of its name is there.
void add_mode(std::uint8_t* head, std::string_view name);
void add_mod_ml(std::string_view name);  // to the modes that the current routine allows

void scr_primary();  // PRIMARY, the current word, of the current screen

// Gives the routine a number under which other programs reach it, unless it has one.
void give_export_number(code_link routine);

inline constexpr int any_access =
    object_rec::inserts | object_rec::deletes | object_rec::updates | object_rec::locks;

// What the routine being compiled has shown so far.
extern int obj_modes;        // how its modes access the PRIMARY object, as bits of o_flags
extern int num_options;      // of a menu
extern bool option_bitmaps;  // one of them has a bitmap
