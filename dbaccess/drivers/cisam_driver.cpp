// The driver of indexed files. Beside what the kit does it keeps, for every open file, the current record
// as this process last read it, and appends every change to the transaction log.
//
// 1. The log record of a change is written by its witness, while nobody else can change the file.
//    So the records of one file stand in the order of its changes, whichever process made them.
// 2. Inside a transaction only records that were read with a lock are changed: their saved copies are the
//    before images from which the transaction can be undone.
// 3. What a transaction frees, numbers and values of unique keys, stays with it until it ends: it may have to
//    bring the old records back. So does the room that this would need.
// 4. The saved copy shows what the program knows. Moving to a record without handing it out leaves it as it
//    is, or without value when it is another record.
#include <cerrno>
#include <cstring>
#include <functional>
#include <utility>

#include "dbaccess/drivers/cisam_node.h"
#include "dbaccess/drivers/file_rowid.h"
#include "dbaccess/error_numbers.h"
#include "dbaccess/isam/known_record.h"
#include "dbaccess/log/logged_changes.h"
#include "dbaccess/remote/server_link.h"
#include "lib/scoped_value.h"
#include "lib/site/paths.h"

std::vector<cisam_node> cisam_nodes;

static cisam_node* cisam_find_node(int handle) {
    const bool open =
        handle >= 0 && handle < static_cast<int>(cisam_nodes.size()) && !cisam_nodes[handle].saved.empty();
    return open ? &cisam_nodes[handle] : nullptr;
}

// After a record was handed out or written.
static void set_current(cisam_node& node, const std::uint8_t* record, bool with_lock) {
    if (node.lock != whole_file) node.lock = with_lock ? locked : unlocked;
    node.number = isrecnum;
    node.step = 0;
    node.refused = false;
    std::memcpy(node.saved.data(), record, node.saved.size());
    node.copy_valid = true;
}

static bool has_same_key(const cisam_node& node, const is_key_desc& key, const std::uint8_t* record) {
    return std::all_of(key.part, key.part + key.parts, [&](const is_key_part& part) {
        return std::memcmp(&node.saved[part.start], record + part.start, part.length) == 0;
    });
}

// The file stays where it stands, but its current record is `record` now.
static void keep_found(cisam_node& node, const io_call& call, const std::uint8_t* record) {
    const is_key_desc* const key = io_key(call);
    if (node.found_as.empty() && node.copy_valid && key && !has_same_key(node, *key, record))
        node.found_as = node.saved;
}

// After the file was placed between records, or the current one is gone.
static void set_no_current(cisam_node& node) {
    if (node.lock != whole_file) node.lock = unlocked;
    node.number = -1;
    node.copy_valid = false;
    node.found_as.clear();
    node.passed = -1;
    node.step = 0;
    node.refused = false;
}

// The current record is gone, or was taken back to what the program doesn't know. The file stays at its
// place.
static void pass_current(cisam_node& node) {
    if (node.number < 0) return;
    const std::int32_t number = node.number;
    if (node.found_as.empty() && node.copy_valid) node.found_as = node.saved;
    auto found_as = std::move(node.found_as);
    set_no_current(node);
    node.found_as = std::move(found_as);
    node.passed = number;
}

// --- reading

static int place_for(io_mode mode) {
    if (mode & mode_first) return ISFIRST;
    if (mode & mode_last) return ISLAST;
    if (mode & (mode_previous | mode_after)) return ISGREAT;
    return mode & mode_current ? ISEQUAL : ISGTEQ;
}

static int cisam_start(cisam_node& node, const io_call& call) {
    const is_key_desc* key = io_key(call);
    if (!key) return io_fail(ISERR_KEY);
    const int result = isstart(call.handle, key, 0, call.record, place_for(call.mode));
    node.key = call.key;
    set_no_current(node);
    return result;
}

