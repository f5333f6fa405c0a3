// Opening and closing. Processes that come, build or erase do so one after the other, under the control
// file's byte `setup`; the first one finds the byte `writers` free and puts the file in order before others
// see it.
#include "dbaccess/isam/files.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>

#include "dbaccess/isam/check.h"
#include "dbaccess/isam/last_change.h"
#include "lib/descriptor.h"
#include "lib/rightful_names.h"

int times_forked = 0;
static std::vector<std::unique_ptr<isam_file>> open_files;

// A child has inherited descriptors and maps, but its parent's row is not its own: it forgets all files. The
// locks stay with the parent.
static void forget_files() {
    for (const std::unique_ptr<isam_file>& file : open_files) close_parts(*file);
    for (std::unique_ptr<isam_file>& file : open_files) file.release();  // handles still point there
    open_files.clear();
    times_forked++;
}

isam_file& remember_file(std::unique_ptr<isam_file> file) {
    static bool watching = pthread_atfork(nullptr, nullptr, forget_files) == 0;
    (void)watching;
    return *open_files.emplace_back(std::move(file));
}

std::string isfileat(const void* address) {
    const auto holds = [address](const std::span<std::uint8_t> map) {
        return std::less_equal<>()(map.data(), address) && std::less<>()(address, map.data() + map.size());
    };
    for (const std::unique_ptr<isam_file>& file : open_files)
        for (const mapped_file* part : {&file->index, &file->data, &file->control.file})
            if (holds({part->bytes, part->mapped}) || std::ranges::any_of(part->outgrown, holds))
                return part->path;
    return {};
}

std::string control_name(const std::string& path) {
    std::error_code error;
    std::filesystem::path index = path + ".idx";
    if (std::filesystem::is_symlink(index, error)) index = std::filesystem::canonical(index, error);
    return (error || index.extension() != ".idx" ? path : index.replace_extension().string()) + ".lok";
}

static int open_part(mapped_file& part, const std::string& name, bool for_changes, bool& only_readable) {
    int error = only_readable ? EACCES : storage_open(part, name, O_RDWR);
    if (!lacks_rights(error) || for_changes) return error;
    only_readable = true;
    return storage_open(part, name, O_RDONLY);
}

// Whoever checks a file writes nothing, but only one who could may keep others from changing it meanwhile.
static int open_index(isam_file& file, file_use use, bool for_changes) {
    const std::string name = file.path + ".idx";
    if (use == file_use::check && storage_open(file.index, name, O_RDWR) == 0) return 0;
    return open_part(file.index, name, for_changes, file.only_readable);
}

static int open_control(isam_file& file, bool for_changes) {
    std::string name = control_name(file.path);
    if (!file.only_readable) {
        int error = control_open(file.control, name, file.index);
        if (!lacks_rights(error) || for_changes) return error;
        file.only_readable = true;
    }
    int error = storage_open(file.control.file, name, O_RDONLY);
    return error == ENOENT ? 0 : error;  // nobody can change the file, or nobody has since it came here
}

static bool names_lead_here(const isam_file& file) {
    const mapped_file& control = file.control.file;
    return !creation_is_unfinished(file.path) && storage_has_name(file.index, file.path + ".idx") &&
           storage_has_name(file.data, file.path + ".dat") &&
           (control.descriptor < 0 || storage_has_name(control, control.path));
}

bool maps_can_be_written(const isam_file& file) {
    return storage_keeps_promises(file.index) && storage_keeps_promises(file.data);
}

// Who only reads gets maps that a stray pointer cannot harm.
static int map_parts(isam_file& file, bool writable) {
    if (int error = storage_map(file.index, file.index.size, writable)) return error;
    return storage_map(file.data, file.data.size, writable);
}

static int read_head(isam_file& file, file_use use) {
    if (!covers(file.index, 4 * page_size) || !read_keys(file)) return ISERR_FORMAT;
    const bool as_it_is = use == file_use::check || use == file_use::repair;
    if (!as_it_is && !head_is_sound(file, 0)) return ISERR_FORMAT;
    control_plan(file.control, file.record_length, file.keys.size());
    return 0;
}

static int map_control(isam_file& file) {
    shared_control& control = file.control;
    if (int error = storage_map(control.file, control.file.size, !file.only_readable)) return error;
    control.block = reinterpret_cast<control_block*>(control.file.bytes);
    return 0;
}

