// UPDATE, DELETE and INSERT. A statement never sees its own changes: where it could, all is read first and
// changed afterwards.
#include <algorithm>
#include <cerrno>
#include <cstring>

#include "dbaccess/dbaccess.h"
#include "enquiry/runner/runner_texts.h"
#include "enquiry/runner/selection/selection.h"
#include "enquiry/runner/selection/values.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"

// A head with a parent is a sub-select; the statement itself, which has none, is left out.
static bool sub_select_reads(const query_object& object) {
    return std::ranges::any_of(
        enquiry.heads, [&object](const query_head& head) { return head.parent && is_read_by(head, object); });
}

// --- UPDATE and DELETE ---

static bool moves_in_index(const query_head& head, const query_object& object) {
    // A record whose key in the chosen index changes may move ahead of the reading place and be
    // met again. Read by price, a record raised from 5 to 15 would come up once more at 15.
    // Indexes count from 1, and 0 means that none is used.
    if (object.index == 0) return false;
    for (const object_key_part& part : object.layout.keys[static_cast<std::size_t>(object.index - 1)].parts)
        for (const field_assignment& set : head.assignments)
            if (set.field->name == object.layout.find(part.field)->name) return true;
    return false;
}

// Before the record is written, so it stays as it was.
[[noreturn]] static void value_failure(runner_text operation, std::string_view field,
                                       const query_object& object) {
    // No file operation has failed here, so the code is set by hand; report_ioerror falls back on
    // `iserrno` when it is given none.
    iserrno = ERANGE;
    data_failure(std::string(text_of(operation)).append(1, ' ').append(field).c_str(), object, true);
}

static void assign_all(const query_head& head, const query_object& object) {
    for (const field_assignment& set : head.assignments)
        if (!assign(set)) value_failure(runner_text::update_operation, set.field->name, object);
}

// Acts on the current record of the file, so that must still be the one in the cursor: just read
// by read_objects, or read again by prepare.
static void write_change(const query_head& head, query_object& object) {
    if (head.kind == statement_kind::remove) {
        if (delete_rec(*object.file) != 0) data_failure(text_of(runner_text::delete_operation), object, true);
    } else if (update(*object.file, get_current, object.cursor.record()) != 0) {
        data_failure(text_of(runner_text::update_operation), object, true);
    }
}

namespace {

// A planned change is the record's address, the record as it was, and the record as it shall be.
class planned_changes {
  public:
    planned_changes(query_head& statement, query_object& changed)
        : head(statement),
          object(changed),
          size(static_cast<std::size_t>(object.layout.record_size)),
          entry(sizeof(row_id) + 2 * size),
          entries(static_cast<int>(entry.size()), {}) {}

    // The assignments are made in the cursor's own record, so the old contents must be copied
    // before assign_all and the new ones after it.
    void add_current() {
        if (get_rowid(*object.file) < 0) data_failure("READ", object, true);
        std::ranges::copy(isrowid, entry.begin());
        std::memcpy(&entry[sizeof(row_id)], object.cursor.record(), size);
        assign_all(head, object);
        std::memcpy(&entry[sizeof(row_id) + size], object.cursor.record(), size);
        entries.add(entry.data());
    }

    // To be called when reading is over, since it moves the file to other records. Changes that
    // prepare turns down aren't counted.
    void carry_out(long& changed) {
        while (const std::uint8_t* const change = entries.next()) {
            // Looked at between two records, before the next one is locked, so a signal doesn't
            // come between locking a record and writing it.
            check_for_signal();
            if (!prepare(change)) continue;
            write_change(head, object);
            ++changed;
        }
    }

