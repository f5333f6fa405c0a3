// Opens, creates and removes the files of objects, and finds out where they are.
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <filesystem>
#include <utility>

#include "dbaccess/drivers/plain_files.h"
#include "dbaccess/file_links.h"
#include "dbaccess/layouts.h"
#include "dbaccess/log/trans_log.h"
#include "dbaccess/record_layer.h"
#include "dbaccess/remote/server_link.h"
#include "dbaccess/running_loops.h"
#include "lib/lock_wait.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/site/given_names.h"
#include "lib/site/paths.h"
#include "lib/text.h"

std::uint32_t io_sequence = 0;
std::int16_t io_internal = 0;
std::string io_op_description;
std::int16_t dont_check = 0;
scroll_calls scroll_hooks;

std::uint8_t* scratch_record() {
    static std::array<std::uint8_t, io_max_record> record;
    return record.data();
}

io_driver file_type_driver(object_info& object) {
    ++io_questions;
    if (object.state == 0) object.state = object.layout.file_type;
    if (const io_driver driver = find_driver(object.state)) return driver;
    miscerror("FILE TYPE OF '%c' FOR OBJECT '%s' IS UNKNOWN", object.state, object.layout.name.c_str());
}

io_mode obj_io_mode(const object_info& object) {
    io_mode mode = object.o_flags & ob_temporary ? mode_temporary : 0;
    if (object.o_flags & ob_in_trans) mode |= mode_in_trans;
    return mode | (object.o_flags & ob_local ? mode_local : object.o_flags & ob_server);
}

// A temporary file stays the object's own until it is removed.
static bool keeps_left_file(const object_info& object) {
    return !object.left_file.empty() && (object.is_open || (object.o_flags & ob_temporary));
}

static const std::string& stated_name(const object_info& object) {
    return object.name ? *object.name : object.layout.file;
}

std::string expanded_file_name(std::string_view stated) {
    std::string path = swap_environ(stated);
    if (path.starts_with(':')) path = ':' + path_without_dots(path.substr(1));  // of a file on this machine
    return path;
}

static std::string given_name(const object_info& object) {
    const std::string& name = stated_name(object);
    if (name.empty()) return {};
    // The folder before other names would be the server's.
    const bool is_beside_program =
        use_network > 0 && (object.o_flags & ob_local) && name.find_first_of("$:/\\") != 0;
    std::string path = expanded_file_name(is_beside_program ? ':' + name : name);
    const char suffix = object.layout.suffix;
    if (!(object.o_flags & ob_no_suffix) && static_cast<unsigned char>(suffix) > ' ') path += suffix;
    return path;
}

std::string vername(const object_info& object) {
    return keeps_left_file(object) ? object.left_file : given_name(object);
}

// Good in every folder. Of the servers, only the default one changes its own with the program.
static std::string whole_name(const object_info& object) {
    std::string name = given_name(object);
    const bool is_local_name = name.starts_with(':');
    std::size_t start = is_local_name;
    int server = 0;
    if (const auto path = is_local_name ? std::nullopt : net_file_name(name, server)) {
        if (use_network != 1 || server != 0) return name;
        start = name.size() - path->size();
    }
    if (name.size() <= start || name[start] == '/') return name;
    io_answer there;
    const bool is_here = is_local_name || is_local(object);
    if (!is_here && io_net(0, {.op = io_op::current_dir, .answer = &there}) < 0) return name;
    return name.insert(start, (is_here ? current_directory() : there.text) + '/');
}

void note_files(bool only_by_variables) {
    for (db_program* program : db_programs)
        for (object_info& object : program->objects) {
            if (object.state == 0 || object.state == 'M') continue;
            if (only_by_variables && stated_name(object).find('$') == std::string::npos) continue;
            if (object.left_file.empty()) object.left_file = whole_name(object);
            object.folder = folder_rule::unknown;  // its log may be another one than that of the new folder
            const bool waits = object.o_fd >= 0 && !object.is_open;  // closed within a transaction
            if (waits && !(object.o_flags & ob_in_trans)) leave_file(object, false);
            if (!object.is_open) close_lookup(object);
        }
}

static std::string identity_of(const object_info& object, std::string name) {
    const bool is_local_name = name.starts_with(':');
    if (is_local_name) name.erase(0, 1);
    if ((object.state != 0 ? object.state : object.layout.file_type) == 'M') return 'M' + name;
    int server = -1;
    if (const auto path = is_local_name ? std::nullopt : net_file_name(name, server))
        name = *path;
    else if (use_network > 0 && !is_local_name && !(object.o_flags & ob_local))
        server = 0;
    if (server < 0) return without_links(name, object.layout.file_type);
    return std::to_string(server) + ':' + std::filesystem::path(name).lexically_normal().string();
}

