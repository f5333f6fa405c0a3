// How far a step has come in its DETAIL, and what its fields have held on the way.
//
// 1. A new record's field holds what the inputs on the user's way have given it. An input that a WHEN or an
//    IF leaves out gives back what the field held before that input.
// 2. While statements run behind an input, what inputs further behind have given is put aside, if a WHEN or
//    an IF may leave them out: it counts only once they have been reached. At the next stop it comes back
//    where it still lies ahead, and else it is dropped.
// 3. On a FORM-ENTRY screen the user moves as he likes. What he has jumped over is passed before the CONFIRM,
//    and so is what stands behind a value that he has changed: everything else has run once, and doesn't run
//    again.
// 4. There a field of a new record follows its default until somebody gives it another value.
// 5. What the user has typed, or has found in the record, isn't replaced by statements that run without him.
// 6. Each further page of the record has its progress in that of the page that calls it: the user comes back
//    to what he has typed there. While statements run that may leave it out, that is put aside, too.
// 7. So is in a correction what stands in an IF. What is left out keeps what the record holds.
// 8. The inputs of a loop have their progress here, too, each element by itself. While statements run, they
//    are put aside, and come back as the loop reaches them. What it doesn't reach any more is dropped. The
//    VALIDATIONS of a correction see them all the same.
#pragma once

#include <functional>
#include <list>
#include <map>
#include <vector>

#include "runtime/program/walk_stop.h"
#include "runtime/screens/entry/accept_desc.h"

class noted_assignments;
struct di_field;
struct further_page;

struct step_progress {
    enum value_source { by_default, by_program, by_user };
    struct held_value {
        checked_value value;
        value_source source = by_default;
        bool operator==(const held_value&) const = default;
    };
    // An input on the user's way.
    struct turn {
        accept_desc input;
        held_value before;  // what its field has held
        int pass = 0;       // of a loop; else 0
        bool is_again = false;

        bool may_be_left_out() const {
            return pass == 0 && (input.get(accept_rec::when) != 0 || input.has(accept_rec::conditional));
        }
    };
    struct field_values {
        accept_desc input;  // that has had it last
        held_value now;     // as the step has left it: the program may have changed it since
        std::map<op_link, turn> turns = {};
        bool is_shared = false;  // by passes of a loop, which have no value to come back to

        bool is_in_loop() const { return is_shared || (!turns.empty() && turns.rbegin()->second.pass != 0); }
    };

    struct given_value {
        accept_desc input;
        held_value held;
        int pass = 0;
        bool is_shown = false;
    };
    using input_and_storage = std::pair<op_link, const std::uint8_t*>;

    bool is_new_record = true;
    std::uint32_t drawing = 0;  // di_drawing_for while statements of the DETAIL run
    std::map<const std::uint8_t*, field_values> fields = {};  // by their storage
    std::map<input_and_storage, given_value> aside = {};
    std::map<op_link, walk_stop> went_on = {};  // of a form: from a field, and from the statements behind it
    std::list<further_page> pages = {};
    op_link validates = 0;       // the input whose VALIDATIONS run; else 0
    op_link runs_from = 0;       // the statements of the DETAIL that run; else 0
    int pass = 0, passes = 0;    // of their loops: that in which the user is, else 0; so far in this run
    bool is_going_back = false;  // out of a loop
    bool passes_lines = false;   // of loops that the user has jumped over in a correction

    field_values& values_of(const accept_desc& input);  // noted when they aren't known yet
    void forget_changed();                              // what the program has changed since begins anew
    void begin_turn(const accept_desc& input);
    void end_turn(const accept_desc& input);
    void give_default(const accept_desc& input);
    void note_users_value(const accept_desc& input);  // what stands behind it is to be passed again
    void leave(op_link input);                        // statements run behind it
    void put_aside_behind(op_link from, const std::function<bool(const turn&)>& may_be_left_out);
    void begin_again();  // a page to which the user comes back: its fields are empty on the screen
    // And have ended there, or at the CONFIRM. What lies further ahead than `last_ahead` stays aside.
    void reach(op_link stop = ~op_link{}, op_link last_ahead = ~op_link{});
    void note_end(op_link from, walk_stop end);  // of statements, unless they lead back
    void pass_closed(const accept_desc& input);  // by its WHEN

    // It still holds its default, which may be another by now.
    bool follows_default(const accept_desc& input);
    bool is_as_left(const accept_desc& input);  // in a record that is corrected
    // In a loop: the user comes back to what he has entered there.
    bool holds_users_line(const accept_desc& input);

    // Runs statements of the DETAIL, which may call its further pages, or leave out what was typed there.
    walk_stop run(op_link from, const std::function<walk_stop()>& statements);
    walk_stop validate(const accept_desc& input, const std::function<walk_stop()>& validations);
    further_page& page_of(const std::uint8_t* call);  // which runs now
    void leap_over(op_link operation);                // by the finish key; it stands on the user's way

  private:
    using turns = std::map<op_link, turn>;
    field_values* find(const accept_desc& input);
    bool note_program(const accept_desc& input, field_values& field);
    turns::iterator put_aside(field_values& field, turns::iterator turn);
    void put_in(const given_value& given);
    bool has_turn_before(op_link place, const std::uint8_t* storage) const;
    bool come_back(op_link place, const std::uint8_t* storage);
    void begin_line(const accept_desc& input, op_link place);
    void end_loops(walk_stop stop);
    // What an input behind that one has given is the program's by now: nothing is given back where it is
    // closed.
    void forget_given(const noted_assignments& set, op_link from);
    walk_stop validate_line(const accept_desc& input, const std::function<walk_stop()>& validations);
    void expect_pages(const std::function<bool(const further_page&)>& may_be_called);
    void end_pages(const std::function<bool(const further_page&)>& comes_again);
};

// One without a file of its own, which has stored what was typed.
struct further_page {
    const std::uint8_t* call;      // the DO
    op_link place;                 // of that in the DETAIL, or of its statements that have led there; else 0
    op_link validates = 0;         // the input whose VALIDATIONS have called it; else 0
    bool is_in_library = false;    // its fields are the library's, and it gives values back by its RETURNING
    bool may_be_left_out = false;  // by an IF
    bool is_due = false;           // statements run that may call it again
    bool is_aside = false;         // what was typed there
    bool is_left = false;          // an input before it has been left: its own may be left out by now
    step_progress progress = {};

    struct given_value {
        accept_desc input;
        checked_value before, given;
    };
    std::vector<given_value> values = {};  // when it was left
    // The record that it is a page of, as it has found and left that: its statements compute values, too.
    object_info* object = nullptr;
    std::vector<std::uint8_t> found = {}, left = {};

    void begin();
    void leave();
    void reach();
    void note_values();
    void show() const;
    void put_aside();
    void come_back();
    void drop();
};

// The field that shows the input; null when something else stands in its place by now.
di_field* field_in_sight(const accept_desc& input);

// Counts the inputs that were ended with Enter, on all screens.
inline std::uint32_t inputs_taken = 0;