// The kit seeks by the key by which the file stands. Where a record was gone, that is still the one before.
static void choose_key(cisam_node& node, const io_call& call) {
    if (node.key == call.key || !io_key(call)) return;
    isstart(call.handle, io_key(call), 0, call.record, ISFIRST);
    node.key = call.key;
}

static int read_place(io_mode mode) {
    if (mode & mode_next) return ISNEXT;
    if (mode & mode_previous) return ISPREV;
    if (mode & mode_first) return ISFIRST;
    if (mode & mode_last) return ISLAST;
    if (mode & mode_after) return ISGREAT;
    if (mode & mode_before) return ISPREV;
    return mode & mode_current ? ISCURR : ISEQUAL;
}

// Reading on has come to a record that somebody else has locked.
static void note_refusal(cisam_node& node, int step, std::int32_t number) {
    node.refused = true;
    node.step = step;
    node.awaited = number;
    node.held.insert(node.held.end(), islockrecords.begin(), islockrecords.end());
}

// The locked record becomes the current one all the same, so that a program that doesn't wait can pass it.
// False when there is none, perhaps not any more: also a process that was stopped in the middle of a change
// makes it look locked.
static bool stand_on_locked(cisam_node& node, const io_call& call, int place) {
    if (place == ISEQUAL || place == ISGREAT) std::memcpy(tmprec.data(), call.record, node.saved.size());
    if (isread(call.handle, tmprec.data(), place) != 0) return false;
    set_no_current(node);
    node.found_as.assign(tmprec.data(), tmprec.data() + node.saved.size());
    node.passed = isrecnum;
    if (place == ISNEXT || place == ISPREV) note_refusal(node, place, isrecnum);
    return true;
}

static bool has_same_place(const cisam_node& node, const io_call& call, const std::uint8_t* record) {
    return node.copy_valid && has_same_key(node, call.keys.front(), record) &&
           has_same_key(node, *io_key(call), record);
}

// Whether the lock that the program waits for is free. Then the file stands where it stood before it came to
// that record, which may have gone or got another key.
static bool return_from_wait(cisam_node& node, const io_call& call) {
    if (isheld(call.handle, node.awaited) != 0) return false;
    isreturn(call.handle);
    set_no_current(node);
    return true;
}

// See mode_reached.
static int lock_reached(cisam_node& node, const io_call& call) {
    if (node.refused) return return_from_wait(node, call) ? io_fail(ISERR_NOT_FOUND) : -1;
    const bool locked = isread(call.handle, tmprec.data(), ISCURR + ISLOCK + ISWAIT) == 0;
    if (locked && has_same_place(node, call, tmprec.data())) {
        std::memcpy(call.record, tmprec.data(), node.saved.size());
        set_current(node, call.record, true);
        return 0;
    }
    if (iserrno == ISERR_LOCKED) note_refusal(node, node.step, node.number);
    if (!locked && iserrno != ISERR_NOT_FOUND) return -1;
    node.held.push_back(node.number);
    if (locked && !node.changed && !(call.mode & mode_in_trans)) isrelease(call.handle, false);
    isreturn(call.handle);
    set_no_current(node);
    return io_fail(ISERR_NOT_FOUND);
}

// The next record that somebody else had locked while the program waited, and that lies behind it now.
static int find_passed(cisam_node& node, const io_call& call) {
    const int direction = call.mode & mode_next ? ISNEXT : ISPREV;
    while (!node.held.empty()) {
        isrecnum = node.held.back();
        node.held.pop_back();
        if (ispassed(call.handle, isrecnum, direction)) return 0;
    }
    return io_fail(ISERR_NOT_FOUND);
}

