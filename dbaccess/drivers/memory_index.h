// The order of an in-memory file by one of its keys. Records are named by their numbers, so that whoever
// reads along an index needs to remember no place in it, only the record that he stands on or beside.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "dbaccess/drivers/memory_records.h"
#include "lib/values/field_desc.h"

struct mem_key_part {
    std::uint16_t offset;
    std::uint16_t size;
    field_desc desc;
    bool descending;
    bool operator==(const mem_key_part&) const = default;
};
struct mem_key {
    bool unique = false;
    std::vector<mem_key_part> parts;
    bool operator==(const mem_key&) const = default;
};

class mem_index {
  public:
    mem_index(const mem_key& by, const mem_records& in) : key(by), records(in) {}

    bool holds(int number) const {
        return number < static_cast<int>(leaf_of.size()) && leaf_of[number] != nullptr;
    }
    // Numbers of records; 0: there is none.
    int first() const { return leaves.empty() ? 0 : leaves.front()->entries[0].number; }
    int last() const { return leaves.empty() ? 0 : leaves.back()->entries[leaves.back()->count - 1].number; }
    int next(int number) const;
    int previous(int number) const;
    int not_less(const std::uint8_t* record) const { return number_at(find(record, false)); }
    int greater(const std::uint8_t* record) const { return number_at(find(record, true)); }

    bool is_equal(const std::uint8_t* a, const std::uint8_t* b) const;
    bool is_less(const std::uint8_t* a, const std::uint8_t* b) const { return compare(a, b) < 0; }
    // Whether a unique key keeps this record out.
    bool is_taken(const std::uint8_t* record) const;

    void insert(int number);  // behind all with an equal key
    void insert_all();        // into an empty index, the records of a file that has never lost one
    void remove(int number);
    void clear();

  private:
    // The first bytes of the key decide most comparisons without a look at the record.
    struct entry {
        std::uint64_t prefix;
        int number;
    };
    struct leaf {
        static constexpr int size = 256;
        leaf* previous = nullptr;
        leaf* next = nullptr;
        int count = 0;
        std::array<entry, size> entries;
    };
    struct place {
        leaf* in;
        int at;
    };
    std::uint64_t prefix(const std::uint8_t* record) const;
    int compare(const std::uint8_t* a, const std::uint8_t* b) const;
    void sort_entries(std::span<entry> entries, std::size_t part, int from) const;
    void sort_equal_runs(std::span<entry> entries, std::size_t part, int from) const;
    place find(const std::uint8_t* record, bool behind_equal) const;
    place place_of(int number) const;
    static int number_at(place where);
    void add_leaf_behind(leaf* previous);
    place make_room(place wanted);
    void drop_leaf(leaf* empty);

    const mem_key& key;
    const mem_records& records;
    // Leaves that were made together go together, with `clear`.
    struct leaf_deleter {
        bool is_single;
        void operator()(leaf* gone) const {
            if (is_single) std::default_delete<leaf>()(gone);
        }
    };
    using leaf_pointer = std::unique_ptr<leaf, leaf_deleter>;
    std::vector<leaf> made_together;
    std::vector<leaf_pointer> leaves;  // never empty ones
    std::vector<leaf*> leaf_of;        // by record number
    mutable int recent = 0;            // where the last record was found in its leaf
};
