// Searching the trees. Pages may change under a reader, so nothing that they say is believed unchecked:
// levels go down with every step, counts fit the page, page numbers lie in the file. See tree.h.
#include "dbaccess/isam/tree.h"

#include <cstring>

bool find_tree(const page_view& view, int number, int key_length, tree& tree) {
    const std::uint8_t* meta = find_page(view, 1);
    if (meta == nullptr) return false;
    const std::uint8_t* place =
        meta + meta_page::trees + static_cast<std::size_t>(number) * meta_page::tree_size;
    tree = {number, load32(place), static_cast<int>(load32(place + 4)), key_length};
    return tree.levels >= 0 && tree.levels <= max_levels && load32(meta + meta_page::rebuilding) == 0;
}

static const std::uint8_t* find_node(const page_view& view, const tree& tree, std::uint32_t page, int level,
                                     int& count) {
    const std::uint8_t* node = find_page(view, page);
    if (node == nullptr || node[0] != node_page::tree_mark || node[node_page::level] != level ||
        load16(node + node_page::key_length) != tree.key_length)
        return nullptr;
    count = load16(node + node_page::count);
    return count >= 1 && count <= node_capacity(tree.key_length, level) ? node : nullptr;
}

static std::uint64_t head_of(const std::uint8_t* entry, int length) {
    std::uint64_t head = get_be64(entry);
    return length < 8 ? head >> (64 - 8 * length) : head;
}

// How many of the entries come before `wanted`; with `equal_too`, or are the same. Most comparisons are
// decided by the first 8 bytes, without a call and without a branch to guess.
static int entries_before(const std::uint8_t* entries, int count, int size, int length,
                          const std::uint8_t* wanted, bool equal_too) {
    std::uint64_t head = head_of(wanted, length);
    int low = 0;
    while (count > 0) {
        int half = count / 2;
        const std::uint8_t* entry = entries + (low + half) * size;
        std::uint64_t other = head_of(entry, length);
        bool before = other < head;
        if (other == head) [[unlikely]] {
            int order =
                length > 8 ? std::memcmp(entry + 8, wanted + 8, static_cast<std::size_t>(length) - 8) : 0;
            before = order < 0 || (order == 0 && equal_too);
        }
        low = before ? low + half + 1 : low;
        count = before ? count - half - 1 : half;
    }
    return low;
}

static std::uint32_t child_of(const tree& tree, const std::uint8_t* node, int entry) {
    std::uint8_t number[4];
    std::memcpy(number,
                node + node_page::entries + entry * entry_size(tree.key_length, 1) + tree.key_length + 4, 4);
    return get_be32(number);
}

bool tree_find(const page_view& view, const tree& tree, const std::uint8_t* wanted, tree_path& path,
               bool may_end) {
    path.levels = 0;
    std::uint32_t page = tree.root;
    int length = tree.key_length + 4;
    for (int level = tree.levels - 1; level >= 0; level--) {
        int count;
        const std::uint8_t* node = find_node(view, tree, page, level, count);
        if (node == nullptr) return false;
        const std::uint8_t* entries = node + node_page::entries;
        int size = entry_size(tree.key_length, level);
        std::size_t at = static_cast<std::size_t>(level);
        if (level > 0) {
            int child = entries_before(entries + size, count - 1, size, length, wanted, true);
            path.steps[at] = {page, child};
            page = child_of(tree, node, child);
            continue;
        }
        path.steps[at] = {page, entries_before(entries, count, size, length, wanted, false)};
        path.leaf = node;
        path.count = count;
    }
    path.levels = tree.levels;
    if (path.levels == 0 || may_end || path.steps[0].entry < path.count) return true;
    path.steps[0].entry--;
    return tree_next(view, tree, path);
}

// Goes down from `level` to the first or last entry below it.
static bool go_down(const page_view& view, const tree& tree, tree_path& path, int level, std::uint32_t page,
                    bool last) {
    for (; level >= 0; level--) {
        int count;
        const std::uint8_t* node = find_node(view, tree, page, level, count);
        if (node == nullptr) return false;
        int entry = last ? count - 1 : 0;
        path.steps[static_cast<std::size_t>(level)] = {page, entry};
        if (level > 0) page = child_of(tree, node, entry);
        path.leaf = node;
        path.count = count;
    }
    return true;
}

bool tree_last(const page_view& view, const tree& tree, tree_path& path) {
    path.levels = tree.levels;
    return go_down(view, tree, path, tree.levels - 1, tree.root, true);
}

static bool next_leaf(const page_view& view, const tree& tree, tree_path& path, int direction) {
    for (int level = 1; level < path.levels; level++) {
        tree_path::step& step = path.steps[static_cast<std::size_t>(level)];
        int count;
        const std::uint8_t* node = find_node(view, tree, step.page, level, count);
        if (node == nullptr || step.entry >= count) return false;
        if (step.entry + direction < 0 || step.entry + direction >= count) continue;
        step.entry += direction;
        return go_down(view, tree, path, level - 1, child_of(tree, node, step.entry), direction < 0);
    }
    path.levels = 0;
    return true;
}

bool tree_next(const page_view& view, const tree& tree, tree_path& path) {
    if (++path.steps[0].entry < path.count) return true;
    return next_leaf(view, tree, path, 1);
}

bool tree_previous(const page_view& view, const tree& tree, tree_path& path) {
    if (--path.steps[0].entry >= 0) return true;
    return next_leaf(view, tree, path, -1);
}

std::uint32_t tree_holder(file_change& change, int number, int key_length, const std::uint8_t* entry,
                          std::uint32_t but) {
    tree tree;
    tree_path path;
    tree_entry wanted;
    std::size_t length = static_cast<std::size_t>(key_length);
    std::memcpy(wanted.data(), entry, length);
    std::memset(wanted.data() + length, 0, 8);
    bool sound =
        find_tree(change.view, number, key_length, tree) && tree_find(change.view, tree, wanted.data(), path);
    while (sound && path.levels > 0 && std::memcmp(path_entry(tree, path), entry, length) == 0) {
        std::uint32_t holder = get_be32(path_entry(tree, path) + length);
        if (holder != but) return holder;
        sound = tree_next(change.view, tree, path);
    }
    if (!sound && change.error == 0) change.error = ISERR_FORMAT;
    return 0;
}
