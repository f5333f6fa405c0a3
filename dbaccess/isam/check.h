// Comparing the indexes with the records, and making them anew from the records.
#pragma once

#include <functional>
#include <string>

#include "dbaccess/isam/pages.h"

using check_listener = std::function<void(const std::string& line)>;

struct check_counts {
    int duplicates = 0;      // equal values in a unique key
    std::uint32_t lost = 0;  // records that aren't there: a rebuild goes on without them
};

// True when every index holds every record once, in order, and every page and record number is accounted for.
// Each fault gives a line. Nobody may change the file meanwhile. Equal values in a unique key are no fault of
// the index, and no rebuild can help: they give a line too, and are counted.
bool verify_indexes(isam_file& file, const check_listener& tell, check_counts* counts = nullptr);

// How many records the first index knows that aren't there: a disk has lost them. A deleted record leaves its
// bytes, so where the index still has that value, it only hasn't got the deletion yet.
std::uint32_t count_lost_records(isam_file& file);

// Makes all indexes anew. No other process may have the file open. When this is interrupted, the next opener
// does it again.
int rebuild_indexes(isam_file& file);

struct built_tree {
    std::uint32_t root = 0;
    int levels = 0;
    std::uint32_t next_page = 0;  // behind the last one used
    std::uint32_t duplicate = 0;  // a record whose value another one has too
};

// Writes the tree of `key` for all records to pages from `first_page` on.
int build_key_tree(isam_file& file, const index_key& key, std::uint32_t first_page, built_tree& tree);
