// The state of a run: one record for each loaded program, one frame for each running screen, menu or
// procedure, and the globals that say which of them is current. `set_prg_ptrs` switches between a program and
// the component libraries that it calls.
#pragma once

#include <sys/stat.h>

#include <list>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "dbaccess/object_info.h"
#include "lib/table/table_view.h"
#include "lib/values/packed_numbers.h"
#include "runtime/select/row_keeper.h"

struct deb_env;
struct di_window;
struct drawn_titles;
struct formula_cache;
struct grid_view;
struct main_program;
struct prg_rec;
struct found_before_entry;
struct scr_frame;
struct scr_cust;
struct sel_state;
struct spool_ctx;
struct statement_cache;
struct statistics;
struct table_image;

// An offset in the current program's operations table; 0 for none.
using op_link = std::uint32_t;

// A component library that a program has called a routine of.
struct used_library {
    op_link library;  // library_rec
    prg_rec* program;
};

// Where a call of a library's routine leads, once it has been looked up.
struct resolved_routine {
    op_link routine = 0;
    prg_rec* program = nullptr;
};
struct routine_mapping {
    resolved_routine first;  // from the start of the search path
    resolved_routine next;   // from behind the library that runs
};

struct screen_counts {
    std::int32_t runs = 0;
    io_counters io;
};

// Where the fields of a record go after it was read, as offsets in the data area.
struct data_copy {
    std::uint32_t from, to, length;
};
struct object_copies {
    bool made = false;
    std::vector<data_copy> copies;
    std::unordered_map<op_link, std::vector<data_copy>> of_lists;  // after reads with a field list
    row_fields row;                                                // once somebody had to keep it
};

// A program's fields and record buffers. So much memory is reserved behind them that every place and size a
// field_rec can give is the program's own, also in a damaged table: who reads or stores a field needn't check
// them. Only elements of arrays can lie further away.
class table_data {
  public:
    table_data() = default;
    ~table_data() { release(); }
    table_data(const table_data&) = delete;
    table_data& operator=(const table_data&) = delete;

    bool fill(const std::uint8_t* from, std::size_t length);  // false, with `errno`, for lack of memory
    std::uint8_t* data() const { return reserved.data(); }

  private:
    void release();
    std::span<std::uint8_t> reserved;
};

// An object that AUDIT has switched on, with its record as last read.
struct audited_object {
    object_info* object;
    std::vector<std::uint8_t> before;
    struct stat shown_in {
    }, source{};  // an audit file whose readers may read this file, too
};

// It counts until a record is used again.
struct refused_update {
    const object_info* object = nullptr;
    std::uint32_t at = 0;                // io_sequence
    std::vector<std::uint8_t> record{};  // as the program has read it
};

// One loaded program: the main program or one of its component libraries.
struct prg_rec {
    main_program* main = nullptr;
    std::string path;         // the table file found along ZORPATH
    std::string name;         // as asked for, with ".op6"
    int path_element = 0;     // of ZORPATH, from 0
    std::uint32_t stamp = 0;  // h_time of the table

    std::shared_ptr<table_image> image, language;
    table_view table;
    table_data data;
    db_program db;                      // the objects and their states
    std::vector<object_copies> copies;  // by object number
    row_fields records;                 // all objects' fields, once a page was full
    refused_update last_refused;

    // What has run so far, translated for this data area (runtime/formulas.h). Null until something has.
    std::shared_ptr<formula_cache> formulas;
    std::shared_ptr<statement_cache> statements;
    std::unordered_map<op_link, packed_field> packed_fields;  // those that both read or write

    std::vector<used_library> libraries;
    std::vector<routine_mapping> mappings;  // by the s_export of a declaration, from 1
    std::vector<screen_counts> screens;     // by screen number

    std::vector<std::shared_ptr<spool_ctx>> reports;  // by report number
    // Of a library: begun by its library-init.
    std::vector<std::shared_ptr<spool_ctx>> initial_reports;
    op_link current_report = 0, default_report = 0;  // report_rec
    std::vector<op_link> outer_reports;              // unnamed, and the default ones before that, newest last
    std::list<audited_object> audits;                // newest first
    std::string audit_file;
    std::vector<std::shared_ptr<scr_cust>> customisations;
    std::string customisation_file;
    std::shared_ptr<deb_env> debug;  // from the first stop in the debugger on
    std::string help_file;
    std::uint32_t help_id = 0;

    prg_rec() = default;
    prg_rec(const prg_rec&) = delete;
    prg_rec& operator=(const prg_rec&) = delete;
};

// The main program of a run: what its libraries share with it.
struct main_program : prg_rec {
    main_program* caller = nullptr;                // runs this program as a child in the same process
    std::vector<std::unique_ptr<prg_rec>> loaded;  // its libraries, newest last
    prg_rec* current = nullptr;                    // whose routine is running
    scr_frame* frame = nullptr;                    // the running routine
    std::string directory;                         // data directory, "HOST:" before it on a server
    std::vector<std::string> arguments;            // the program's name, then its parameters
    std::vector<std::string> returned;             // for a caller in the same process
    std::string data_area, module_code, function_code;
    std::shared_ptr<statistics> run_statistics;  // null when they are off
};

extern prg_rec* prg;            // the current program
extern main_program* prg_main;  // its main program

