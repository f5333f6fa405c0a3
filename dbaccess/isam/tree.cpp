// Searching the trees. Pages may change under a reader, so nothing that they say is believed unchecked:
// levels go down with every step, counts fit the page, page numbers lie in the file. See tree.h.
#include "dbaccess/isam/tree.h"

#include <cstring>

// Copies root and levels out of page 1 and judges them before anybody goes down. Levels are stored
// unsigned: a value too large for an int turns negative here and fails both tests on `levels`.
// `tree` is filled in even when the answer is false, so callers must look at the answer first.
bool find_tree(const page_view& view, int number, int key_length, tree& tree) {
    const std::uint8_t* meta = find_page(view, 1);
    if (meta == nullptr) return false;
    const std::uint8_t* place =
        meta + meta_page::trees + static_cast<std::size_t>(number) * meta_page::tree_size;
    tree = {number, load32(place), static_cast<int>(load32(place + 4)), key_length};
    // What isn't this page must not pass for that of a file without records.
    const auto has_records = [&] {
        // Holds for key trees outside a change only: the tree of free numbers may be empty while
        // there are records.
        return number > 0 && view.change == nullptr && load32(meta + meta_page::records) > 0;
    };
    return (tree.levels > 0 || (tree.levels == 0 && !has_records())) && tree.levels <= max_levels &&
           load32(meta + meta_page::pages) >= 4 && load32(meta + meta_page::rebuilding) == 0;
}

// Most leaves are not in the processor's caches, and asking for several places at once takes as long as
// asking for one. So a leaf is searched in two steps: in entries 512 bytes apart, then in the part between
// two.
constexpr int part_of_leaf = 512;

static void fetch_leaf(const std::uint8_t* node) {
    for (std::size_t at = 0; at < page_size; at += part_of_leaf) __builtin_prefetch(node + at);
}

// Gives a node only if its level, key length and count fit what the caller expects, and null
// otherwise. Since each step down asks for a level one lower, page numbers that run in a circle
// end the search instead of repeating it. In a change, leaves come from alter_page.
static const std::uint8_t* find_node(const page_view& view, const tree& tree, std::uint32_t page, int level,
                                     int& count) {
    const std::uint8_t* node =
        level == 0 && view.change != nullptr ? alter_page(*view.change, page) : find_page(view, page);
    if (level == 0 && node != nullptr) fetch_leaf(node);
    if (node == nullptr || node[0] != node_page::tree_mark || node[node_page::level] != level ||
        load16(node + node_page::key_length) != tree.key_length)
        return nullptr;
    // Loaded once: the value that is checked must be the one that the caller goes on with, as the
    // page may change in between.
    count = load16(node + node_page::count);
    return count >= 1 && count <= node_capacity(tree.key_length, level) ? node : nullptr;
}

// Big-endian loading makes the order of the integers that of the bytes. 8 bytes are loaded
// whatever the length, so that many must be readable; with a length of 4 the shift by 32 drops the
// foreign ones. Entries have at least the 4 bytes of a record number, so the shift stays below 64.
static std::uint64_t head_of(const std::uint8_t* entry, int length) {
    std::uint64_t head = get_be64(entry);
    return length < 8 ? head >> (64 - 8 * length) : head;
}

namespace {

// Compares entries with a wanted one. The first 8 bytes decide most comparisons, without a call.
struct entry_order {
    const std::uint8_t* wanted;
    std::uint64_t head;
    int length;
    bool equal_too;

    // With `equal` false, entries below the wanted one count as before it; with true, equal ones
    // do too.
    entry_order(const std::uint8_t* entry, int entry_length, bool equal)
        : wanted(entry), head(head_of(entry, entry_length)), length(entry_length), equal_too(equal) {}
    bool before(const std::uint8_t* entry) const {
        std::uint64_t other = head_of(entry, length);
        if (other != head) [[likely]]
            return other < head;
        int order = length > 8 ? std::memcmp(entry + 8, wanted + 8, static_cast<std::size_t>(length) - 8) : 0;
        return order < 0 || (order == 0 && equal_too);
    }
};

}  // namespace

// How many entries of `count` come before the wanted one.
static int entries_before(const std::uint8_t* entries, int count, int size, const entry_order& order) {
    // Halves the range that is still open. With 5 entries of which 3 come before: entry 2 does, so
    // low is 3 and 2 remain; entry 4 doesn't, 1 remains; entry 3 doesn't, and the result is 3.
    int low = 0;
    while (count > 0) {
        int half = count / 2;
        bool before = order.before(entries + (low + half) * size);
        low = before ? low + half + 1 : low;
        count = before ? count - half - 1 : half;
    }
    return low;
}