// Nobody can choose it, or foretell it when he packs an archive.
static std::uint64_t birth_of(mapped_file& file) {
    constexpr std::uint64_t second = 1'000'000'000;
    struct statx status;
    if (statx(storage_descriptor(file), "", AT_EMPTY_PATH, STATX_BTIME, &status) != 0 ||
        !(status.stx_mask & STATX_BTIME))
        return 0;
    return static_cast<std::uint64_t>(status.stx_btime.tv_sec) * second + status.stx_btime.tv_nsec;
}

static bool has_another_name(const mapped_file& part) {
    struct stat name;
    return lstat(part.path.c_str(), &name) != 0 || S_ISLNK(name.st_mode) || name.st_nlink > 1;
}

// A control file of another one's can have got the name. Where nobody uses it, it may be a copy's, or have
// come in an archive with a link to a file that is no data.
static bool speaks_of(const control_block& block, isam_file& file) {
    if (block.guarded != 0 && block.guarded != file.index.inode) return false;
    return (!has_another_name(file.data) && !has_another_name(file.index)) ||
           (block.born != 0 && block.born == birth_of(file.index));
}

// May the journal of a control file that nobody uses be believed?
static bool journal_is_sound(isam_file& file) {
    shared_control& control = file.control;
    int which = static_cast<int>(control.block->state & 3);
    std::uint64_t in_file = get_be64(file.index.bytes + page_size + meta_page::number);
    if (which == 0) return in_file == control.block->number && in_file != 0;
    if (which == 3 || !speaks_of(*control.block, file) || !journal_fits(file, which)) return false;
    const journal_data& journal = *control.journal(which);
    std::uint64_t number = control.block->number;
    for (std::uint32_t slot = 0, pages = pages_of(journal); slot < pages; slot++)
        if (journal.page[slot] == 1) number = get_be64(control.page_image(which, slot) + meta_page::number);
    return in_file == number || in_file == (which == 1 ? number - 1 : number + 1);
}

static bool rebuild_was_interrupted(const isam_file& file) {
    return get_be32(file.index.bytes + page_size + meta_page::rebuilding) != 0;
}

// The change that was cut off may have been an insert. More than that is a loss which somebody must be told
// of.
static bool end_is_missing(const isam_file& file) {
    return get_be32(file.index.bytes + page_size + meta_page::slots) > file.data.size / slot_size(file) + 1;
}

// Whoever may write the file can give it terabytes that take no room, and all would be read. No record has a
// hole as long as itself, and only some of the deleted ones may be missing.
static bool is_full_of_holes(isam_file& file) {
    constexpr off_t most = 1 << 26;
    const auto record = static_cast<off_t>(slot_size(file));
    const int data = storage_descriptor(file.data);
    const auto size = static_cast<off_t>(file.data.size);
    off_t missing = 0;
    for (off_t at = 0; size > most && missing <= most;) {
        const off_t hole = lseek(data, at, SEEK_HOLE);
        if (hole < 0 || hole >= size) break;
        at = lseek(data, hole, SEEK_DATA);
        if (at < 0) at = size;
        if (at - hole > record) missing += at - hole;
    }
    return missing > most;
}

void vouch_for_indexes(isam_file& file) {
    file.control.block->number = get_be64(file.index.bytes + page_size + meta_page::number);
}

// Maps the control file, which must have all its blocks: on a full disk, touching a hole kills the process.
// Tells whether its word can be taken for the state of the indexes.
static int adopt_control(isam_file& file, bool& trusted) {
    shared_control& control = file.control;
    trusted = control.file.size >= control_least_size(control);
    std::uint64_t reserved = 0;
    int error = storage_reserve(control.file, reserved, control_first_size(control), true);
    if (error == ENOSPC) {  // the file must open on a full disk, if only to delete from it
        control_plan(control, file.record_length, 0);
        error = storage_reserve(control.file, reserved, control_first_size(control), true);
    }
    if (error != 0) return error == ENOSPC ? ISERR_NO_SPACE : error;
    covers(control.file, reserved);
    error = map_control(file);
    if (error != 0) return error;
    trusted = trusted && control_is_of_this_boot(control) && journal_is_sound(file);
    control.block->index_reserved = control.block->data_reserved = 0;  // of files that may have been replaced
    if (trusted) error = finish_journal(file);
    if (error != 0) return error;
    control_share_rights(control, file.index, false);
    control_format(control);
    control.block->guarded = file.index.inode;
    control.block->born = birth_of(file.index);
    if (trusted) vouch_for_indexes(file);
    return read_keys(file) ? 0 : ISERR_FORMAT;
}

