// What stands where in the index file PATH.idx: pages of 4096 bytes, all numbers big-endian.
//
//   page 0     the file's mark, node length, version, record length. Written once; other programs rewrite
//              bytes 0 to 11 and clear bytes 54 to 1023 at any time, so nothing that changes lives here.
//   page 1     counts, the list of free pages, where each tree's root stands
//   pages 2, 3 the key descriptions, twice, each with a checksum: all else can be rebuilt from the records
//   from 4     tree nodes and free pages
//
// The data file PATH.dat has no header: record n stands at (n - 1) * (record length + 1), and the byte after
// it is a newline when the record exists.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "lib/bytes.h"

inline constexpr std::size_t page_size = 4096;
inline constexpr std::uint8_t record_exists = 0x0A;

namespace head_page {
inline constexpr std::uint8_t mark[6] = {0xFE, 'K', 'E', 'Y', 'S', 1};
inline constexpr std::size_t node_length = 6, version = 11, record_length = 13;
}  // namespace head_page

namespace meta_page {
inline constexpr std::size_t number = 8;       // 64 bits, grows with every change of an index
inline constexpr std::size_t pages = 16;       // pages in use or free; the file may be longer
inline constexpr std::size_t free_page = 20;   // first of the list, 0: none
inline constexpr std::size_t slots = 24;       // record numbers given out so far
inline constexpr std::size_t records = 28;     // existing records
inline constexpr std::size_t rebuilding = 32;  // not 0: the trees are being rebuilt and cannot be used
inline constexpr std::size_t trees =
    64;  // tree 0: free record numbers; 1 to 16: the keys. Each: root, levels
inline constexpr std::size_t tree_size = 8;
inline constexpr std::size_t used = 256;
}  // namespace meta_page

namespace key_page {
inline constexpr std::size_t record_length = 0, serial = 4, count = 8, keys = 16, key_size = 64,
                             checksum = 4088;
}  // namespace key_page

// Tree nodes: a head of 16 bytes, then entries of equal size: the key in a form whose bytes order it, the
// record number, and above the leaves the number of the child page. The key of a node's first entry is not
// looked at above the leaves.
namespace node_page {
inline constexpr std::uint8_t tree_mark = 'T', free_mark = 'F';
inline constexpr std::size_t level = 1, count = 2, key_length = 4, next_free = 8, entries = 16;
inline constexpr std::size_t slack = 8;  // searches load 8 bytes at a time
}  // namespace node_page

inline constexpr int max_levels = 24;
inline constexpr int max_key_length = 1008;  // at least four entries fit into a node

// Pages can change while they are read, so a number that was checked must not be fetched twice.
inline std::uint16_t load16(const std::uint8_t* from) {
    return __builtin_bswap16(__atomic_load_n(reinterpret_cast<const std::uint16_t*>(from), __ATOMIC_RELAXED));
}

inline std::uint32_t load32(const std::uint8_t* from) {
    return __builtin_bswap32(__atomic_load_n(reinterpret_cast<const std::uint32_t*>(from), __ATOMIC_RELAXED));
}

inline int entry_size(int key_length, int level) {
    return key_length + (level > 0 ? 8 : 4);
}

inline int node_capacity(int key_length, int level) {
    return static_cast<int>((page_size - node_page::entries - node_page::slack) /
                            static_cast<std::size_t>(entry_size(key_length, level)));
}

// How many bytes of a page carry something; the rest need not be written.
inline std::size_t page_used(std::uint32_t number, const std::uint8_t* page) {
    if (number == 1) return meta_page::used;
    if (number < 4) return page_size;
    if (page[0] != node_page::tree_mark) return node_page::entries;
    int size = entry_size(load16(page + node_page::key_length), page[node_page::level]);
    return std::min(page_size,
                    node_page::entries + load16(page + node_page::count) * static_cast<std::size_t>(size));
}
