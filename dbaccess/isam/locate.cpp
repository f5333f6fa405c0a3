// Searching by key and by record number. See locate.h.
#include "dbaccess/isam/locate.h"

#include <unistd.h>

#include <cstring>

void put_number(std::uint8_t* entry, int key_length, std::uint32_t number) {
    put_be32(entry + key_length, number);
}

void put_gap(std::uint8_t* entry, const index_key& key, std::uint32_t number, bool behind) {
    const bool has_equals = key.desc.flags & ISDUPS;
    put_number(entry, key.length, has_equals ? number + behind : behind ? 0xFFFFFFFF : 0);
}

void put_wanted(search& search, const index_key& key, const void* record) {
    key_value(key.desc, static_cast<const std::uint8_t*>(record), search.value.data());
    put_number(search.value.data(), key.length, search.how == ISGREAT ? 0xFFFFFFFF : 0);
}

constexpr std::uint64_t no_state = ~std::uint64_t{0};

// First or last entry, or the one at or before a wanted entry.
static bool find_entry(const page_view& view, tree_path& path, const tree& tree, const std::uint8_t* wanted,
                       bool before) {
    if (tree.levels == 0) return path.levels = 0, true;
    if (!before) return tree_find(view, tree, wanted, path);
    return tree_find(view, tree, wanted, path, true) && tree_previous(view, tree, path);
}

// Whoever steps through an index will want the records of the entries that follow; they lie anywhere.
static void fetch_ahead(const isam_handle& handle, bool back) {
    int ahead = handle.path.steps[0].entry + (back ? -4 : 4);
    if (ahead < 0 || ahead >= handle.path.count) return;
    const tree& tree = handle.path_tree;
    std::uint8_t number[4];
    std::memcpy(
        number,
        handle.path.leaf + node_page::entries + ahead * entry_size(tree.key_length, 0) + tree.key_length, 4);
    const std::uint8_t* record = handle.file->data.bytes + slot_at(*handle.file, get_be32(number));
    __builtin_prefetch(record);
    __builtin_prefetch(record + 64);
}

// Where next and previous go on after a change of the file: from the value where the handle stands.
[[gnu::noinline]] static bool find_place_anew(isam_handle& handle, const page_view& view, bool back) {
    tree_path& path = handle.path;
    if (!find_tree(view, handle.key, current_key(handle)->length, handle.path_tree)) return false;
    const tree& tree = handle.path_tree;
    if (handle.place == place::start && back) return path.levels = 0, true;
    tree_entry wanted;
    if (handle.place == place::start)
        wanted.fill(0);
    else
        copy_entry(wanted, *handle.entry, *current_key(handle));
    if (stands_at_record(handle)) put_gap(wanted.data(), *current_key(handle), handle.number, !back);
    return find_entry(view, path, tree, wanted.data(), back);
}

// Next and previous start from the handle's place. While nothing has changed in the file, that is one step.
static bool step(isam_handle& handle, const page_view& view, bool back) {
    tree_path& path = handle.path;
    const bool stands = handle.place == place::on || handle.place == place::before;
    if (handle.path_state != view.state || path.levels == 0 || !stands)
        return find_place_anew(handle, view, back);
    if (back) return tree_previous(view, handle.path_tree, path);
    return handle.place == place::before || tree_next(view, handle.path_tree, path);
}

// Behind too high a count stands nothing, among which no search finds its way.
static int not_found(const tree& tree, const tree_path& path) {
    if (tree.levels == 0 || path.count < 2) return ISERR_NOT_FOUND;
    const int size = entry_size(tree.key_length, 0);
    const std::uint8_t* const first = path.leaf + node_page::entries;
    const int way = std::memcmp(first, first + (path.count - 1) * size, static_cast<std::size_t>(size));
    return way < 0 ? ISERR_NOT_FOUND : ISERR_FORMAT;
}

