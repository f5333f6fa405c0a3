// What a site changes in the screens of a compiled program without compiling it: the entries of the program's
// customisation file, and how the drivers find the one for an item. Every look-up takes a null screen, which
// has no entries.
#pragma once

#include <list>
#include <optional>
#include <string>

#include "runtime/program/program_state.h"

struct accept_desc;

enum cust_type : std::int16_t {
    cust_unknown = 0,  // matches no look-up
    cust_accept = 1,
    cust_display = 2,
    cust_option = 3,
    cust_mode = 4,
    cust_confirm = 5,
    cust_trigger = 6,
    cust_window = 7,
    cust_box = 8,
    cust_message = 9,
};

enum cust_flag : std::uint32_t {
    cust_currency = 0x8,
    cust_suppress = 0x100000,
    cust_read_only = 0x200000,
    cust_added = 0x400000,  // an item of its own, not a change of a compiled one
    cust_default_is_field = 0x800000,
    cust_allowed = 0x1000000,  // `run` holds the values
    cust_disallowed = 0x2000000,

    // What a trigger runs
    trigger_exports_grid = 0x4,
    trigger_without_status = 0x10,
    trigger_runs_4gl = 0x20,
    trigger_runs_on_workstation = 0x40,
    trigger_runs_command = 0x80,

    // When it runs
    trigger_on_help = 0x100,
    trigger_display = 0x200,
    trigger_validate_mode = 0x400,
    trigger_option = 0x800,
    trigger_before_option = 0x1000,
    trigger_not_confirmed = 0x2000,
    trigger_confirmed = 0x4000,
    trigger_before_confirm = 0x8000,
    trigger_after_accept = 0x10000,
    trigger_before_accept = 0x20000,
    trigger_screen_exit = 0x40000,
    trigger_screen_load = 0x80000,
    trigger_points = 0xFFF00,
};

// One override, added item or trigger. A number of 0 is "not given".
struct cust_entry {
    cust_type type = cust_unknown;
    std::uint32_t flags = 0;

    // Which item it is for
    std::int16_t tag = 0;  // from -10000 down: links an added display with its trigger
    std::string name, orig_text;
    std::int16_t orig_row = 0, orig_col = 0;  // of a window: its size

    // What changes. A text that is given may be empty.
    std::optional<std::string> text, title, helpline, default_text;
    std::string picture;
    std::int16_t row = 0, col = 0, title_row = 0, title_col = 0;
    std::uint16_t attributes = 0;  // display_item_rec's flags
    std::int16_t scale = 0;
    std::uint16_t foreground = 0, background = 0;
    std::int16_t column_number = 0;
    std::string filter;
    std::string run;  // a trigger's command line, or the values that a field allows or refuses

    std::optional<std::string> returned_text;      // by the field's help trigger, until it is stored
    std::optional<std::string> triggered_default;  // by its before_accept trigger, for one input
};

// The entries of one screen, menu or procedure.
struct scr_cust {
    std::string name;
    std::list<cust_entry> entries;
};

inline bool is_suppressed(const cust_entry* entry) {
    return entry && (entry->flags & cust_suppress);
}

// Of the current program, whose table has just been loaded.
void load_scr_cust();

scr_cust* find_scr_cust(std::string_view screen_name);

// The first entry of the type that has the tag, else the name, else the original text, else the original
// position. Keys that are empty or 0 are left out.
cust_entry* find_override(scr_cust* screen, cust_type type, std::string_view name, std::string_view orig_text,
                          int tag = 0, int row = 0, int col = 0);
cust_entry* find_accept_override(scr_cust* screen, const accept_desc& field);  // reads its record image only
cust_entry* find_disp_override(scr_cust* screen, op_link display_item);
cust_entry* find_msg_override(scr_cust* screen, op_link text_chain);
cust_entry* find_menu_override(scr_cust* screen, op_link option);            // option_rec
cust_entry* find_confirm_override(scr_cust* screen, std::string_view name);  // empty: it has no name
cust_entry* find_box_override(scr_cust* screen, int row, int col);
cust_entry* find_window_override(scr_cust* screen);

// The name that entries know a field by: "amount" or "amount[3]"; empty when the subscript is calculated.
std::string override_field_name(op_link field, op_link subscript);

// What entries know the item of a DISPLAY or an OPTION by: the name of its field, or its text.
struct item_identity {
    std::string name, text;
};
item_identity identify_item(const scr_cust* screen, op_link value_chain, std::size_t longest_text = 511);

// A field of the running program as a customisation names it: "[object.]field[[subscript]]".
struct named_field {
    op_link field = 0;  // field_rec; 0 when there is none
    op_link object = 0;
    int subscript = 0;  // from 1; 0 when none is given

    explicit operator bool() const { return field != 0; }
    const std::uint8_t* storage() const;  // null for a field without any
};
named_field find_field_by_name(std::string_view text);

// The customise key: starts the workstation's screen customiser.
int di_cust_screen();