// The current program's table, data area and objects. `head` is followed by enough readable bytes for the
// longest record, so that one comparison checks a link.
extern const std::uint8_t* head;
extern std::uint32_t head_length;
extern std::uint8_t* dhead;
extern std::span<object_info> oi_tab;

extern scr_frame* scr;  // the running routine, null between runs
extern std::int16_t exit_status;

void set_prg_ptrs(prg_rec* program);

// What a link of the current table leads to.
inline const std::uint8_t* table_at(op_link link) {
    if (link >= head_length) [[unlikely]]
        throw bad_table_link(link);
    return head + link;
}
template <class Field>
auto table_get(op_link link, Field field) {
    return get(table_at(link), field);
}
std::string_view table_text(op_link link);  // ends with a NUL in the table; empty for 0

// The state of the object whose object_rec the link names.
inline object_info& object_at(op_link object) {
    const std::size_t number = table_get(object, object_rec::o_number);
    if (number >= oi_tab.size()) [[unlikely]]
        throw bad_table_link(object);
    return oi_tab[number];
}

enum frame_flag : std::uint32_t {
    frame_finishing = 0x1,    // the entry: the remaining fields take their defaults
    frame_review_line = 0x2,  // the routine's body runs: positions refer to the current review line
    frame_resort = 0x4,       // of a data grid is pending
    frame_filling = 0x8,      // the review area
    frame_changes_data = 0x10,
    frame_to_find = 0x20,  // the mode bar goes straight to Find
    frame_own_window = 0x40,
    frame_has_buttons = 0x80,  // OK and Cancel
    frame_ok = 0x100,          // was pressed
    frame_by_mouse = 0x200,    // the current field was chosen by a click
    frame_can_find = 0x400,
    frame_button_pressed = 0x800,
    frame_filter_abandoned = 0x1000,  // no rows come until the mode bar has gone back to the first
    frame_exporting = 0x2000,         // DISPLAY, CLEAR, MESSAGE and ACKNOWLEDGE draw nothing
    frame_filter_highlight = 0x4000,
    frame_only_highlighted = 0x8000,
    frame_row_highlighted = 0x10000,
    frame_gap_closed = 0x20000,    // the current record left the list, and the next one is current now
    frame_stored = 0x40000,        // the step has done its file work
    frame_in_sight = 0x80000,      // the DETAIL runs up to its first field for a record that it has shown
    frame_modes_named = 0x100000,  // by the call
    frame_in_callers_mode = 0x200000,
};

// One selectable mode of a running screen.
struct mode_entry {
    op_link mode = 0;            // mode_rec, in the table of `program`
    prg_rec* program = nullptr;  // a routine of a library can run in its caller's mode
    int flags = 0;               // the mode_rec's, and what a customisation adds
    std::int32_t key = 0;        // of its button
    bool custom = false;         // added by a customisation
    double row = 0, column = 0;  // on the mode bar, from 1; row 0: not shown
    int width = 0;
    std::string name = {};
    std::string text = {}, help = {};  // customised; empty: the mode_rec's
};

// Routines that have ended leave their memory to the next ones.
std::vector<std::uint8_t> memory_for_locals();
void keep_for_next_call(std::vector<std::uint8_t>&& locals);

// One running screen, menu or procedure. It lives on the stack of `do_procedure`.
struct scr_frame {
    scr_frame* caller = nullptr;
    op_link routine = 0;  // screen_rec in `program`'s table
    prg_rec* program = nullptr;
    // The list and the current mode are set aside apart from each other (see screens/screen_state.h), and the
    // current mode needn't be one of the list.
    std::vector<mode_entry> own_modes;
    std::span<mode_entry> modes;
    mode_entry* mode = nullptr;
    di_window* window = nullptr;
    sel_state* selection = nullptr;
    scr_cust* customisation = nullptr;                 // one of the program's
    std::shared_ptr<grid_view> grid;                   // what the user has sorted and filtered, if anything
    std::shared_ptr<drawn_titles> titles;              // beside its fields; see showing/prompts.cpp
    std::shared_ptr<found_before_entry> before_entry;  // see steps/step_record.h
    std::vector<std::uint8_t> locals = memory_for_locals();
    op_link field = 0;  // the ACCEPT being entered
    std::int16_t review_line = 0;
    std::int16_t line_after_entry = 0;     // for the row that is current when the user ends an entry
    std::vector<std::string> review_rows;  // what tells them apart, by line; empty where it isn't known
    std::string shown_row;                 // the same of the row shown last
    std::string* shown_in_pass = nullptr;  // of a loop: the inputs, and whether somebody was asked
    int row = 0, column = 0;               // added to the routine's positions
    std::uint32_t drawn_before = 0;        // the last drawing before it began; see showing/record_fields.h
    std::uint32_t flags = 0;
    std::int16_t status = 0;      // becomes exit_status
    std::int16_t redraw = 0;      // passed on to the caller
    std::int16_t debug_stop = 0;  // stop at the next statement marker
    op_link last_marker = 0;
    std::int16_t option_width = 0;

    const std::uint8_t* record() const { return program->table.code + routine; }
    bool has_modes() const { return !modes.empty(); }
    int mode_flags() const { return mode ? mode->flags : 0; }
};