static int leaf_entries_before(const std::uint8_t* entries, int count, int size, const entry_order& order) {
    // With entries of 12 bytes the step is 42. Of 100 entries, 42 and 84 are looked at; if only 42
    // comes before the wanted one, the search goes on in 42 to 83. Entries larger than 512 bytes
    // give a step of 1.
    int step = std::max(part_of_leaf / size, 1), low = 0;
    // Runs to the end without stopping early, so that no look waits for the outcome of another.
    // `low` stays below `count` even if the entries are out of order.
    for (int at = step; at < count; at += step) low = order.before(entries + at * size) ? at : low;
    const std::uint8_t* part = entries + low * size;
    for (int at = 0; at < part_of_leaf; at += 64) __builtin_prefetch(part + at);
    return low + entries_before(part, std::min(step, count - low), size, order);
}

// Above the leaves, the child's page number follows the key value and the 4 bytes of the record
// number. It's as doubtful as the rest of the page until find_node has looked at the child.
static std::uint32_t child_of(const tree& tree, const std::uint8_t* node, int entry) {
    std::uint8_t number[4];
    std::memcpy(number,
                node + node_page::entries + entry * entry_size(tree.key_length, 1) + tree.key_length + 4, 4);
    return get_be32(number);
}

bool tree_find(const page_view& view, const tree& tree, const std::uint8_t* wanted, tree_path& path,
               bool may_end) {
    // Set to the real number only after the whole way down, so a failed search leaves no path that
    // looks usable.
    path.levels = 0;
    std::uint32_t page = tree.root;
    entry_order order(wanted, tree.key_length + 4, false), after(wanted, tree.key_length + 4, true);
    for (int level = tree.levels - 1; level >= 0; level--) {
        int count;
        const std::uint8_t* node = find_node(view, tree, page, level, count);
        if (node == nullptr) return false;
        const std::uint8_t* entries = node + node_page::entries;
        int size = entry_size(tree.key_length, level);
        std::size_t at = static_cast<std::size_t>(level);
        if (level > 0) {
            // The first entry has no key of its own and is left out. Equal separators count,
            // because a separator is the first entry of its child: with separators 20 and 40
            // behind the first entry, wanted 20 gives child 1.
            int child = entries_before(entries + size, count - 1, size, after);
            path.steps[at] = {page, child};
            page = child_of(tree, node, child);
            continue;
        }
        path.steps[at] = {page, leaf_entries_before(entries, count, size, order)};
        path.leaf = node;
        path.count = count;
    }
    path.levels = tree.levels;
    if (path.levels == 0 || may_end || path.steps[0].entry < path.count) return true;
    // tree_next advances first, so the path goes back to the last entry; from there it passes over
    // to the next leaf.
    path.steps[0].entry--;
    return tree_next(view, tree, path);
}

// Goes down from `level` to the first or last entry below it.
static bool go_down(const page_view& view, const tree& tree, tree_path& path, int level, std::uint32_t page,
                    bool last) {
    // Fills the steps from `level` down and leaves those above alone. The leaf comes last, so
    // `leaf` and `count` end up being its own. A start at -1, as for an empty tree, succeeds
    // without a step.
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

// Climbs to the lowest level where the path has a neighbour in this direction, then goes down on
// the near side: to first entries when going forwards, to last ones when going backwards.
static bool next_leaf(const page_view& view, const tree& tree, tree_path& path, int direction) {
    for (int level = 1; level < path.levels; level++) {
        tree_path::step& step = path.steps[static_cast<std::size_t>(level)];
        int count;
        const std::uint8_t* node = find_node(view, tree, step.page, level, count);
        // The path keeps page numbers and entries, not the nodes, so a node may have shrunk since
        // the path was made.
        if (node == nullptr || step.entry >= count) return false;
        if (step.entry + direction < 0 || step.entry + direction >= count) continue;
        step.entry += direction;
        return go_down(view, tree, path, level - 1, child_of(tree, node, step.entry), direction < 0);
    }
    path.levels = 0;
    return true;
}

// The path must stand on an entry or just beside one; one with no levels has no leaf to count in.
bool tree_next(const page_view& view, const tree& tree, tree_path& path) {
    if (++path.steps[0].entry < path.count) return true;
    return next_leaf(view, tree, path, 1);
}

bool tree_previous(const page_view& view, const tree& tree, tree_path& path) {
    if (--path.steps[0].entry >= 0) return true;
    return next_leaf(view, tree, path, -1);
}
