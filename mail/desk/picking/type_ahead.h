// The first letters of a name, typed to jump to it in a sorted list. A pause starts a new name.
#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "lib/character_columns.h"
#include "lib/small_letters.h"

class type_ahead {
  public:
    void add(int character) {
        // The clock tells the pause afterwards, which leaves the alarm to the time-outs of input.
        const auto now = std::chrono::steady_clock::now();
        if (now - last_key >= pause) letters.clear();
        last_key = now;
        letters += static_cast<char>(character);
    }
    void clear() { letters.clear(); }
    std::size_t size() const { return static_cast<std::size_t>(text_columns(letters)); }

    // Below 0 for a name that sorts before the letters, 0 for one that begins with them.
    int compare(std::string_view name) const {
        return compare_beginning(name, whole_characters(letters, letters.size()));
    }

    // The first of `count` names that begins with the letters, else the first that sorts behind them, else
    // the last. Lists that put some names out of order, like those with a digit first, are served too.
    template <class Names>
    int find(int count, Names name_of) const {
        int behind = -1;
        for (int i = 0; i < count; i++) {
            const int order = compare(name_of(i));
            if (order == 0) return i;
            if (order > 0 && behind < 0) behind = i;
        }
        return behind < 0 ? count - 1 : behind;
    }

  private:
    static constexpr std::chrono::seconds pause{2};

    std::string letters;
    std::chrono::steady_clock::time_point last_key;
};
