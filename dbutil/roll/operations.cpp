/*
 * Applies single log records to the data files and turns errors into counts and messages instead
 * of stopping the run. Row, byte and index changes enter through redo_change, which opens the file
 * and hands on to redo_record, write_bytes or rf_index; building, removing and renumbering have
 * their own entries. Row changes share the file's map from logged to actual record numbers:
 * inserts and renumberings fill it, updates and deletes go through it, and building or erasing the
 * file drops it. Records must therefore come in the order of the log.
 */
#include "dbutil/roll/operations.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string>

#include "dbutil/roll/databases.h"
#include "dbutil/roll/options.h"
#include "lib/descriptor.h"
#include "lib/file_rights.h"
#include "lib/rightful_names.h"
#include "lib/site/error_log.h"
#include "lib/text.h"

// Index changes are counted with the creation of files. The default covers both kinds of update,
// and any type without a case here.
roll_operation operation_of(tr_rec_type change) {
    switch (change) {
        case tr_rec_type::insert:
        case tr_rec_type::insert_text: return op_insert;
        case tr_rec_type::remove: return op_delete;
        case tr_rec_type::add_index:
        case tr_rec_type::drop_index: return op_create;
        default: return op_update;
    }
}

// --- records

static int redo_insert(const log_record& record, roll_file& file) {
    // Whatever number the insert leaves in `here` is mapped to the logged one, so that later
    // updates and deletes of the logged number reach this row.
    std::int32_t here = record.number();
    const int error = isam_insert(file, here, record.after());
    if (error == 0) tr_map_recno(file, record.number(), here);
    return error;
}

static int redo_once(const log_record& record, roll_file& file) {
    switch (record.type()) {
        case tr_rec_type::insert: return redo_insert(record, file);
        case tr_rec_type::remove: return isam_delete(file, tr_take_recno(file, record.number()));
        case tr_rec_type::update:
        case tr_rec_type::update_alone:
            return isam_update(file, tr_get_recno(file, record.number()), record.after());
        default: return tr_bad_record;
    }
}

// Takes back a change to which another record owes the value that this one's unique key is to have.
static bool free_a_key(const log_record& record, roll_file& file, untold_undo& dead) {
    const std::int32_t own = tr_get_recno(file, record.number());
    is_key_desc key{};
    std::vector<std::uint8_t> other(file.record_length);
    // Goes through the indexes from 1 until isindexinfo fails. Those that allow duplicates can't
    // clash and are passed over; in a unique one the row that already has the new key value is
    // looked up.
    for (int number = 1; isindexinfo(file.descriptor, &key, number) == 0; ++number) {
        if ((key.flags & ISDUPS) || isstart(file.descriptor, &key, 0, record.after().data(), ISEQUAL) != 0 ||
            isread(file.descriptor, other.data(), ISNEXT) != 0)
            continue;
        // isrecnum is global and the next ISAM call may change it, so it is copied at once. It is
        // translated back because `dead` knows records by their logged numbers.
        const std::int32_t found = isrecnum;
        if (found != own && dead.take_back_one({file.first_name, tr_logged_recno(file, found)})) return true;
    }
    return false;
}

// Brings the row into the state that the record expects, as far as changes in `dead` stand in the
// way, and then does the change itself.
static int redo_record(const log_record& record, roll_file& file, untold_undo& dead) {
    if (const record_id id{file.first_name, record.number()}; dead.is_held_by_others(id)) {
        const bool inserts = record.type() == tr_rec_type::insert;
        std::vector<std::uint8_t> room;
        bool is_there;
        // An insert needs the place empty, an update or delete needs a row there. While it is the
        // other way round, one change at a time is taken back: for an update without a row, false
        // == false keeps the loop going until the row stands again or nothing more can be taken
        // back.
        while ((is_there = stands(file, record.number(), room)) == inserts && dead.take_back_one(id))
            continue;
        // There is still no row: a delete has nothing left to do, and an update puts its new
        // values in as an insert, which also maps the number.
        if (!is_there && !inserts)
            return record.type() == tr_rec_type::remove ? 0 : redo_insert(record, file);
    }
    // Each round frees one unique key and tries again, so clashes in several indexes are cleared
    // in turn. Another error, or a duplicate that can't be cleared, ends the loop and is returned.
    int error;
    while ((error = redo_once(record, file)) == ISERR_DUPLICATE && free_a_key(record, file, dead)) continue;
    return error;
}

