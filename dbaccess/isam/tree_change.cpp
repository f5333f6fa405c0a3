// Inserting into and removing from the trees: nodes split when they overflow and join a neighbour when both
// fit into one page. See tree.h.
#include <cstring>

#include "dbaccess/isam/tree.h"

namespace {

struct node {
    std::uint8_t* page;
    int level;
    int count;
    int size;  // of an entry
    int capacity;

    std::uint8_t* entry(int number) const { return page + node_page::entries + number * size; }
    void set_count(int entries) {
        count = entries;
        put_be16(page + node_page::count, static_cast<std::uint16_t>(entries));
    }
    // Moves entries [from, count) to another place of this or another node.
    void move(int from, std::uint8_t* to) const {
        if (count > from)
            std::memmove(to, entry(from),
                         static_cast<std::size_t>(count - from) * static_cast<std::size_t>(size));
    }
};

}  // namespace

static node wrap(std::uint8_t* page, int level, int key_length) {
    const int capacity = node_capacity(key_length, level);
    return {page, level, std::min<int>(load16(page + node_page::count), capacity),
            entry_size(key_length, level), capacity};
}

static node start_node(std::uint8_t* page, int level, int key_length) {
    page[0] = node_page::tree_mark;
    page[node_page::level] = static_cast<std::uint8_t>(level);
    put_be16(page + node_page::key_length, static_cast<std::uint16_t>(key_length));
    return wrap(page, level, key_length);
}

static void set_root(file_change& change, int number, std::uint32_t page, int levels) {
    std::uint8_t* place =
        alter_meta(change) + meta_page::trees + static_cast<std::size_t>(number) * meta_page::tree_size;
    put_be32(place, page);
    put_be32(place + 4, static_cast<std::uint32_t>(levels));
}

static void put_entry(node& node, int at, const std::uint8_t* entry) {
    node.move(at, node.entry(at + 1));
    std::memcpy(node.entry(at), entry, static_cast<std::size_t>(node.size));
    node.set_count(node.count + 1);
}

static bool is_last(const file_change& change, const tree& tree, const tree_path& path, int level) {
    while (++level < tree.levels) {
        const tree_path::step& above = path.steps[static_cast<std::size_t>(level)];
        const std::uint8_t* const page = find_page(change.view, above.page);
        if (page == nullptr || above.entry + 1 < load16(page + node_page::count)) return false;
    }
    return true;
}

// Splits a full node and inserts the entry. Records often come in the order of a key: a split at either end
// of a node leaves the full part full. Where other nodes follow, records may also come downwards to its end,
// as a customer's orders do with the latest first: unless an entry goes along, each would get a new page.
// Those that an undo brings back come in any order, and the room that is kept for them counts on nodes that
// are half full at least.
static void split(file_change& change, node& left, int at, const std::uint8_t* entry, int key_length,
                  bool last, tree_entry& above) {
    std::uint8_t* bytes;
    std::uint32_t page = new_page(change, bytes);
    node right = start_node(bytes, left.level, key_length);
    int stay = left.count / 2;
    if (!change.undoes && at == left.count) stay = last ? at : at - 1;
    if (!change.undoes && at == 0) stay = 0;
    left.move(stay, right.entry(0));
    right.set_count(left.count - stay);
    left.set_count(stay);
    if (at > stay || (at == stay && stay != 0 && right.count == 0))
        put_entry(right, at - stay, entry);
    else
        put_entry(left, at, entry);
    std::memcpy(above.data(), right.entry(0), static_cast<std::size_t>(key_length) + 4);
    put_be32(above.data() + key_length + 4, page);
}

static void grow_root(file_change& change, const tree& tree, const tree_entry& above) {
    std::uint8_t* bytes;
    std::uint32_t page = new_page(change, bytes);
    node root = start_node(bytes, tree.levels, tree.key_length);
    tree_entry first = {};
    put_be32(first.data() + tree.key_length + 4, tree.root);
    put_entry(root, 0, first.data());
    put_entry(root, 1, above.data());
    set_root(change, tree.number, page, tree.levels + 1);
}

static void fail(file_change& change) {
    if (change.error == 0) change.error = ISERR_FORMAT;
}

// Moves all of `right` behind `left`, its neighbour, and takes it out of the parent.
static void join(file_change& change, node left, node right, std::uint32_t right_page, node& parent,
                 int right_entry, int key_length) {
    if (left.count + right.count > left.capacity) return fail(change);
    if (right.count > 0) {
        right.move(0, left.entry(left.count));
        if (left.level > 0)  // the first entry of a node has no key of its own above the leaves
            std::memcpy(left.entry(left.count), parent.entry(right_entry),
                        static_cast<std::size_t>(key_length) + 4);
        left.set_count(left.count + right.count);
    }
    free_page(change, right_page);
    parent.move(right_entry + 1, parent.entry(right_entry));
    parent.set_count(parent.count - 1);
}

// Which neighbour below the same parent has room for all of a thin node, -1: none.
static int roomy_neighbour(file_change& change, const tree& tree, const tree_path::step& above,
                           const node& thin) {
    const std::uint8_t* parent = find_page(change.view, above.page);
    if (parent == nullptr) return -1;
    int count = load16(parent + node_page::count);
    for (int beside : {above.entry + 1, above.entry - 1}) {
        if (beside < 0 || beside >= count) continue;
        const std::uint8_t* entry = parent + node_page::entries + beside * entry_size(tree.key_length, 1);
        const std::uint8_t* look = find_page(change.view, get_be32(entry + tree.key_length + 4));
        int together = look == nullptr ? thin.capacity + 1 : thin.count + load16(look + node_page::count);
        if (together <= (thin.count == 0 ? thin.capacity : thin.capacity * 7 / 8)) return beside;
    }
    return -1;
}

