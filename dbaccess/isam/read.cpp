// The calls that position and read.
#include <cstring>
#include <utility>

#include "dbaccess/isam/locate.h"
#include "dbaccess/isam/record_locks.h"

void stand_on(isam_handle& handle, enum place place, std::uint32_t number, const std::uint8_t* record) {
    handle.place = place;
    handle.number = number;
    handle.before_read.known = false;
    if (const index_key* key = current_key(handle)) {
        key_value(key->desc, record, handle.entry->data());
        put_number(handle.entry->data(), key->length, number);
    }
}

int find_key(const isam_file& file, const is_key_desc* key) {
    if (key == nullptr) return -1;
    if (key->parts == 0) return 0;
    for (std::size_t number = 0; number < file.keys.size(); number++)
        if (same_parts(file.keys[number].desc, *key)) return static_cast<int>(number) + 1;
    return -1;
}

// Into the gap before or behind the record where the handle stands.
static void leave_record(isam_handle& handle, bool behind) {
    handle.before_read.known = false;
    if (handle.place == place::start) return;
    const index_key* key = current_key(handle);
    if (key != nullptr && (behind || stands_at_record(handle)))
        put_gap(handle.entry->data(), *key, handle.number, behind);
    handle.number += behind;
    handle.place = place::gap;
}

int isstart(int number, const is_key_desc* key, int length, const void* record, int how) {
    isam_handle* handle = find_handle(number);
    if (handle == nullptr) return -1;
    int order = find_key(*handle->file, key);
    if (order < 0) return result(ISERR_KEY);
    bool by_value = how == ISEQUAL || how == ISGREAT || how == ISGTEQ;
    if (length != 0 || (how != ISFIRST && how != ISLAST && !by_value) ||
        (by_value && order > 0 && record == nullptr))
        return result(ISERR_ARGUMENT);
    const index_key* values = order > 0 ? &handle->file->keys[static_cast<std::size_t>(order) - 1] : nullptr;
    search search = make_search(values, how, record);
    std::uint32_t found = 0;
    int error = look_consistently(
        *handle, [&](const page_view& view) { return find_record(*handle, order, view, search, found); });
    if (error != 0 || how == ISLAST) handle->path_state = ~std::uint64_t{0};
    if (error != 0 && error != ISERR_END && error != ISERR_NOT_FOUND) return result(error);
    handle->key = order;
    handle->place = by_value ? place::gap : place::start;
    handle->number = search.number + (how == ISGREAT);
    handle->before_read.known = false;
    handle->scan = {how == ISFIRST ? ISNEXT : how == ISLAST ? ISPREV : 0, 0, handle->seen_state};
    if (error == 0) {
        handle->place = place::before;
        handle->number = found;
        isrecnum = static_cast<std::int32_t>(found);
    }
    const bool finds_last = how == ISLAST && error == 0;
    if (order > 0 && (how != ISLAST || finds_last))
        copy_entry(*handle->entry, finds_last ? *handle->found : search.value, *values);
    if (how == ISLAST) leave_record(*handle, true);
    return result(error == ISERR_END ? 0 : error);
}

// Reads and locks in one step while nobody can change anything.
static int read_locked(isam_handle& handle, const search& search, bool waits, std::uint32_t& number) {
    isam_file& file = *handle.file;
    if (file.only_readable) return EACCES;
    if (!control_own(file.control)) return owned_elsewhere(file.control);
    int error = finish_journal(file);
    page_view view = begin_view(file);
    if (error == 0) error = find_record(handle, handle.key, view, search, number);
    if (error == 0) error = lock_record(file.control, number);
    if (error == ISERR_LOCKED && waits) islockrecords = locked_together(file.control, number);
    control_disown(file.control);
    if (error == 0) handle.locks.insert(number);
    return error;
}

// To what find_record has found.
static void move_on(isam_handle& handle, std::uint32_t found) {
    handle.before_read = {true, handle.place, handle.number};
    std::swap(handle.entry_before, handle.found);
    std::swap(handle.entry_before, handle.entry);
    handle.place = place::on;
    handle.number = found;
}

