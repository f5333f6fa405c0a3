// Inserts, updates and deletes records.
//
// A record that was read without a lock is updated like this: the copy as the program last read it comes
// from the driver first, then the record is read again with a lock, and what the program changed goes into
// it element by element. Two programs may so change one record; only when both gave one element different
// values does the second fail. A locked record is written as it is, unless this program itself has changed it
// in another way, through a second object or in a library: then that stays, too, but where it was changed
// again.
#include <cerrno>
#include <cstring>
#include <utility>

#include "dbaccess/log/trans_log.h"
#include "dbaccess/record_layer.h"
#include "dbaccess/running_loops.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/table/table_format.h"

// The log comes to know the file before its first change.
static int log_open(object_info& object) {
    if (!tr_permanent() || !is_local(object)) return 0;
    if (_trans_def->fd < 0) {
        if (tr_log_open() != 0) return tr_abort();
        if (need_open(object) != 0) return -1;  // the log may have needed its descriptor
    }
    if (object.o_flags & ob_open_logged) return 0;
    if (object.state != 'M' && tr_fopen(object.o_fd, vername_server(object), object.state) != 0) return -1;
    object.o_flags |= ob_open_logged;
    return 0;
}

// What every change needs before it is made.
static int prepare_change(object_info& object) {
    if (object.folder != folder_rule::none && check_folder(object) != 0) return -1;
    if (log_open(object) != 0) return -1;
    join_transaction(object);
    if (object.o_index < 1) object.o_index = 1;
    errno = iserrno = 0;
    return 0;
}

// Changes of the current record need one, also when its file was closed to free a descriptor.
static int prepare_change_of_record(object_info& object) {
    const auto is_gone = [&] { return (object.o_flags & ob_no_current) != 0; };
    if (is_gone()) return io_fail(ISERR_NO_CURRENT);
    if (need_open(object) != 0 || prepare_change(object) != 0) return -1;
    return is_gone() ? io_fail(ISERR_NO_CURRENT) : 0;
}

int refuse_locked() {
    errno = err_change_refused;
    return io_fail(err_change_refused);
}

static bool keeps_locks(const object_info& object) {
    return !may_release(object);
}

static void audit(object_info& object, io_op change, const std::uint8_t* record) {
    if (object.audit != 0) hooks.audit_log(&object, record, static_cast<int>(change));
}

int insert(object_info& object, std::uint32_t options, std::uint8_t* record) {
    const bool is_away = object.away_on != 0 && object.state != 'M';
    const scoped_value away_on(object.away_on);  // the index stays what it is
    forget_saved_place(object);
    if (need_open(object) != 0) return -1;
    if (_db_locked) return refuse_locked();
    if (prepare_change(object) != 0) return -1;
    if (!record) record = object.record();
    release_previous_lock(object);
    const io_mode mode = io_lock_mode(options) | (keeps_locks(object) ? mode_lock : 0);
    const int result = waiting_io(object, io_op::write, mode, record);
    object.selection = 0;
    if (result >= 0 || !is_away) forget_place(object);
    object.o_flags |= ob_was_insert | ob_no_record;
    if (result >= 0) {
        if (is_away) object.known.assign(record, record + object.layout.record_size);
        note_change(object, ob_inserted);
        audit(object, io_op::write, record);
        if (object.state != 'I' && object.state != 'D') object.o_flags &= ~(ob_was_insert | ob_no_record);
        object.rowid = isrowid;
        note_other_record(object, true);
    }
    count_use(object, &io_counters::inserts);
    return result;
}

// --- updating

constexpr std::uint32_t update_own = 0x20000;  // with `update_strict`: the other change is the program's own

// Puts one element's new value into the record as it is in the file. False when another process gave it a
// different one.
static bool merge_element(std::uint8_t* current, const std::uint8_t* old, const std::uint8_t* wanted,
                          int size, std::uint32_t options) {
    if (std::memcmp(wanted, old, size) == 0) return true;  // not changed here: theirs stays
    if (options & update_own) return std::memcpy(current, wanted, size), true;
    if (std::memcmp(wanted, current, size) == 0) return !(options & update_strict);
    if (std::memcmp(old, current, size) != 0) return false;
    std::memcpy(current, wanted, size);
    return true;
}

static bool merge_field(const object_field& field, std::uint8_t* current, const std::uint8_t* old,
                        const std::uint8_t* wanted, std::uint32_t options) {
    for (int at = field.offset; at < field.offset + field.width(); at += field.size)
        if (!merge_element(current + at, old + at, wanted + at, field.size, options)) return false;
    return true;
}

static bool merge_record(object_info& object, std::uint32_t list, const std::uint8_t* wanted,
                         std::uint32_t options) {
    const std::uint8_t* old = object.known.data();
    std::uint8_t* current = altrec.data();
    if (list == 0) {
        const auto& fields = object.layout.fields;
        return std::all_of(fields.begin(), fields.end(), [&](const auto& field) {
            return merge_field(field, current, old, wanted, options);
        });
    }
    for (const auto& listed : chosen_fields(object, list).fields) {
        if (!merge_field(field_in(object, listed.field), current, old, wanted, options)) return false;
    }
    return true;
}

