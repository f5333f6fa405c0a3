// The record that a step of a screen is about.
//
// 1. What a screen corrects, removes or shows next is the record whose values stand on it. The step's
//    statements read what they like, also through the screen's object: that goes back there.
// 2. Behind the file work, as in the routine that a mode performs, the program can lead the user to another
//    record. It has done so when its fields hold the record that it has read last. The screen then shows that
//    one before any key acts on it.
// 3. A roll-back leaves the object without a current record, but the user is still where the step has begun.
// 4. A screen whose rows are joined has its row in the fields again behind each step, as the records are by
//    then, and these are current. One that is gone isn't, nor is any of a sorted or grouped row.
//    One that has got another number is joined to others from then on: see select/renewal.cpp.
// 5. What the program has assigned stays in the fields, but for what it has given to a new record, was
//    refused, or has rolled back: behind the step, the row has its own values there. It goes when a mode
//    reads the record again.
#pragma once

#include <functional>
#include <optional>

#include "runtime/screens/lists/screen_rows.h"

struct step_progress;

struct seen_record {
    record_place place{};
    std::vector<std::uint8_t> values{};        // as the program has last seen it; empty when there is none
    std::shared_ptr<const row_notes> notes{};  // of the loops around, with the record in the fields
};

// What pages of a new record have stored in files of their own. The user can come back to them.
struct stored_pages {
    std::vector<seen_record> stored{}, to_come_again{};
};

// What a row that is no record of the screen's own object has of one of its files.
struct joined_record {
    seen_record seen;  // without values: none, or many
    bool was_current;  // that of a sorted row isn't
    bool is_gone = false;
    std::vector<std::uint8_t> stored{};  // as the program has stored it since; empty: it hasn't
};

// An object to whose record the program has given its fields.
struct given_to {
    const object_info* object;
    std::optional<std::uint32_t> roll_backs{};  // at a change that counts only if it was rolled back since
    bool operator==(const given_to&) const = default;
};

struct step_record {
    step_record* outer = nullptr;  // of the screen that has called this one
    const scr_frame* frame = nullptr;
    int mode_flags = 0;
    bool changed = false;                     // the user has entered something
    seen_record begun{};                      // where the step has begun
    seen_record own{};                        // the same, or what it has stored or shown since
    std::vector<std::uint8_t> left{};         // what the fields held when the user left them last
    record_image found{};                     // and before he entered anything; empty outside of loops
    bool is_undone = false;                   // the step, by a roll-back
    bool owes_mode = false;                   // a page has left it what the mode performs
    bool performs = false;                    // that runs now: what it calls with SAME doesn't run it again
    const std::uint8_t* page_call = nullptr;  // the DO with SAME that runs a further page of its record
    step_progress* progress = nullptr;
    stored_pages pages{};
    row_fields row{};  // the fields that it is to keep, once that is so
    std::vector<joined_record> joined{};
    row_keeper keeper{};
    std::vector<given_to> others{};
};
inline step_record* running_step = nullptr;

// Of the last step that has ended on this screen.
struct ended_step {
    seen_record record{};  // also where the screen has gone on to another row; none behind one given up
    std::vector<seen_record> refused_pages{};  // whoever enters the new record once more meets them again
};
inline ended_step last_step;

// What a screen has found where the user begins to enter new records: its row, or the caller's fields.
// Whoever enters none leaves these so, neither with what was typed nor with a neighbour's values.
struct found_before_entry {
    bool was_without_row = false;  // and there is no new record yet
    record_image fields{};
    seen_record row{};
};
// Where the BEFORE of a screen that only enters may read. Null when there is nothing to be kept.
std::shared_ptr<found_before_entry> found_at_call(op_link routine);
std::shared_ptr<found_before_entry> found_at_entry(op_link routine);

// Whether the current screen is one more page of that step's record. A procedure can have called it.
bool is_page_of(const step_record* step);
// The running step, if it is the current screen's and about this object; else null.
step_record* step_about(const object_info& object);

seen_record seen_now(object_info& object);
void note_start_of_step(step_record& step, object_info& object);
void note_found_fields(step_record& step);
void note_left_fields();
// That the user has gone back to a field of a new record's first page.
void note_way_back();
void take_refused_pages(step_record& step);
void note_refused_pages(step_record& step);
void note_stored_record(object_info& object, int mode_flags);
void note_shown_record(object_info& object);  // that the program itself shows the current one
// That the program has given its fields to a new record of this object, or was refused a change there: behind
// the step, the user's row has its own values again.
void note_given_to_other(const object_info& object);
// That a change was stored. What others store there afterwards comes into the fields, as into unchanged ones.
void note_stored_values(object_info& object, op_link fields);
// That the record belongs elsewhere in the list now, whatever the program reads beside it.
void note_move_in_list(object_info& object);

// Whether the fields hold the record that the program has read last, and not the step's own.
bool is_led_away(const step_record& step);
// The same, where the screen can follow: what isn't among its rows leads the user nowhere.
bool is_led_to_row(const step_record& step);
// Makes the step's own record current again, on demand with the lock that it had. False when it is locked, or
// gone: then the object stands where that was.
bool return_to_own_record(const step_record& step, bool with_lock);
// Before the user is asked again. What the step's statements have read, or a program that they have called,
// has ended the lock of its record: it is taken anew, unless they have gone to another one.
void keep_own_record();
// From now on the fields keep the record, whatever is read: with what others have stored there, and with what
// the program has assigned. They do so until it has led the user to another one.
void keep_fields(step_record& step);
// What the user has entered is his record's, or was given up: the loops and steps around have no part in it.
void count_entered_as_read(step_record& step);
// The record was read again in place of what the user has entered there.
void forget_entered(step_record& step);
// `goes_on`: with what the program has assigned for another record, too, which it may also mean for this one.
void give_back_reads(step_record& step, bool goes_on = false);
// Behind the step, what others have stored in its record comes into the fields, also the program itself by
// another object. True when the screen is to show that.
bool take_stored_by_others(step_record& step);
// For a mode that needs the step's record and takes no lock. That may have left the screen's selection by
// now. False when it is gone.
bool read_shown_again(step_record& step);
bool has_joined_row(const step_record& step);  // whether it has joined records, and all are there
// A second page that reads the step's record again, and may store it. Then the first one goes on in the same
// way, with what the user has changed there: neither what he has cancelled on the second page nor what others
// have stored counts as his.
void run_second_page(step_record& step, const std::function<void()>& page);
// Behind the step's last statements: stays on its own record, or goes where these have led. True when they
// have led to another one, or have removed it: `show_where_led` tells the user.
bool follow_program(step_record& step, int mode_flags);