std::string file_identity(const object_info& object) {
    return identity_of(object, vername(object));
}

std::string vername_server(object_info& object) {
    if (use_network < 0) conn_server();
    std::string name = vername(object);
    int slot = 0;
    if (const auto path = net_file_name(name, slot)) {
        object.o_flags &= ~ob_server;
        if (use_network == 0 || slot != 0) object.o_flags |= (slot + 1u) << mode_server_shift;
        return *path;
    }
    if (name.starts_with(':')) {
        object.o_flags = (object.o_flags & ~ob_server) | ob_local;
        name.erase(0, 1);
    }
    return name;
}

bool is_local(const object_info& object) {
    return (object.o_flags & ob_local) || (use_network <= 0 && !(object.o_flags & ob_server));
}

void rdbms_state(object_info& object) {
    if (!is_local(object) && server_is_rdbms && (object.state == 'I' || object.state == 'D'))
        object.o_flags |= ob_all_keys;
}

void need_keys(object_info& object) {
    const bool keyed = object.state == 'I' || object.state == 'M';
    if (keyed && object.keys.empty()) object.keys = make_kdesc(object);
}

static io_call object_call(const object_info& object, io_op op, io_mode mode, std::uint8_t* record) {
    return {.op = op,
            .mode = obj_io_mode(object) | mode,
            .handle = object.o_fd,
            .record = record,
            .length = object.layout.record_size,
            .keys = object.keys,
            .key = object.o_index,
            .object = &object.layout};
}

// Repeats a call for as long as other files can be closed in its favour. With a count above 0 the kit gives
// up descriptors first; when it opens a file, it has done so already.
template <typename Call>
static int with_descriptors(object_info& object, int count, Call make_call) {
    for (;; --count) {
        const int result = make_call();
        if (result >= 0 || (iserrno != EMFILE && iserrno != ISERR_TOO_MANY_FILES)) return result;
        const int error = iserrno;
        object.busy = true;
        const bool freed = close_one(count, object.state == 'I');
        object.busy = false;
        iserrno = error;
        if (!freed) return result;
    }
}

int object_io(object_info& object, io_op op, io_mode mode, std::uint8_t* record,
              std::span<const io_range> fields) {
    io_call call = object_call(object, op, mode, record);
    call.fields = fields;
    const io_driver driver = file_type_driver(object);
    io_questions -= op == io_op::write;  // which answers nothing
    const row_id rowid = isrowid;
    // The kit gives up descriptors when others need them, and may not get them back.
    return with_descriptors(object, 1, [&] {
        isrowid = rowid;
        return driver(call);
    });
}

int waiting_io(object_info& object, io_op op, io_mode mode, std::uint8_t* record,
               std::span<const io_range> fields) {
    int result = object_io(object, op, mode, record, fields);
    const bool has_waited = op == io_op::write && object.state != 'I';  // to append
    if (result >= 0 || !is_locked_error() || has_waited) return result;
    while (result < 0 && is_locked_error() && lock_wait(object))
        result = object_io(object, op, mode, record, fields);
    end_lock_wait();
    return result;
}

static int open_call(object_info& object, io_mode mode) {
    const std::string path = vername_server(object);
    rdbms_state(object);
    need_keys(object);
    io_call call = object_call(object, io_op::open, mode, nullptr);
    call.path = path;
    object.o_fd = file_type_driver(object)(call);
    return object.o_fd;
}

// Without a file on disk the program may have one of that name in memory.
static void try_memory_file(object_info& object, io_mode mode) {
    const std::uint32_t all_keys = object.o_flags & ob_all_keys;
    object.o_flags &= ~ob_all_keys;
    object.state = 'M';
    if (open_call(object, mode) >= 0) return;
    object.state = 'I';
    object.o_flags |= all_keys;
    iserrno = ENOENT;
}

static int open_old(object_info& object, std::uint32_t flags, bool tolerant) {
    const io_mode mode = (flags & open_read_only ? mode_read_only : 0) |
                         (flags & open_exclusive ? mode_lock : 0) | (tolerant ? mode_tolerant : 0) |
                         (flags & open_private ? mode_private : 0);
    if (open_call(object, mode) < 0 && iserrno == ENOENT && object.state == 'I')
        try_memory_file(object, mode);
    if (object.scroll && scroll_hooks.reset)
        scroll_hooks.reset(*object.scroll, object.o_flags & ob_backwards);
    object.o_flags |= ob_scroll_reset;
    if (object.o_fd >= 0) {
        if (object.state == 'I' && is_local(object) && cisam_was_logged(object.o_fd))
            object.o_flags |= ob_open_logged;
        restore_position(object);
    }
    if (object.o_flags & ob_no_record) object.selection = 0;
    return object.o_fd;
}