// Joins a thin node with a neighbour below the same parent; true when the parent lost an entry.
static bool join_neighbour(file_change& change, const tree& tree, const tree_path& path, int level,
                           const node& thin) {
    const tree_path::step& above = path.steps[static_cast<std::size_t>(level) + 1];
    int beside = roomy_neighbour(change, tree, above, thin);
    if (beside < 0 && thin.count > 0) return false;
    std::uint32_t page = path.steps[static_cast<std::size_t>(level)].page;
    node parent = wrap(alter_page(change, above.page), level + 1, tree.key_length);
    if (beside < 0) {  // an empty only child
        if (parent.count > 1) fail(change);
        free_page(change, page);
        parent.set_count(0);
        return true;
    }
    std::uint32_t other_page = get_be32(parent.entry(beside) + tree.key_length + 4);
    node other = wrap(alter_page(change, other_page), level, tree.key_length);
    if (change.error != 0 || other.page[0] != node_page::tree_mark) return fail(change), false;
    if (beside > above.entry)
        join(change, thin, other, other_page, parent, beside, tree.key_length);
    else
        join(change, other, thin, page, parent, above.entry, tree.key_length);
    return true;
}

// The root shrinks: an empty one goes, one with a single child makes way for it.
static void settle_root(file_change& change, tree tree) {
    while (tree.levels > 0 && change.error == 0) {
        const std::uint8_t* top = find_page(change.view, tree.root);
        if (top == nullptr) return fail(change);
        int count = load16(top + node_page::count);
        if (count > 1 || (count == 1 && tree.levels == 1)) return;
        node root = wrap(alter_page(change, tree.root), tree.levels - 1, tree.key_length);
        std::uint32_t child = root.count == 1 ? get_be32(root.entry(0) + tree.key_length + 4) : 0;
        free_page(change, tree.root);
        tree.levels = root.count == 1 ? tree.levels - 1 : 0;
        tree.root = child;
        set_root(change, tree.number, tree.root, tree.levels);
    }
}

// Where the entry belongs. In a unique key, another record with its value is an error.
static bool find_place(file_change& change, const tree& tree, bool unique, const std::uint8_t* entry,
                       tree_path& path) {
    if (!unique) return tree_find(change.view, tree, entry, path, true);
    std::size_t length = static_cast<std::size_t>(tree.key_length);
    tree_entry first;
    std::memcpy(first.data(), entry, length);
    put_be64(first.data() + length, 0);
    if (!tree_find(change.view, tree, first.data(), path, true)) return false;
    if (path.levels == 0) return true;
    bool at_end = path.steps[0].entry == path.count;
    if (at_end) {
        path.steps[0].entry--;
        if (!tree_next(change.view, tree, path)) return false;
        if (path.levels == 0) return path.levels = tree.levels, true;  // behind all others
    }
    if (std::memcmp(path_entry(tree, path), entry, length) == 0) change.error = ISERR_DUPLICATE;
    // The value of a deleted record may still part two leaves, and decides in which this entry is looked for.
    return !at_end || tree_find(change.view, tree, entry, path, true);
}

void tree_insert(file_change& change, int number, const index_key& key, const std::uint8_t* entry) {
    if (change.error != 0) return;
    int key_length = key.length;
    tree tree;
    tree_path path;
    if (!find_tree(change.view, number, key_length, tree) ||
        !find_place(change, tree, !(key.desc.flags & ISDUPS), entry, path))
        return fail(change);
    if (change.error != 0) return;
    if (tree.levels == 0) {
        std::uint8_t* bytes;
        std::uint32_t page = new_page(change, bytes);
        node leaf = start_node(bytes, 0, key_length);
        put_entry(leaf, 0, entry);
        return set_root(change, number, page, 1);
    }
    tree_entry moving, above;
    for (int level = 0; level < tree.levels && change.error == 0; level++) {
        const tree_path::step& step = path.steps[static_cast<std::size_t>(level)];
        int at = step.entry + (level > 0 ? 1 : 0);
        node node = wrap(alter_page(change, step.page), level, key_length);
        if (change.error != 0) return;
        if (node.count < node.capacity) return put_entry(node, at, entry);
        split(change, node, at, entry, key_length, is_last(change, tree, path, level), above);
        moving = above;
        entry = moving.data();
    }
    if (tree.levels == max_levels) return fail(change);
    if (change.error == 0) grow_root(change, tree, above);
}

void tree_remove(file_change& change, int number, int key_length, const std::uint8_t* entry) {
    if (change.error != 0) return;
    tree tree;
    tree_path path;
    std::size_t length = static_cast<std::size_t>(key_length) + 4;
    if (!find_tree(change.view, number, key_length, tree) || !tree_find(change.view, tree, entry, path) ||
        path.levels == 0 || std::memcmp(path_entry(tree, path), entry, length) != 0)
        return fail(change);
    node node = wrap(alter_page(change, path.steps[0].page), 0, key_length);
    if (change.error != 0) return;
    node.move(path.steps[0].entry + 1, node.entry(path.steps[0].entry));
    node.set_count(node.count - 1);
    for (int level = 0; level < tree.levels - 1; level++) {
        if (node.count > node.capacity / 3 || !join_neighbour(change, tree, path, level, node)) break;
        node = wrap(alter_page(change, path.steps[static_cast<std::size_t>(level) + 1].page), level + 1,
                    key_length);
        if (change.error != 0) return;
    }
    settle_root(change, tree);
}
