// Upper bounds for what an undo needs. See undo_room.h.
#include "dbaccess/isam/undo_room.h"

void operator+=(undo_room& sum, const undo_room& share) {
    sum.key_pages += share.key_pages;
    sum.inserts += share.inserts;
    sum.deletes += share.deletes;
}

void operator-=(undo_room& sum, const undo_room& share) {
    sum.key_pages -= std::min(sum.key_pages, share.key_pages);
    sum.inserts -= std::min(sum.inserts, share.inserts);
    sum.deletes -= std::min(sum.deletes, share.deletes);
}

// Every level may split, and a new root may come above them.
std::uint64_t pages_for_entry(const file_change& change, int tree) {
    const std::uint8_t* place = change.file->index.bytes + page_size + meta_page::trees +
                                static_cast<std::size_t>(tree) * meta_page::tree_size;
    return std::min<std::uint64_t>(get_be32(place + 4), max_levels) + 1;
}

// Many entries can't all split nodes. Each of the `pages` may be full now; after that a node has to get half
// of its entries anew before it splits again, and every split adds an entry to the level above.
static std::uint64_t most_splits(std::uint64_t pages, std::uint64_t entries, int key_length) {
    std::uint64_t half = static_cast<std::uint64_t>(node_capacity(key_length, 1)) / 2;
    return (pages * half + entries) / (half - 1) + max_levels;
}

std::uint64_t pages_for_undo(const file_change& change, const std::uint8_t* meta) {
    undo_room room = change.file->control.block->kept;
    room += change.keeps;
    if (is_empty(room)) return 0;
    int longest = 0;
    for (const index_key& key : change.file->keys) longest = std::max(longest, key.length);
    std::uint64_t pages = get_be32(meta + meta_page::pages), slots = get_be32(meta + meta_page::slots);
    std::uint64_t free_numbers = slots - std::min<std::uint64_t>(slots, get_be32(meta + meta_page::records));
    std::uint64_t entries = room.key_pages / 2;  // each counts for a leaf and a new root at least
    std::uint64_t for_keys = std::min(room.key_pages, most_splits(pages, entries, longest));
    std::uint64_t for_numbers = std::min(room.inserts * pages_for_entry(change, 0),
                                         most_splits(std::min(pages, free_numbers), room.inserts, 0));
    return for_keys + for_numbers;
}

// On each level a node and its neighbour, where an entry goes and where one comes; twice with the old pages.
int keep_journal_for_undo(file_change& change) {
    if (is_empty(change.keeps)) return 0;
    shared_control& control = change.file->control;
    std::uint64_t slots = 1;
    for (std::size_t tree = 0; tree <= change.file->keys.size(); tree++)
        slots += 4 * pages_for_entry(change, static_cast<int>(tree));
    slots = std::min<std::uint64_t>(slots * (change.can_fail ? 2 : 1), journal_pages);
    while (control.journal_slots() < slots)
        if (int error = control_add_journal_slots(control)) return error;
    return 0;
}
