// Finds the records of an object that is joined without a key, in place of reading all of them for each
// combination of the records before it.
//
// 1. Only their numbers, joined fields and values are held. A record that is found is read, and tested like
// any other.
// 2. What is held is good as long as nobody changes the file. The loop itself may do so for each row: then it
//    reads on from the record that it has come to.
// 3. The last record of all comes each time, so that reading ends where it would end without this.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "runtime/select/joined_records.h"

struct sel_item;
struct sel_object;
struct sel_state;

class join_lookup {
  public:
    void begin() { begins = true; }  // the object is read anew
    void forget() {                  // something else has used it
        known.reset();
        found.clear();
    }
    bool helps() const { return begins || !found.empty(); }          // else its cursor reads on
    int read(sel_state& select, sel_object& object, bool forwards);  // as that does

  private:
    static constexpr int cost = 25;  // so many readings of all records are worth holding them

    bool is_good(const sel_object& object, bool forwards) const;
    void look_up(sel_state& select, sel_object& object, bool forwards);
    void hold(sel_state& select, sel_object& object, bool forwards);

    std::optional<joined_records> known;
    std::vector<const sel_item*> partners;  // of the joined fields
    std::uint64_t state = 0;                // of the file
    bool held_forwards = true;

    bool begins = false;
    std::vector<std::uint32_t> found;  // still to be read, the next one last
    int readings = 0, uses = 0;        // of all records since they were held last; of what was held
    int patience = cost;               // so many readings come first
};
