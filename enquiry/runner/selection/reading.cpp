// Nested reading of a statement's objects in the planned order. Limits only save reads: every combination is
// tested against the automatic joins and the whole WHERE condition.
#include <algorithm>
#include <cstring>
#include <optional>

#include "dbaccess/copy_rights.h"
#include "dbaccess/dbaccess.h"
#include "dbaccess/passed_records.h"
#include "display/process/notifications.h"
#include "enquiry/runner/plan/planner.h"
#include "enquiry/runner/run.h"
#include "enquiry/runner/selection/authors.h"
#include "enquiry/runner/selection/held_records.h"
#include "enquiry/runner/selection/selection.h"
#include "enquiry/runner/selection/values.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"
#include "runtime/select/key_intervals.h"

long recs_tested;
static db_program files;
// One buffer for the records of all objects. It must not grow once open_data() has put its address
// into files.data.
static std::vector<std::uint8_t> record_area;

// For the others the user needs no right to write.
static bool is_changed(const query_object& object) {
    // An INSERT writes to its target alone. UPDATE and DELETE mark the objects of the main
    // statement, so those that only a sub-select names are opened for reading.
    const query_head& statement = enquiry.statement();
    if (statement.kind == statement_kind::select) return false;
    if (statement.kind == statement_kind::insert) return &object == statement.target;
    return std::ranges::count(statement.objects, &object) > 0;
}

// For the rest of the run, and for the generator that follows it: what they write holds records of these.
static void narrow_mask(const std::string& result) {
    for (object_info& file : files.objects) narrow_new_files(mode_of_copy(file, result));
}

void open_data(const std::string& result) {
    // Sized at once, because the objects keep pointers into it.
    files.objects = std::vector<object_info>(enquiry.objects.size());
    object_info* file = files.objects.data();
    for (query_object& object : enquiry.objects) {
        object.file = file++;
        object.file->program = &files;
        object.file->layout = object.layout;
        // The offset is the size reached so far: records of 100 and 60 bytes start at 0 and 100.
        object.file->layout.record = static_cast<std::uint32_t>(record_area.size());
        record_area.resize(record_area.size() + static_cast<std::size_t>(object.layout.record_size));
    }
    // Taken after the last resize, since each one could move the area.
    files.data = record_area.data();
    if (_batched) files.lock_wait = lock_wait_always;
    db_programs.push_back(db_current = &files);
    for (query_object& object : enquiry.objects)
        if (open_file(*object.file, std::nullopt, is_changed(object) ? 0u : open_read_only) != 0)
            ioerror("OPEN", object.file, -1);
    check_for_authors(is_changed);
    narrow_mask(result);
}

void close_data() {
    for (object_info& file : files.objects)
        if (file.o_fd >= 0) close_file(file, false);
}

bool is_read_by(const query_head& head, const query_object& object) {
    return std::ranges::any_of(head.objects, [&object](const query_object* other) {
        return vername(*other->file) == vername(*object.file);
    });
}

void check_for_signal() {
    if (stop_signal != 0) throw interruption{};
}

void data_failure(const char* operation, const query_object& object, bool show_key) {
    if (is_locked_error()) check_for_signal();  // it ends the wait for a lock
    ioerror(operation, object.file, -1, show_key);
}

// --- one combination ---

static const query_field* calculate_columns(query_head& head) {
    // Goes on after a value that is too large, so that the other columns are still calculated, and
    // gives back the first such column. Columns with aggregates are left to the end of their
    // group.
    const query_field* too_large = nullptr;
    for (query_field* const column : head.selected)
        if (column->is_calculated && !column->has_aggregate && !calculate_column(*column, head.row.data()) &&
            !too_large)
            too_large = column;
    return too_large;
}

// A column overflow is passed over here, since the row may not be wanted; fill_row() reports it
// for the rows that are.
bool passes_where(query_head& head) {
    if (head.where_uses_columns) calculate_columns(head);
    return head.where == 0 || chain_holds(head.where);
}

