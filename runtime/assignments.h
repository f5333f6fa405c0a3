// SET, and the step of a FOR loop.
#pragma once

#include <cstring>
#include <set>
#include <utility>

#include "runtime/expressions.h"
#include "runtime/formula_steps.h"

// A set or set_array operation, translated.
struct assignment {
    operand target;
    formula value;
    // A field of the target's form is copied as it is.
    enum { number, copy, one_text, other } value_is = other;
    bool joined = false;              // other records hold the target, too
    op_link object = 0;               // that the program named before the target
    double lowest = 0, too_high = 0;  // what a numeric target can hold
};
assignment translate_assignment(const std::uint8_t* op);
assignment assignment_of(op_link value, operand target);

// The places that assignments fill while it lives, also those to which a routine returns a value.
class noted_assignments {
  public:
    noted_assignments() : outer(std::exchange(innermost, this)) {}
    ~noted_assignments() {
        innermost = outer;
        if (outer) outer->places.merge(places);
    }
    noted_assignments(const noted_assignments&) = delete;
    noted_assignments& operator=(const noted_assignments&) = delete;

    bool have_filled(const std::uint8_t* place) const { return places.contains(place); }
    static void note(const std::uint8_t* place) {
        if (innermost) [[unlikely]]
            innermost->add(place);
    }

  private:
    void add(const std::uint8_t* place);

    static inline noted_assignments* innermost = nullptr;
    noted_assignments* const outer;
    std::set<const std::uint8_t*> places;
};

inline void join_element(const assignment& set, std::int16_t element) {
    if (!set.joined && !row_keeper::notes_assignments()) return;
    curr_sub = element;
    join_field(set.target.field, set.object);
}

[[gnu::always_inline]] inline void assign_at(std::uint8_t* to, const assignment& set) {
    if (set.value_is == assignment::number) {
        const double number = run_steps(set.value);
        if (sp >= 0) operror();
        store_number(number, set.target, to);
    } else if (set.value_is == assignment::copy) {
        std::memmove(to, address_of(set.value.steps.front().with), set.target.size);
    } else {
        if (set.value_is == assignment::one_text)
            push_text(set.value.steps.front().with);
        else
            calculate(set.value);
        store(to, set.target.desc, set.target.type);
    }
}

// In line, for the dispatch loop.
[[gnu::always_inline]] inline void assign(const assignment& set) {
    std::uint8_t* const to = address_of(set.target);
    const std::int16_t element = curr_sub;
    assign_at(to, set);
    join_element(set, element);
    noted_assignments::note(to);
}

// To every element of an array.
void assign_all(const assignment& set);

// The step of a FOR loop. False when the field can't hold the next value: the loop then ends and the field
// keeps its last one, instead of counting on from a value that was cut.
[[gnu::always_inline]] inline bool assign_if_held(const assignment& set) {
    std::uint8_t* const to = address_of(set.target);
    const std::int16_t element = curr_sub;
    const double number = set.value.ends_in_hand ? run_steps(set.value) : number_from(set.value);
    if (sp >= 0) operror();
    if (!(number >= set.lowest && number < set.too_high)) return false;
    store_number(number, set.target, to);
    join_element(set, element);
    noted_assignments::note(to);
    return true;
}
