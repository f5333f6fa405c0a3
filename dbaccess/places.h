// Where a program stands in the file of an object.
//
// A place belongs to the key by which the program reads. It is that of the record read last, or a gap.
//
// 1. A GET moves it to the record that it reads. POSITION, and a GET that finds nothing, move it into the
//    gap where that record would stand, or beyond the end that was met.
// 2. A record that is deleted or gets another key leaves the place where it was. Behind the program's own
//    UPDATE, a GET CURRENT goes to the new one.
// 3. By another key, reading goes on from the same record as it was read, be it changed or gone; from a gap,
//    at the start of the file.
// 4. Behind an INSERT an indexed file has no place. One in memory, or without keys, stands on the new record.
// 5. Nothing else moves it. What must use the file in between, be it a SELECT, a SERIAL or the header of a
//    page, notes the place and gives it back; so does a file that is closed for a CALL or for want of
//    descriptors. EXTRACT leaves it at the record that it has read last.
//
// As a rule the open file itself stands there. Where it doesn't, `rowid`, `known`, `place` and `last_sought`
// of the object tell the place, and the file goes there before it is used: see object_info.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "dbaccess/object_info.h"
#include "dbaccess/running_loops.h"

struct noted_place {
    int kept = -1;  // a handle that stands there, of a file in memory: as in running_loop
    row_id rowid{};
    std::vector<std::uint8_t> known{};
    std::vector<object_info::taken_number> taken_numbers{};
    object_info::place_t place = object_info::at_record;
    sought_place sought{};
    std::int16_t index = 0, away_on = 0;
    std::uint32_t flags = 0, roll_backs = 0;
    std::int32_t selection = 0;
    const field_choice* selected = nullptr;
    io_counters used{};
    std::optional<object_info::way_t> way{};  // else a running loop keeps it
};
noted_place note_place(object_info& object);
// From then on the object stands there again; it costs nothing until somebody uses it. Its record is only
// current for a change when the program's fields still show it.
void give_back_place(object_info& object, noted_place&& noted, bool stays_current);
void forget_noted_place(const object_info& object, noted_place& noted);  // the program has gone elsewhere

// While something comes in between that the program can't foresee, such as the header of a full page.
// Whatever that does with the object, its loops go on from where they were, and so does a GET NEXT. An object
// that was led to another record has no current one afterwards.
class side_trip {
  public:
    // `runs_program`: that may give the object another file.
    explicit side_trip(object_info& object, bool runs_program = false);
    ~side_trip();
    void go_back();  // when it is over; not when the run ends in the middle
    side_trip(const side_trip&) = delete;
    side_trip& operator=(const side_trip&) = delete;

  private:
    object_info& object;
    const std::optional<std::string> file;  // none: it stays what it is
    std::optional<noted_place> noted;
    running_loop within;
};
