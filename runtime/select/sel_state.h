// The state of one running SELECT. A row is an image of bytes in which every item has its place:
//
//   row identifiers | whole records | selected and sorted items | the other items
//
// All but the last part is the sort record, which sort files and scroll logs keep. A screen whose rows have
// records, but are none, sorts the whole row.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "dbaccess/places.h"
#include "lib/table/table_format.h"
#include "runtime/select/accumulator.h"
#include "runtime/select/join_lookup.h"
#include "runtime/select/object_cursor.h"
#include "runtime/select/sort_file.h"
#include "runtime/select/value_joins.h"

// sel_state::flags; the low half starts out as compiled.
enum sel_flag : std::uint32_t {
    sel_distinct = select_rec::distinct,
    sel_outer_references = select_rec::outer_references,
    sel_grouped = select_rec::has_aggregate,
    sel_of_screen = select_rec::of_screen,
    sel_rowid_mode = select_rec::for_update,  // a row is a record of the only object, and is read again
    sel_union = select_rec::union_head,
    sel_no_row_yet = 0x8000,
    sel_position_lost = 0x20000,
    sel_before_first = 0x40000,
    sel_past_end = 0x80000,
    sel_sort_required = 0x100000,
    sel_sort_built = 0x200000,
    sel_key_start = 0x400000,         // the next fetch starts at the values in the program's fields
    sel_log_reset = 0x800000,         // positioned by FIND: there may be rows before the first one shown
    sel_restart_wanted = 0x1000000,   // the screen's own; a restart clears it
    sel_second_claim = 0x2000000,     // another screen's select had claimed the object before
    sel_reverse = 0x4000000,          // the start is looked for backwards
    sel_inexact = 0x8000000,          // the start lies behind the values in the fields
    sel_index_distinct = 0x10000000,  // the index brings each combination of values once
};

struct sel_object;

// A column that the statement names.
struct sel_item {
    std::uint32_t record = 0;  // sel_item_rec; 0 when it was added at run time
    object_field field{};      // with its offset in the object's record
    std::uint32_t flags = 0;   // of sel_item_rec
    std::uint32_t expression = 0, conditions = 0, host_object = 0;
    sel_object* object = nullptr;  // none for computed columns and the program's own fields
    sel_item* ring = this;         // the next of those whose values must be equal
    sel_item* source = nullptr;    // the one among them that is known before this one's object is read
    int place = 0;                 // in the row

    std::vector<value_range> ranges;         // the conditions with their values
    std::vector<std::uint8_t> host_value;    // what a field of the program held when the select began
    const std::uint8_t* followed = nullptr;  // on a screen: its place, also while that performs a procedure
    bool is_by_zero = false;                 // a computed column of the row: there is no result
    int limited_part = -1;                   // of its object's index
    // Where its outer object has no record: the value that was sought, which the field may be too small for.
    std::optional<plain_value> sought;

    sel_item() = default;
    sel_item(const sel_item&) = delete;
    sel_item& operator=(const sel_item&) = delete;
    bool has(std::uint32_t any) const { return (flags & any) != 0; }
};

// Bytes that go from a record into the row.
struct sel_copy {
    int from, to, length;
};
struct sel_join {
    const sel_item *item, *source;
};

// An object of the FROM list.
struct sel_object {
    object_info* info = nullptr;
    std::uint32_t from = 0, field_list = 0;
    bool whole_record = false;
    int written_position = 0, group = 0, parent_group = 0;
    std::vector<sel_item*> items;

    // The plan.
    int index = 0;  // forced, or chosen
    bool backwards = false;
    std::vector<sel_item*> key_items;  // of the index's leading parts, as far as the statement names them
    int limited_parts = 0;             // how many of these are joined or have conditions
    std::vector<sel_item*> filters;    // conditions that are worth testing before the next object is read
    std::vector<sel_join> joins;
    std::vector<value_join> value_joins;  // looked for without a joined key only
    bool joined_without_key = false;
    bool is_shared = false;      // several rows may have the same record, each time read anew
    bool is_of_one_row = false;  // no two rows have the same record
    int group_size = 0;          // on the first object of an outer group
    int record_place = 0;
    std::vector<sel_copy> copies;

