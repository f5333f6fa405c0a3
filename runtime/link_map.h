// What has been made from the records of one table, found again by their links. Entries never move or go.
#pragma once

#include <array>
#include <unordered_map>

#include "runtime/program/program_state.h"

template <class Value>
class link_map {
  public:
    // The entry of a link that isn't 0. `make(link)` is called when there is none yet.
    template <class Make>
    Value& at(op_link link, Make make) {
        const shortcut& last = recent[link % recent.size()];
        return last.link == link ? *last.value : search(link, make);
    }

  private:
    template <class Make>
    [[gnu::noinline]] Value& search(op_link link, Make make) {
        auto found = all.find(link);
        if (found == all.end()) found = all.emplace(link, make(link)).first;
        recent[link % recent.size()] = {link, &found->second};
        return found->second;
    }

    struct shortcut {
        op_link link = ~op_link{0};
        Value* value = nullptr;
    };
    std::array<shortcut, 256> recent;  // a loop asks for the same few at every turn
    std::unordered_map<op_link, Value> all;
};
