// The row of a select and the program: expressions that read it or compute columns of it, and its way into
// the program's fields.
#include <cmath>
#include <cstring>
#include <utility>

#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/select/engine.h"

using item_flag = sel_item_rec;

// Converts only as many elements as both sides have: from 3 to 5, the last two of the target stay
// untouched.
void convert_value(const std::uint8_t* from, const object_field& form, std::uint8_t* to,
                   const object_field& field) {
    const int elements = std::min(form.occurs, field.occurs);
    if (same_form(form, field)) return void(std::memcpy(to, from, elements * field.size));
    for (int i = 0; i < elements; ++i)
        moveval(from + i * form.size, form.desc, form.type, to + i * field.size, field.desc, field.type);
}

// --- expressions

static bool is_by_zero;  // the division that is being computed

// All are computed before the conditions, which may leave the row out just for its divisor. So a division by
// zero counts where the column is read, or its row comes.
void compute_columns(sel_state& select, bool of_group) {
    // Makes `value_of` take the program's fields as they are now, not as they were when the select
    // began.
    const scoped_value computing(select.computing, true);
    const scoped_value noting(zero_div_proc, [] { is_by_zero = true; });
    for (sel_item* const item : select.computed) {
        // One call computes either the columns that use aggregates or the others, depending on
        // `of_group`.
        if (item->has(item_flag::uses_aggregate) != of_group) continue;
        sp = -1;
        is_by_zero = false;
        sel_hooks.evaluate(item->expression);
        // The division is only noted here. `push_sel_field` reports it when the column is read,
        // `row_passes` when the row is accepted.
        item->is_by_zero = is_by_zero;
        const auto store_column = sel_hooks.store_column ? sel_hooks.store_column : store;
        store_column(select.row + item->place, item->field.desc, item->field.type);
    }
}

// While `joining` is set, `push_sel_field` can supply the value sought for an outer object without
// a record. A number that comes from a division by zero, or is NaN, gives no value at all; text is
// returned as it is.
std::optional<plain_value> part_value(sel_state& select, const chain_part& part) {
    const scoped_value joining(select.joining, true);
    const scoped_value noting(zero_div_proc, [] { is_by_zero = true; });
    sp = -1;
    is_by_zero = false;
    sel_hooks.evaluate_part(part.first, part.end);
    // Takes the index of the result and leaves the stack empty for the next evaluation. The entry
    // itself can still be read below.
    const int entry = std::exchange(sp, -1);
    if (!is_numeric(st_desc[entry])) return plain_value{false, 0, stack_text(entry)};
    const double number = stack[entry].number;
    return is_by_zero || std::isnan(number) ? std::nullopt : std::optional(plain_value{true, number});
}

// For a screen's select the present handler stays in force; otherwise the program's own takes its
// place.
division_guard::division_guard(const sel_state& select)
    : hook(zero_div_proc, select.has(sel_of_screen) ? zero_div_proc : sel_hooks.divided_by_zero) {}

bool row_passes(const sel_state& select, std::uint32_t condition, std::span<const chain_part> fulfilled) {
    const division_guard guard(select);
    const scoped_value order(def_cmp_collate, std::uint32_t{cmp_collating});
    const bool passes = condition == 0 || sel_hooks.holds(condition, fulfilled);
    // The flag is cleared first, so a rejected row leaves none behind. With a column 100 / qty and
    // the condition qty <> 0, a row with qty 0 is dropped and its division never reported here.
    // Condition 0 lets every row pass.
    for (sel_item* const item : select.computed)
        if (std::exchange(item->is_by_zero, false) && passes && zero_div_proc) zero_div_proc();
    return passes;
}

// The error number tells what is missing: 1 the current select, 2 the object in its list, 3 the
// item although its object is there, or although it belongs to none.
static sel_item& current_item(std::uint32_t record) {
    if (!curr_sh) miscerror("Internal error 1 in push_sel_field");
    if (sel_item* const item = item_of_record(*curr_sh, record)) return *item;
    const std::uint32_t from = table_of(*curr_sh).get(record, sel_item_rec::from);
    const bool object_known = from == 0 || std::ranges::count(curr_sh->objects, from, &sel_object::from) > 0;
    miscerror("Internal error %d in push_sel_field", object_known ? 3 : 2);
}

// A column lies in the row. A field of the program is read live while columns are computed, and
// otherwise from the copy in `host_value`.
static std::uint8_t* value_of(sel_item& item) {
    if (!item.has(item_flag::host_field)) return curr_sh->row + item.place;
    return curr_sh->computing ? program_value(item) : item.host_value.data();
}

const std::uint8_t* sel_item_value(std::uint32_t record) {
    return value_of(current_item(record));
}

void push_value(const plain_value& value) {
    if (value.numeric)
        push_number(value.number);
    else
        pushlit(value.text.data(), static_cast<field_desc>(value.text.size()));
}

void push_sel_field(std::uint32_t record, std::uint32_t subscript) {
    sel_item& item = current_item(record);
    // The empty values of a missing outer record would not equal what was sought. So the join gets
    // the sought value itself, but only for a field without subscript.
    if (curr_sh->joining && item.object && item.object->is_null && item.sought && subscript == 0)
        return push_value(*item.sought);
    // Reports the division that `compute_columns` noted, before the value goes onto the stack.
    if (item.is_by_zero && zero_div_proc) zero_div_proc();
    std::uint8_t* value = value_of(item);
    if (subscript != 0) value = sel_hooks.field_addr(value, item.field.field, subscript, item.host_object);
    pushfld(value, item.field.desc, item.field.type);
}