static int cisam_read(cisam_node& node, const io_call& call) {
    int place = read_place(call.mode);
    const bool with_lock = (call.mode & mode_lock) != 0;
    if (place == ISCURR && with_lock) {
        if ((call.mode & mode_reached) && io_key(call)) return lock_reached(node, call);
        if (node.refused) {  // the same step once more
            const int step = node.step;
            if (!return_from_wait(node, call)) return -1;
            place = step;
        }
    } else if (place == ISNEXT || place == ISPREV) {
        node.held.clear();
    } else if (place != ISCURR) {
        choose_key(node, call);
    }
    // Reading the current record once more doesn't change how the file has come to it.
    const int step = place == ISCURR ? node.step : place == ISNEXT || place == ISPREV ? place : 0;
    const int lock = !with_lock ? 0 : place == ISNEXT || place == ISPREV ? ISLOCK + ISWAIT : ISLOCK;
    if (isread(call.handle, call.record, place + lock) == 0) {
        if (place == ISCURR)
            keep_found(node, call, call.record);
        else
            node.found_as.clear();
        set_current(node, call.record, with_lock);
        node.step = step;
        return 0;
    }
    if (iserrno == ISERR_LOCKED && place == ISCURR) return -1;  // the program knows what it knew
    if (iserrno == ISERR_LOCKED && stand_on_locked(node, call, place)) return io_fail(ISERR_LOCKED);
    const int error = iserrno;
    const is_key_desc* key = io_key(call);
    if (key && (place == ISEQUAL || place == ISGREAT))  // the next read goes on from there
        isstart(call.handle, key, 0, call.record, ISGTEQ);
    if (place == ISCURR && error == ISERR_NOT_FOUND)
        pass_current(node);  // somebody has deleted it
    else
        set_no_current(node);
    return io_fail(error);
}

static int cisam_saved_copy(const cisam_node& node, const io_call& call) {
    const bool as_found = (call.mode & mode_reached) && !node.found_as.empty();
    if (!node.copy_valid && !as_found) return io_fail(ISERR_NO_CURRENT);
    isrecnum = node.number >= 0 ? node.number : node.passed;
    std::memcpy(call.record, (as_found ? node.found_as : node.saved).data(), node.saved.size());
    return 0;
}

// Keeps lock and copy when the record is the one that was current already.
static void set_moved(cisam_node& node, const std::uint8_t* record) {
    if (node.number == isrecnum) {
        if (node.lock != unlocked) std::memcpy(node.saved.data(), record, node.saved.size());
        return;
    }
    set_no_current(node);
    node.number = isrecnum;
}

static int cisam_get_rowid(cisam_node& node, const io_call& call) {
    if (call.mode & mode_reached) return find_passed(node, call);
    if (isread(call.handle, call.record, ISCURR) != 0) return -1;
    keep_found(node, call, call.record);
    set_moved(node, call.record);
    return 0;
}

static int cisam_read_rowid(cisam_node& node, const io_call& call) {
    const is_key_desc* key = io_key(call);
    if (!key) return io_fail(ISERR_KEY);
    if (isposition(call.handle, key, isrecnum, call.record) != 0) return -1;
    node.key = call.key;
    set_moved(node, call.record);
    node.found_as.clear();
    if (!node.copy_valid || !has_same_key(node, *key, call.record))
        node.found_as.assign(call.record, call.record + node.saved.size());
    return 0;
}

// --- changes

static const_bytes whole(const cisam_node& node, const std::uint8_t* record) {
    return {record, node.saved.size()};
}

// What a change may find: the transaction that its object belongs to may have been rolled back by a
// failure, and then it must not be made.
static int check_change(const cisam_node& node, const io_call& call, bool needs_lock) {
    if (!(call.mode & mode_in_trans)) return 0;
    if (!tr_is_open()) return io_fail(tr_no_transaction);
    if (needs_lock && node.lock == unlocked) return io_fail(err_not_locked);
    return 0;
}

// A locked record must still be the one that the program knows: it may have changed it through another
// object.
static void expect_known(const cisam_node& node, int handle) {
    if (node.lock != unlocked && node.copy_valid) isexpect(handle, node.saved.data());
}

