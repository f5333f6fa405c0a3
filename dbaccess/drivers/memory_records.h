// The records of one in-memory file, by number. They stay in memory up to a limit; beyond it they lie in
// temporary files that the system maps into memory and writes out as it needs the room. No descriptor stays
// open for them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

class mem_records {
  public:
    explicit mem_records(int length);
    ~mem_records() { clear(); }
    mem_records(const mem_records&) = delete;
    mem_records& operator=(const mem_records&) = delete;

    int length() const { return record_length; }
    int highest() const { return count; }  // the highest number given out
    std::uint8_t* at(int number) const {   // numbers begin with 1
        const unsigned index = static_cast<unsigned>(number) - 1;
        return segments[index >> shift].bytes.data() + (index & ((1u << shift) - 1)) * record_length;
    }
    void prefetch(int number) const {
        constexpr int line = 64;
        for (int from = 0; from < std::min(record_length, 4 * line); from += line)
            __builtin_prefetch(at(number) + from);
        __builtin_prefetch(at(number) + record_length - 1);
    }

    int add(const std::uint8_t* record);  // its number, or 0 with `iserrno`: no room
    void remove(int number) { unused.push_back(number); }
    void clear();

  private:
    struct segment {
        explicit segment(std::span<std::uint8_t> memory) : bytes(memory) {}
        ~segment();
        segment(segment&& other) noexcept : bytes(other.bytes) { other.bytes = {}; }
        segment& operator=(segment&&) = delete;
        std::span<std::uint8_t> bytes;
    };
    bool add_segment();

    int record_length;
    int shift;  // a segment holds 1 << shift records
    int count = 0;
    std::vector<segment> segments;
    std::vector<int> unused;  // numbers of removed records, given out again
};