std::span<const std::uint8_t> sel_item_value(sel_state* select, std::uint32_t record) {
    // `current_item` and `value_of` work on `curr_sh`, which stays on this select afterwards.
    curr_sh = select;
    sel_item& item = current_item(record);
    return {value_of(item), static_cast<std::size_t>(item.field.width())};
}

// --- into the fields

// Found anew at each start: a routine's own fields lie elsewhere at each call.
void find_field_places(sel_state& select) {
    static std::vector<std::uint8_t*> places;
    select.moves.clear();
    if (!sel_hooks.field_places) return;
    for (const sel_item& item : select.items) {
        // Objects read as whole records are left out, since `move_row` copies these in one piece.
        if (!is_result_column(item) || (item.object && item.object->whole_record)) continue;
        places.clear();
        sel_hooks.field_places(item.field.field, object_link(item), places);
        const int length = item.has(item_flag::computed) ? item.field.size : item.field.width();
        for (std::uint8_t* const to : places) {
            // Joins a move to the last one if both sides continue without a gap. Lengths 4 at
            // place 20 and 4 at place 24, going to adjacent addresses, become one move of 8. A
            // field with several places gets a move for each, and only the latest can grow.
            sel_move* const last = select.moves.empty() ? nullptr : &select.moves.back();
            if (last && last->place + last->length == item.place && last->to + last->length == to)
                last->length += length;
            else
                select.moves.push_back({item.place, length, to});
        }
    }
}

void put_read(std::uint8_t* to, const std::uint8_t* value, int size) {
    const auto length = static_cast<std::size_t>(size);
    // Must stand before the copy, because `note_read` takes the old bytes from `to`.
    if (row_keeper::is_needed()) row_keeper::note_read(to, length, value);
    std::memcpy(to, value, length);
}

// Each whole record is followed by its `copyout`; the single items come after all of these.
[[gnu::always_inline]] static inline void move_row(const sel_state& select) {
    for (const sel_object* const object : select.objects) {
        if (!object->whole_record) continue;
        put_read(object->info->record(), select.row + object->record_place, object->info->layout.record_size);
        sel_hooks.copyout(*object->info);
    }
    for (const sel_move& move : select.moves) put_read(move.to, select.row + move.place, move.length);
}

// The columns that are computed before a sort stay as they are, and a UNION has them from its branch.
void compute_renewed_row(sel_state& select) {
    // If the row is the same as it was read, its computed columns still hold.
    if (select.has(sel_sort_built | sel_union) || select.joined_row == select.as_read) return;
    const scoped_value joining(select.joining, true);
    compute_columns(select, false);
    // Condition 0 rejects nothing: the call is there to report divisions by zero in the new
    // columns and to clear their flags.
    row_passes(select, 0);
}

bool sel_mv_fields(sel_state* select) {
    curr_sh = select;
    // If the row can't be renewed, the program's fields stay as they are.
    if (!renew_sorted_row(*select)) return false;
    if (select->as_read.empty()) {
        move_row(*select);
        return true;
    }
    compute_renewed_row(*select);
    move_row(*select);
    // The renewed values were only for the program. The row as read comes back after the move, and
    // emptying `as_read` marks it as unchanged again.
    std::ranges::copy(select->as_read, select->joined_row.begin());
    select->as_read.clear();
    return true;
}

std::vector<row_record> sel_row_records(const sel_state* select) {
    std::vector<row_record> records;
    const bool is_known = !select->has(sel_of_screen | sel_grouped | sel_union);
    for (const sel_object* const object : select->objects)
        records.push_back({.object = object->info,
                           .rowid = is_known ? object->loop.shown : row_id{},
                           .was_locked = is_known && object->info->lock_state != 0});
    const std::uint8_t* identifier = select->row;
    // The first `identified` objects have their identifiers at the start of the row, one after the
    // other in the order of `objects`. These replace what the loop has shown, also where
    // `is_known` is false.
    for (row_record& record : std::span(records).first(select->identified)) {
        std::copy_n(identifier, rowid_length, record.rowid.begin());
        identifier += rowid_length;
    }
    return records;
}

// Sizes follow the same rule as in `find_field_places`, so what is kept matches what is moved. The
// hook must yield a place for each field, as `row_fields::add` takes the first.
row_fields sel_row_fields(const sel_state* select) {
    row_fields row;
    const auto add = [&](const object_field& field, std::uint32_t object, int size) {
        std::vector<std::uint8_t*> places;
        sel_hooks.field_places(field.field, object, places);
        row.add(std::move(places), static_cast<std::size_t>(size));
    };
    for (const sel_item& item : select->items)
        if (is_result_column(item) && !(item.object && item.object->whole_record))
            add(item.field, object_link(item),
                item.has(item_flag::computed) ? item.field.size : item.field.width());
    // Whole records are entered field by field, not as one block, so that each field can be kept,
    // assigned and given back by itself.
    for (const sel_object* const object : select->objects)
        for (const object_field& field : object->info->layout.fields)
            if (object->whole_record) add(field, object->info->layout.link, field.width());
    return row;
}
