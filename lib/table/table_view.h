// Read-only view of an operations table. The file's lengths are checked once, when the view is made; every
// link is checked by one comparison when it is followed, so a damaged table ends in bad_table_link, not in a
// crash.
#pragma once

#include <stdexcept>
#include <string_view>

#include "lib/table/operations.h"
#include "lib/table/table_format.h"

// Thrown when a link leads out of the table. Whoever runs or reads a program catches it where the run ends.
struct bad_table_link : std::runtime_error {
    std::uint32_t link;
    explicit bad_table_link(std::uint32_t where);
};

enum class table_status { good, short_header, not_a_table, short_code, short_data, wrong_version };

struct table_view {
    const std::uint8_t* code = nullptr;  // the code area; its first bytes are the header
    std::uint32_t code_length = 0;
    const std::uint8_t* data = nullptr;  // first contents of the data area
    std::uint32_t data_length = 0;

    // The record of that size at a link; never called with link 0.
    const std::uint8_t* record(std::uint32_t link, std::uint32_t size) const {
        if (link + size > code_length) [[unlikely]]
            throw bad_table_link(link);
        return code + link;
    }
    template <class Field>
    auto get(std::uint32_t link, Field field) const {
        return ::get(record(link, field.at + width_of(field)), field);
    }
    template <class Field>
    auto header(Field field) const {
        return ::get(code, field);
    }
    const_bytes literal(std::uint32_t link, std::uint32_t length) const {
        return {record(link, length), length};
    }
    // The text that ends with a NUL at a link; empty for link 0.
    std::string_view text(std::uint32_t link) const;

    int version() const { return header(op_header::h_version); }
    bool with_debug() const { return (header(op_header::h_flags) & op_header::with_debug) != 0; }
};

// Checks the header and the lengths against the bytes that are there and fills the view.
table_status view_table(const_bytes file, table_view& view);

// The records of a list, from its first link on: for (auto field : table_list(table, first,
// field_rec::f_next)). A list that runs in a circle is a damaged table.
class table_list {
  public:
    table_list(const table_view& table, std::uint32_t first, be24_at next)
        : view(table), head(first), link(next) {}

    class iterator {
      public:
        iterator(const table_list& in, std::uint32_t at)
            : list(&in), current(at), steps_left(in.view.code_length) {}
        std::uint32_t operator*() const { return current; }
        iterator& operator++() {
            if (steps_left-- == 0) throw bad_table_link(current);
            current = list->view.get(current, list->link);
            return *this;
        }
        bool operator!=(const iterator& other) const { return current != other.current; }

      private:
        const table_list* list;
        std::uint32_t current;
        std::uint32_t steps_left;
    };
    iterator begin() const { return {*this, head}; }
    iterator end() const { return {*this, 0}; }

  private:
    const table_view& view;
    std::uint32_t head;
    be24_at link;
};
