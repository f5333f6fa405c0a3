// The engine behind SELECT: what loops, screens and servers call. A select lives from `sel_start` to
// `sel_finish` and belongs to the program that was `db_current` at its start; all links are of that program's
// table. The state that screens look into is in sel_state.h.
#pragma once

#include <climits>
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "lib/values/column_type.h"
#include "runtime/select/row_keeper.h"
#include "runtime/select/sel_state.h"

// What the engine needs of the program that runs it. Those without a default must be filled in where its
// statements can need them; the defaults suit a program without screens.
struct select_hooks {
    void (*evaluate)(std::uint32_t chain) = nullptr;  // leaves the chain's value on the value stack
    void (*evaluate_part)(std::uint32_t first, std::uint32_t end) = nullptr;  // of a chain, before `end`
    bool (*holds)(std::uint32_t condition, std::span<const chain_part> fulfilled) = nullptr;
    // For a row that comes, or to find out whether it does. Screens go on as the program's statements do.
    void (*divided_by_zero)() = [] {};
    // An element of a field: in `base`, or without one in the program's storage. `subscript` is a chain and
    // `object` the object_rec that the field is named through; both may be 0.
    std::uint8_t* (*field_addr)(std::uint8_t* base, std::uint32_t field, std::uint32_t subscript,
                                std::uint32_t object) = nullptr;
    // Appends the field's storage and its copies in the records of other objects.
    void (*field_places)(std::uint32_t field, std::uint32_t object,
                         std::vector<std::uint8_t*>& places) = nullptr;
    void (*copyout)(object_info& object) = nullptr;  // a whole record was put into the object's buffer
    void (*serve_signals)() = [] {};                 // called for every record; may end the run
    // Takes the value of a computed column off the stack; without it that is stored as by an assignment.
    void (*store_column)(std::uint8_t* column, field_desc desc, column_type type) = nullptr;
    // Told of each column that a UNION has taken from a branch in which it has another form.
    void (*column_converted)(const std::uint8_t* from, const object_field& form, const std::uint8_t* to,
                             const object_field& field) = nullptr;
    // Where an outer object has no record, a field that WHERE equates with a value shows that, not an empty
    // one.
    bool shows_sought_values = true;
    // A text of the program in the user's language; `length` comes as compiled.
    const std::uint8_t* (*text_item)(int number, std::uint16_t& length) = nullptr;

    // The running screen.
    sel_state* (*screen_select)() = []() -> sel_state* { return nullptr; };
    bool (*user_filter)() = [] { return true; };  // the row in the fields passes the user's column filters
    bool (*re_sort_requested)() = [] { return false; };
    void (*request_re_sort)(bool wanted) = [](bool) {};
    void (*pos_at_start)() = [] {};  // rebuilds the screen's select and shows it from its start

    // The planner's reasoning. `plan_begin` says how much of it is wanted.
    enum plan_detail { no_plan, chosen_plan, all_plans };
    plan_detail (*plan_begin)() = [] { return no_plan; };
    void (*plan_line)(const std::string& line) = [](const std::string&) {};
    void (*plan_end)() = [] {};
};
extern select_hooks sel_hooks;

extern sel_state* curr_sh;  // whose row expressions read
// 1 while the user may cancel a sort (`di_cancel_sort`), -1 during other sorts, else 0.
extern std::int16_t are_sorting;

// --- from start to finish

// A column that the user of a data grid sorts by.
struct sel_sort_field {
    std::uint32_t field;
    bool ascending;
};

// What a statement has taken from the program's fields, by their items: for one that goes on in its place.
using host_values = std::map<std::uint32_t, std::vector<std::uint8_t>>;
host_values sel_host_values(const sel_state* select);

// Null when the user cancelled the sort. Other failures end the program, or give null, too, when `quiet`.
sel_state* sel_start(std::uint32_t select, std::span<const sel_sort_field> sort_fields = {},
                     bool quiet = false, const host_values* given = nullptr);
// Before the first row again, or behind the last one. 0 or -1, as `sel_start`.
int sel_restart(sel_state* select, bool rebuild, bool reverse = false, bool quiet = false);
void sel_finish(sel_state* select);  // does nothing for null or one that is finished
// Finishes the select, but keeps its plan for the statement's next start, until `sel_finish_all`.
void sel_finish_keeping_plan(sel_state* select);
void sel_finish_all();   // of the current program
void sel_close_sorts();  // of the current program; they open again where they stood. Nothing here calls it
bool sel_any_active();

// Whether the field is a selected column, or belongs to an object that is selected whole.
bool in_select(std::uint32_t select, std::uint32_t field);
// A new item for a field. One of an object that is selected whole has its value in the row at once.
sel_item* sel_add_fs(sel_state* select, std::uint32_t field, sel_object* object);
// The item of a field; one is added for a field of an object that is selected whole. Null for others.
sel_item* sel_item_for_field(sel_state* select, std::uint32_t field);

// --- rows

