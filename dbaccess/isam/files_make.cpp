// Creating and removing indexed files. The index file decides: one rename brings it or takes it away.
//
// 1. New files are written as PATH.idx.tmp and PATH.dat.tmp, and renamed in this order. PATH.dat.tmp alone
//    belongs to a creation that has happened: whoever comes next renames it.
// 2. A file is removed by renaming PATH.idx to PATH.idx.tmp, which is the last to go. So where PATH.idx.tmp
//    stands without PATH.idx, PATH.dat is nobody's. Otherwise its records are kept, even without an index.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <tuple>

#include "dbaccess/isam/files.h"
#include "dbaccess/isam/filling.h"
#include "dbaccess/isam/handles.h"
#include "lib/file_rights.h"
#include "lib/rightful_names.h"

std::vector<std::uint8_t> first_pages(const isam_file& file) {
    std::vector<std::uint8_t> pages(4 * page_size);
    std::memcpy(pages.data(), head_page::mark, sizeof head_page::mark);
    put_be16(pages.data() + head_page::node_length, page_size - 1);
    pages[head_page::version] = 2;
    put_be16(pages.data() + head_page::record_length, static_cast<std::uint16_t>(file.record_length));
    // Each file counts from elsewhere, lest a control file be taken for that of another one.
    put_be64(pages.data() + page_size + meta_page::number,
             static_cast<std::uint64_t>(std::chrono::system_clock::now().time_since_epoch().count()));
    put_be32(pages.data() + page_size + meta_page::pages, 4);
    for (std::size_t copy : {2, 3}) write_keys(file, pages.data() + copy * page_size);
    return pages;
}

bool head_is_sound(isam_file& file, std::uint32_t page) {
    std::vector<std::uint8_t> right = first_pages(file);
    const std::uint8_t* wanted = right.data() + std::size_t{page} * page_size;
    const std::uint8_t* found = find_page(begin_view(file), page);
    if (found == nullptr) return false;  // by a live control file that is damaged
    if (page != 0) return std::memcmp(wanted, found, page_size) == 0;
    constexpr std::size_t behind_version = head_page::version + 1;  // which others may set
    return std::memcmp(wanted, found, head_page::version) == 0 &&
           std::memcmp(wanted + behind_version, found + behind_version, 3) == 0;
}

constexpr char new_index[] = ".idx.tmp", new_data[] = ".dat.tmp";

// 0, ENOENT, or why it can't be told.
static int look_for(const std::string& name) {
    struct stat status;
    return lstat(name.c_str(), &status) == 0 ? 0 : errno;
}

static int remove_name(const std::string& name) {
    return unlink_rightly_named(name) == 0 || errno == ENOENT ? 0 : errno;
}

static int move_name(const std::string& from, const std::string& to) {
    return rename_rightly_named(from, to) == 0 ? 0 : errno;
}

// The data that belongs to a new index has its owner. Others' would take the place of his records.
static int finish_data(const std::string& path) {
    struct stat data, other;
    if (lstat((path + new_data).c_str(), &data) != 0) return errno == ENOENT ? 0 : errno;
    // Without records there, these may be the only ones.
    const bool has_records = lstat((path + ".dat").c_str(), &other) == 0;
    if (has_records) std::ignore = lstat((path + ".idx").c_str(), &other);  // whose owner counts first
    if (!has_records || other.st_uid == data.st_uid) return move_name(path + new_data, path + ".dat");
    remove_name(path + new_data);
    return 0;
}

// Finishes or clears away what was begun under these names.
static int tidy_names(const std::string& path) {
    int error = look_for(path + new_index);
    if (error == ENOENT) return finish_data(path);
    if (error == 0) error = remove_name(path + new_data);
    if (error == 0) error = look_for(path + ".idx");
    if (error == ENOENT) error = remove_name(path + ".dat");
    return error != 0 ? error : remove_name(path + new_index);
}

