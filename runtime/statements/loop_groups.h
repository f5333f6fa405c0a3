// The groups of an EXTRACT or SELECT loop. They end and begin where their fields change, and their sections
// run once for that.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "runtime/dispatch.h"

class loop_groups {
  public:
    // Gives a field's value in the row read last, whatever the program's fields hold by now.
    using value_in_row = std::function<std::span<const std::uint8_t>(op_link item)>;

    loop_groups(op_link before, op_link after, value_in_row value_of);

    // Those in the list that differ from the row shown last, or all, but none a second time before the next
    // row is shown: another one may have to be read in the place of that which was to come. What has changed
    // stays so until then: a group that has ended begins anew, also where its section has put that row into
    // it.
    std::vector<op_link> take_changed(op_link groups, bool all = false);
    void show_row();  // behind the groups that begin with it

  private:
    struct watched_field {
        op_link item;
        std::vector<std::uint8_t> shown;
        bool changed;
    };
    watched_field* find(op_link item);
    bool has_changed(op_link group);

    value_in_row value;
    std::vector<watched_field> fields;
    std::vector<op_link> taken;
};
