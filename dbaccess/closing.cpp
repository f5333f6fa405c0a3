// Closes the files of objects: one, those of a program, all at the end of a run, and the one used longest
// ago when the process has run out of descriptors.
#include <cerrno>
#include <utility>

#include "dbaccess/drivers/memory_files.h"
#include "dbaccess/log/trans_log.h"
#include "dbaccess/record_layer.h"
#include "dbaccess/remote/server_link.h"
#include "dbaccess/running_loops.h"
#include "lib/program_hooks.h"
#include "lib/site/settings.h"

static int close_handle(object_info& object, int handle, io_mode mode) {
    return file_type_driver(object)(
        {.op = io_op::close, .mode = mode, .handle = handle, .object = &object.layout});
}

// It has changed nothing that a transaction may take back.
bool close_lookup(object_info& object) {
    if (object.lookup_fd < 0) return false;
    // The descriptor is forgotten before the driver is called, so a second call finds nothing left
    // to close.
    close_handle(object, std::exchange(object.lookup_fd, -1), obj_io_mode(object) & ~mode_in_trans);
    return true;
}

// An indexed file inside a transaction only loses its lookup descriptor. The main one stays open,
// and the answer is still 0. Whoever must really close such a file calls `leave_file`, as
// `close_all_prg` does.
int close_file(object_info& object, bool keep_position) {
    if (!(object.o_flags & ob_in_trans) || object.state != 'I') return leave_file(object, keep_position);
    close_lookup(object);
    return 0;
}

void start_anew(object_info& object) {
    lose_loops(object);
    object.rowid = {};
    forget_place(object);
    object.way = {};
    object.away_on = 0;
    object.selection = 0;
    object.o_flags &= ~ob_was_insert;
}

// The order counts: the position is saved and the part in a transaction is noted while the file is
// open, and `o_fd` is forgotten last, as the log needs it too.
int leave_file(object_info& object, bool keep_position) {
    close_lookup(object);
    if (!keep_position) start_anew(object);
    int result = 0;
    if (object.o_fd >= 0) {
        if (keep_position) {
            leave_loop(object);
            save_place(object);
            give_up_kept_places(object);
        }
        if (rowid_is_null(object.rowid)) object.o_flags |= ob_no_record;
        if ((object.o_flags & ob_in_trans) && object.state == 'I') note_left_part(object);
        result = close_handle(object, object.o_fd, obj_io_mode(object));
        // A negative result without an error number is no failure.
        if (result < 0 && iserrno == 0) result = 0;
        // The log gets a close only for an open that it has seen, and only if the close went well.
        // The flag goes first, so that it can't be logged twice.
        if (result >= 0 && (object.o_flags & ob_open_logged)) {
            object.o_flags &= ~ob_open_logged;
            if (object.state != 'M') tr_fclose(object.o_fd, object.state);
        }
        // Also after a failed close, so that no later call tries this handle again.
        object.o_fd = -1;
        object.lock_state = 0;
    }
    object.quick_links_key.clear();
    return result;
}

static void close_at_end(object_info& object) {
    despite_loss([&] { leave_file(object, false); });
    // If the server was lost midway, `leave_file` never came to clear `o_fd`. An object that still
    // has one is closed a second time.
    if (object.o_fd >= 0) leave_file(object, false);  // now without its server
}

// Returns the server bits of the objects it went through, by which `close_all` knows whether
// servers must be told. At the end of a run positions, keys and temporary files go; otherwise a
// file can be read on from its place.
io_mode close_all_prg(db_program& program, bool end_of_run) {
    // Goes through a copy, because a file's `close` may take it off the list.
    for (spare_file* file : std::vector(program.spare_files)) file->close();
    io_mode servers = 0;
    if (!end_of_run) mem_rest_all();
    for (auto& object : program.objects) {
        // Objects in memory stay open between runs; only the lock and the key of the quick links
        // are dropped.
        if (object.state == 'M' && !end_of_run) {
            object.lock_state = 0;
            object.quick_links_key.clear();
            continue;
        }
        object.stamp = 0;
        const bool is_open = object.o_fd >= 0 || object.lookup_fd >= 0;
        if (is_open && end_of_run) close_at_end(object);
        if (is_open && !end_of_run) leave_file(object, true);
        // Cleared after the closing, since `leave_file` still looks at this flag.
        if (end_of_run) object.o_flags &= ~ob_in_trans;
        servers |= object.o_flags & ob_server;
    }
    if (!end_of_run) return servers;
    // A second round, so that temporary files are removed only when all objects of the program are
    // closed.
    for (auto& object : program.objects) {
        if (object.o_flags & ob_temporary) despite_loss([&] { remove_file(object); });
        object.keys.clear();
    }
    return servers;
}

static io_mode close_all_programs(bool end_of_run) {
    // Each program must be the current one while its files are closed; the former one is put back
    // afterwards.
    db_program* const before = db_current;
    io_mode servers = 0;
    for (db_program* program : db_programs) {
        db_current = program;
        servers |= close_all_prg(*program, end_of_run);
    }
    db_current = before;
    return servers;
}

