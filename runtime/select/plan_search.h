// Finds the cheapest order in which a select's objects can be read, and an index for each.
#pragma once

#include <vector>

#include "runtime/select/select.h"

struct plan_step {
    sel_object* object = nullptr;
    const object_key* key = nullptr;  // none for a file without keys, or a forced index that it doesn't have
    bool backwards = false;           // delivers the order
    int cost = 0;
};

struct read_plan {
    std::vector<plan_step> steps;
    bool delivers_order = false;  // the select's `read_order`
};

// `records`: about how many each object has, in the written order. With `list`, every order that is tried to
// its end becomes a plan line.
read_plan plan_orders(const sel_state& select, std::span<const int> records, bool list);
