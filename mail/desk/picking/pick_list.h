// The grid of names behind F2: addressees, mailing lists, their members and the telephone directory. The
// marks stay in the list that was shown, where the caller reads them.
#pragma once

enum class pick_mode {
    addressees,      // marks in user_name_list; a marked list gives way to its members
    select_list,     // one mark in list_name_list
    delete_list,     // likewise
    add_members,     // marks in user_name_list, at first those of the current list's members
    remove_members,  // marks in user_in_list
    find_number,     // Enter changes an entry of teledex_list
    modify_number,   // likewise
    delete_numbers,  // marks in teledex_list
};

// True when an entry is marked or a telephone entry was changed. With `keep_marks` those of an earlier pick
// stay.
bool show(pick_mode mode, bool keep_marks = false);

// Set while addressees are picked: the help key then belongs to give_list_help.
extern bool list_help;
void give_list_help();  // the members of the list under the cursor