static int locate_by_key(isam_handle& handle, int key, const page_view& view, const search& search,
                         std::uint32_t& number) {
    const index_key& order = handle.file->keys[static_cast<std::size_t>(key) - 1];
    tree_path& path = handle.path;
    bool sound;
    if (search.how == ISNEXT || search.how == ISPREV) {
        sound = step(handle, view, search.how == ISPREV);
        if (sound && path.levels > 0 && handle.ahead.count == 0) fetch_ahead(handle, search.how == ISPREV);
    } else {
        sound = find_tree(view, key, order.length, handle.path_tree);
        const tree& tree = handle.path_tree;
        if (sound && search.how == ISLAST && tree.levels > 0)
            sound = tree_last(view, tree, path);
        else if (sound)
            sound = find_entry(view, path, tree, search.value.data(), false);
    }
    // Who may only read the file can miss its changes, and must look for his place each time.
    const bool stays = sound && path.levels > 0 && !handle.file->only_readable;
    handle.path_state = stays ? view.state : no_state;
    handle.seen_state = view.state;
    if (!sound) return ISERR_FORMAT;
    bool by_value = search.how == ISEQUAL || search.how == ISGREAT || search.how == ISGTEQ;
    if (path.levels == 0) return by_value ? not_found(handle.path_tree, path) : ISERR_END;
    const std::uint8_t* entry = path_entry(handle.path_tree, path);
    std::size_t length = static_cast<std::size_t>(order.length);
    if (search.how == ISEQUAL && std::memcmp(entry, search.value.data(), length) != 0)
        return not_found(handle.path_tree, path);
    std::memcpy(&number, entry + length, sizeof number);
    number = __builtin_bswap32(number);
    return 0;
}

// A long scan in the order of the file copies many records at once: to touch each page of a map for the first
// time costs more. False when the record has to be fetched by itself.
static bool fetch_in_scan(isam_handle& handle, const page_view& view, std::uint32_t number) {
    constexpr std::size_t long_scan = 256, block = 64 * 1024;
    auto& ahead = handle.ahead;
    const isam_file& file = *handle.file;
    if (ahead.state != view.state || view.valid_journal != 0) ahead.count = ahead.in_a_row = 0;
    ahead.state = view.state;
    ahead.in_a_row = number == ahead.last + 1 ? ahead.in_a_row + 1 : 0;
    ahead.last = number;
    const std::size_t size = slot_size(file);
    if (number - ahead.first >= ahead.count) {
        ahead.count = 0;
        const bool sees_changes = file.control.block != nullptr && !file.only_readable;
        if (ahead.in_a_row < long_scan || !sees_changes || file.data.descriptor < 0) return false;
        ahead.slots.resize(block);
        const auto from = static_cast<off_t>(slot_at(file, number));
        const ssize_t got = pread(file.data.descriptor, ahead.slots.data(), block / size * size, from);
        ahead.first = number;
        ahead.count = got > 0 ? static_cast<std::uint32_t>(static_cast<std::size_t>(got) / size) : 0;
        if (ahead.count == 0) return false;
    }
    std::memcpy(handle.record.data(), &ahead.slots[(number - ahead.first) * size], size);
    return handle.record.back() == record_exists;
}

static int locate_by_number(isam_handle& handle, const page_view& view, const search& search,
                            std::uint32_t& number) {
    const std::uint8_t* meta = find_page(view, 1);
    if (meta == nullptr || load32(meta + meta_page::pages) < 4) return ISERR_FORMAT;
    std::int64_t slots = load32(meta + meta_page::slots), at = search.number, step = 1;
    bool standing = stands_at_record(handle);
    switch (search.how) {
        case ISFIRST: at = 1; break;
        case ISLAST: at = slots, step = -1; break;
        case ISNEXT: at = handle.place == place::start ? 1 : std::int64_t{handle.number} + standing; break;
        case ISPREV:
            if (handle.place == place::start) return ISERR_END;
            at = std::int64_t{handle.number} - 1, step = -1;
            break;
        case ISGREAT: at++; break;
        default: break;
    }
    std::size_t mark = static_cast<std::size_t>(handle.file->record_length);
    for (at = std::max<std::int64_t>(at, step > 0 && search.how != ISEQUAL ? 1 : at); at >= 1 && at <= slots;
         at += step) {
        const std::uint8_t* slot = find_slot(view, static_cast<std::uint32_t>(at), handle.record.data());
        if (slot == nullptr) return ISERR_FORMAT;
        number = static_cast<std::uint32_t>(at);
        if (slot[mark] == record_exists) return 0;
        if (search.how == ISEQUAL) break;
    }
    bool by_value = search.how == ISEQUAL || search.how == ISGREAT || search.how == ISGTEQ;
    return by_value ? ISERR_NOT_FOUND : ISERR_END;
}