// Who waits until nobody else has a file open gives up his own hold on it, since another may wait for that.
// His objects open it again when they need it.
static bool wait_for_others(object_info& object) {
    if (object.program->lock_wait == lock_wait_never) return false;
    const scoped_value<int> kept_iserrno(iserrno);
    const std::string file = file_identity(object);
    for (db_program* program : db_programs)
        for (object_info& other : program->objects) {
            const bool is_held = other.lock_state != 0 || (other.o_flags & (ob_exclusive | ob_in_trans)) != 0;
            if (other.o_fd >= 0 && !is_held && other.state == 'I' && file_identity(other) == file)
                leave_file(other, true);
        }
    return lock_wait(object);
}

static int open_new(object_info& object, std::uint32_t flags, io_mode keep) {
    const bool reads_pipe = object.state == 'N' && (flags & open_read_only);
    const io_mode mode = mode_create | keep | (flags & open_exclusive ? mode_lock : 0) |
                         (flags & open_private ? mode_private : 0) | (reads_pipe ? mode_read_only : 0);
    while (open_call(object, mode) < 0 && is_locked_error() && !keep && wait_for_others(object)) {
    }
    end_lock_wait();
    object.o_index = 1;
    object.selection = 0;
    object.rowid = {};
    object.o_flags &= ~ob_was_insert;
    forget_place(object);
    return object.o_fd;
}

// Opens the file, or makes it when it is missing. Another program may make it at the same time: neither
// must empty what the other has written, so the slower one waits until the file is complete and opens it.
static int open_or_create(object_info& object, std::uint32_t flags) {
    using clock = std::chrono::steady_clock;
    constexpr auto longest = std::chrono::seconds(2);  // each try has a limit of its own
    constexpr int pause = 10'000;                      // microseconds
    const int count = object.state != 'I';
    const auto begun = clock::now();
    do {
        with_descriptors(object, count, [&] { return open_old(object, flags, dont_check != 0); });
        if (object.o_fd >= 0 || !(flags & open_create_missing)) break;
        if (iserrno == ENOENT) {
            with_descriptors(object, count, [&] { return open_new(object, flags, mode_keep); });
            if (object.o_fd >= 0 || (iserrno != EEXIST && !is_locked_error())) break;
        } else if (!is_locked_error())
            break;
        usleep(pause);
    } while (clock::now() - begun < longest && !program_is_ending());
    if (object.o_fd < 0 && iserrno == EEXIST) {  // made by somebody for whom the last try has waited
        with_descriptors(object, count, [&] { return open_old(object, flags, dont_check != 0); });
        if (iserrno == ENOENT) iserrno = EEXIST;  // but its index is missing
    }
    return object.o_fd;
}

static bool is_in_other_folder(const object_info& object) {
    return !object.left_file.empty() &&
           identity_of(object, object.left_file) != identity_of(object, whole_name(object));
}

// What the program makes to last doesn't go into its temporary file, which is removed at its end.
static bool makes_lasting_file(std::uint32_t flags) {
    return (flags & (open_create | open_create_missing)) && !(flags & open_temporary);
}

static void set_name(object_info& object, std::string_view text, std::uint32_t flags) {
    const std::string name(strip_trail(text.substr(0, text.find('\0'))));
    const bool is_other = name != stated_name(object) || is_in_other_folder(object);
    if ((object.o_flags & ob_temporary) && (is_other || makes_lasting_file(flags))) remove_file(object);
    object.name = name;
    start_anew(object);
}

static void leave_temporary_file(object_info& object, std::uint32_t flags) {
    if (!(object.o_flags & ob_temporary) || !makes_lasting_file(flags)) return;
    remove_file(object);
    object.name.reset();
    object.is_open = false;
    start_anew(object);
}

// A name that nobody else uses, from the driver or the system.
static bool take_temp_name(object_info& object) {
    io_answer answer;
    io_call call{.op = io_op::temp_name, .mode = obj_io_mode(object), .answer = &answer};
    if (file_type_driver(object)(call) != 0 && get_tmp_name(answer.text, object.state) != 0) {
        iserrno = errno;
        return false;
    }
    object.name = as_it_stands(answer.text);
    return true;
}

