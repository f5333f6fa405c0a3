// Search trees over the pages of an index file: entries of a key value and a record number, in order.
#pragma once

#include <array>
#include <cstdint>

#include "dbaccess/isam/pages.h"

struct tree {
    int number = 0;  // in page 1: 0 free record numbers, 1... the keys
    std::uint32_t root = 0;
    int levels = 0;  // 0: empty
    int key_length = 0;
};

// From the root to an entry of a leaf. The pointer into the leaf is good as long as the view is valid.
struct tree_path {
    struct step {
        std::uint32_t page;
        int entry;
    };
    int levels = 0;
    std::array<step, max_levels> steps;  // steps[0] is the leaf, the root comes last
    const std::uint8_t* leaf = nullptr;
    int count = 0;  // entries of the leaf
};

using tree_entry = std::array<std::uint8_t, max_key_length + 8>;

// False: the file is damaged there, or changes while it is read (the view tells).
bool find_tree(const page_view& view, int number, int key_length, tree& tree);

// The first entry that is not below `wanted` (key value and record number); path.levels is 0 when there is
// none, except with `may_end`: then the path can stand behind the last entry of a leaf, where an insert
// belongs.
bool tree_find(const page_view& view, const tree& tree, const std::uint8_t* wanted, tree_path& path,
               bool may_end = false);
bool tree_last(const page_view& view, const tree& tree, tree_path& path);
// Steps to a neighbour; path.levels becomes 0 behind the end.
bool tree_next(const page_view& view, const tree& tree, tree_path& path);
bool tree_previous(const page_view& view, const tree& tree, tree_path& path);

inline const std::uint8_t* path_entry(const tree& tree, const tree_path& path) {
    return path.leaf + node_page::entries + path.steps[0].entry * entry_size(tree.key_length, 0);
}

// The change fails with ISERR_DUPLICATE when another record has the value in a unique key.
void tree_insert(file_change& change, int number, const index_key& key, const std::uint8_t* entry);
void tree_remove(file_change& change, int number, int key_length, const std::uint8_t* entry);