// The file is not in use: finishes what a dead process began, or, when nobody can vouch for the indexes,
// compares them with the records.
static int put_in_order(isam_file& file, file_use use) {
    bool trusted;
    if (int error = adopt_control(file, trusted)) return error;
    if (use == file_use::repair) return 0;
    if (is_full_of_holes(file)) return ISERR_FORMAT;
    if (!rebuild_was_interrupted(file)) {
        bool sizes = sizes_are_sound(file);
        if (trusted) return sizes ? 0 : ISERR_FORMAT;
        if (end_is_missing(file)) return ISERR_FORMAT;
        if (sizes && verify_indexes(file, {})) return vouch_for_indexes(file), 0;
        if (sizes && count_lost_records(file) > 1) return ISERR_FORMAT;
    }
    return rebuild_indexes(file);
}

static bool control_is_in_use(isam_file& file) {
    return control_is_of_this_boot(file.control) && speaks_of(*file.control.block, file) &&
           byte_is_taken(file.control, control_byte::writers);
}

static bool journal_can_be_trusted(isam_file& file) {
    return control_is_in_use(file) || (control_is_of_this_boot(file.control) && journal_is_sound(file));
}

// Without the right to write, the control file can only be watched.
static int watch(isam_file& file, file_use use, bool exclusive) {
    shared_control& control = file.control;
    bool trusted = false, is_in_use = false;
    if (control.file.descriptor >= 0 && covers(control.file, control_least_size(control))) {
        if (int error = map_control(file)) return error;
        if (exclusive) return EACCES;
        is_in_use = control_is_in_use(file);
        trusted = journal_can_be_trusted(file);
        if (!trusted) control.stale = control.block->state;
        if (!read_keys(file)) return ISERR_FORMAT;  // of a change that isn't in the files yet
    }
    if (use == file_use::check) return 0;
    // With a control file that was deleted meanwhile, or on another machine: changes can't be seen here.
    if (!is_in_use && is_used_for_changes(file.index)) return ISERR_LOCKED;
    if (trusted) return 0;
    return sizes_are_sound(file) && !is_full_of_holes(file) && verify_indexes(file, {}) ? 0 : ISERR_FORMAT;
}

// Shuts out whoever wants the file for itself, or finds that somebody has it so.
static bool enter(isam_file& file, bool exclusive, bool& first) {
    shared_control& control = file.control;
    if (file.only_readable)
        return control.file.descriptor < 0 || lock_byte(control, control_byte::readers, byte_mode::shared);
    return join_writers(control, exclusive, first);
}

// Others can't change it from now on; or nobody does, but the locks of some who may only read it could let
// them in: then the view tells, as it does to those.
static bool is_left_alone(const isam_file& file) {
    const bool is_controlled = file.control.file.descriptor >= 0;
    return keep_unchanged(file.index) ||
           (!is_used_for_changes(file.index) && !(is_controlled && others_change_files(file.control)));
}

// Of who only reads too, in milliseconds.
constexpr int patience_with_readers = 100;

static int join(isam_file& file, file_use use, bool exclusive, bool& again) {
    shared_control& control = file.control;
    bool first = false;
    if (int error = map_parts(file, use == file_use::change && maps_can_be_written(file))) return error;
    if (!enter(file, exclusive, first)) return ISERR_LOCKED;
    if (use == file_use::check && !is_left_alone(file)) return ISERR_LOCKED;
    // Not before: somebody could have been adding an index.
    if (int error = read_head(file, use)) return error;
    if (file.only_readable) return watch(file, use, exclusive);
    if (first) {
        const int patience = use == file_use::read ? patience_with_readers : index_patience;
        if (!is_first_at(control, file.index, patience)) return ISERR_LOCKED;
        // Those who needed it may have left meanwhile.
        const int refused = control_refuse_stranger(control, file.index, again);
        if (refused != 0 || again) return refused;
        if (int error = put_in_order(file, use)) return error;
        if (exclusive && !lock_byte(control, control_byte::readers, byte_mode::alone)) return ISERR_LOCKED;
        if (!exclusive) lock_byte(control, control_byte::writers, byte_mode::shared);
    } else {
        if (!covers(control.file, control_least_size(control))) return ISERR_FORMAT;
        if (int error = map_control(file)) return error;
        if (control_is_of_another_machine(control) || !speaks_of(*control.block, file)) return ISERR_LOCKED;
    }
    if (!control_claim_row(control, &file.index)) return ISERR_TOO_MANY_FILES;
    show_use(control, file.index);
    return lock_index(file.index, byte_mode::shared) ? 0 : ISERR_LOCKED;
}

