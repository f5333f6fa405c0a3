// How well one index serves a query: what the planners of SELECT and of enquiries have in common.
#pragma once

#include <span>

// What a query knows of a key part's field before it reads the object.
enum class part_use {
    unnamed,  // the query doesn't mention the field
    free,
    range,
    equality,  // equal to one value
    joined,    // equal to a field of an object read before
};

struct index_score {
    int points = 0;
    bool limited = false;  // by a condition
    bool constant =
        false;  // by an equality on the first part, and no later part that the query names is open
    bool joined = false;
    bool exact = false;  // one record at most
};

// `parts`: all of the index, in its order. With `join_ends_constant`, a joined part counts as an open one for
// `constant`.
index_score score_index(std::span<const part_use> parts, bool unique, bool join_ends_constant = false);
// What it is worth that an index delivers so many more entries of an ORDER BY.
constexpr int order_points(int entries) {
    return entries > 0 ? 400 + 10 * entries : 0;
}