    // The join.
    object_cursor cursor;
    join_lookup lookup;
    bool is_null = false;            // stands in the row with empty values
    std::int64_t rows_at_entry = 0;  // `rows_accepted` when its group was entered
    row_id row_record{};             // of the row that was delivered last
    row_id shown_rowid{};            // of the one shown last, if it may have to be gone back to
    std::vector<std::uint8_t> shown_record;
    running_loop loop;                // not over the object of a screen: its modes move that as they like
    std::optional<noted_place> left;  // the program's; nor there
};

struct sel_aggr {
    std::uint32_t record = 0, argument = 0;
    bool of_group = false;    // not of a statement's own chain
    bool of_program = false;  // names a field that the row doesn't have: a section may set it
    accumulator value;
};

// Bytes that go from the row into the program's fields.
struct sel_move {
    int place, length;
    std::uint8_t* to;
};

struct sel_state {
    db_program* program = nullptr;
    std::uint32_t select = 0;  // select_rec
    std::uint32_t flags = 0;
    std::uint32_t where = 0, having = 0;
    std::int32_t owner = 0;  // what `object_info::selection` holds while this select has moved the object

    std::deque<sel_object> from_list;
    std::vector<sel_object*> objects;  // in the order of reading
    std::deque<sel_item> items;
    std::vector<sel_item*> by_number, computed, ranged;
    std::vector<sel_item*> group, order;
    std::vector<sel_item*> read_order;  // in which the join's rows are needed: `order`, or that of the groups
    bool read_order_delivered = true;   // by the indexes
    int distinct_parts = 0;             // with `sel_index_distinct`
    int start_parts = 0;                // of `order`, for which a start at a key has values
    bool user_sorted = false;           // by columns of a data grid
    bool plan_can_be_kept = true;
    std::vector<sel_aggr> aggregates;

    std::size_t identified = 0;  // so many of `objects` have the identifier of their record in the row
    int sort_length = 0;
    std::vector<std::uint8_t> joined_row, group_row;
    std::uint8_t* row = nullptr;  // the current one: either of these
    // The row as it was read, while it shows what the program has stored in its records since. That decides
    // which rows and groups follow.
    std::vector<std::uint8_t> as_read;
    std::vector<sel_move> moves;

    bool join_begun = false;
    bool computing = false;  // columns, which may add to what the program has from the row before
    bool joining = false;    // the row is the one that the join has just read
    std::int64_t rows_accepted = 0;
    enum { group_unread, group_begun, groups_over } next_group = group_unread;
    const object_info* failed = nullptr;  // whose read failed last

    sort_file sorted, ungrouped;           // the second only while the first is built
    row_id sort_rowid{};                   // of the sort record read last
    row_id rewritten{};                    // the same, if it has moved since: it doesn't come next
    std::vector<std::uint8_t> sorted_row;  // the same itself, where a screen's rows are joined
    // Once the program has deleted a record of an OUTER group that was sorted: how many rows have the same
    // records beside that group.
    std::map<int, std::map<std::string, int>> rows_beside_group;
    // The sort records of those that the program has inserted since. One may have taken the place of a record
    // that somebody else had removed, whose sort record then leads to it, too.
    std::map<row_id, row_id> inserted;
    scroll_log* scroll = nullptr;
    sel_state* branch = nullptr;                    // of a UNION, the one that is being read
    std::deque<sel_item> hosts_of_branches;         // of a UNION: the program's fields that its branches name
    std::vector<calculated_join> calculated_joins;  // of WHERE, if there are outer objects

    bool has(std::uint32_t any) const { return (flags & any) != 0; }
};
