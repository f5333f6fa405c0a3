// Ranges of values, and what they come to in the stored form of one key part: closed intervals in the order
// that the index has. That isn't always the order of the values; see `keeps_value_order`.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "dbaccess/object_info.h"
#include "lib/bytes.h"

// A number or a text, whose bytes belong to somebody else.
struct plain_value {
    bool numeric = false;
    double number = 0;
    std::string_view text{};
};
plain_value value_in(const std::uint8_t* stored, field_desc desc);
int cmp_values(const plain_value& a, const plain_value& b);  // of one kind

// A value must stand to this one as the flags of `compare` say: less, equal, greater, LIKE.
struct value_bound {
    plain_value value;
    std::uint16_t flags = 0;
};
using value_range = std::vector<value_bound>;  // all of them hold
bool in_any_range(const plain_value& value, std::span<const value_range> alternatives);

// Whether equal values have equal bytes in both fields.
inline bool same_form(const object_field& a, const object_field& b) {
    return a.desc == b.desc && (is_numeric(a.desc) || a.type == b.type);
}

// Indexed files order long signed binaries and signed digits by their bytes.
bool keeps_value_order(const object_field& field, char driver);

class key_part {
  public:
    key_part(const object_field& of, bool is_descending, char driver);

    object_field field;
    bool descending;

    // As an ascending index does.
    int compare(const std::uint8_t* a, const std::uint8_t* b) const {
        if (order == by_number || order == by_text) return compare_otherwise(a, b);
        if (order == by_signed_bytes && ((a[0] ^ b[0]) & 0x80)) return b[0] - a[0];
        if (field.size != 4) return std::memcmp(a, b, field.size);
        return get_be32(a) < get_be32(b) ? -1 : get_be32(a) > get_be32(b);
    }
    void put_extreme(std::uint8_t* to, bool highest) const;

    void limit(std::span<const value_range> alternatives);
    void pin(const std::uint8_t* value, const object_field& form);

    // The intervals ascend and don't overlap.
    int intervals() const { return count; }
    const std::uint8_t* end_of(int interval, bool high) const {
        return &ends[(2 * static_cast<std::size_t>(interval) + high) * field.size];
    }
    // The first interval that doesn't lie wholly before the value, going up or down; -1 without one.
    int interval_from(const std::uint8_t* value, bool rising) const;

  private:
    int compare_otherwise(const std::uint8_t* a, const std::uint8_t* b) const;
    std::uint8_t* add_interval();
    void add_range(std::span<const value_bound> bounds);
    void add_numbers(std::span<const value_bound> bounds);
    void add_number_interval(double low, double high);
    void add_texts(std::span<const value_bound> bounds);
    double storable_bound(const value_bound& bound, bool high) const;
    void put_number(std::uint8_t* to, double value, bool high) const;
    void put_text(std::uint8_t* to, const value_bound& bound, bool high) const;
    void tidy_intervals();

    enum order_kind { by_bytes, by_signed_bytes, by_number, by_text } order;
    bool in_value_order;
    double least = 0, most = 0;  // numbers that are stored as they are
    int count = 0;
    std::vector<std::uint8_t> ends;
};