// The same record again with a lock. Only a GET CURRENT leads to the new place of one that this program has
// given another key: a loop that changes it twice goes on like one that changes it once.
static int lock_where_it_stands(object_info& object, std::uint8_t* record) {
    const std::uint32_t kept = object.o_flags & ob_all_keys ? 0 : object.o_flags & ob_rewritten;
    object.o_flags &= ~kept;
    const int result = reread_known(object, get_lock, record);
    object.o_flags |= kept;
    return result;
}

// Reads the record again with a lock and merges the program's changes into it, in `altrec`.
static int merge_changes(object_info& object, std::uint32_t options, const std::uint8_t* record,
                         std::uint32_t list) {
    if (record == altrec.data()) return io_fail(err_not_locked);
    if (lock_where_it_stands(object, altrec.data()) != 0) return -1;
    if (merge_record(object, list, record, options)) return 0;
    return give_up_record(object, err_changed_by_another);
}

static int write_changes(object_info& object, std::uint32_t options, std::uint8_t* record,
                         std::uint32_t list) {
    if (_db_locked) return refuse_locked();
    if (object.o_flags & ob_no_current) return io_fail(ISERR_NO_CURRENT);
    if (check_selected(object, list, true) != 0) return -1;
    if (prepare_change_of_record(object) != 0) return -1;
    if (!record) record = object.record();
    const std::uint8_t* const wanted = record;
    const bool was_locked = (object.lock_state & lock_record) != 0;
    if (is_open_to_others(object) || !object.known.empty()) {
        if (merge_changes(object, options, record, list) != 0) return -1;
        record = altrec.data();
    }
    note_coming_change(object, record, list);
    errno = iserrno = 0;
    const auto& fields = chosen_fields(object, list).ranges;
    const io_mode mode = io_lock_mode(options) | mode_current;
    int result = waiting_io(object, io_op::rewrite, mode, record, fields);
    if (result < 0 && iserrno == err_changed_by_another && record == wanted) {
        const bool has_lock = was_locked || object.state == 'I';  // in memory, locks only say what is meant
        if (merge_changes(object, options | (has_lock ? update_own : 0), record, list) != 0) return -1;
        record = altrec.data();
        result = waiting_io(object, io_op::rewrite, mode, record, fields);
    }
    const int error = iserrno;
    if (!((options & get_lock) && was_locked)) release_previous_lock(object);
    iserrno = error;
    if (result >= 0) {
        object.o_flags = (object.o_flags & ~ob_no_record) | ob_rewritten | ob_updated;
        // What others changed is in the file, not in the program's record.
        if (!object.known.empty()) copy_fl_fields(object, list, object.known.data(), wanted);
        audit(object, io_op::rewrite, record);
    }
    count_use(object, &io_counters::updates);
    return result;
}

// The program's record still has the numbers that SERIAL has given it: they must not be given again. One that
// it has changed since is written.
int update(object_info& object, std::uint32_t options, std::uint8_t* record, std::uint32_t list) {
    if (object.taken_numbers.empty()) return write_changes(object, options, record, list);
    if (!record) record = object.record();
    std::vector<std::uint8_t> wanted(record, record + object.layout.record_size);
    auto taken = std::exchange(object.taken_numbers, {});
    std::erase_if(taken, [&](const auto& each) {
        return !std::equal(each.number.begin(), each.number.end(), record + each.offset);
    });
    for (const auto& each : taken) std::ranges::copy(each.next, wanted.data() + each.offset);
    const int result = write_changes(object, options, wanted.data(), list);
    object.taken_numbers = std::move(taken);
    return result;
}

// Where nobody else comes to the record, or a transaction refuses to delete it without a lock, the driver
// knows it. But an UPDATE or DELETE that found another one under the number has left that current there.
static int check_kept(object_info& object) {
    std::uint8_t* const kept = scratch_record();
    if (object.known.empty() || object_io(object, io_op::saved_copy, 0, kept) != 0) return 0;
    return is_same_record(object, object.known.data(), kept) ? 0 : io_fail(err_changed_by_another);
}

// Nobody's record but the one that the program has read is deleted, also after a wait.
static int lock_known(object_info& object) {
    if (!is_open_to_others(object) || !may_release(object)) return check_kept(object);
    if (!keep_known(object)) return 0;
    return lock_where_it_stands(object, scratch_record());
}

int delete_rec(object_info& object) {
    if (_db_locked) return refuse_locked();
    if (prepare_change_of_record(object) != 0 || lock_known(object) != 0) return -1;
    if (object.audit != 0) object_io(object, io_op::saved_copy, 0, altrec.data());
    int result = waiting_io(object, io_op::remove, 0, altrec.data());
    // A transaction has its lock still, but a SERIAL has led the driver to another record since.
    const bool was_left = iserrno == err_not_locked && !object.known.empty();
    if (result < 0 && (iserrno == err_changed_by_another || was_left)) {
        if (reread_known(object, get_lock, altrec.data()) != 0) return -1;
        result = waiting_io(object, io_op::remove, 0, altrec.data());
    }
    const bool is_gone = result >= 0 || is_absent_record();  // a refused one stays current
    if (is_gone) object.o_flags = (object.o_flags | ob_at_start) & ~ob_rewritten;
    const int error = iserrno;
    release_previous_lock(object);
    iserrno = error;
    if (result >= 0) {
        note_change(object, ob_deleted);
        note_other_record(object, false);
        audit(object, io_op::remove, altrec.data());
    }
    count_use(object, &io_counters::deletes);
    return result;
}