// Finds the record in the order of `key`. The handle's path moves along, its place does not.
static int locate(isam_handle& handle, int key, const page_view& view, const search& search,
                  std::uint32_t& number) {
    if (search.how == ISCURR) {
        if (handle.place != place::on && handle.place != place::before) return ISERR_NO_CURRENT;
        number = handle.number;
        return 0;
    }
    return key == 0 ? locate_by_number(handle, view, search, number)
                    : locate_by_key(handle, key, view, search, number);
}

int fetch(isam_handle& handle, const page_view& view, std::uint32_t number) {
    const std::uint8_t* meta = find_page(view, 1);
    if (meta == nullptr) return ISERR_FORMAT;
    if (number == 0 || number > load32(meta + meta_page::slots)) return ISERR_NOT_FOUND;
    const std::uint8_t* slot = find_slot(view, number, handle.record.data());
    if (slot == nullptr) return ISERR_FORMAT;
    if (slot != handle.record.data()) std::memcpy(handle.record.data(), slot, handle.record.size());
    return handle.record.back() == record_exists ? 0 : ISERR_NOT_FOUND;
}

bool learns_of_changes(const isam_file& file) {
    const mapped_file& control = file.control.file;
    return control.bytes != nullptr && (!file.only_readable || storage_has_name(control, control.path));
}

// Like memcmp, most often without a call.
static int compare_entries(const std::uint8_t* a, const std::uint8_t* b, int size) {
    if (size >= 8)
        if (const std::uint64_t x = get_be64(a), y = get_be64(b); x != y) return x < y ? -1 : 1;
    return std::memcmp(a, b, static_cast<std::size_t>(size));
}

// An index that has lost records looks like one at its end.
static bool misses_records(const isam_handle& handle, const page_view& view, int how) {
    const std::uint8_t* meta = find_page(view, 1);
    const auto& scan = handle.scan;
    const bool from_end = how == ISFIRST || how == ISLAST;
    if (meta == nullptr || (!from_end && (scan.how != how || scan.state != view.state))) return false;
    return load32(meta + meta_page::records) != (from_end ? 0 : scan.count) &&
           learns_of_changes(*handle.file);
}

// Most keys are short: that takes no call.
static bool same_entry(const std::uint8_t* a, const std::uint8_t* b, int size) {
    const int last = size - 8;
    if (last < 0 || last > 8) return std::memcmp(a, b, static_cast<std::size_t>(size)) == 0;
    return get_be64(a) == get_be64(b) && get_be64(a + last) == get_be64(b + last);
}

// A record found by an index has the value that stands there, and lies in the direction asked for: or else a
// program that goes on from its value would come by the same records for ever.
static bool fits_index(const isam_handle& handle, const search& search, int size) {
    const std::uint8_t* const found = handle.found->data();
    if (!same_entry(found, path_entry(handle.path_tree, handle.path), size)) return false;
    const int how = search.how;
    if (how == ISGREAT || how == ISGTEQ) return compare_entries(found, search.value.data(), size) >= 0;
    if ((how != ISNEXT && how != ISPREV) || handle.place == place::start) return true;
    const int way = compare_entries(found, handle.entry->data(), size);
    return how == ISPREV ? way < 0 : stands_at_record(handle) ? way > 0 : way >= 0;
}

int find_record(isam_handle& handle, int key, const page_view& view, const search& search,
                std::uint32_t& number) {
    if (int error = locate(handle, key, view, search, number))
        return error == ISERR_END && key > 0 && misses_records(handle, view, search.how) ? ISERR_FORMAT
                                                                                         : error;
    if (search.how != ISNEXT || !fetch_in_scan(handle, view, number))
        if (int error = fetch(handle, view, number))  // an index names no deleted record
            return error == ISERR_NOT_FOUND && search.how != ISCURR ? ISERR_FORMAT : error;
    if (key == 0 || (search.how == ISCURR && handle.place == place::on)) return 0;
    const index_key& order = handle.file->keys[static_cast<std::size_t>(key) - 1];
    key_value(order.desc, handle.record.data(), handle.found->data());
    put_number(handle.found->data(), order.length, number);
    return search.how == ISCURR || fits_index(handle, search, order.length + 4) ? 0 : ISERR_FORMAT;
}