// How much of a line the file has already, where it was left as it is in place of the backup's. A power cut
// can have torn the last one.
static std::size_t part_there(const log_record& record, int file, const std::string& line) {
    // The logged place of a line is where it ends. A line of 4 bytes, newline included, with place
    // 104 is looked for at 100; if the file stops at 102 and those 2 bytes match, 2 is returned
    // and only the last 2 are written.
    const std::int64_t place = record.place_in_file() - std::ssize(line);
    std::string there(line.size(), '\0');
    const ssize_t count = place < 0 ? 0 : pread(file, there.data(), there.size(), place);
    // A failed read or a negative place gives an empty string; every line starts with that, so the
    // result is 0 and the whole line gets written.
    there.resize(static_cast<std::size_t>(std::max<ssize_t>(count, 0)));
    return line.starts_with(there) ? there.size() : 0;
}

static int write_bytes(const log_record& record, const session_file& open) {
    const bool is_line = open.lines && record.type() == tr_rec_type::insert_text;
    std::string data(record.after().begin(), record.after().end());
    if (is_line) data += '\n';
    const int file = open.file->descriptor;
    if (is_line) data.erase(0, part_there(record, file, data));
    // A line that is there in full must not be appended a second time.
    if (data.empty()) return 0;
    // Lines go to the present end of the file. Other bytes go to their logged offset, where
    // writing them again changes nothing.
    const off_t place = is_line ? lseek(file, 0, SEEK_END) : lseek(file, record.place_in_file(), SEEK_SET);
    if (place >= 0 && write_all(file, data)) return 0;
    // Saved first, because ftruncate may set errno itself.
    const int error = errno;
    if (is_line && place >= 0 && ftruncate(file, place) != 0) return errno;  // another try writes all of it
    return error;
}

static void rf_index(const log_record& record, roll_file& file) {
    const bool adds = record.type() == tr_rec_type::add_index;
    const is_key_desc key = record.key();
    const int error =
        with_room([&] { return (adds ? isaddindex : isdelindex)(file.descriptor, &key) == 0 ? 0 : iserrno; });
    if (error == 0) return;
    count_failure(file, op_create);
    if (adds)
        run_log("*** Error adding index to '%s' (errno=%d)\n", file.path.c_str(), error);
    else
        run_log("*** Error deleting index from '%s' (err=%d)\n", file.path.c_str(), error);
}

void redo_change(const log_record& record, const session_file* open, untold_undo& dead) {
    if (open && open->file->state == file_state::ignored) return;
    roll_file& file = open ? *open->file : unknown_file();
    const roll_operation operation = operation_of(record.type());
    // Counted before the file is opened, so that a file that can't be opened shows both an attempt
    // and a failure.
    if (operation != op_create) count_attempt(file, operation);
    if (!open_data_file(file)) return count_failure(file, operation);
    if (operation == op_create) return rf_index(record, file);
    const bool is_plain = file.kind == file_kind::plain;
    if (const int error = is_plain ? with_room([&] { return write_bytes(record, *open); })
                                   : redo_record(record, file, dead))
        report_failure(file, operation, record.number(), error, record.after());
}

// A record is best kept under its logged number: the next run on this log knows no other.
static void move_record(roll_file& file, std::int32_t& here, std::int32_t logged) {
    // Acts only when the logged number is free and a row stands at `here`; otherwise the row stays
    // and the caller maps the number to its old place.
    std::vector<std::uint8_t> record;
    if (!open_data_file(file) || isam_read(file, logged, record) != 0 || !record.empty()) return;
    // The row is deleted before it is inserted again, since its copy would clash with it on any
    // unique key.
    if (isam_read(file, here, record) != 0 || record.empty() || isam_delete(file, here) != 0) return;
    here = logged;
    if (const int error = isam_insert(file, here, record))
        report_failure(file, op_insert, logged, error, record);
}

// If logged number 12 stands for row 15 and becomes 40, the row is moved to 40 when that is free,
// and 40 maps to 40; when it is taken, 40 maps to 15.
void redo_renumbering(const log_record& record, roll_file& file) {
    const auto from = static_cast<std::int32_t>(get(record.head(), tr_map_record::old_number));
    const auto to = static_cast<std::int32_t>(get(record.head(), tr_map_record::new_number));
    if (file.state != file_state::active || from == to) return;
    std::int32_t here = tr_take_recno(file, from);
    if (to > 0 && here != to) move_record(file, here, to);
    tr_map_recno(file, to, here);
}

void report_unlogged(const log_record& record) {
    roll_file& file = add_fl(record.path(), file_kind::indexed);
    // Only the last pid told of is remembered for each file: pids 5, 5, 9 give two messages, and
    // 5, 9, 5 give three.
    if (file.state == file_state::ignored || file.missing_from == record.pid()) return;
    file.missing_from = record.pid();
    run_log("*** Changes of '%s' by pid %u are missing in this log: it worked in another directory\n\n",
            file.path.c_str(), record.pid());
    count_failure(file, op_update);
}

