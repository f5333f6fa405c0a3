// Drill-down links: a value in an XML report that starts a program when the reader clicks it. A field's
// drill-down text gives the arguments, as in "show_order %order-no% %branch%".
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/letters.h"

struct spool_ctx;

struct link_argument {
    enum kind_type { other_field = 1, literal = 10, own_value = 11 };
    kind_type kind;
    std::string word;  // the literal, or the other field's name
};

struct report_link {
    static constexpr std::size_t longest_name = 39, most_arguments = 4;

    std::string name;  // of the printed field
    std::vector<link_argument> arguments;
    bool as_span = false;  // it stands in a page header and takes its colour

    // The caller finds the field that `other_name` gives, notes it in `value_field` in whatever way suits
    // him, and puts its value into `value` before each print.
    std::string other_name;  // the last one that the arguments name; empty for none
    std::uint32_t value_field = 0;
    std::string value;
};

// Links live as long as their report.
report_link* find_link(spool_ctx& report, std::string_view name, bool as_span = false);
report_link& add_link(spool_ctx& report, std::string_view name, std::string_view drill_text,
                      bool as_span = false);

// Notes the link, or none, in the columns that a printed text covers. Blanks around the text get none.
void mark_link(std::span<report_link*> links, std::span<const column_letter> text, report_link* link);
