// Comparing the indexes with the records. See check.h.
#include "dbaccess/isam/check.h"

#include <algorithm>
#include <cstring>

#include "dbaccess/isam/files.h"
#include "dbaccess/isam/tree.h"

namespace {

// Holds the index trees against the records, entry by entry, and tells each fault as a line of
// text. verify_indexes first compares the counts of the control file with the sizes and records it
// finds, then runs one tree_check for the tree of free record numbers and one for each key. They
// all mark their pages in the same `seen`, and check_free_pages must come after them, because a
// page still unmarked at the end belongs to nothing. count_lost_records goes from the entries of
// the first index to the records and serves where records are fewer than the control file says.
struct tree_check {
    const page_view& view;
    const index_key* key;     // nullptr: the tree of free record numbers
    // Shared by all trees of a run, so a page reached twice, through a loop or from two trees, is
    // noticed.
    std::vector<bool>& seen;  // pages
    std::uint32_t slots;
    std::vector<std::uint8_t>& room;  // for a record
    tree root = {};
    std::uint32_t entries = 0;
    std::string fault = {};
    const std::uint8_t* previous = nullptr;  // entry of a leaf
    int duplicates = 0;

    bool fail(const std::string& text) {
        fault = text;
        return false;
    }

    // An entry of a leaf is the value of the key and then the record number in four bytes. The
    // tree of free numbers is looked up with key length 0, so there the number follows at once.
    bool check_record(const std::uint8_t* entry) {
        std::size_t length = static_cast<std::size_t>(root.key_length);
        std::uint32_t number = get_be32(entry + length);
        std::string name = "record " + std::to_string(number);
        if (number == 0 || number > slots) return fail("names " + name + ", which cannot be");
        const std::uint8_t* record = find_slot(view, number, room.data());
        bool exists = record != nullptr && record[view.file->record_length] == record_exists;
        // The trees of keys may name only records that exist, the tree of free numbers only those
        // that don't. Behind this test a key has a record to take its value from, so the steps
        // below need no check for nullptr.
        if (exists != (key != nullptr))
            return fail((exists ? "takes for free " : "names the deleted ") + name);
        tree_entry value;
        if (key != nullptr) key_value(key->desc, record, value.data());
        if (key != nullptr && std::memcmp(value.data(), entry, length) != 0)
            return fail("has a wrong value for " + name);
        // Entries are sorted by value, so equal ones are neighbours, also across leaves, as
        // `previous` outlives the page. Three records with one value count as 2.
        if (key != nullptr && !(key->desc.flags & ISDUPS) && previous != nullptr)
            duplicates += std::memcmp(previous, entry, length) == 0;
        previous = entry;
        if (++entries % 65536 == 0) control_go_on(view.file->control);
        return true;
    }

    // All entries below this page must lie in [low, high).
    bool check_page(std::uint32_t page, int level, const std::uint8_t* low, const std::uint8_t* high) {
        std::string name = "page " + std::to_string(page);
        // A page number comes from the file and may be anything, so it is tested before it is used
        // as an index into `seen`.
        const std::uint8_t* node = page >= 4 && page < seen.size() ? find_page(view, page) : nullptr;
        if (node == nullptr || seen[page]) return fail("leads to " + name + ", which is not its own");
        seen[page] = true;
        int size = entry_size(root.key_length, level), count = load16(node + node_page::count);
        // This must hold before the loop: `count` decides how far into the page the entries are
        // read.
        if (node[0] != node_page::tree_mark || node[node_page::level] != level || count < 1 ||
            load16(node + node_page::key_length) != root.key_length ||
            count > node_capacity(root.key_length, level))
            return fail("is damaged in " + name);
        // The record number takes part in the order, so entries with equal values still have just
        // one right sequence.
        std::size_t length = static_cast<std::size_t>(root.key_length) + 4;
        for (int number = 0; number < count; number++) {
            const std::uint8_t* entry = node + node_page::entries + number * size;
            // In an inner page the first entry's value is not looked at: its child goes on with
            // the `low` of this page.
            if (level == 0 || number > 0) {
                // From the second entry of a leaf on, equal is a fault too: memcmp gives 0, which
                // is more than -1. The first entry of a leaf may equal the bound from above, and
                // so may an entry of an inner page, since 0 is not more than 0.
                if (low != nullptr && std::memcmp(low, entry, length) > (level == 0 && number > 0 ? -1 : 0))
                    return fail("is out of order in " + name);
                low = entry;
            }
            if (level == 0 && !check_record(entry)) return false;
            // A child ends where the next entry begins, and the last child ends where this page
            // does.
            const std::uint8_t* next = level > 0 && number + 1 < count ? entry + size : high;
            if (level > 0 && !check_page(get_be32(entry + length), level - 1, low, next)) return false;
        }
        // `low` is now the last entry compared here, or the bound from above if there was none.
        // nullptr means no bound, as at the left and right edges of the tree.
        return low == nullptr || high == nullptr || std::memcmp(low, high, length) < 0 ||
               fail("is out of order in " + name);
    }

