// What the debugger's files share: what it keeps for a program, the statement that it shows, and its
// messages.
#pragma once

#include <fstream>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/text.h"
#include "runtime/program/program_state.h"

struct breakpoint {
    op_link routine, marker;
    bool temporary;
};

// One element of a field, and whose it is.
struct field_element {
    op_link field = 0;
    op_link routine = 0;         // of a local field
    scr_frame* frame = nullptr;  // that has a local field's value; null while its routine doesn't run
    int element = 0;             // from 1; 0 for a field that is no array
};

struct watch_operator {
    std::string_view text;
    bool less, equal, greater;  // the outcomes for which it holds
};

struct watch_entry {
    field_element watched;
    bool temporary;
    std::vector<std::uint8_t> saved;  // in the field's storage form
    const watch_operator* condition;  // null: holds when the value has changed
};

struct deb_env {
    std::vector<breakpoint> breakpoints;
    std::vector<watch_entry> watches;
    std::string exit_line;   // the statement that ran last while there were watches
    std::string watch_line;  // the one that made a watch hold
    std::ofstream trace;
};

enum : std::int16_t { step_single = 0x1, step_look = 0x2 };  // stop at, or only look at, every statement
extern std::int16_t deb_step;
extern int deb_cnt;  // statements to go before a step stops
// The plan window: 0 off, 1 the chosen plan, -1 also every plan that was tried.
extern std::int16_t deb_show_select_opt;

// The statement that is shown. It moves without changing where the program stands.
extern op_link deb_op, deb_scr;
extern int deb_stat;
extern std::string debstatbuf;

void debug_message(std::string_view text);

// --- commands.cpp
enum class after_command { next_command, leave };
// `stands_at` is the marker where the program has stopped.
after_command debug_command(std::string_view line, op_link stands_at);
void show_statement(op_link marker, int number = 0);
[[noreturn]] void quit_debugger();

// --- statement_text.cpp
std::vector<op_link> statement_markers(op_link routine);
// Makes a statement of `deb_scr` the shown one and builds its line: that with the number, or without one the
// marker's. False when there is no such statement; beyond the last one that is taken.
bool build_debug_line(op_link marker, int number);

// --- watches.cpp
std::string stored_name(std::string_view typed);                         // a name as tables have it
field_element find_field_named(std::string_view name, op_link routine);  // a local before a program's field
scr_frame* frame_of(op_link routine);
std::uint8_t* storage_of(const field_element& place);  // null when it has none
std::string value_text(op_link field, const std::uint8_t* value);
void field_command(field_element place, std::string_view rest);  // "[2] = 5"
void set_watch(std::string_view text, bool temporary);
void clear_watch(std::string_view text);
void drop_ended_watches();  // those of locals whose routine has ended
int count_holding_watches();
void renew_watches();  // when the program goes on

// --- lists.cpp
void show_debug();  // the help window
void debug_info(std::string_view text);
void show_back_trace();

// Takes the digits that a text begins with; nothing when there are none.
std::optional<int> take_number(std::string_view& text);

// --- trace_file.cpp
void toggle_trace(bool append);
void debug_trace_off();
