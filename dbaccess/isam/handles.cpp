// The table of handles, and the calls that open, close, create and remove files.
#include "dbaccess/isam/handles.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <utility>

#include "dbaccess/isam/filling.h"
#include "dbaccess/isam/last_change.h"
#include "dbaccess/isam/record_locks.h"
#include "dbaccess/isam/undo_room.h"

// Keeps the process's table of handles; a handle's number is its index there. Calls that take a
// number look it up with `find_handle`, work on the `isam_file` behind it, and mostly report
// through `result`, which sets `iserrno`. Several handles can share one `isam_file`, so record
// locks are compared across the table before one is given up. Opening gets the file first and a
// slot second; closing gives back locks, file and slot in that order.
constexpr std::size_t max_handles = 4096;
static std::vector<std::unique_ptr<isam_handle>> handles;

// Turns an error number into the 0 or -1 that callers get. `storage_unseen` is cleared on success
// too, so an old one can't change the meaning of a later ISERR_FORMAT. The lock holder is taken
// over only for the two lock errors, and taking it resets `lock_in_the_way`.
int result(int error) {
    // A file that could not be looked at is not damaged.
    if (error == ISERR_FORMAT && storage_unseen != 0) error = storage_unseen;
    storage_unseen = 0;
    iserrno = error;
    if (error == ISERR_LOCKED || error == ISERR_KEY_LOCKED) islockholder = std::exchange(lock_in_the_way, 0);
    return error == 0 ? 0 : -1;
}

// A slot counts only when its handle was made under the present `times_forked`; one from before a
// fork is reported as not open, though its slot stays taken. A negative number becomes a huge
// index in the cast, hence the separate test for it.
isam_handle* find_handle(int handle) {
    std::size_t at = static_cast<std::size_t>(handle);
    if (handle >= 0 && at < handles.size() && handles[at] && handles[at]->fork == times_forked)
        return handles[at].get();
    iserrno = ISERR_NOT_OPEN;
    return nullptr;
}

// Takes the lowest empty slot, so the number of a closed handle is soon given out again. The table
// holds pointers, so growing it leaves references to other handles good. It doesn't set `iserrno`
// when the table is full; `open_handle` does.
int new_handle(isam_file& file, bool for_changes, bool exclusive) {
    std::size_t at = 0;
    while (at < handles.size() && handles[at]) at++;
    if (at == max_handles) return -1;
    if (at == handles.size()) handles.emplace_back();
    handles[at] = std::make_unique<isam_handle>();
    isam_handle& handle = *handles[at];
    handle.file = &file;
    handle.for_changes = for_changes;
    handle.exclusive = exclusive;
    handle.fork = times_forked;
    handle.key = 1;
    // All bits set stands for no known state, so the still empty path isn't taken for a good one.
    handle.path_state = ~std::uint64_t{0};
    handle.record.resize(slot_size(file));
    return static_cast<int>(at);
}

bool other_handle_locks(const isam_handle& handle, std::uint32_t number) {
    for (const std::unique_ptr<isam_handle>& other : handles)
        if (other && other.get() != &handle && other->file == handle.file && other->fork == times_forked &&
            other->locks.contains(number))
            return true;
    return false;
}

// Closes the gap in the numbering after an index is gone. With key 2 removed, a handle on 3 moves
// to 2, one on 2 goes to the start of 1, and those on 1 or 0 keep their key. The place is reset
// first because the next line overwrites the key it is compared with.
void forget_index(const isam_file& file, int key) {
    for (const std::unique_ptr<isam_handle>& handle : handles) {
        if (!handle || handle->file != &file) continue;
        if (handle->key == key) handle->place = place::start;
        handle->key = handle->key == key ? 1 : handle->key - (handle->key > key);
        handle->path_state = ~std::uint64_t{0};
    }
}

static bool is_only_locker(const isam_handle& handle) {
    return std::none_of(handles.begin(), handles.end(), [&](const std::unique_ptr<isam_handle>& other) {
        return other && other.get() != &handle && other->file == handle.file && !other->locks.empty();
    });
}

// With `values` false, locks from `first_value_lock` up and the handle's share of kept room stay.
// When there is nothing to give back, it returns true without trying to own the control block. On
// false the handle still has all its locks, so the call can be repeated.
bool release_locks(isam_handle& handle, bool values) {
    shared_control& control = handle.file->control;
    auto stays = [&](std::uint32_t number) { return !values && number >= first_value_lock; };
    bool frees_room = values && !is_empty(handle.kept);
    if (!frees_room && std::all_of(handle.locks.begin(), handle.locks.end(), stays)) return true;
    // Without ownership, locks can only be dropped all at once. That is right only if no other
    // handle in the table has locks on this file and none of this handle's own must stay.
    if (!control_own(control)) {
        // Nobody may wait for these locks as long as for the owner. Single ones stay.
        if (!is_only_locker(handle) || std::any_of(handle.locks.begin(), handle.locks.end(), stays))
            return false;
        control_drop_locks(control);
        handle.locks.clear();
        return true;
    }
    std::erase_if(handle.locks, [&](std::uint32_t number) {
        if (stays(number)) return false;
        // Two handles can hold the same number; the shared lock goes only with the last of them.
        if (!other_handle_locks(handle, number)) unlock_record(control, number);
        return true;
    });
    // Subtracts the share and empties it in one step, so a later release can't subtract it again.
    if (frees_room) control.block->kept -= std::exchange(handle.kept, {});
    control_disown(control);
    return true;
}

// The directory may change while the file is open.
static std::string absolute(const std::string& path) {
    std::error_code error;
    return std::filesystem::absolute(path, error).string();
}

