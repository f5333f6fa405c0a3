// How far a step has come in its DETAIL, and what its fields held on the way.
//
// 1. A value that a new record's field has taken counts while the field has its turn. When the user has gone
//    back and its WHEN or IF then passes it by, it holds again what it held before. Statements count with
//    that, so what may not come again is put aside at once; on a form, they run anew.
// 2. On a FORM-ENTRY screen the user moves as he likes. What he has jumped over is passed before the CONFIRM,
//    and so is what stands behind a value that he has changed: everything else has run once, and doesn't run
//    again.
// 3. There a field of a new record follows its default until somebody gives it another value.
// 4. What the user has typed, or has found in the record, isn't replaced by statements that run without him.
#pragma once

#include <map>
#include <optional>

#include "runtime/program/walk_stop.h"
#include "runtime/screens/entry/accept_desc.h"

struct step_progress {
    enum value_source { by_default, by_program, by_user };
    struct field_value {
        op_link input;
        checked_value at_first;  // before its first turn
        checked_value left;      // after its last one
        value_source source = by_default;
        bool had_turn = false;     // and nobody has gone back behind it since
        bool was_reached = false;  // so that statements behind it have counted with its value
        std::optional<checked_value> aside = {};
    };

    bool is_new_record = true;
    std::map<const std::uint8_t*, field_value> fields = {};  // by their storage
    std::map<op_link, walk_stop> went_on = {};  // of a form: from a field, and from the statements behind it

    field_value& value_of(const accept_desc& input);  // noted when it isn't known yet
    void forget_changed();                            // what the program has changed since begins anew
    void begin_turn(const accept_desc& input);
    void end_turn(const accept_desc& input);
    void open_behind(op_link input);         // its turn and that of all behind it come again
    void put_aside_behind(op_link input);    // until their turn: what an IF may leave out
    void pass_by(const accept_desc& input);  // its WHEN is false
    bool take_back_values();                 // of the fields that have had no turn; whether there were any
    void note_end(op_link from, walk_stop end);  // of statements, unless they lead back

    // It still holds its default, which may be another by now.
    bool follows_default(const accept_desc& input);
    bool is_as_left(const accept_desc& input);  // in a record that is corrected

  private:
    field_value* find(const accept_desc& input);
    bool take_back(const accept_desc& input, field_value& value) const;  // whether it changes
};

// Counts the inputs that were ended with Enter, on all screens.
inline std::uint32_t inputs_taken = 0;