void close_all(bool end_of_run) {
    if (db_programs.empty()) return;
    if (trans_flag != 0) {
        rollback_trans();
        // Must be 0 before the call below, which would otherwise come back into this branch
        // without end.
        trans_flag = 0;
        if (_rollback_allowed) {
            // Everything is closed before the error is raised, because `miscerror` may not come
            // back. Where a rollback is not allowed, the normal closing below does the work
            // without a message.
            close_all(end_of_run);
            miscerror("%s (transaction %s)",
                      end_of_run ? "TRANSACTION active upon termination" : "CLOSE ALL during TRANSACTION",
                      tr_half_undone ? "half undone" : "rolled back");
        }
    }
    hooks.close_quick_links();
    const io_mode servers = close_all_programs(end_of_run);
    // Servers get a call of their own with their bits as the mode. The second call, without a
    // mode, is made in either case.
    if (servers != 0) io_cisam({.op = io_op::close_all, .mode = servers});
    io_cisam({.op = io_op::close_all});
    if (end_of_run) io_sequence = 0;
}

void close_as_asked(db_program* only) {
    if (only)
        close_all_prg(*only, false);
    else
        close_all(false);
    for (db_program* program : db_programs)
        if (!only || program == only)
            for (object_info& object : program->objects) object.is_open = false;
}

void begin_all_anew() {
    for (db_program* program : db_programs)
        for (object_info& object : program->objects)
            if (!object.loop && object.state != 'M') start_anew(object);
}

// --- freeing a descriptor

namespace {

// An open file that could be closed, of one kind: the one used longest ago.
struct candidate {
    // Either `object` or `file` is set; with neither the candidate is empty, which is older than
    // nothing. Of two with the same stamp the one found first stays.
    object_info* object = nullptr;
    spare_file* file = nullptr;
    std::uint32_t stamp = 0;
    bool found() const { return object || file; }
    bool older_than(const candidate& other) const {
        return found() && (!other.found() || stamp < other.stamp);
    }
};

struct candidates {
    candidate indexed, plain, scroll, sort;
};

}  // namespace

static void consider(candidate& kind, const candidate& next) {
    if (next.older_than(kind)) kind = next;
}

static void collect(db_program& program, candidates& all) {
    for (auto& object : program.objects) {
        // Closing any of these would cost something that can't be had back: a lock, sole use, or
        // the way to undo a change.
        const bool held =
            object.busy || object.lock_state != 0 || (object.o_flags & (ob_exclusive | ob_in_trans)) != 0;
        if (object.o_fd < 0 || held || object.state == 'M') continue;
        // State 'D' with all its keys is spared like an indexed file.
        const bool indexed = object.state == 'I' || (object.state == 'D' && (object.o_flags & ob_all_keys));
        consider(indexed ? all.indexed : all.plain, {&object, nullptr, object.stamp});
    }
    for (spare_file* file : program.spare_files) {
        if (file->busy) continue;
        consider(file->kind == spare_file::scroll ? all.scroll : all.sort, {nullptr, file, file->stamp});
    }
}

static bool close_a_lookup() {
    for (db_program* program : db_programs)
        for (auto& object : program->objects)
            if (close_lookup(object)) return true;
    return false;
}

// Takes the cheapest first: unused files of the log, then `vclose` if `count` allows it, then a
// lookup descriptor. Only when none of these helps must an open file go. False means that nothing
// could be closed.
bool close_one(int count, bool indexed) {
    if (tr_close_unused() || (count > 0 && vclose() > 0) || close_a_lookup()) return true;
    candidates all;
    for (db_program* program : db_programs) collect(*program, all);
    // Say a plain file has stamp 9 and an indexed one stamp 2. The plain one goes although it is
    // newer, unless `indexed` is set or there is neither a plain nor a scroll file; then the older
    // stamp wins.
    candidate choice = all.plain;
    consider(choice, all.scroll);
    if (indexed || !choice.found()) {
        consider(choice, all.indexed);
        consider(choice, all.sort);
    }
    if (!choice.found()) return cisam_spare_one();
    const bool kit_file = choice.object && choice.object == all.indexed.object;
    const bool sort_file = choice.file && choice.file->kind == spare_file::sort;
    if (choice.file)
        choice.file->close();
    else
        close_file(*choice.object, true);
    if ((kit_file || sort_file) && !indexed) vclose();
    return true;
}

void db_install_hooks() {
    hooks.use_network = [] { return int{use_network}; };
    hooks.host_name = [] { return host_name; };
    // The hook answers in the manner of system calls, 0 for success and -1 when nothing could be
    // closed.
    hooks.close_a_file = [] { return close_one(1, false) ? 0 : -1; };
    hooks.io_sort_cmp_str = io_sort_cmp_str;
}