void fill_row(query_head& head) {
    if (const query_field* const column = calculate_columns(head)) column_overflow(*column);
    for (const query_field* const field : head.fields)
        if (field->in_row && !field->is_calculated)
            std::memcpy(head.row.data() + field->offset, value_of(*field),
                        static_cast<std::size_t>(field->width()));
}

static std::vector<calculated_join> calculated_joins_of(const query_head& head) {
    if (std::ranges::none_of(head.objects, &query_object::is_optional)) return {};
    const table_view code{.code = code_at(0), .code_length = code_area_size};
    // The type is written out because the function calls itself: a calculated field stands for the
    // objects in its expression.
    const object_finder objects_of = [&](code_link operation) -> named_objects {
        const query_field& field = field_numbered(get_code(operation, op_push_field_operands::field));
        if (field.is_calculated) return {objects_in(code, {field.expression, 0}, objects_of), false};
        const auto at =
            static_cast<std::size_t>(std::ranges::find(head.objects, field.object) - head.objects.begin());
        // One bit for each object by its place, so the third gives 4. A field of an object outside
        // this enquiry gives 0.
        return {at < head.objects.size() ? 1u << at : 0,
                get_code(operation, op_push_field_operands::subscript) == 0};
    };
    return find_calculated_joins(code, head.where, objects_of);
}

// The bits lie as in calculated_joins_of(): with the first and third object null, without_record
// is 1 + 4 = 5. An empty answer from joins_without_match() rejects the combination; otherwise the
// condition is run with the joins that count as fulfilled.
static bool passes_where(query_head& head, const std::vector<calculated_join>& joins) {
    if (joins.empty()) return passes_where(head);
    if (head.where_uses_columns) calculate_columns(head);
    std::uint32_t without_record = 0;
    for (std::size_t i = 0; i < head.objects.size(); ++i)
        if (head.objects[i]->is_null) without_record |= 1u << i;
    const auto fulfilled = joins_without_match(joins, without_record);
    return fulfilled && chain_holds(head.where, *fulfilled);
}

static bool valid_rec(query_head& head, const std::vector<calculated_join>& joins) {
    const scoped_value joining(head.is_joining, true);
    if (!head.parent) ++recs_tested;
    for (const query_field* const field : head.fields)
        if (field->copy_of &&
            std::memcmp(field->place, field->copy_of->place, static_cast<std::size_t>(field->width())) != 0)
            return false;
    return passes_where(head, joins);
}

// A partner can be of such a record itself, and too small for what was sought in it.
static const query_field& holder_of_sought(const query_field& partner) {
    const query_field* holder = &partner;
    while (holder->object && holder->object->is_null && holder->sought) holder = holder->sought;
    return *holder;
}

// The record of an optional object without a match: joined fields have their partners' values, where they can
// hold them.
static void make_null(const query_head& head, query_object& object) {
    object.is_null = true;
    for (query_field* const field : head.fields) {
        if (field->object != &object) continue;
        set_null_val(field->place, field->desc, field->type, field->occurs);
        // Kept in the field, because an object joined to this one later must look for the original
        // value, which this field may be unable to hold.
        field->sought = joined_field(*field, head.objects);
        if (!field->sought) continue;
        const query_field& from = holder_of_sought(*field->sought);
        if (from.desc == field->desc && from.occurs == field->occurs) {
            std::memcpy(field->place, value_of(from), static_cast<std::size_t>(field->width()));
            continue;
        }
        moveval(value_of(from), from.desc, from.type, field->place, field->desc, field->type);
        // Compares after the conversion: if ABCDEF had been cut to ABCD, the field would show a
        // value that was not sought, so it goes back to null.
        if (cmp_values(value_in(field->place, field->desc), value_in(value_of(from), from.desc)) != 0)
            set_null_val(field->place, field->desc, field->type, field->occurs);
    }
}

// --- the nested loops ---