void close_parts(isam_file& file) {
    for (mapped_file* part : {&file.index, &file.data, &file.control.file, &file.control.gate})
        storage_close(*part);
}

static bool come_in(isam_file& file, bool for_changes) {
    if (file.only_readable) return wait_for_setup(file.control, byte_mode::shared);
    return wait_for_setup_or_gate(file.control, file.index,
                                  for_changes ? gate_patience : patience_with_readers, for_changes);
}

static int try_open(isam_file& file, file_use use, bool exclusive, bool& again) {
    bool for_changes = use == file_use::change || use == file_use::repair;
    if (creation_is_unfinished(file.path))
        if (int error = use == file_use::check ? ISERR_FORMAT : finish_creation(file.path)) return error;
    if (int error = open_index(file, use, for_changes)) return error;
    if (int error = open_part(file.data, file.path + ".dat", for_changes, file.only_readable)) return error;
    if (!file.only_readable && !parts_may_meet(file.index, file.data)) {
        again = !names_lead_here(file);  // somebody is just making it anew, with other rights
        return again ? 0 : EACCES;
    }
    if (int error = open_control(file, for_changes)) return error;
    bool controlled = file.control.file.descriptor >= 0;
    if (controlled && !come_in(file, for_changes)) return ISERR_LOCKED;
    again = !names_lead_here(file);
    int error = again || file.only_readable ? 0 : control_refuse_stranger(file.control, file.index, again);
    try {
        if (error == 0 && !again) error = join(file, use, exclusive, again);
    } catch (const work_given_up&) {
        error = EINTR;
    }
    if (controlled) leave_setup(file.control);
    return error;
}

isam_file* find_open(const std::string& path, bool for_changes) {
    if (open_files.empty()) return nullptr;
    file_descriptor index(open_rightly_named(path + ".idx", O_PATH | (for_changes ? O_RDWR : O_RDONLY)));
    struct stat status;
    if (!index || fstat(index.get(), &status) != 0) return nullptr;
    isam_file* found = nullptr;
    for (const std::unique_ptr<isam_file>& file : open_files)
        if (file->index.inode == status.st_ino && file->index.device == status.st_dev &&
            (found == nullptr || found->only_readable))
            found = file.get();
    return found;
}

int open_file(const std::string& path, file_use use, bool exclusive, isam_file*& file) {
    file = find_open(path, use == file_use::change || use == file_use::repair);
    // It may have been opened like this because of somebody's lock, not for want of rights.
    const bool needs_more = file != nullptr && file->only_readable && use != file_use::read;
    if (file != nullptr && !needs_more) {
        if (use == file_use::change && !file->index.map_writable && maps_can_be_written(*file))
            if (int error = map_parts(*file, true)) return error;
        if (exclusive)
            if (int error = exclude_others(*file)) return error;
        file->handles++;
        return 0;
    }
    bool only_reads = use == file_use::check;
    for (int turn = 0; turn < 100; turn++) {
        auto opened = std::make_unique<isam_file>();
        opened->path = path;
        opened->only_readable = only_reads;
        bool again = false;
        int error = try_open(*opened, use, exclusive, again);
        if (error != 0 || again) close_parts(*opened);
        // Whoever may only read the file can keep locks on it that shut out all who may write. Who wants no
        // more than to read comes in as one of his kind.
        if (error == ISERR_LOCKED && use == file_use::read && !exclusive && !opened->only_readable) {
            only_reads = true;
            continue;
        }
        if (error != 0) return error;
        if (again) continue;
        opened->handles = 1;
        opened->exclusive_handles = exclusive ? 1 : 0;
        file = &remember_file(std::move(opened));
        return 0;
    }
    return ISERR_LOCKED;
}

