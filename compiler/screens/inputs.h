// Input statements and where things stand on the screen.
#pragma once

#include <algorithm>
#include <array>

#include "compiler/output/emission.h"

// Coordinates: "row, column" into the two numeric operands at `record`, whose first is the row. On a screen
// they may be expressions and fractions, and literals are checked against the current window. 0, or not 0
// after an error.
int get_coords(std::uint8_t* record, bool on_screen);

enum column_rule { column_on_screen = -1, column_to_300 = 0, column_to_255 = 1 };
int get_col(std::uint8_t* record, int rule);

// Checks the coordinates at `record` against the current screen's review area. `input` is for input
// statements and titles; other statements may not stand in the repeated part.
void check_review_coords(const std::uint8_t* record, bool input);

// An ACCEPT whose record is not yet in the code area.
struct accept_in_progress {
    code_link operation = 0;
    std::array<std::uint8_t, accept_rec::size> record{};
    int length = accept_rec::shortest;  // it is stored only as far as it is used
    bool no_title = false, blank_when_zero = false, blank_decimals = false;
    bool have_picture = false, have_help_key = false;

    template <class Field>
    auto get(Field place) const {
        return ::get(record.data(), place);
    }
    // The place of an item that is about to be filled in.
    template <class Field>
    std::uint8_t* at(Field place) {
        length = std::max(length, place.at + width_of(place));
        return record.data() + place.at;
    }
    template <class Field>
    void put(Field place, std::uint32_t value) {
        at(place);
        ::put(record.data(), place, value);
    }
    bool has_flag(int any_of) const { return (get(accept_rec::input_flags) & any_of) != 0; }
    void add_flags(int flags) { put(accept_rec::input_flags, get(accept_rec::input_flags) | flags); }
};

// The latest input operation from `start` back that accepts the field (0: any the user can reach) under that
// object prefix; 0 when there is none. `any` also finds read-only ones.
code_link find_accept(code_link start, code_link field, code_link prefix, bool any);
void reset_acc_tab();

// Completes an ACCEPT after its clauses (the field's validations from the dictionary, defaults and checks)
// and stores its record.
void complete_accept(accept_in_progress& accept, bool with_validations = true);