bool creation_is_unfinished(const std::string& path) {
    return look_for(path + new_data) != ENOENT && look_for(path + new_index) != 0;
}

// Takes the control file for the only process that has anything to do with the three files. Until there is an
// index file, it has the rights that one would get.
static int lock_names(shared_control& control, const std::string& path, mapped_file& index) {
    std::string name = control_name(path);
    for (int turn = 0; turn < 100; turn++) {
        int error = index.descriptor >= 0
                        ? control_open(control, name, index)
                        : storage_open(control.file, name, O_RDWR | O_NOFOLLOW | O_CREAT, 0666);
        if (error != 0) return error;
        bool mine = wait_for_setup(control, byte_mode::alone) &&
                    lock_byte(control, control_byte::writers, byte_mode::alone) &&
                    lock_byte(control, control_byte::readers, byte_mode::alone);
        bool there = storage_has_name(control.file, name);
        if (mine && there) return 0;
        storage_close(control.file);
        if (there) return ISERR_LOCKED;
    }
    return ISERR_LOCKED;
}

// Calls `work` with the control file, while no other process has the file open or can open it.
template <class worker>
static int with_names(const std::string& path, worker work) {
    if (isam_file* file = find_open(path)) {
        if (int error = exclude_others(*file)) return error;
        int error = work(file->control);
        admit_others(*file);
        return error;
    }
    shared_control control;
    mapped_file index;
    storage_open(index, path + ".idx", O_RDWR);
    int error = lock_names(control, path, index);
    if (error == 0 && index.descriptor >= 0 && !lock_index(index, byte_mode::alone)) error = ISERR_LOCKED;
    if (error == 0) error = work(control);
    bool unused = error != ISERR_LOCKED && look_for(path + ".idx") == ENOENT;
    if (unused && storage_has_name(control.file, control.file.path)) unlink_rightly_named(control.file.path);
    storage_close(index);
    storage_close(control.file);
    return error;
}

int finish_creation(const std::string& path) {
    return with_names(path, [&](shared_control&) { return tidy_names(path); });
}

// The rename that decides, with its witness.
static int decide(const std::string& from, const std::string& to, is_witness* witness,
                  const is_change& change) {
    if (witness == nullptr) return move_name(from, to);
    if (int error = witness->announce(change)) return error;
    int error = move_name(from, to);
    if (error == 0)
        witness->confirm();
    else
        witness->withdraw();
    return error;
}

// A new file that takes an old one's place is as open as that was, at any moment. Not so a private one: a
// colleague may have put the old one there.
static int open_new(mapped_file& file, const std::string& name, const std::string& old, bool is_private) {
    file_rights replaced;
    const bool replaces = !is_private && read_rights(old, replaced);
    const int error =
        storage_open(file, name, O_RDWR | O_CREAT | O_EXCL, replaces || is_private ? 0600 : 0666);
    return error == 0 && replaces && !give_rights_of_replaced(replaced, file.descriptor) ? errno : error;
}

// The key descriptions must outlive a power cut: all else can be made from the records.
static int write_new_files(const isam_file& plan, bool is_private, std::uint64_t& inode) {
    mapped_file index, data;
    int error = open_new(index, plan.path + new_index, plan.path + ".idx", is_private);
    if (error == 0) error = storage_write(index, 0, first_pages(plan));
    if (error == 0) error = storage_sync(index);
    inode = index.inode;
    storage_close(index);
    if (error == 0) error = open_new(data, plan.path + new_data, plan.path + ".dat", is_private);
    storage_close(data);
    return error;
}

// EEXIST when there is an index file, or records without one.
static int check_names_are_free(const std::string& path) {
    if (int error = look_for(path + ".idx"); error != ENOENT) return error == 0 ? EEXIST : error;
    struct stat data;
    if (lstat((path + ".dat").c_str(), &data) == 0) return data.st_size > 0 ? EEXIST : 0;
    return errno == ENOENT ? 0 : errno;
}

