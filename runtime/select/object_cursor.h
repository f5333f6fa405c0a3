// Reads one object along an index, both ways, and leaves out what joins and ranges on the leading key parts
// exclude.
//
// 1. It never loses a record whose values lie within the limits, but may bring some that don't: a bound that
//    the key field can't hold moves to the safe side. Callers test their conditions themselves.
// 2. Each record is judged by itself, so limits and direction may change between two reads.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "dbaccess/dbaccess.h"
#include "runtime/select/key_intervals.h"

class object_cursor {
  public:
    // The file must be open. An index that the object doesn't have means no key parts. `list`: the fields
    // that the caller needs. `poll` is called before each read.
    void open(object_info& of, int index_number, std::uint32_t list, void (*poll)());

    // Limits a key part, counted from 0; those before it must have limits, too.
    void limit(int part, std::span<const value_range> alternatives);
    void pin(int part, const std::uint8_t* value, const object_field& form);

    // The next read starts at an end of the index.
    void start() { start_at({}, false); }
    // The same at values of the leading parts, in their own form; a null one is that part's first.
    void start_at(std::span<const std::uint8_t* const> values, bool exclusive);
    // The next read passes the records that share so many key parts with the current one.
    void skip_equal(int leading_parts) { skipped_parts = leading_parts; }

    // Reading goes on from the object's current record, which must be in `record`.
    void go_on() { state = on_record; }
    // The record that was read has gone elsewhere: what comes next may be the same one.
    void try_again() { state = between; }

    // Whether the limits allow one record only, and it has been read.
    bool is_spent() const { return state == on_record && is_single(); }
    // 0, or -1 with `iserrno`: ISERR_END behind the last record. `lock`: get_lock or 0.
    int read(bool forwards, std::uint32_t lock = 0);
    int read_again(std::uint32_t lock);                // the object's current record
    int read_on_at(const row_id& rowid);               // goes there, as if reading on had led to it
    bool was_last_to_read() const;                     // nobody else has read the object since
    bool has_last_record() const;                      // nor done anything with it; and it was read whole
    bool has_key_of(const std::uint8_t* other) const;  // the record that was read, in the index read along
    std::uint8_t* record() { return image.data(); }

  private:
    enum verdict { inside, elsewhere, beyond };
    bool rises(std::size_t part, bool forwards) const { return forwards != parts[part].descending; }
    bool is_single() const;
    void fill_start(std::size_t from, bool forwards);
    void fill_end(std::size_t from, bool forwards);
    void aim_at(std::size_t part, const std::uint8_t* value, bool forwards);
    void aim_behind(std::size_t leading_parts, bool forwards);
    verdict aim_beyond(std::size_t part, bool forwards);
    verdict judge(bool forwards);
    int seek(bool forwards, std::uint32_t onward = get_onward);
    int seek_start(bool forwards);
    void take_object();  // from whoever has read it since
    int step(bool forwards, std::uint32_t lock);

    object_info* object = nullptr;
    int index = 0;
    char driver = 0;
    bool unique = false;
    const field_choice* choice = nullptr;
    std::uint32_t sent_list = 0;  // only servers are told the fields: here a whole record is moved faster
    void (*before_read)() = nullptr;
    std::vector<key_part> parts;
    std::size_t limited = 0;

    enum { unpositioned, on_record, between } state = unpositioned;
    std::vector<const std::uint8_t*> start_values;
    bool start_exclusive = false;
    int skipped_parts = 0;
    io_counters used{.reads = -1};                         // of the object, by then
    std::vector<std::uint8_t> image, target, last_target;  // records; of the targets only the key counts
    bool target_exclusive = false;
};

// The keys that the object can be read by.
std::span<const object_key> usable_keys(const object_layout& object);