    void check_tree(int number, std::uint32_t expected) {
        if (!find_tree(view, number, key != nullptr ? key->length : 0, root))
            fail("is damaged");
        else if (root.levels > 0)
            check_page(root.root, root.levels - 1, nullptr, nullptr);
        // After another fault the walk has stopped early, and its count would say nothing. A tree
        // without levels gets here with 0 entries, which is right only if 0 are expected.
        if (fault.empty() && entries != expected)
            fail("has " + std::to_string(entries) + " entries for " + std::to_string(expected) + " records");
    }
};

}  // namespace

// Pages that belong to nothing are no harm, but they are lost until the indexes are rebuilt.
static std::string check_free_pages(const page_view& view, std::uint32_t page, std::vector<bool>& seen) {
    while (page != 0) {
        const std::uint8_t* free =
            page >= 4 && page < seen.size() && !seen[page] ? find_page(view, page) : nullptr;
        // A list that runs in a circle meets a page already marked and ends here, as does one that
        // leads into a tree.
        if (free == nullptr || free[0] != node_page::free_mark) return "The list of free pages is damaged";
        seen[page] = true;
        page = get_be32(free + node_page::next_free);
    }
    std::size_t lost = 0;
    for (std::size_t number = 4; number < seen.size(); number++) lost += !seen[number];
    return lost == 0 ? "" : std::to_string(lost) + " pages belong to no index";
}

namespace {

struct slot_counts {
    std::uint32_t records = 0;
    std::uint32_t blank = 0;  // as no deleted record leaves them
};

}  // namespace

static slot_counts count_slots(const page_view& view, std::uint32_t slots, std::vector<std::uint8_t>& room) {
    slot_counts counts;
    for (std::uint32_t number = 1; number <= slots; number++) {
        if (number % 65536 == 0) control_go_on(view.file->control);
        const std::uint8_t* const record = find_slot(view, number, room.data());
        // A slot that can't be had counts neither as a record nor as blank.
        if (record == nullptr) continue;
        if (record[view.file->record_length] == record_exists)
            ++counts.records;
        else
            counts.blank +=
                std::all_of(record, record + slot_size(*view.file), [](auto byte) { return byte == 0; });
    }
    return counts;
}

static std::string lost_records(const char* reason, std::uint32_t missing, std::uint32_t known) {
    return std::string(reason) + ": " + std::to_string(missing) + " of " + std::to_string(known) +
           " records are missing";
}

std::uint32_t count_lost_records(isam_file& file) {
    const page_view view = begin_view(file);
    const std::uint8_t* const meta = find_page(view, 1);
    if (meta == nullptr) return UINT32_MAX;
    // The count of slots is held to what the data file has room for, plus one, so a damaged number
    // can't make the loops run on for long.
    const auto slots = static_cast<std::uint32_t>(
        std::min<std::size_t>(get_be32(meta + meta_page::slots), file.data.size / slot_size(file) + 1));
    std::vector<std::uint8_t> room(slot_size(file));
    // Where the cut has also cost pages of the index, only the numbers of records tell.
    const std::uint32_t known = get_be32(meta + meta_page::records);
    const slot_counts found = count_slots(view, slots, room);
    std::uint32_t lost = 0;
    const index_key& key = file.keys.front();
    const auto length = static_cast<std::size_t>(key.length);
    tree names;
    tree_path path;
    tree_entry value = {};
    bool goes_on = find_tree(view, 1, key.length, names) && names.levels > 0 &&
                   tree_find(view, names, value.data(), path);
    std::uint32_t entries = 0;  // a damaged index can lead to the same pages again and again
    for (; goes_on && path.levels > 0 && entries < slots; goes_on = tree_next(view, names, path)) {
        if (++entries % 65536 == 0) control_go_on(file.control);
        const std::uint8_t* const entry = path_entry(names, path);
        const std::uint32_t number = get_be32(entry + length);
        const std::uint8_t* const record = number <= slots ? find_slot(view, number, room.data()) : nullptr;
        // A number beyond the slots and a record that exists are both passed over. What remains is
        // an entry for a record marked as not there, and its bytes decide.
        if (!record || record[file.record_length] == record_exists) continue;
        key_value(key.desc, record, value.data());
        lost += std::memcmp(value.data(), entry, length) != 0;
    }
    // The larger of two findings counts. With 100 known, 90 found and 4 blank slots, the second is
    // min(10, 4) = 4, and 7 from the index would win. The inner min keeps the difference from
    // wrapping below 0 when more records are found than known.
    return std::max(lost, std::min(known - std::min(known, found.records), found.blank));
}

