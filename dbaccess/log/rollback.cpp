// Undoes a transaction of this process: walks its chain of log records from the newest back to the first
// and reverses each change of the indexed files that are still open.
//
// 1. The walk goes on whatever one step answers: every change that can be undone is undone.
// 2. A record that was deleted comes back under another number, perhaps; older log records name the old one
//    and are led to the new one. The log tells it to those who follow it and will meet the new number.
// 3. The log tells of the rollback when it is complete. Where it does not, because the process died or a
//    step failed, the transaction is undone from the log once more.
// 4. Changes of a handle that was closed inside the transaction stay: the number may mean another file by
//    now. Only removed files are closed there, see cisam_close, and where descriptors run out, see
//    cisam_spare_one.
// 5. It needs no room on the disk but what the transaction has kept for it (ISROOM).
// 6. Others may write a permanent log, but not all the files that this process has open. So it remembers a
//    mark of each record, and a record that has changed since is a bad one.
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <optional>
#include <set>
#include <utility>

#include "dbaccess/dbaccess.h"
#include "dbaccess/log/log_writer.h"
#include "dbaccess/log/shared_log.h"
#include "lib/scoped_value.h"
#include "lib/site/session_table.h"

using clock_type = std::chrono::steady_clock;

constexpr std::chrono::minutes longest_wait{1};
constexpr int locked_pause = 100'000;  // microseconds

bool tr_half_undone = false;

namespace {

struct tr_change {
    tr_rec_type type;
    int handle;
    std::int32_t number;
    const_bytes before;  // the record before an update or delete
};

}  // namespace

// What it frees stays locked, too: others may use it when the log says that all is undone.
static int reverse(const tr_change& change, int options) {
    switch (change.type) {
        case tr_rec_type::insert: return isdelrec(change.handle, change.number, options);
        case tr_rec_type::remove:
            return change.before.empty()
                       ? 0
                       : iswrrec(change.handle, change.number, change.before.data(), options);
        case tr_rec_type::update:
            return change.before.empty()
                       ? 0
                       : isrewrec(change.handle, change.number, change.before.data(), options);
        default: return io_fail(tr_bad_record);
    }
}

namespace {

// What a walk through the chain has met so far.
struct walk {
    std::set<int> closed;    // handles
    std::set<int> lockless;  // handles whose files have no room for more locks: asking again would take long
    int error = 0;           // of the last step that failed
    bool has_freed = false;  // descriptors, for this change
    std::optional<clock_type::time_point> deadline;     // of the wait for another's lock
    std::size_t marks_left = _trans_def->marks.size();  // closing a file in between adds to them

    // Who has waited in vain for one change does not wait for the others.
    bool may_wait() {
        const auto now = clock_type::now();
        if (!deadline) deadline = now + longest_wait;
        return now < *deadline;
    }
    void has_waited() {
        if (deadline && clock_type::now() < *deadline) deadline.reset();
    }
};

}  // namespace

// What a while or another file's descriptor can mend. Otherwise the error stays, whatever is tried for it.
static bool can_try_again(walk& state) {
    const scoped_value<int> kept_iserrno(iserrno);
    if (iserrno == ISERR_LOCKED || iserrno == ISERR_KEY_LOCKED)
        return state.may_wait() && (usleep(locked_pause) == 0 || errno == EINTR);
    if (iserrno != EMFILE && iserrno != ENFILE) return false;
    // Undoing opens again what the first of these closes: that helps only once.
    return (vclose() > 0 && !std::exchange(state.has_freed, true)) || close_one(0, true);
}

// Reverses one change and returns the number that the record has then (0: none), or -1.
static std::int32_t undo(const tr_change& change, walk& state) {
    state.has_freed = false;
    while (reverse(change, state.lockless.contains(change.handle) ? ISUNDO : ISUNDO + ISLOCK) != 0)
        if (iserrno == ISERR_NO_SPACE ? !state.lockless.insert(change.handle).second : !can_try_again(state))
            return -1;
    state.has_waited();
    return change.type == tr_rec_type::insert   ? 0
           : change.type == tr_rec_type::remove ? isrecnum
                                                : change.number;
}

static std::vector<tr_moved_record>::iterator find_moved(int handle, std::int32_t logged) {
    auto& moved = _trans_def->moved;
    return std::find_if(moved.begin(), moved.end(),
                        [&](const auto& entry) { return entry.handle == handle && entry.logged == logged; });
}

static std::int32_t tr_find_recno(int handle, std::int32_t logged) {
    const auto entry = find_moved(handle, logged);
    return entry == _trans_def->moved.end() ? logged : entry->current;
}

static void tr_add_recno(int handle, std::int32_t logged, std::int32_t current) {
    const auto entry = find_moved(handle, logged);
    if (entry != _trans_def->moved.end())
        entry->current = current;
    else if (logged != current)
        _trans_def->moved.push_back({handle, logged, current});
}

using record_room = std::array<std::uint8_t, tr_max_record>;

static bool is_as_written(const_bytes record, walk& state) {
    return _trans_def->temporary ||
           (state.marks_left > 0 && _trans_def->marks[--state.marks_left] == tr_mark_of(record));
}

// Reads the record that the log definition points at; it must be this process's own and of the length noted.
static bool read_last(record_room& record, walk& state) {
    const int length = _trans_def->last_length;
    iserrno = tr_bad_record;
    if (length < tr_rec_head::size || length > tr_max_record) return false;
    const byte_span bytes = byte_span(record).first(static_cast<std::size_t>(length));
    int error;
    do
        error = _trans_def->temporary ? read_exactly(_trans_def->fd, _trans_def->last_offset, bytes)
                                      : _trans_def->shared->read(_trans_def->last_offset, bytes);
    while (error == EBUSY && state.may_wait());
    iserrno = error == 0 || error == EILSEQ ? tr_bad_record : error;
    return error == 0 && get(record.data(), tr_rec_head::length) == length &&
           tr_get_pid(record.data()) == tr_own_pid() && is_as_written(bytes, state);
}