enum sel_direction { sel_next = 1, sel_previous = 2, sel_first = 16, sel_last = 32 };
// 0 with a row, or -1: `iserrno` is ISERR_END when there is none, `err_before_first` before the rows that
// a screen's select has logged, anything else when a read failed.
int sel_fetch(sel_state* select, sel_direction direction);
// Ends the run with the report of the read that the last fetch failed on.
[[noreturn]] void sel_report_failure(sel_state* select);
// Sections behind a group have run since the row was read, and may have changed its record or removed it. A
// row that is to be changed gets what that holds now. False where it no longer qualifies, or stands
// elsewhere: the next fetch goes on behind the record that was shown last.
bool sel_renew_row(sel_state* select);
// Before a loop shows the row: sections may have used its objects since the fetch. The row's records become
// their current ones again. Where the select has read ahead, or the program has gone elsewhere, there is none
// before the next GET: a change would meet another record than the one in the fields. `renews`: behind this
// row, `sel_renew_row` may be called.
void sel_hold_row(sel_state* select, bool renews);
// The row into the program's fields, on a screen as its records are stored by now. False, and nothing is
// moved, when a screen's row has lost one of them.
bool sel_mv_fields(sel_state* select);
std::vector<row_record> sel_row_records(const sel_state* select);
row_fields sel_row_fields(const sel_state* select);
// Whether the fields of the object's first key are among them.
bool sel_shows_key(const sel_state* select, const object_info& object);
// A screen's row gets what these records of it hold by now. Where one of them joins others than before, these
// come into the row, or empty values: it gives their objects.
struct renewed_record {
    const object_info* object;
    const std::uint8_t* record;  // null: a new one was stored, which may be what the row lacks
    bool is_gone = false;        // the old one: the row has another, or lacks it
};
struct joined_anew {
    object_info* object;
    row_id rowid;  // null: there is none
    std::vector<std::uint8_t> record;
};
std::vector<joined_anew> sel_renew_joined(const sel_state* select, std::span<const renewed_record> records);
// Behind a screen's step: where that has given a record of the sorted row another number, it stays in the
// list.
void sel_keep_renumbered(sel_state* select);
std::span<const std::uint8_t> sel_item_value(sel_state* select, std::uint32_t item);  // in the row

// For the evaluator: columns of the current select's row, and aggregates.
const std::uint8_t* sel_item_value(std::uint32_t item);
void push_sel_field(std::uint32_t item, std::uint32_t subscript);
void push_aggr(std::uint32_t aggregate);

// The aggregates of a statement's own chain: adds the row to them, or starts them anew. `group_only` means
// those of the select list instead. What names only the row's fields is added up before the row's sections,
// since these may change them; the rest behind them, with the values that they have set.
void sel_proc_aggr(sel_state* select, std::uint32_t aggregates, bool behind_sections);
void sel_reset_aggr(sel_state* select, std::uint32_t aggregates, bool group_only = false);

// --- screens

enum sel_place { sel_no_row = -2, sel_before_rows = -1, sel_on_row = 0, sel_behind_rows = 1 };
sel_place sel_status(const sel_state* select);

// Reads the object's current record again. With a select, whose first object it must be, the record must
// still qualify, and `move` puts the row into the fields. 0, or -1 with `iserrno`.
int sel_reread(std::uint32_t object, sel_state* select, bool lock, bool move);
// Whether the record in the first object's cursor qualifies; it goes into the row. With `claim` it counts as
// fetched.
bool sel_re_validate(sel_state* select, bool claim);
bool sel_qualifies(sel_state* select, const std::uint8_t* record);  // the same for any record of that object
// Whether that object's current record, with these values, is one of the rows. The select stays where it is.
bool sel_has_record(sel_state* select, const std::vector<std::uint8_t>& record);
// The next fetch starts at the values that the fields of the select's order have now, or its first ones.
inline constexpr int sel_whole_key = INT_MAX;
int sel_position(sel_state* select, int leading_parts = sel_whole_key);
// The first row that has the values of so many leading fields of the order, and passes the user's filters,
// goes into the fields. Without one: -1, and the next fetch goes on behind them.
int sel_find_key(sel_state* select, int leading_parts = sel_whole_key);
// The same, but among rows of equal values the one of the object's current record. Where that was deleted,
// the one that has taken its place.
int sel_find(sel_state* select);
// The row of the object's current record, or that which the fields hold, also where a change of its values
// has put it elsewhere.
int sel_find_again(sel_state* select);
void sel_restart_si(std::uint32_t object, sel_state* select);  // after a mode
void sel_reset_log(std::uint32_t object, sel_state* select);   // after a back-out; `select` may be null
row_id sel_rowid(const sel_state* select);                     // of the row; null unless `sel_rowid_mode`
int sel_ask_re_sort();

// The record layer's changes, which also keep the running screen's select in step. A record that `sel_update`
// moves along an index isn't delivered again. Where a select has left the object on another record than that
// of its row, there is no current one.
int sel_insert(std::uint32_t object);
int sel_update(std::uint32_t object, std::uint32_t fields, std::uint32_t options);
int sel_delete(std::uint32_t object);
// After a roll-back, with the object on the record again at which the select stood before the change: reads
// it into the row and the fields, and takes the change back in the sort file. False when it doesn't qualify.
bool sel_return_undone(std::uint32_t object, sel_state* select);
// Whether the first object's record, which has been updated, may stand elsewhere than where the row was read.
bool sel_may_have_moved(const sel_state* select);
void sel_lose_record(sel_state* select);  // the row's record is gone, so there is no current row; may be null

// Marks the select's objects as having no current record, and takes the mark away.
void sel_flag_nocurr(sel_state* select);
void sel_flag_curr(sel_state* select);
