// What the sections of a loop may expect of its row. A field is one field, in however many records it stands:
// what the body reads, or a section, or what a user enters there, can come into the row's fields. Before the
// next section these hold again what they held before, but for what the program has assigned since, and for
// what was stored in the row's own record. What was stored in another one belongs to that.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "dbaccess/object_info.h"

// The fields of a row, each with its places: the loop's own one first, then those of its copies.
struct row_fields {
    struct row_field {
        std::vector<std::uint8_t*> places;
        std::size_t size;
    };
    std::vector<row_field> fields;                        // in the order of their own places
    const std::uint8_t *first = nullptr, *end = nullptr;  // between these lie their own places

    void add(std::vector<std::uint8_t*> places, std::size_t size);
};

// A field of a row, into which other records may have come.
struct kept_field {
    std::vector<std::uint8_t> value;  // that the next section finds there; none: what the field holds
    std::vector<std::uint8_t>
        before;  // what it would have found before the last read; none: nothing was read
};
using row_values = std::vector<kept_field>;

// A record that a row shows. Without a number it may be any one of its file.
struct row_record {
    const object_info* object;
    row_id rowid;
    bool was_locked = false;  // by its loop, which may have gone on by now
};

// Of a record that was stored. What wasn't changed there may be older than what a loop has assigned.
struct stored_field {
    const std::uint8_t* place;
    bool is_changed;
};

// What is known of the fields of all loops when a program saves a record.
struct row_notes {
    struct of_row {
        unsigned number;
        row_values kept;  // empty: of no field
    };
    std::vector<of_row> rows{};
};

class row_keeper {
  public:
    row_keeper() = default;
    ~row_keeper();
    row_keeper(const row_keeper&) = delete;
    row_keeper& operator=(const row_keeper&) = delete;

    void start(const row_fields& of_row);  // for a loop that has sections; or anew
    void show_records(std::vector<row_record> of_row) { records = std::move(of_row); }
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
        row_number = ++rows;
        if (any_read) forget_reads();
    }
    void put_back() {  // before each section
        if (any_read) take_back_reads();
    }

    static bool is_needed() { return innermost && (!innermost->is_paused || innermost->outer); }
    // Whether assignments count: as long as nothing was read, they do no more than change the row.
    static bool notes_assignments() { return any_noted; }
    // Before a value that was read goes to its place, or afterwards with the bytes that stood there. Where
    // the fields have held that record already, `renewed`, it is no other one to the loops that show it.
    static void note_read(const std::uint8_t* place, std::size_t size, const std::uint8_t* value,
                          const std::uint8_t* before = nullptr, const object_info* renewed = nullptr);
    // Behind what the user has entered. It counts as read, like what he chooses from a list.
    static void note_entered(const std::uint8_t* place, const std::vector<std::uint8_t>& before);
    // Behind an assignment to a field, or to an element of it.
    static void note_assigned(const std::uint8_t* place, std::size_t size);
    // Behind an UPDATE, or a screen's, that has stored these fields in the object's record. One that was
    // refused changes nothing for the loops that show this record.
    static void note_stored(const object_info& object, const std::vector<stored_field>& fields,
                            bool was_refused = false);

    // A saved record comes back with what was known of its fields: whether they held the row's values, others
    // that the program had assigned, or another record's. In a later row it counts as assigned.
    static std::shared_ptr<const row_notes> notes();  // null outside of loops
    static void put_back_notes(const row_notes* notes, const std::uint8_t* place, std::size_t size);

  private:
    void note(const std::uint8_t* place, std::size_t size, const std::uint8_t* value,
              const std::uint8_t* old_value, bool is_entered);
    void forget_reads();
    void take_back_reads();
    enum class likeness { same, other, unknown };
    likeness compare_keys(const object_info& object) const;
    likeness compare(const object_info& object) const;  // its record with those of the row
    static void find_any_noted();

    static row_keeper* innermost;
    static bool any_noted;  // any loop has `any_read`
    static unsigned rows;   // so far, of all loops
    row_keeper* outer = nullptr;
    bool is_paused = false, any_read = false;
    unsigned row_number = 0;
    const row_fields* row = nullptr;
    row_values kept;                  // empty before the first read
    std::vector<row_record> records;  // none: not known
};
