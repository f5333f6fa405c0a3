// Transactions over the local indexed files and every connected server, and the record locks that they keep.
#include <cerrno>
#include <utility>

#include "dbaccess/log/trans_log.h"
#include "dbaccess/record_layer.h"
#include "dbaccess/remote/server_link.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/site/settings.h"

std::int16_t trans_flag = 0;
static bool releases_locks = false;  // also those of the transaction's objects

// The files that the beginning has listed take part, or all the others do.
static std::vector<std::string> listed_files;
static bool all_but_listed = false;

// A beginning inside a transaction has rolled that back, and the program went on: its next commit stores
// nothing.
static bool was_refused = false;

namespace {

// Where the transaction has parts that can be rolled back: a bit for the slot of each server, and whether
// here.
struct member_places {
    unsigned servers = 0;
    bool here = false;
};

}  // namespace

static member_places left_parts;  // see note_left_part

bool in_a_trans() {
    return trans_flag != 0 || tr_is_open();
}

// --- record locks

bool may_release(const object_info& object) {
    return releases_locks || !(object.o_flags & ob_in_trans);
}

void release_previous_lock(object_info& object) {
    if ((object.lock_state & (lock_record | lock_application)) == 0 || !may_release(object)) return;
    if (object.lock_state & lock_record) object_io(object, io_op::release, 0, nullptr);
    object.lock_state &= ~(lock_record | lock_application);
}

int unlock(object_info& object) {
    if (object.o_fd < 0 || !may_release(object)) return 0;
    object_io(object, io_op::release, 0, nullptr);
    object.lock_state &= ~(lock_record | lock_application);
    return 0;
}

void unlockall_prg(db_program& program) {
    for (auto& object : program.objects)
        if (object.lock_state & (lock_record | lock_application)) unlock(object);
}

void unlockall() {
    for (db_program* program : db_programs) unlockall_prg(*program);
}

// --- transactions

// Every object of every program: a component library's objects can take part too.
template <typename Use>
static void each_object(Use use) {
    for (db_program* program : db_programs)
        for (auto& object : program->objects) use(object);
}

static void take_members(const trans_objects& which) {
    listed_files.clear();
    all_but_listed = which.all_but;
    for (const object_info* object : which.objects) listed_files.push_back(file_identity(*object));
    if (which.all_but && db_current)
        for (auto& object : db_current->objects) join_transaction(object);
    if (which.listed && !which.all_but)
        for (object_info* object : which.objects) object->o_flags |= ob_in_trans;
}

void join_transaction(object_info& object) {
    if (trans_flag == 0 || (object.o_flags & (ob_in_trans | ob_left_out))) return;
    const auto is_listed = [&] {
        return std::ranges::find(listed_files, file_identity(object)) != listed_files.end();
    };
    const bool takes_part = trans_flag == 1 || is_listed() != all_but_listed;
    object.o_flags |= takes_part ? ob_in_trans : ob_left_out;
}

bool only_listed_take_part() {
    return trans_flag < 0 && !all_but_listed;
}

static int transaction_here(io_op op) {
    return io_cisam({.op = op, .mode = mode_local});
}

int begin_trans(const trans_objects& which, bool release_locks) {
    if (!_rollback_allowed) return 0;
    if (in_a_trans()) {
        rollback_trans();
        was_refused = true;
        return io_fail(tr_in_progress);
    }
    was_refused = false;
    unlockall();
    trans_flag = which.listed || which.all_but ? -1 : 1;
    releases_locks = release_locks;
    int result = transaction_here(io_op::begin);
    if (result == 0) {
        result = io_net_begin();
        if (result != 0) {
            const scoped_value<int> kept_iserrno(iserrno);
            transaction_here(io_op::roll_back);
        }
    }
    if (result != 0) {
        trans_flag = 0;
        releases_locks = false;
        return result;
    }
    left_parts = {};
    take_members(which);
    return 0;
}

// Members leave the transaction, and what it kept locked is free again.
static void leave_transaction(bool undone) {
    releases_locks = false;
    settle_deletions(undone);
    each_object([&](object_info& object) {
        const bool member = (object.o_flags & ob_in_trans) != 0;
        object.o_flags &= ~(ob_in_trans | ob_left_out);
        if (member || (object.lock_state & (lock_record | lock_application)))
            despite_loss([&] { unlock(object); });
        if (member && undone) {
            object.o_flags |= ob_no_record;
            const bool is_away = object.away_on != 0 && object.state != 'M';  // which has its own handle back
            if (object.o_fd < 0 || is_away || object.place != object_info::at_record)
                pass_saved_record(object);
            else
                object.rowid = {};
            ++object.roll_backs;
        }
    });
}

static void add_place(member_places& places, const object_info& object) {
    if (is_local(object))
        places.here = true;
    else
        places.servers |= 1u << net_slot_of(obj_io_mode(object));
}

void note_left_part(const object_info& object) {
    add_place(left_parts, object);
}

static member_places places_of_members() {
    member_places places = left_parts;
    each_object([&](const object_info& object) {
        if ((object.o_flags & ob_in_trans) && object.state == 'I') add_place(places, object);
    });
    return places;
}

void leave_lost_files() {
    if (!renew_connections()) return;
    const scoped_value<int> kept_iserrno(iserrno);
    each_object([](object_info& object) {
        const io_mode mode = obj_io_mode(object);
        if (!is_local(object) && (is_lost_file(mode, object.o_fd) || is_lost_file(mode, object.lookup_fd)))
            close_file(object, false);
    });
}

// Every part of it, whatever becomes of the others.
static int undo_everywhere() {
    const int result = transaction_here(io_op::roll_back);
    const int error = iserrno;
    const int servers = io_net_rollback();
    const int server_error = iserrno;
    // A server that has rolled back already has no transaction left; one that was lost rolls back by itself.
    const bool step_failed = server_error == EIO || server_error == EMFILE ||
                             (server_error >= ISERR_DUPLICATE && server_error != tr_no_transaction);
    if (servers != 0 && step_failed) tr_half_undone = true;
    iserrno = result == 0 && servers != 0 ? server_error : error;
    return result != 0 ? result : servers;
}

int commit_trans() {
    if (!in_a_trans()) return std::exchange(was_refused, false) ? io_fail(tr_no_transaction) : 0;
    trans_flag = 0;
    if (!_rollback_allowed) return 0;
    const member_places places = places_of_members();
    net_commit commit{.error = tr_no_transaction};  // a failure here has ended it already
    if (tr_is_open()) commit = io_net_commit(places.servers, places.here);
    const bool goes_on = commit.error == 0 || commit.any;
    if (!goes_on)
        undo_everywhere();
    else if (transaction_here(io_op::commit) != 0) {
        commit.error = iserrno;
        if (commit.any && places.here)
            commit.doubtful += commit.doubtful.empty() ? "this machine" : ", this machine";
    }
    leave_transaction(commit.error != 0);
    leave_lost_files();
    if (!commit.doubtful.empty())
        ioerror(std::string("COMMIT TRANS (") + (goes_on ? "committed" : "rolled back") +
                    ", except perhaps on " + commit.doubtful + ')',
                nullptr, commit.error);
    iserrno = commit.error;
    return commit.error == 0 ? 0 : -1;
}

int rollback_trans() {
    if (!_rollback_allowed) return io_fail(tr_no_transaction);
    was_refused = false;
    if (!in_a_trans()) return 0;
    trans_flag = 0;
    const int result = undo_everywhere();
    const scoped_value<int> kept_iserrno(iserrno);
    leave_transaction(true);
    return result;
}