// Notes what a change has led to. One that the log has refused has ended its transaction.
static int note_change(cisam_node& node, bool in_trans, int result) {
    if (result != 0 && iserrno == ESTALE) iserrno = err_changed_by_another;
    node.changed |= in_trans && result == 0;
    if (result != 0 && (iserrno == tr_cannot_write || iserrno == tr_record_too_long)) pass_current(node);
    return result;
}

static int cisam_write(cisam_node& node, const io_call& call) {
    const bool in_trans = (call.mode & mode_in_trans) != 0;
    if (check_change(node, call, false) != 0) return -1;
    const auto change = [&](is_witness* witness) {
        const int lock = in_trans && (call.mode & mode_lock) ? ISLOCK : 0;
        return iswrcurr(call.handle, call.record, lock + (in_trans ? ISROOM : 0), witness);
    };
    if (note_change(node, in_trans,
                    tr_insert(call.handle, whole(node, call.record), in_trans, std::cref(change))) != 0)
        return -1;
    set_current(node, call.record, false);
    node.found_as.clear();
    return 0;
}

// The record with the listed fields of the caller's. It is locked, so the saved copy is what the file has.
static const std::uint8_t* merge_fields(const cisam_node& node, const io_call& call) {
    static std::array<std::uint8_t, io_max_record> merged;
    if (node.copy_valid)
        std::memcpy(merged.data(), node.saved.data(), node.saved.size());
    else if (isread(call.handle, merged.data(), ISCURR) != 0)
        return nullptr;
    io_merge(merged.data(), call.record, call.fields);
    return merged.data();
}

static int cisam_rewrite(cisam_node& node, const io_call& call) {
    const bool in_trans = (call.mode & mode_in_trans) != 0;
    if (check_change(node, call, true) != 0) return -1;
    if (!call.fields.empty() && node.lock == unlocked) return io_fail(err_not_locked);
    const std::uint8_t* record = call.fields.empty() ? call.record : merge_fields(node, call);
    if (!record) return -1;
    // The record held: reading on goes on from where it stood, whatever its key is now.
    const bool held = (call.mode & mode_current) && node.number >= 0;
    const auto change = [&](is_witness* witness) {
        expect_known(node, call.handle);
        const int options = in_trans ? ISLOCK + ISROOM : 0;
        return held ? isrewrec(call.handle, node.number, record, options, witness)
                    : isrewcurr(call.handle, record, options, witness);
    };
    if (note_change(node, in_trans,
                    tr_update(call.handle, whole(node, record), in_trans, std::cref(change))) != 0)
        return -1;
    if (!held)
        node.found_as.clear();
    else if (node.found_as.empty() && node.copy_valid)  // whichever of its keys has changed
        node.found_as = node.saved;
    set_current(node, record, node.lock != unlocked);
    return 0;
}

static int cisam_delete(cisam_node& node, const io_call& call) {
    const bool in_trans = (call.mode & mode_in_trans) != 0;
    if (check_change(node, call, true) != 0) return -1;
    const auto change = [&](is_witness* witness) {
        expect_known(node, call.handle);
        return isdelcurr(call.handle, in_trans ? ISLOCK + ISROOM : 0, witness);
    };
    if (note_change(node, in_trans, tr_delete(call.handle, node.saved.size(), in_trans, std::cref(change))) !=
        0)
        return -1;
    pass_current(node);
    return 0;
}

// --- the whole set of files

// After a rollback the records that the transaction changed are not what they were; a failed commit is one.
static int end_transaction(int result, bool undone = false) {
    const scoped_value<int> kept_iserrno(iserrno);
    for (std::size_t handle = 0; handle < cisam_nodes.size(); ++handle) {
        cisam_node& node = cisam_nodes[handle];
        if (node.changed && (undone || result != 0)) pass_current(node);
        node.changed = node.made = false;
        if (node.left) cisam_close_for_good(static_cast<int>(handle));
    }
    return result;
}

static int close_all_files() {
    tr_abort();
    for (std::size_t handle = 0; handle < cisam_nodes.size(); ++handle)
        if (!cisam_nodes[handle].saved.empty()) cisam_close_for_good(static_cast<int>(handle));
    cisam_nodes.clear();
    return iscleanup();
}