static int open_for_a_look(isam_file& file, const std::function<bool(int)>& may_look) {
    file.only_readable = true;
    if (int error = storage_open(file.index, file.path + ".idx", O_RDONLY)) return error;
    if (int error = storage_open(file.data, file.path + ".dat", O_RDONLY)) return error;
    if (!may_look(file.index.descriptor) || !may_look(file.data.descriptor)) return EACCES;
    if (int error = open_control(file, false)) return error;
    if (int error = map_parts(file, false)) return error;
    if (int error = read_head(file, file_use::repair)) return error;
    return file.control.file.size >= control_least_size(file.control) ? map_control(file) : 0;
}

static int peek(isam_file& file, std::uint32_t number, std::vector<std::uint8_t>& record) {
    std::vector<std::uint8_t> room(slot_size(file));
    while (true) {
        page_view view = begin_view(file);
        if (view.valid_journal != 0 && !journal_can_be_trusted(file)) view.valid_journal = 0;
        storage_unseen = 0;
        const std::uint8_t* slot = find_slot(view, number, room.data());
        bool exists = slot != nullptr && slot[file.record_length] == record_exists;
        if (exists) record.assign(slot, slot + file.record_length);
        if (still_valid(view)) return exists ? 0 : storage_unseen != 0 ? storage_unseen : ISERR_NOT_FOUND;
    }
}

int ispeek(const std::string& path, std::int32_t number, std::vector<std::uint8_t>& record,
           const std::function<bool(int)>& may_look) {
    if (number < 1) return ISERR_NOT_FOUND;
    isam_file file;
    file.path = path;
    int error = open_for_a_look(file, may_look);
    if (error == 0) error = peek(file, static_cast<std::uint32_t>(number), record);
    close_parts(file);
    return error;
}

static bool is_half_changed(const std::string& path) {
    isam_file file;
    file.path = path;
    const bool is_known =
        open_for_a_look(file, [](int) { return true; }) == 0 && file.control.block != nullptr;
    const bool is_half = is_known && (file.control.block->state & 3) != 0 && journal_can_be_trusted(file) &&
                         !control_lives(file.control, file.control.block->owner);
    close_parts(file);
    return is_half;
}

int isfinish(const std::string& path, const std::function<bool()>& may_change) {
    if (!is_half_changed(path)) return 0;
    if (!may_change()) return EACCES;
    isam_file* file = nullptr;
    if (const int error = open_file(path, file_use::change, false, file)) return error;
    int error = ISERR_LOCKED;
    if (control_own(file->control)) {
        error = finish_journal(*file);
        control_disown(file->control);
    }
    close_file(*file, false);
    return error;
}

int exclude_others(isam_file& file) {
    if (file.only_readable) return EACCES;
    if (file.exclusive_handles == 0) {
        if (!wait_for_setup(file.control, byte_mode::alone)) return ISERR_LOCKED;
        bool alone = lock_byte(file.control, control_byte::writers, byte_mode::alone);
        if (alone && !lock_byte(file.control, control_byte::readers, byte_mode::alone)) {
            lock_byte(file.control, control_byte::writers, byte_mode::shared);
            alone = false;
        }
        lock_byte(file.control, control_byte::setup, byte_mode::free);
        if (!alone) return ISERR_LOCKED;
    }
    file.exclusive_handles++;
    return 0;
}

void admit_others(isam_file& file) {
    if (--file.exclusive_handles > 0) return;
    lock_byte(file.control, control_byte::readers, byte_mode::free);
    lock_byte(file.control, control_byte::writers, byte_mode::shared);
}

static void cut_room_ahead(isam_file& file) {
    file.grows_ahead = false;
    control_block& block = *file.control.block;
    if ((block.state & 3) != 0) return;  // an unfinished change may count on it
    std::size_t size = get_be32(file.index.bytes + page_size + meta_page::slots) * slot_size(file);
    block.data_reserved = std::min<std::uint64_t>(block.data_reserved, size);
    storage_resize(file.data, size);
}

void close_file(isam_file& file, bool exclusive) {
    if (file.grows_ahead) cut_room_ahead(file);
    if (--file.handles > 0) {
        if (exclusive) admit_others(file);
        return;
    }
    leave_gate(file.control);
    close_parts(file);
    std::erase_if(open_files, [&](const std::unique_ptr<isam_file>& other) { return other.get() == &file; });
}

int release_descriptors() {
    int released = 0;
    for (const std::unique_ptr<isam_file>& file : open_files)
        released += storage_release(file->index) + storage_release(file->data);
    return released;
}
