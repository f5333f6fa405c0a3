// Creating and removing indexed files. See files.h.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstring>

#include "dbaccess/isam/files.h"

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

bool head_is_sound(const isam_file& file, std::size_t page) {
    std::vector<std::uint8_t> right = first_pages(file);
    const std::uint8_t *wanted = right.data() + page * page_size,
                       *found = file.index.bytes + page * page_size;
    if (page != 0) return std::memcmp(wanted, found, page_size) == 0;
    constexpr std::size_t behind_version = head_page::version + 1;  // which others may set
    return std::memcmp(wanted, found, head_page::version) == 0 &&
           std::memcmp(wanted + behind_version, found + behind_version, 3) == 0;
}

// Takes the control file for the only process that has anything to do with the three files.
static int lock_names(shared_control& control, const std::string& path, int flags) {
    std::string name = control_name(path);
    for (int turn = 0; turn < 100; turn++) {
        if (int error = storage_open(control.file, name, O_RDWR | O_NOFOLLOW | flags, 0666)) return error;
        bool mine = wait_for_setup(control, byte_mode::alone) &&
                    lock_byte(control, control_byte::writers, byte_mode::alone) &&
                    lock_byte(control, control_byte::readers, byte_mode::alone);
        struct stat status;
        bool there = stat(name.c_str(), &status) == 0 && status.st_ino == control.file.inode;
        if (mine && there) return 0;
        storage_close(control.file);
        if (there) return ISERR_LOCKED;
    }
    return ISERR_LOCKED;
}

static int create_files(isam_file& file) {
    if (int error = storage_open(file.data, file.path + ".dat", O_RDWR | O_CREAT | O_EXCL, 0666))
        return error;
    int error = storage_open(file.index, file.path + ".idx", O_RDWR | O_CREAT | O_EXCL, 0666);
    if (error != 0) {
        unlink((file.path + ".dat").c_str());
        return error;
    }
    error = storage_write(file.index, 0, first_pages(file));
    std::uint64_t reserved = 0;
    std::size_t needed = control_first_size(file.control);
    if (error == 0) error = storage_reserve(file.control.file, reserved, needed, true);
    if (error == 0 && !covers(file.index, 4 * page_size)) error = ISERR_FORMAT;
    bool writable = maps_can_be_written(file);
    if (error == 0) error = storage_map(file.index, 0, writable);
    if (error == 0) error = storage_map(file.data, 0, writable);
    if (error == 0) error = storage_map(file.control.file, 0, true);
    if (error != 0)
        for (const char* extension : {".idx", ".dat"}) unlink((file.path + extension).c_str());
    return error == ENOSPC ? ISERR_NO_SPACE : error;
}

int build_file(const std::string& path, int record_length, const index_key& primary, isam_file*& file) {
    if (find_open(path) != nullptr) return EEXIST;
    auto made = std::make_unique<isam_file>();
    made->path = path;
    made->record_length = record_length;
    made->key_serial = 1;
    made->keys = {primary};
    made->unsynced_keys = true;
    shared_control& control = made->control;
    control_plan(control, record_length, made->keys.size());
    bool had_control = access(control_name(path).c_str(), F_OK) == 0;
    int error = lock_names(control, path, O_CREAT);
    if (error != 0) return error;
    error = create_files(*made);
    if (error != 0) {
        if (!had_control) unlink(control.file.path.c_str());
        close_parts(*made);
        return error;
    }
    control.block = reinterpret_cast<control_block*>(control.file.bytes);
    control_format(control);
    vouch_for_indexes(*made);
    lock_index(made->index, byte_mode::shared);
    control_claim_row(control);
    lock_byte(control, control_byte::setup, byte_mode::free);
    made->handles = made->exclusive_handles = 1;
    file = &remember_file(std::move(made));
    return 0;
}

static int remove_names(const std::string& path) {
    int removed = 0, first_error = 0;
    for (const std::string& name : {control_name(path), path + ".idx", path + ".dat"}) {
        if (unlink(name.c_str()) == 0)
            removed++;
        else if (errno != ENOENT && first_error == 0)
            first_error = errno;
    }
    return first_error != 0 ? first_error : removed == 0 ? ENOENT : 0;
}

int erase_file(const std::string& path) {
    if (isam_file* file = find_open(path)) {
        if (int error = exclude_others(*file)) return error;
        int error = remove_names(path);
        admit_others(*file);
        return error;
    }
    shared_control control;
    bool exists = access((path + ".idx").c_str(), F_OK) == 0;
    int error = lock_names(control, path, exists ? O_CREAT : 0);
    if (error != 0 && error != ENOENT) return error;
    mapped_file index;
    bool used = storage_open(index, path + ".idx", O_RDWR) == 0 && !lock_index(index, byte_mode::alone);
    error = used ? ISERR_LOCKED : remove_names(path);
    storage_close(index);
    storage_close(control.file);
    return error;
}
