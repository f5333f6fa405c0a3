// The calls that add, remove and describe indexes. While an index comes or goes, no other process has the
// file open.
#include <cstring>
#include <utility>

#include "dbaccess/isam/check.h"
#include "dbaccess/isam/locate.h"

// Makes `keys` the file's keys, as part of a change. Tree n of `trees` belongs to key n.
static int commit_keys(file_change& change, std::vector<index_key> keys, const std::vector<tree>& trees) {
    isam_file& file = *change.file;
    // write_keys takes the list from `file`, so the new one has to be in place before the pages
    // are written. The old one is kept for a commit that fails.
    std::vector<index_key> old = std::exchange(file.keys, std::move(keys));
    // read_keys prefers the copy with the higher serial, so it rises before the pages are written.
    // A failed commit leaves it raised, and the next attempt simply goes one higher.
    file.key_serial++;
    // Both copies get the same keys and the same serial, so either one is enough to read them
    // back.
    for (std::uint32_t copy : {2U, 3U}) write_keys(file, alter_page(change, copy));
    std::uint8_t* place = alter_meta(change) + meta_page::trees;
    // Clearing begins behind entry 0, which isn't touched. With three keys of which the second
    // goes, entries 1 and 2 are written again below and entry 3 stays zero instead of naming a
    // tree twice.
    std::memset(place + meta_page::tree_size, 0, is_max_keys * meta_page::tree_size);
    for (const tree& tree : trees) {
        place += meta_page::tree_size;
        put_be32(place, tree.root);
        put_be32(place + 4, static_cast<std::uint32_t>(tree.levels));
    }
    int error = commit_change(change);
    // The caller's change has failed, so memory must describe the keys that the file still has.
    if (error != 0) file.keys = std::move(old);
    return error;
}

// Looks up root and levels for each key that `file` has now: trees[0] belongs to key 1. After
// false the vector is only partly filled and must not be used.
static bool find_trees(const page_view& view, std::vector<tree>& trees) {
    trees.resize(view.file->keys.size());
    for (std::size_t number = 0; number < trees.size(); number++)
        if (!find_tree(view, static_cast<int>(number) + 1, view.file->keys[number].length, trees[number]))
            return false;
    return true;
}

// Builds the new tree from the file's present page count onwards, and only then enters it in the
// meta page and the key pages. A failure before commit_keys drops the change, with file.keys still
// untouched.
static int add_index(isam_file& file, const index_key& key) {
    built_tree built;
    file_change change;
    if (int error = begin_change(file, change)) return error;
    change.can_fail = true;  // it waits for the disk
    std::uint32_t pages = get_be32(alter_meta(change) + meta_page::pages);
    int error = build_key_tree(file, key, pages, built);
    std::vector<tree> trees;
    if (error == 0 && built.duplicate != 0) error = ISERR_DUPLICATE;
    // file.keys doesn't contain the new key yet, so this finds the old trees only; the new one is
    // appended by hand below.
    if (error == 0 && !find_trees(change.view, trees)) error = ISERR_FORMAT;
    if (error != 0) {
        drop_change(change);
        return error;
    }
    // Counts the pages of the new tree as part of the file, in the same change that makes its root
    // known.
    put_be32(alter_meta(change) + meta_page::pages, built.next_page);
    trees.push_back({0, built.root, built.levels, key.length});
    // Key and tree both go to the end of their lists, because commit_keys pairs them by position.
    // With two keys there, the new one becomes number 3.
    std::vector<index_key> keys = file.keys;
    keys.push_back(key);
    return commit_keys(change, keys, trees);
}

// Lists `page` and all that hangs below it, a parent before its children. A page without the tree
// mark or with another level is left out together with its subtree, so a damaged link doesn't get
// foreign pages freed. The level falls with each call, which bounds the recursion.
static void collect_pages(const page_view& view, const tree& tree, std::uint32_t page, int level,
                          std::vector<std::uint32_t>& pages) {
    const std::uint8_t* node = find_page(view, page);
    if (node == nullptr || node[0] != node_page::tree_mark || node[node_page::level] != level) return;
    pages.push_back(page);
    // In an inner node the child's page number stands behind the key and the four bytes of the
    // record number: with a key of 4 bytes, 8 bytes into the entry.
    const std::uint8_t* child = node + node_page::entries + tree.key_length + 4;
    // The cap keeps a damaged count from leading the loop off the page.
    int count = std::min<int>(load16(node + node_page::count), node_capacity(tree.key_length, level));
    for (; level > 0 && count > 0; count--, child += entry_size(tree.key_length, level))
        collect_pages(view, tree, get_be32(child), level - 1, pages);
}

// The most pages that one change frees. remove_index and free_pages both keep to it.
constexpr std::size_t pages_at_once = journal_pages / 2 - 8;