// Tries once more when idle descriptors can be closed.
template <class opener>
static int with_descriptors(opener open) {
    int error = open();
    return error == EMFILE && release_descriptors() > 0 ? open() : error;
}

static int open_handle(isam_file& file, bool for_changes, bool exclusive) {
    int handle = new_handle(file, for_changes, exclusive);
    // The file is already open here, so without a slot it must be given back.
    if (handle < 0) close_file(file, exclusive);
    result(handle < 0 ? ISERR_TOO_MANY_FILES : 0);
    return handle;
}

int isopen(const std::string& path, int mode) {
    bool reads = mode & ISINPUT, changes = mode & ISINOUT, exclusive = mode & ISEXCLLOCK;
    // `reads == changes` refuses both modes together as well as neither. ISMANULOCK is accepted
    // but changes nothing in this call.
    if (path.empty() || reads == changes || (mode & ~(ISINPUT | ISINOUT | ISMANULOCK | ISEXCLLOCK)) != 0)
        return result(ISERR_ARGUMENT);
    isam_file* file = nullptr;
    file_use use = changes ? file_use::change : file_use::read;
    int error = with_descriptors([&] { return open_file(absolute(path), use, exclusive, file); });
    return error != 0 ? result(error) : open_handle(*file, changes, exclusive);
}

int iscreate(const std::string& path, int record_length, std::span<const is_key_desc> keys, is_creation how,
             is_witness* witness) {
    if (path.empty() || record_length < 1 || record_length > is_max_record) return result(ISERR_ARGUMENT);
    if (keys.empty() || keys.size() > is_max_keys) return result(ISERR_KEY);
    isam_file plan;
    plan.path = absolute(path);
    plan.record_length = record_length;
    plan.key_serial = 1;
    for (const is_key_desc& key : keys) {
        int length = key_length(key, record_length);
        if (length < 0) return result(ISERR_KEY);
        // Looks among the keys planned so far, so it finds a description given twice. It must come
        // before `push_back`, or each key would find itself.
        if (find_key(plan, &key) > 0) return result(ISERR_KEY_EXISTS);
        plan.keys.push_back({key, length});
    }
    control_plan(plan.control, record_length, keys.size());
    return result(with_descriptors([&] { return create_file(plan, how, witness); }));
}

int isbuild(const std::string& path, int record_length, const is_key_desc* primary, int mode) {
    if (primary == nullptr || !(mode & ISINOUT)) return result(ISERR_ARGUMENT);
    return iscreate(path, record_length, {primary, 1}, {}) != 0 ? -1 : isopen(path, ISINOUT + ISEXCLLOCK);
}

// The locks go first, while the file they belong to is still there, and the slot is emptied last
// because `closing` points into it.
int isclose(int handle) {
    isam_handle* closing = find_handle(handle);
    if (closing == nullptr) return -1;
    release_locks(*closing);
    close_file(*closing->file, closing->exclusive);
    handles[static_cast<std::size_t>(handle)].reset();
    return result(0);
}

std::array<int, 2> isfiles(int handle) {
    const isam_handle* const opened = find_handle(handle);
    if (opened == nullptr) return {-1, -1};
    return {storage_descriptor(opened->file->data), storage_descriptor(opened->file->index)};
}

// `fstat` goes by descriptor, so it still reaches a file whose last name was removed, and shows
// zero links. Without a descriptor `errno` decides, so nothing that may change it can go between
// the two lines.
bool isgone(int handle) {
    const int index = isfiles(handle)[1];
    struct stat status;
    return index < 0 ? errno == ENOENT : fstat(index, &status) == 0 && status.st_nlink == 0;
}

std::array<std::uint64_t, 2> isidentity(int handle) {
    const isam_handle* const opened = find_handle(handle);
    if (opened == nullptr) return {};
    return {opened->file->index.device, opened->file->index.inode};
}

std::uint64_t isstate(int handle) {
    const isam_handle* const opened = find_handle(handle);
    return opened == nullptr ? 0 : begin_view(*opened->file).state;
}

int iscleanup() {
    // Closing empties a slot but never shortens the table, so the loop's index stays good. Handles
    // from before a fork are passed over.
    for (std::size_t handle = 0; handle < handles.size(); handle++)
        if (handles[handle] && handles[handle]->fork == times_forked) isclose(static_cast<int>(handle));
    return result(0);
}

int iserase(const std::string& path, is_witness* witness, bool unseen) {
    if (path.empty()) return result(ISERR_ARGUMENT);
    if (unseen) return result(remove_names(absolute(path), witness));
    return result(with_descriptors([&] { return erase_file(absolute(path), witness); }));
}

std::array<int, 3> isallfiles(int handle) {
    const isam_handle* const opened = find_handle(handle);
    if (opened == nullptr) return {-1, -1, -1};
    const auto [data, index] = isfiles(handle);
    return {data, index, storage_descriptor(opened->file->control.file)};
}

int isfill(int handle) {
    isam_handle* filler = find_handle(handle);
    if (filler == nullptr) return -1;
    if (!filler->exclusive || !filler->for_changes) return result(ISERR_ARGUMENT);
    // The flag belongs to the file, not the handle, which is one reason an exclusive handle is
    // asked for.
    filler->file->grows_ahead = true;
    return result(0);
}

int isrelease(int handle, bool values) {
    isam_handle* holder = find_handle(handle);
    if (holder == nullptr) return -1;
    return result(release_locks(*holder, values) ? 0 : ISERR_LOCKED);
}

// Hands on what `release_descriptors` gives, not 0 or -1, so it sets `iserrno` itself instead of
// using `result`.
int vclose() {
    iserrno = 0;
    return release_descriptors();
}