bool verify_indexes(isam_file& file, const check_listener& tell, check_counts* counts) {
    check_counts uncounted;
    check_counts& found = counts ? *counts : uncounted;
    found = {};
    bool good = true;
    // Only what goes through `report` makes the result false. Duplicates go to `tell` directly and
    // leave it as it is.
    auto report = [&](const std::string& line) {
        good = false;
        if (tell) tell(line);
    };
    storage_refresh(file.data, 0);
    page_view view = begin_view(file);
    const std::uint8_t* meta = find_page(view, 1);
    if (meta == nullptr) return report("The control file is damaged"), false;
    std::uint32_t pages = get_be32(meta + meta_page::pages), slots = get_be32(meta + meta_page::slots),
                  known = get_be32(meta + meta_page::records);
    std::vector<std::uint8_t> room(slot_size(file));
    std::uint32_t stored = static_cast<std::uint32_t>(file.data.size / slot_size(file));
    if (find_slot(view, stored + 1, room.data())) stored++;  // of a change that isn't in the files yet
    if (!head_is_sound(file, 0)) report("The head of the index file is damaged");
    if (!head_is_sound(file, 2) || !head_is_sound(file, 3))
        report("A copy of the key descriptions is damaged");
    if (get_be32(meta + meta_page::rebuilding) != 0) report("A rebuild of the indexes was interrupted");
    // The check ends here, because the trees would name records behind the end of the data.
    if (slots > stored) {
        found.lost = known - std::min(known, count_slots(view, stored, room).records);
        return report(lost_records("The data file is too short", found.lost, known)), false;
    }
    if (pages < 4 || !covers(file.index, std::size_t{pages} * page_size))
        return report("The index file is too short"), false;
    std::uint32_t records = count_slots(view, slots, room).records;
    if (records != known) report("The number of records is wrong");
    if (records < known) found.lost = count_lost_records(file);
    if (found.lost > 0) report(lost_records("The data file has holes", found.lost, known));
    // `stored` can reach beyond `slots`. Records in that part are in no count of the control file,
    // and they show as a difference between the two sums.
    if (count_slots(view, stored, room).records != records) report("There are records that no index knows");
    std::vector<bool> seen(pages);
    for (int number = 0; number <= static_cast<int>(file.keys.size()); number++) {
        // Keys are numbered from 1, as 0 is the tree of free record numbers, so key 1 is found at
        // position 0.
        const index_key* key = number == 0 ? nullptr : &file.keys[static_cast<std::size_t>(number) - 1];
        tree_check check = {view, key, seen, slots, room};
        std::string name = key != nullptr ? "Index " + std::to_string(number) : "The list of free records";
        // Each slot is either a record or free: 100 slots with 93 records need 7 entries in the
        // free tree and 93 in each index.
        check.check_tree(number, key != nullptr ? records : slots - records);
        if (!check.fault.empty()) report(name + " " + check.fault);
        if (check.duplicates > 0 && tell)
            tell(name + " is unique, but " + std::to_string(check.duplicates) +
                 " records have the value of another one");
        found.duplicates += check.duplicates;
    }
    std::string lost = check_free_pages(view, get_be32(meta + meta_page::free_page), seen);
    // After another fault a tree may have been left half walked, and its other pages would only
    // seem lost.
    if (!lost.empty() && good) report(lost);
    return good;
}
