// What the transactions have changed that wait for an operator. They were last at work, so each of them has
// to be undone before any older one that it may have built on: that had the same record, or one of the same
// number or with the same value of a unique key.
#pragma once

#include <cstdint>
#include <set>
#include <tuple>
#include <vector>

#include "dbutil/roll/sessions.h"

class waiting_changes {
  public:
    bool have_built_on(shared_log& log, const transaction& older) const;
    void add(shared_log& log, const transaction& waits);

  private:
    using value = std::tuple<roll_file*, int, std::vector<std::uint8_t>>;  // of a key, from 1; 0: the number
    static std::set<value> values_of(shared_log& log, const transaction& open);

    std::set<value> values;
};