namespace {

// Each level of read_object() settles one object's record and calls the next level, until the
// position reaches the number of objects. A false runs back through the levels and ends the
// reading. The taker is held by reference and must outlive the reader.
class reader {
  public:
    reader(query_head& statement, const std::function<bool()>& taker)
        : head(statement), take(taker), joins(calculated_joins_of(statement)) {}
    bool read_object(std::size_t position);  // false: no more is wanted

  private:
    bool read_held(const held_records& held, std::size_t position);
    bool read_file(query_object& object, std::size_t position);

    query_head& head;
    const std::function<bool()>& take;
    const std::vector<calculated_join> joins;
    // Combinations that passed. Comparing it before and after a loop shows whether a record led to
    // one.
    long accepted = 0;
};

}  // namespace

// False means the end alone, as data_failure() does not return after other errors.
bool read_next(const query_head& head, query_object& object) {
    if (object.cursor.is_spent()) return false;
    if (object.cursor.read(true, head.read_lock) == 0) return true;
    if (iserrno != ISERR_END) data_failure("READ", object, false);
    return false;
}

bool reader::read_held(const held_records& held, std::size_t position) {
    for (const std::uint32_t number : held.joined(head)) {
        // This loop reads no cursor, so it looks for the signal itself.
        check_for_signal();
        held.show(number);
        if (!read_object(position + 1)) return false;
    }
    return true;
}

bool reader::read_file(query_object& object, std::size_t position) {
    // Joined key parts take the partners' current values, so they are set anew for each pass,
    // before the cursor starts.
    for (std::size_t part = 0; part < object.limits.size(); ++part)
        if (const query_field* const partner = object.limits[part].joined_to)
            object.cursor.pin(static_cast<int>(part), value_of(*partner), partner->form());
    object.cursor.start();
    record_numbers brought;  // others may move them ahead: each record comes once
    while (read_next(head, object)) {
        // Noted before the deeper levels run, as taking a combination may change this record.
        const bool may_come_again = object.file->state == 'I' && !object.cursor.is_spent();
        const std::uint32_t number = may_come_again ? record_number(object.file->rowid) : 0;
        if (may_come_again && has_number(brought, number)) continue;
        const long rows = accepted;
        if (!read_object(position + 1)) return false;
        // Remembered just when it led to an accepted combination; a rejected record may come back
        // with other contents and is tested again. The set lasts for this pass, so the same record
        // can still match the next outer one.
        if (may_come_again && accepted != rows) add_number(brought, number);
    }
    return true;
}

bool reader::read_object(std::size_t position) {
    if (position == head.objects.size()) {
        if (!valid_rec(head, joins)) return true;
        ++accepted;
        return take();
    }
    query_object& object = *head.objects[position];
    // An earlier pass may have ended in make_null().
    object.is_null = false;
    const long before = accepted;
    // The first pass reads the file. The second, which finds the count at 1, tries to hold the
    // records, and later passes use what came of it: after a refusal they read the file without
    // another attempt.
    if (object.times_begun++ == 1) object.held = held_records::hold(head, object);
    if (!(object.held ? read_held(*object.held, position) : read_file(object, position))) return false;
    // Accepted means that the whole test was passed, so the null record is also tried where
    // records were read but led to nothing. That combination is then tested like the others.
    if (!object.is_optional || accepted != before) return true;
    make_null(head, object);
    return read_object(position + 1);
}

// Needs the files of open_data() and must run before read_objects(). Ranges known beforehand are
// set here once; parts joined to a partner wait for read_file().
void open_cursors(query_head& head) {
    for (query_object* const object : head.objects) {
        object->cursor.open(*object->file, object->index, 0, check_for_signal);
        for (std::size_t part = 0; part < object->limits.size(); ++part)
            if (!object->limits[part].joined_to)
                object->cursor.limit(static_cast<int>(part), object->limits[part].ranges);
    }
}

void read_objects(query_head& head, const std::function<bool()>& take) {
    reader(head, take).read_object(0);
}
