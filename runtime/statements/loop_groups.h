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

    // Those that differ from the row shown last, or all, but none a second time before the next row is shown:
    // another one may have to be read in the place of that which was to come. What has changed stays so until
    // then: a group that has ended begins anew, also where its section has put that row into it.
    // The list is good until the next call.
    std::span<const op_link> take_ended(bool all = false);
    std::span<const op_link> take_begun(bool all = false);  // of the same row
    void show_row();                                        // behind the sections in front of it

  private:
    struct watched_field {
        op_link item;
        std::vector<std::uint8_t> shown{};
        enum { unknown, same, changed } state = changed;
    };
    struct group {
        op_link record;
        std::vector<std::size_t> fields{};
        bool taken = false;
    };
    std::vector<group> read_groups(op_link first);
    std::size_t watch(op_link item);
    bool has_changed(const group& of);
    std::span<const op_link> take(std::vector<group>& groups, bool all);

    value_in_row value;
    std::vector<watched_field> fields;
    std::vector<group> before, after;
    std::vector<op_link> taken;
};