void report_lost_end(const log_record& record) {
    totals.unfinished = true;
    log_error("*** The log had lost its end by " + std::string(trimmed(system_date_text(record.time()))) +
              ": changes from just before that may be missing\n");
}

// --- files

static int erase_once(const roll_file& file) {
    const int error = file.kind == file_kind::plain ? (unlink_rightly_named(file.path) == 0 ? 0 : errno)
                                                    : (iserase(file.path) == 0 ? 0 : iserrno);
    // A file that is already gone counts as erased.
    return error == ENOENT ? 0 : error;
}

static int erase_data_file(roll_file& file) {
    close_all_names(file);
    tr_free_recnos(file);
    return with_descriptors([&] { return erase_once(file); });
}

void rem_file(roll_file& file) {
    if (file.state == file_state::ignored || !check_db(file.path)) return;
    count_attempt(file, op_remove);
    // After a failed build nothing is erased; the removal is only counted as failed.
    if (file.state == file_state::failed) return count_failure(file, op_remove);
    if (const int error = erase_data_file(file)) {
        count_failure(file, op_remove);
        run_log("*** Could not remove '%s' (errno=%d)\n\n", file.path.c_str(), error);
    }
}

static int build_once(const log_record& record, const roll_file& file) {
    if (file.kind == file_kind::plain) return create_anew(file.path) ? 0 : errno;
    const is_key_desc key = record.key();
    const int length = get(record.head(), tr_build_record::record_length);
    return iscreate(file.path, length, {&key, 1}, {.replaces = true}) == 0 ? 0 : iserrno;
}

// Only the super-user can; the files of anybody else stay his own. On a mirror, users may have other numbers.
static void give_to(const roll_file& file, std::uint16_t user) {
    if (geteuid() != 0 || user == 0 || user == tr_rec_head::no_user || options.master) return;
    const rightful_place place(file.path);
    // The -1 keeps the group, and a symbolic link changes owner itself, not its target. The
    // results go unused, so a missing .lok stops nothing.
    const auto give = [&](const char* extension) {
        return fchownat(place.folder.get(), (place.name + extension).c_str(), user, -1,
                        AT_SYMLINK_NOFOLLOW) == 0;
    };
    if (file.kind == file_kind::plain)
        give("");
    else
        for (const char* extension : {".dat", ".idx", ".lok"}) give(extension);
}

static bool is_more_open(const roll_file& file, mode_t mode) {
    struct stat status;
    const std::string name = file.path + (file.kind == file_kind::plain ? "" : ".dat");
    // True when the file grants a right that `mode` lacks: 0644 against 0600 leaves 0044. With
    // 0600 against 0644 nothing is left, and a file that doesn't exist is not more open either.
    return stat(name.c_str(), &status) == 0 && (status.st_mode & 0666 & ~mode) != 0;
}

// Programs make folders, and the log doesn't tell, nor who may enter them.
static void make_folder_of(const std::string& path) {
    const std::size_t end = path.rfind('/');
    const std::string folder = end == path.npos ? "" : path.substr(0, end);
    if (folder.empty() || access(folder.c_str(), F_OK) == 0) return;
    // Parents come first: for /a/b/c this call makes /a before /a/b is made below. It ends at a
    // folder that exists or at a path without one.
    make_folder_of(folder);
    const rightful_place place(folder);
    if (place.folder && check_db(folder))
        with_room([&] { return mkdirat(place.folder.get(), place.name.c_str(), 0700) == 0 ? 0 : errno; });
}

// What stands there is replaced: the new file is as private as it was, or as it was when it was made.
void rf_build(const log_record& record, roll_file& file) {
    if (file.state != file_state::ignored) make_folder_of(file.path);
    if (file.state == file_state::ignored || !check_db(file.path)) return;
    count_attempt(file, op_create);
    const narrower_mask mask(record.mode());
    close_all_names(file);
    tr_free_recnos(file);
    // A file more open than the logged mode is erased first, so that the new one can't keep its
    // wider rights.
    int error = is_more_open(file, record.mode()) ? erase_data_file(file) : 0;
    if (error == 0) error = with_room([&] { return build_once(record, file); });
    // Later records go by this state: redo_renumbering needs an active file, and rem_file won't
    // erase a failed one.
    file.state = error == 0 ? file_state::active : file_state::failed;
    if (error == 0) return give_to(file, record.uid());
    count_failure(file, op_create);
    run_log("*** Could not %s '%s' (errno=%d)\n\n", file.kind == file_kind::plain ? "create" : "build",
            file.path.c_str(), error);
}