  private:
    // Locks the record and makes its new contents. One that somebody has changed meanwhile is judged anew.
    bool prepare(const std::uint8_t* change) {
        // set_rowid takes the address from the global `isrowid`, where get_rowid left it in
        // add_current.
        std::copy_n(change, sizeof(row_id), isrowid.begin());
        if (set_rowid(*object.file, 0, true) != 0 || object.cursor.read_again(get_lock) != 0) {
            // A record that was deleted meanwhile is skipped; any other error ends the run.
            if (!is_absent_record()) data_failure("READ", object, false);
            return false;
        }
        // The records were read without a lock, so the planned contents count only if the record
        // still has the same bytes.
        if (std::memcmp(object.cursor.record(), change + sizeof(row_id), size) == 0) {
            std::memcpy(object.cursor.record(), change + sizeof(row_id) + size, size);
            return true;
        }
        // The new values are made from the record as it is now. With SET qty = qty + 1, a 5 that
        // somebody made 8 becomes 9 and not the planned 6, provided that WHERE still holds.
        if (!passes_where(head)) return false;
        assign_all(head, object);
        return true;
    }

    query_head& head;
    query_object& object;
    // Members are initialised in the order of declaration: `entry` is sized by `size`, and
    // `entries` by `entry`.
    std::size_t size;
    std::vector<std::uint8_t> entry;
    row_sort entries;  // without keys it keeps their order
};

// --- INSERT ---

class insertion final : public row_output {
  public:
    insertion(query_head& statement, long& count)
        : head(statement), target(*head.target), changed(count), record(target.file->record()) {
        // The same record serves for all rows. Fields that the INSERT doesn't name are set to null
        // here and stay so, as insert_row writes the target fields alone.
        for (const object_field& field : target.layout.fields)
            set_null_val(record + field.offset, field.desc, field.type, field.occurs);
        // If the target is also read, inserted rows could turn up in the reading and feed the
        // statement with its own output. They are then kept until finish(); otherwise write()
        // inserts them at once and finish() has nothing to do.
        if (is_read_by(head, target) || sub_select_reads(target))
            held = std::make_unique<row_sort>(record_length(visible_columns(head)), std::vector<sort_key>{});
    }
    void write(const std::uint8_t* row) override { held ? held->add(row) : insert_row(row); }
    void finish() override {
        while (const std::uint8_t* const row = held ? held->next() : nullptr) insert_row(row);
    }

  private:
    void insert_row(const std::uint8_t* row) {
        check_for_signal();
        // The two lists are matched by position, so `target_fields` must have an entry for each
        // selected column.
        for (std::size_t i = 0; i < head.selected.size(); ++i) {
            const query_field& from = *head.selected[i];
            const object_field& to = head.target_fields[i];
            for (int element = 0; element < to.occurs; ++element) {
                // The value stack is emptied for each element, so the top is the value just
                // pushed. Element 2 of a column at offset 20 with length 8 is read from 36.
                sp = -1;
                pushfld(row + from.offset + element * from.length, from.desc, from.type);
                if (!put_top_value(record + to.offset + element * to.size, to.desc, to.type, to.name,
                                   from.is_calculated || from.type != to.type))
                    value_failure(runner_text::insert_operation, to.name, target);
            }
        }
        if (insert(*target.file, 0) != 0) data_failure(text_of(runner_text::insert_operation), target, true);
        ++changed;
    }

    query_head& head;
    query_object& target;
    long& changed;
    // The buffer of the target file itself, which insert() writes from and dumpkey shows after a
    // failure.
    std::uint8_t* record;
    std::unique_ptr<row_sort> held;
};

}  // namespace

// For UPDATE and DELETE, whose object is the first one. If the changes could affect what is still
// to be read, they are planned first and carried out after the reading; otherwise each record is
// changed as it is read.
void change_records(query_head& head, long& changed) {
    query_object& object = *head.objects[0];
    if (moves_in_index(head, object) || sub_select_reads(object)) {
        planned_changes changes(head, object);
        read_objects(head, [&changes] {
            changes.add_current();
            return true;
        });
        return changes.carry_out(changed);
    }
    // Here the record is written straight after it is read, so it must be locked by the reading.
    // Planned changes do without this, because prepare locks each record later.
    head.read_lock = get_lock;
    read_objects(head, [&] {
        assign_all(head, object);
        write_change(head, object);
        ++changed;
        return true;
    });
}

// The caller owns the result, which refers to `head` and `changed`; both must outlive it.
std::unique_ptr<row_output> inserted_rows(query_head& head, long& changed) {
    return std::make_unique<insertion>(head, changed);
}