// The object's file was removed or made anew: all of this process that have it open, or read it in a loop,
// would go on with the old one.
static void leave_old_file(const object_info& object) {
    const std::string file = file_identity(object);
    for (db_program* program : db_programs)
        for (auto& other : program->objects) {
            const bool shares = object.state != 'M' || program == object.program;
            const bool in_use = other.o_fd >= 0 || other.lookup_fd >= 0 || other.loop;
            if (in_use && shares && file_identity(other) == file) leave_file(other, false);
        }
    if (object.state != 'M') lose_waiting_loops(file);
}

static int open_named(object_info& object, std::uint32_t flags, bool needs_name) {
    if (needs_name && !take_temp_name(object)) return -1;
    if (!(flags & open_create)) return open_or_create(object, flags);
    with_descriptors(object, object.state != 'I', [&] { return open_new(object, flags, 0); });
    if (object.o_fd >= 0 && object.state == 'I') {  // the others are only emptied
        const int made = std::exchange(object.o_fd, -1);
        leave_old_file(object);
        object.o_fd = made;
    }
    return object.o_fd;
}

// Temporary files are no part of any database.
static folder_rule find_folder_rule(object_info& object, std::uint32_t flags) {
    if ((flags & (open_read_only | open_temporary)) || (object.o_flags & ob_temporary))
        return folder_rule::none;
    const std::string path = vername_server(object);
    if (object.state == 'M' || path.empty() || !is_local(object)) return folder_rule::none;
    return rule_beside(path, object.layout.file_type, [&] {
        const scoped_value in_use(object.busy, true);
        return close_one(1, object.state == 'I');
    });
}

int check_folder(object_info& object) {
    if (object.state == 'M' || object.folder == folder_rule::none) return 0;
    if (object.folder == folder_rule::unknown) object.folder = find_folder_rule(object, object.o_flags);
    const int error = refusal_beside(object.folder, vername_server(object), object.layout.file_type);
    return error != 0 ? io_fail(errno = error) : 0;
}

// An OPEN that asks for something else than what is open takes the file of the folder that is current now.
static void choose_file(object_info& object, bool is_named, std::uint32_t flags) {
    const std::uint32_t asked = flags & ~(std::uint32_t{ob_in_trans} | open_create_missing);
    if (is_named || asked != (object.o_flags & ob_manner_of_open)) object.is_open = false;
    if (keeps_left_file(object)) return;
    if (is_in_other_folder(object)) start_anew(object);
    object.left_file.clear();
}

static int do_open(object_info& object, std::optional<std::string_view> name, std::uint32_t flags) {
    const bool was_temporary = (object.o_flags & ob_temporary) != 0;
    const bool needs_name = !name && !was_temporary && (flags & open_create) && (flags & open_temporary);
    if (name)
        set_name(object, *name, flags);
    else
        leave_temporary_file(object, flags);
    choose_file(object, name.has_value(), flags);
    // What it had in memory was another object's temporary file.
    if (object.state == 'M' && !(object.o_flags & ob_temporary)) object.state = 0;
    if (_db_locked && (flags & open_create)) {
        errno = iserrno = err_creation_refused;
        return -1;
    }
    constexpr std::uint32_t lasting =
        ob_temporary | ob_extracted | ob_in_select | ob_no_suffix | ob_was_insert;
    const std::uint32_t before = object.o_flags & (lasting | (flags & open_read_only));
    object.o_flags = before | ob_scroll_stale | ob_no_record | (flags & kept_open_flags);
    object.stamp = io_sequence++;
    object.lock_state = flags & open_exclusive ? lock_file : 0;
    const bool new_temporary = (flags & open_create) && (object.o_flags & ob_temporary);
    if (new_temporary && object.layout.file_type == 'I') object.state = 'M';
    file_type_driver(object);
    object.folder = find_folder_rule(object, flags);
    const bool is_locked = object.folder == folder_rule::locked;
    const bool is_unknown = object.folder == folder_rule::unknown;
    const bool refused =
        (is_locked && (flags & open_create)) || (is_unknown && (flags & (open_create | open_create_missing)));
    if (refused) errno = iserrno = is_unknown ? EMFILE : err_creation_refused;
    // Not noted in the object: its next open may find another directory, or this one unlocked.
    if (_db_locked || is_locked) flags = (flags & ~open_create_missing) | open_read_only;
    if (refused || open_named(object, flags, needs_name) < 0)
        object.o_flags &= ~(flags & kept_open_flags & ~before);
    else if (flags & open_create)
        check_folder(object);  // it has lost its records
    object.is_open |= object.o_fd >= 0;
    if (object.o_fd >= 0) iserrno = 0;  // also where the file had to be made first
    return object.o_fd;
}

