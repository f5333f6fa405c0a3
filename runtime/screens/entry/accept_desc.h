// An ACCEPT, a check box or one radio button as the screen code works with it: one form for all three, with
// its place in the window worked out and the user's customisation applied.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "lib/values/field_desc.h"
#include "runtime/program/program_state.h"

struct cust_entry;

struct accept_desc {
    op_link operation = 0;
    op_link key = 0;  // its accept_rec, check_box_rec or radio_button_rec; also the key of its display field
    double row = 0, column = 0;    // of the screen, from 1
    std::uint32_t flags = 0;       // as accept_rec::input_flags
    std::uint32_t attributes = 0;  // as display_item_rec::flags
    field_desc desc = 0;
    int width = 0;
    std::string edit_mask;            // empty: none
    std::optional<std::string> help;  // an empty one spares experts the standard help line
    std::uint16_t foreground = 0, background = 0;
    std::int16_t size_percent = 0;
    // The accept_rec at its full length; check boxes and radio buttons have their items in the same places.
    std::array<std::uint8_t, accept_rec::size> image{};
    cust_entry* custom = nullptr;  // never null after get_acc: fields without one share an empty entry
    op_link check_box = 0;         // check_box_rec
    op_link radio_group = 0, radio_button = 0;
    int element = 0;  // from 1, that it stays with; 0: its subscript chooses one each time

    template <class Field>
    auto get(Field place) const {
        return ::get(image.data(), place);
    }
    bool has(std::uint32_t any_of) const { return (flags & any_of) != 0; }
    op_link field() const { return get(accept_rec::field); }
    bool is_control() const { return check_box != 0 || radio_group != 0; }
};

inline constexpr int never_entered = accept_rec::suppress | accept_rec::read_only | accept_rec::from_display;

inline bool is_input_operation(int code) {
    return code == op_accept || code == op_check_box || code == op_radio_button;
}

// The help text and the picture are only settled `with_help`, as entry and full display need them.
accept_desc get_acc(op_link operation, bool with_help);

// The last operation of the input's ON ERROR block, 0 when it has none.
op_link error_block_end(op_link operation);
// The operation that follows an input and its ON ERROR block; 0 at the end of the chain.
op_link behind_input(op_link operation);

// The operations of a radio group's buttons, in order.
std::vector<op_link> radio_buttons(op_link group);
// A radio button that is not the first of its group, which stands for all of them.
bool is_further_button(const accept_desc& input);

// The statements of the input's ON clause for a key; none when it has no such clause.
std::optional<op_link> on_key_statements(const accept_desc& input, int key);
inline bool on_key_listed(const accept_desc& input, int key) {
    return on_key_statements(input, key).has_value();
}

// A value for a field, kept apart from the value stack, which every operand empties.
struct checked_value {
    bool numeric = false;
    double number = 0;
    std::string text = {};

    void push() const;  // a text must live as long as it is on the stack
    bool compares(int outcomes, const checked_value& other) const;  // cmp_equal and its relatives
    bool operator==(const checked_value&) const = default;
};
checked_value chain_value(op_link chain);

std::uint8_t* input_storage(const accept_desc& input);  // of the element that is accepted
accept_desc of_this_element(accept_desc input);         // that its subscript chooses now
checked_value stored_value(const accept_desc& input);
void store_input(const accept_desc& input, const checked_value& value);  // also in the records that share it