bool isunindexed(const std::string& path) {
    return look_for(path + ".idx") == ENOENT && look_for(path + new_index) == ENOENT &&
           check_names_are_free(path) == EEXIST;
}

static int create_names(const isam_file& plan, shared_control& control, is_creation how,
                        is_witness* witness) {
    const std::string& path = plan.path;
    if (int error = tidy_names(path)) return error;
    int error = check_names_are_free(path);
    bool replaces = error == EEXIST;
    if (error != 0 && !(replaces && how.replaces)) return error;
    std::uint64_t reserved = 0;  // a file that can't be opened for lack of room is of no use
    error = storage_reserve(control.file, reserved, control_first_size(plan.control), true);
    is_change change = {.path = path};
    if (error == 0) error = write_new_files(plan, how.is_private, change.inode);
    if (error == 0) error = decide(path + new_index, path + ".idx", witness, change);
    if (error != 0) {  // not as after a death: records without an index stay
        if (remove_name(path + new_data) == 0) remove_name(path + new_index);
        return error == ENOSPC ? ISERR_NO_SPACE : error;
    }
    move_name(path + new_data, path + ".dat");  // else whoever opens the file does it
    if (replaces || how.is_private)             // it has the old file's records and rights
        unlink_rightly_named(control.file.path);
    return 0;
}

int create_file(const isam_file& plan, is_creation how, is_witness* witness) {
    if (!how.replaces && find_open(plan.path) != nullptr) return EEXIST;
    return with_names(plan.path,
                      [&](shared_control& control) { return create_names(plan, control, how, witness); });
}

static int rename_names(const std::string& from, const std::string& to, bool replaces,
                        const shared_control& control) {
    int error = tidy_names(to);
    if (error == 0 && !replaces) error = check_names_are_free(to);
    if (error == 0) error = move_name(from + ".idx", to + new_index);
    if (error == 0) error = move_name(from + ".dat", to + new_data);
    if (error == 0) error = move_name(to + new_index, to + ".idx");
    if (error != 0) {
        move_name(to + new_data, from + ".dat");
        move_name(to + new_index, from + ".idx");
        return error;
    }
    move_name(to + new_data, to + ".dat");  // else whoever opens the file does it
    remove_gate(from + ".lok");
    // The new file's control file vouches for its indexes, which spares its first user a comparison.
    if (move_name(from + ".lok", to + ".lok") != 0 || control.file.path != to + ".lok")
        unlink_rightly_named(control.file.path);
    return 0;
}

int isrename(const std::string& from, const std::string& to, bool replaces) {
    if (!from.starts_with('/') || !to.starts_with('/')) return result(ISERR_ARGUMENT);
    if (find_open(from) != nullptr || find_open(to) != nullptr) return result(ISERR_LOCKED);
    return result(
        with_names(to, [&](shared_control& control) { return rename_names(from, to, replaces, control); }));
}

int remove_names(const std::string& path, is_witness* witness) {
    std::string control = control_name(path);
    if (int error = tidy_names(path)) return error;
    int error = look_for(path + ".idx");
    if (error == ENOENT)  // records without an index
        error = look_for(path + ".dat") == 0
                    ? decide(path + ".dat", path + new_index, witness, {.path = path})
                    : errno;
    else if (error == 0)
        error = decide(path + ".idx", path + new_index, witness, {.path = path});
    if (error != 0) return error;
    tidy_names(path);  // what stays of it is in nobody's way
    unlink_rightly_named(control);
    remove_gate(control);
    return 0;
}

int erase_file(const std::string& path, is_witness* witness) {
    bool is_there = false;
    for (const char* extension : {".idx", ".dat", ".lok", new_index})
        is_there = is_there || look_for(path + extension) != ENOENT;
    return is_there ? with_names(path, [&](shared_control&) { return remove_names(path, witness); }) : ENOENT;
}