// What an IN, DE or UP record says about its change; its length must hold what it promises.
static bool read_change(const record_room& record, tr_change& change) {
    const int length = get(record.data(), tr_rec_head::length);
    change.type = static_cast<tr_rec_type>(get(record.data(), tr_rec_head::type));
    if (length < tr_image_record::image) return false;
    change.handle = get(record.data(), tr_image_record::handle);
    change.number = static_cast<std::int32_t>(get(record.data(), tr_image_record::number));
    if (change.type == tr_rec_type::remove)
        change.before = {record.data() + tr_image_record::image, record.data() + length};
    if (change.type != tr_rec_type::update) return true;
    const int image =
        length < tr_update_record::image ? length : get(record.data(), tr_update_record::image_length);
    change.before = {record.data() + tr_update_record::image, static_cast<std::size_t>(image)};
    return tr_update_record::image + image <= length;
}

static int undo_record(const tr_change& change, walk& state) {
    const std::int32_t number = tr_find_recno(change.handle, change.number);
    const std::int32_t after = undo({change.type, change.handle, number, change.before}, state);
    if (after < 0) return iserrno;
    if (change.type == tr_rec_type::remove) tr_add_recno(change.handle, change.number, after);
    if (change.type == tr_rec_type::insert)
        std::erase_if(_trans_def->moved, [&](const auto& entry) {
            return entry.handle == change.handle && entry.logged == change.number;
        });
    return 0;
}

namespace {

enum class step { go_on, finished, bad };

}  // namespace

// Acts on one record of the chain.
static step undo_step(const record_room& record, walk& state) {
    switch (tr_rules_of(static_cast<tr_rec_type>(get(record.data(), tr_rec_head::type))).chain) {
        case tr_chain::never: return step::bad;
        case tr_chain::passed: return step::go_on;
        case tr_chain::closes:
            state.closed.insert(get(record.data(), tr_file_record::handle));
            return step::go_on;
        case tr_chain::undone: {
            tr_change change{};
            if (!read_change(record, change)) return step::bad;
            if (state.closed.contains(change.handle)) return step::go_on;
            if (const int failed = undo_record(change, state); failed != 0) state.error = failed;
            return step::go_on;
        }
        case tr_chain::ends:
            const bool first =
                tr_prev_offset(record.data()) == 0 && get(record.data(), tr_rec_head::previous_length) == 0;
            return first ? step::finished : step::bad;
    }
    return step::bad;
}

// The walk itself: 0, or the last error of a step. A bad record ends it where it is.
static int walk_back() {
    walk state;
    record_room record;
    while (_trans_def->last_length != 0) {
        if (!read_last(record, state)) return iserrno;
        const step what = undo_step(record, state);
        if (what == step::bad) return tr_bad_record;
        _trans_def->last_offset = tr_prev_offset(record.data());
        _trans_def->last_length = static_cast<std::int16_t>(get(record.data(), tr_rec_head::previous_length));
        if (what == step::finished) break;
    }
    return state.error == 0 && _trans_def->has_spared ? EMFILE : state.error;
}

// One record's new number is often another's old one, so all of them go to a negative number first, which no
// record has.
std::vector<tr_records> tr_roll_back_records(std::uint64_t offset, int length,
                                             std::span<const tr_moved_record> moved,
                                             const std::function<void(std::uint8_t* head)>& sign) {
    std::vector<tr_records> batches(1);
    std::uint8_t* const head = batches.back().add(tr_rec_type::roll_back, tr_rec_head::size);
    tr_put_offset(head, offset);
    put(head, tr_rec_head::previous_length, length);
    if (sign) sign(head);
    for (const bool first : {true, false})
        for (const auto& [handle, logged, current] : moved) {
            if (batches.back().bytes.size() + tr_map_record::size > log_slot_size / 2) batches.emplace_back();
            tr_records& batch = batches.back();
            batch.add_map(handle, first ? logged : -logged, first ? -logged : current);
            if (sign) sign(&batch.bytes[batch.last]);
        }
    return batches;
}

static int log_rollback(std::uint64_t offset, std::int16_t length) {
    auto moved = std::exchange(_trans_def->moved, {});
    std::erase_if(moved, [](const auto& record) { return record.logged == record.current; });
    for (tr_records& batch : tr_roll_back_records(offset, length, moved))
        if (wr_tr_head(batch, tr_writing::end) != 0) return -1;
    return 0;
}

// The session gives up its own place in the table when it ends. Until then others may build on what the next
// recovery would undo, so that one must look here.
static void lead_recovery_here() {
    const std::string& settings = _trans_def->namer.path;
    if (!settings.empty()) also_keep_for_recovery(settings.substr(0, settings.rfind('/')));
}

int tr_rollback() {
    if (!tr_is_open() || _trans_def->fd < 0) return io_fail(tr_no_transaction);
    _trans_def->rolling_back = true;
    _trans_def->moved.clear();
    const std::uint64_t offset = _trans_def->last_offset;
    const std::int16_t length = _trans_def->last_length;
    int error = walk_back();
    tr_half_undone = error != 0;
    _trans_def->last_length = 0;
    if (_trans_def->temporary)
        tr_end_temporary();
    else if (error == 0 && log_rollback(offset, length) != 0)
        error = iserrno;
    _trans_def->moved.clear();
    _trans_def->rolling_back = false;
    if (error == 0) return 0;
    lead_recovery_here();
    return io_fail(error);
}
