// What the sections of a loop may expect of its row. A field is one field, in however many records it stands:
// what the body reads, or a section, can come into the row's fields. Before the next section these hold again
// what they held before. What the program has assigned since stays.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

class row_keeper {
  public:
    row_keeper() = default;
    ~row_keeper();
    row_keeper(const row_keeper&) = delete;
    row_keeper& operator=(const row_keeper&) = delete;

    void start();                                                   // for a loop that has sections
    void add(std::vector<std::uint8_t*> places, std::size_t size);  // the loop's own one first
    // What the loop itself puts into the fields is nothing that they have to give back.
    template <typename Put>
    void show(Put put) {
        is_paused = true;
        put();
        is_paused = false;
    }
    template <typename Put>
    void show_row(Put put) {  // that of the sections from now on
        show(put);
        if (any_read) forget_reads();
    }
    void put_back() {  // before each section
        if (any_read) take_back_reads();
    }

    static bool is_needed() { return innermost != nullptr; }
    // Before a value that was read goes to its place, or afterwards with the bytes that stood there.
    static void note_read(const std::uint8_t* place, std::size_t size, const std::uint8_t* value,
                          const std::uint8_t* before = nullptr);

  private:
    struct row_field {
        std::vector<std::uint8_t*> places;
        std::size_t size;
        bool was_read = false;
        std::vector<std::uint8_t> before{}, read{};
    };
    void forget_reads();
    void take_back_reads();

    static row_keeper* innermost;
    row_keeper* outer = nullptr;
    bool is_active = false, is_paused = false, any_read = false;
    std::vector<row_field> fields;
    const std::uint8_t *first = nullptr, *end = nullptr;  // between these lie their own places
};