// The old file stays open until there is a new one: where none can be made, a transaction may have to take
// back what it has changed there. Only in a transaction does it wait so for others.
static int open_anew(object_info& object, std::uint32_t flags) {
    const std::int16_t patience = object.program->lock_wait;
    const scoped_value<std::int16_t> kept_patience(object.program->lock_wait,
                                                   object.o_flags & ob_in_trans ? patience : lock_wait_never);
    const int old = std::exchange(object.o_fd, -1);
    const std::uint32_t old_flags = object.o_flags;
    const std::int16_t old_locks = object.lock_state;
    const folder_rule old_folder = object.folder;
    const std::string old_file = object.left_file;
    const int made = do_open(object, std::nullopt, flags);
    const std::uint32_t new_flags = std::exchange(object.o_flags, old_flags);
    const std::int16_t new_locks = std::exchange(object.lock_state, old_locks);
    const folder_rule new_folder = std::exchange(object.folder, old_folder);
    object.o_fd = old;
    if (made < 0) {
        object.is_open = true;
        object.left_file = old_file;
        return -1;
    }
    leave_file(object, false);
    object.o_flags = new_flags;
    object.lock_state = new_locks;
    object.folder = new_folder;
    return object.o_fd = made;
}

// What a failed open means to the caller.
static int report_open(const object_info& object, std::uint32_t flags, bool quiet) {
    if (quiet && !io_internal) return -1;
    const std::string what = !io_op_description.empty() ? "OPEN (" + io_op_description + ")"
                             : flags & open_create      ? "OPEN (CREATE/TRUNCATE)"
                                                        : "OPEN";
    ioerror(what, &object, iserrno);
}

int open_file_ex(object_info& object, std::optional<std::string_view> name, std::uint32_t flags,
                 std::uint32_t /*list*/, bool quiet) {
    if (object.o_fd >= 0) {
        if (!name && (flags & ~open_create_missing) == 0 && (object.o_flags & ob_manner_of_open) == 0)
            return need_open(object);
        const bool starts_anew = (flags & (open_create | open_temporary)) != 0;
        if ((object.o_flags & ob_in_trans) && object.state == 'I' && !starts_anew) {
            iserrno = err_in_transaction;
            return report_open(object, flags, quiet);
        }
        if (!name || only_listed_take_part()) flags |= object.o_flags & ob_in_trans;
        if (!name && object.state == 'I' && (flags & open_create) && !(flags & open_temporary)) {
            if (open_anew(object, flags) >= 0) return 0;
            const bool waits = is_locked_error() && !(object.o_flags & ob_in_trans) &&
                               object.program->lock_wait != lock_wait_never;
            if (!waits) return report_open(object, flags, quiet);
        }
        leave_file(object, !name && !starts_anew);
    }
    close_lookup(object);  // it may be of another file
    return do_open(object, name, flags) >= 0 ? 0 : report_open(object, flags, quiet);
}

int open_file(object_info& object, std::optional<std::string_view> name, std::uint32_t flags,
              std::uint32_t list, bool quiet) {
    return open_file_ex(object, name, flags, list, quiet);
}

int remove_file(object_info& object) {
    const bool is_own = (object.o_flags & ob_temporary) || object.state == 'M';
    if (_db_locked && !is_own) return refuse_locked();
    const io_driver driver = file_type_driver(object);
    object.folder = find_folder_rule(object, 0);
    if (check_folder(object) != 0) return -1;
    const bool indexed = object.state == 'I';
    if (!indexed) leave_old_file(object);
    int result = 0;
    if (const std::string path = vername_server(object); !path.empty()) {
        const io_call call{.op = io_op::erase, .mode = obj_io_mode(object), .path = path};
        while ((result = driver(call)) < 0 && is_locked_error() && wait_for_others(object)) {
        }
        end_lock_wait();
    }
    const int error = iserrno;
    if (indexed && result >= 0) leave_old_file(object);
    iserrno = error;
    if (object.o_fd >= 0) return result;  // it is still there, with what a transaction may take back
    if (object.o_flags & ob_temporary) object.name.reset();
    object.o_flags &= ~ob_temporary;
    object.state = 0;
    return result;
}

int get_file_status(object_info& object, io_answer& answer, int key) {
    if (need_open(object) != 0) return -1;
    return file_type_driver(object)({.op = io_op::info,
                                     .mode = obj_io_mode(object),
                                     .handle = object.o_fd,
                                     .length = object.layout.record_size,
                                     .key = key,
                                     .object = &object.layout,
                                     .answer = &answer});
}