static int cisam_release(const io_call& call) {
    cisam_node* node = cisam_find_node(call.handle);
    if (node && node->lock == locked) node->lock = unlocked;
    // An object that has come back to a file of the transaction joins it again with its next change only.
    if (node && node->changed && !(call.mode & mode_in_trans)) return iserrno = 0;
    return isrelease(call.handle, !node || !node->changed);
}

static int cisam_info(const io_call& call) {
    if (!call.answer) return io_fail(ISERR_ARGUMENT);
    if (call.key < 0)
        return file_info(
            {.op = call.op, .handle = isfiles(call.handle)[0], .key = call.key, .answer = call.answer}, 0);
    return call.key == 0 ? isindexinfo(call.handle, &call.answer->file)
                         : isindexinfo(call.handle, &call.answer->key, call.key);
}

static int cisam_temp_name(const io_call& call) {
    return get_tmp_name(call.answer->text, 'I') == 0 ? 0 : io_fail(errno);
}

static int record_operation(cisam_node& node, const io_call& call) {
    switch (call.op) {
        case io_op::position: return cisam_start(node, call);
        case io_op::read: return cisam_read(node, call);
        case io_op::write: return cisam_write(node, call);
        case io_op::rewrite: return cisam_rewrite(node, call);
        case io_op::remove: return cisam_delete(node, call);
        case io_op::get_rowid: return cisam_get_rowid(node, call);
        case io_op::read_rowid:
        case io_op::set_rowid: return cisam_read_rowid(node, call);
        default: return cisam_saved_copy(node, call);
    }
}

// The program knows only the first part of the records: the rest goes through a buffer and stays as it is.
static int short_record_operation(cisam_node& node, const io_call& call) {
    std::array<std::uint8_t, io_max_record> record{};
    const io_range known{0, static_cast<std::uint16_t>(node.length)};
    std::memcpy(record.data(), call.record, node.length);
    io_call inner = call;
    inner.record = record.data();
    if (call.op == io_op::rewrite && call.fields.empty()) inner.fields = {&known, 1};
    const int result = record_operation(node, inner);
    if (result == 0) std::memcpy(call.record, record.data(), node.length);
    return result;
}

// The operations on a record of an open file.
static int cisam_record(const io_call& call) {
    cisam_node* node = cisam_find_node(call.handle);
    if (!node) return io_fail(ISERR_NOT_OPEN);
    if (!call.record) return io_refuse();
    const bool is_short = node->length < static_cast<int>(node->saved.size());
    return is_short ? short_record_operation(*node, call) : record_operation(*node, call);
}

static int cisam_local(const io_call& call) {
    switch (call.op) {
        case io_op::open: return call.mode & mode_create ? cisam_build(call) : cisam_open(call);
        case io_op::close: return cisam_close(call);
        case io_op::position:
        case io_op::read:
        case io_op::write:
        case io_op::rewrite:
        case io_op::remove:
        case io_op::get_rowid:
        case io_op::read_rowid:
        case io_op::set_rowid:
        case io_op::saved_copy: return cisam_record(call);
        case io_op::release: return cisam_release(call);
        case io_op::erase: return cisam_erase(call);
        case io_op::info: return cisam_info(call);
        case io_op::close_all: return close_all_files();
        case io_op::begin: return tr_begin();
        case io_op::commit: return end_transaction(tr_commit());
        case io_op::roll_back: return end_transaction(tr_rollback(), true);
        case io_op::exists: return cisam_exists(call);
        case io_op::temp_name: return cisam_temp_name(call);
        default: return io_refuse();
    }
}

int io_cisam(const io_call& call) {
    if (io_is_remote(call)) {
        const int result = io_net('I', call);
        if (call.op != io_op::close_all) return result;
    }
    return keyed_file_call(call, cisam_local);
}