// The pages of a large index are freed after it is gone. Should the process die meanwhile, bcheck finds the
// rest.
static void free_pages(isam_file& file, std::vector<std::uint32_t>& pages) {
    while (!pages.empty()) {
        file_change change;
        // Errors end the work without a report: the index is already gone, and remove_index still
        // returns success.
        if (begin_change(file, change) != 0) return;
        for (std::size_t count = 0; count < pages_at_once && !pages.empty(); count++, pages.pop_back())
            free_page(change, pages.back());
        if (commit_change(change) != 0) return;
    }
}

static int remove_index(isam_file& file, int number) {
    file_change change;
    if (int error = begin_change(file, change)) return error;
    std::vector<tree> trees;
    if (!find_trees(change.view, trees)) {
        drop_change(change);
        return ISERR_FORMAT;
    }
    std::vector<std::uint32_t> pages;
    // This refers into `trees`, so it must be used before the erase below moves the elements.
    const tree& gone = trees[static_cast<std::size_t>(number) - 1];
    // Levels count down to 0 at the leaves: a tree of three levels has its root at level 2. One
    // without levels has no pages to collect.
    if (gone.levels > 0) collect_pages(change.view, gone, gone.root, gone.levels - 1, pages);
    std::vector<index_key> keys = file.keys;
    // The same position leaves both lists, so each later key moves down by one together with its
    // tree.
    keys.erase(keys.begin() + number - 1);
    trees.erase(trees.begin() + number - 1);
    change.can_fail = true;  // it waits for the disk
    // A small index loses its pages in the same change that removes it. The list is then cleared,
    // or free_pages would free them a second time.
    if (pages.size() <= pages_at_once) {
        for (std::uint32_t page : pages) free_page(change, page);
        pages.clear();
    }
    if (int error = commit_keys(change, keys, trees)) return error;
    // This waits for the commit: after a failed one the index still exists under its number.
    forget_index(file, number);
    free_pages(file, pages);
    return 0;
}

// Calls `work` while no other process has the file open.
template <class worker>
static int work_alone(isam_file& file, worker work) {
    if (int error = exclude_others(file)) return error;
    int error = work();
    // Runs whether the work succeeded or not; otherwise the file would stay closed to others after
    // an error.
    admit_others(file);
    return error;
}

int isaddindex(int handle, const is_key_desc* key) {
    isam_handle* owner = find_handle(handle);
    if (owner == nullptr) return -1;
    if (key == nullptr) return result(ISERR_ARGUMENT);
    if (!owner->for_changes) return result(ISERR_NOT_OPEN);
    isam_file& file = *owner->file;
    index_key added = {*key, key_length(*key, file.record_length)};
    // A description without parts has length -1 and is refused here too.
    if (added.length < 0 || file.keys.size() == is_max_keys) return result(ISERR_KEY);
    if (find_key(file, key) > 0) return result(ISERR_KEY_EXISTS);
    return result(work_alone(file, [&] { return add_index(file, added); }));
}

int isdelindex(int handle, const is_key_desc* key) {
    isam_handle* owner = find_handle(handle);
    if (owner == nullptr) return -1;
    if (!owner->for_changes) return result(ISERR_NOT_OPEN);
    int number = find_key(*owner->file, key);
    if (number < 1) return result(ISERR_KEY);
    // Since the first key stays, the list never becomes empty, and read_keys refuses a page with
    // no keys.
    if (number == 1) return result(ISERR_PRIMARY_KEY);
    return result(work_alone(*owner->file, [&] { return remove_index(*owner->file, number); }));
}

int isindexinfo(int handle, is_file_info* info, int number) {
    isam_handle* reader = find_handle(handle);
    if (reader == nullptr) return -1;
    if (info == nullptr || number != 0) return result(ISERR_ARGUMENT);
    const isam_file& file = *reader->file;
    std::uint32_t records = 0;
    int error = look_consistently(*reader, [&](const page_view& view) {
        // Only the number of records is read from the file; the other values come from what the
        // open file keeps in memory.
        const std::uint8_t* meta = find_page(view, 1);
        if (meta != nullptr) records = load32(meta + meta_page::records);
        return meta != nullptr ? 0 : ISERR_FORMAT;
    });
    *info = {static_cast<std::int16_t>(file.keys.size()), static_cast<std::int16_t>(file.record_length),
             static_cast<std::int16_t>(page_size), static_cast<std::int32_t>(records)};
    return result(error);
}

int isindexinfo(int handle, is_key_desc* key, int number) {
    isam_handle* reader = find_handle(handle);
    if (reader == nullptr) return -1;
    const std::vector<index_key>& keys = reader->file->keys;
    // Number 1 is the primary key, at keys[0]. Numbers above a deleted index have moved down by
    // one.
    if (key == nullptr || number < 1 || number > static_cast<int>(keys.size())) return result(ISERR_ARGUMENT);
    *key = keys[static_cast<std::size_t>(number) - 1].desc;
    return result(0);
}