static void count_scan(isam_handle& handle, int how) {
    auto& scan = handle.scan;
    if (how == ISFIRST || how == ISLAST)
        scan = {how == ISFIRST ? ISNEXT : ISPREV, 1, handle.seen_state};
    else if (how == scan.how && scan.state == handle.seen_state)
        ++scan.count;
    else
        scan.how = 0;
}

int isreturn(int number) {
    isam_handle* handle = find_handle(number);
    if (handle == nullptr) return -1;
    if (!handle->before_read.known) return result(ISERR_NO_CURRENT);
    handle->place = handle->before_read.place;
    handle->number = handle->before_read.number;
    handle->before_read.known = false;
    std::swap(handle->entry, handle->entry_before);
    handle->scan.how = 0;
    handle->path_state = ~std::uint64_t{0};
    return result(0);
}

int isread(int number, void* record, int how) {
    isam_handle* handle = find_handle(number);
    if (handle == nullptr) return -1;
    bool lock = how & ISLOCK, waits = how & ISWAIT;
    how &= ~(ISLOCK | ISWAIT);
    if (record == nullptr || how < ISFIRST || how > ISGTEQ) return result(ISERR_ARGUMENT);
    search search = make_search(current_key(*handle), how, record);
    std::uint32_t found = 0;
    auto look = [&](const page_view& view) { return find_record(*handle, handle->key, view, search, found); };
    int error = lock ? read_locked(*handle, search, waits, found) : look_consistently(*handle, look);
    if (error != 0) {
        handle->path_state = ~std::uint64_t{0};
        handle->scan.how = 0;
        if (error == ISERR_END && (how == ISNEXT || how == ISPREV))
            leave_record(*handle, how == ISNEXT && stands_at_record(*handle));
        return result(error);
    }
    // Another process may have changed the current record's key: reading on goes on from where it stood.
    if (how != ISCURR || handle->place != place::on) {
        move_on(*handle, found);
        count_scan(*handle, how == ISCURR ? handle->scan.how : how);
    }
    std::memcpy(record, handle->record.data(), handle->record.size() - 1);
    isrecnum = static_cast<std::int32_t>(found);
    return result(0);
}

int isheld(int number, std::int32_t record) {
    isam_handle* handle = find_handle(number);
    if (handle == nullptr) return -1;
    shared_control& control = handle->file->control;
    if (handle->file->only_readable) return result(EACCES);
    if (!control_own(control)) return result(owned_elsewhere(control));
    bool held = locked_elsewhere(control, static_cast<std::uint32_t>(record));
    control_disown(control);
    return result(held ? ISERR_LOCKED : 0);
}

bool ispassed(int number, std::int32_t record, int how) {
    isam_handle* handle = find_handle(number);
    const index_key* key = handle != nullptr ? current_key(*handle) : nullptr;
    std::uint32_t wanted = static_cast<std::uint32_t>(record);
    if (key == nullptr || handle->place == place::start) return false;
    if (look_consistently(*handle, [&](const page_view& view) { return fetch(*handle, view, wanted); }) != 0)
        return false;
    tree_entry entry;
    key_value(key->desc, handle->record.data(), entry.data());
    put_number(entry.data(), key->length, wanted);
    int side = std::memcmp(entry.data(), handle->entry->data(), static_cast<std::size_t>(key->length) + 4);
    return how == ISPREV ? side >= 0 : stands_at_record(*handle) ? side <= 0 : side < 0;
}

int isposition(int number, const is_key_desc* key, std::int32_t wanted, void* record) {
    isam_handle* handle = find_handle(number);
    if (handle == nullptr) return -1;
    int order = find_key(*handle->file, key);
    if (order < 0) return result(ISERR_KEY);
    if (record == nullptr) return result(ISERR_ARGUMENT);
    int error = look_consistently(*handle, [&](const page_view& view) {
        return fetch(*handle, view, static_cast<std::uint32_t>(std::max(wanted, 0)));
    });
    if (error != 0) return result(error);
    handle->key = order;
    handle->path_state = ~std::uint64_t{0};
    handle->scan.how = 0;
    stand_on(*handle, place::on, static_cast<std::uint32_t>(wanted), handle->record.data());
    std::memcpy(record, handle->record.data(), handle->record.size() - 1);
    isrecnum = wanted;
    return result(0);
}
