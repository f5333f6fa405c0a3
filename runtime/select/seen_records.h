// The records that a select has read on its way along an index. Others may change keys meanwhile and bring
// one that was read ahead of the place again: it would be counted twice.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

class seen_records {
  public:
    // False when it was among them.
    bool add(std::uint32_t number) {
        const std::size_t word = number / 64;
        const std::uint64_t bit = std::uint64_t{1} << number % 64;
        if (word >= bits.size()) bits.resize(word + word / 2 + 1);
        if (bits[word] & bit) return false;
        bits[word] |= bit;
        if (few.size() < bits.size())
            few.push_back(number);
        else
            are_many = true;
        return true;
    }
    void clear() {
        if (are_many) std::ranges::fill(bits, 0);
        for (const std::uint32_t number : few) bits[number / 64] = 0;
        few.clear();
        are_many = false;
    }

  private:
    std::vector<std::uint64_t> bits;
    std::vector<std::uint32_t> few;  // by which they are cleared faster than by all bits
    bool are_many = false;
};
