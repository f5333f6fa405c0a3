// The sort of the enquiry runner and of both generators: rows of one length go in, and come out in the order
// of some of their values. Rows with equal keys keep their order.
//
// Rows are collected in memory, each behind a key that compares as plain bytes. When the memory is full they
// are sorted and written to a work file as one run; at the end all runs are merged in one pass. The work file
// has no name, so no signal and no failure leaves it behind.
//
// Every failure shows a message and ends the program with `tidy_up(-1)`. No call takes long, so a caller that
// looks at its signal flags for each row answers in time. Several sorts may be under way at once.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "enquiry/common/record_files.h"
#include "lib/descriptor.h"
#include "lib/values/field_desc.h"

struct sort_key {
    int offset;       // of the value in the row
    field_desc desc;  // numbers are ordered by value, texts by their bytes
    bool descending = false;
};

// The bytes that stand for the values of a row: `memcmp` orders them, and finds them equal for equal values.
std::size_t sort_key_length(std::span<const sort_key> keys);
void make_sort_key(std::span<const sort_key> keys, const std::uint8_t* row, std::uint8_t* key);

bool same_value(const std::uint8_t* a, const std::uint8_t* b, field_desc desc);  // as these keys have it

class row_sort {
  public:
    static constexpr int longest_key = 512;  // the stored lengths of all values together
    static constexpr std::size_t usual_memory = 32 << 20;

    row_sort(int row_length, std::vector<sort_key> order, std::size_t memory = usual_memory,
             int key_limit = longest_key);

    void add(const std::uint8_t* row);
    // The first call ends the adding. Null after the last row; the bytes stay until the next call.
    const std::uint8_t* next();

  private:
    struct place {
        std::uint64_t word;  // eight bytes of the key
        std::uint32_t entry;
    };
    struct run {
        block_reader entries;
        const std::uint8_t* current = nullptr;
    };

    const std::uint8_t* entry(std::uint32_t number) const { return &entries[number * entry_length]; }
    void sort_entries();
    void sort_places(std::span<place> range, std::size_t depth);
    void write_run();
    void start_merge();
    bool advance(run& source);
    bool comes_later(const run* a, const run* b) const;
    const std::uint8_t* next_merged();

    std::vector<sort_key> keys;
    std::size_t key_length, entry_length, capacity;
    bool is_adding = true;

    std::vector<std::uint8_t> entries;  // key, then row
    std::vector<place> places;
    std::size_t delivered = 0;

    file_descriptor work_file;
    std::int64_t work_size = 0;
    std::vector<run> runs;
    std::vector<run*> heap;  // the runs that have rows left; the last one gave the latest row
};
