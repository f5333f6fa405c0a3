// The columns of a list: those of the extract, one for each occurrence, and those that SET adds.
#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "enquiry/common/column_layout.h"
#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"
#include "runtime/select/accumulator.h"

struct subtotal_node;

// How a value is shown.
struct shown_form {
    field_desc desc = 0;
    column_type type = column_type::numeric;
    column_type display_type = column_type::none;  // given by DISPLAY TYPE, in place of `type`
    std::string edit_mask{};
    int mask_width = 0;

    int width() const;
    std::string text(double number) const;
    std::string whole_text(double number) const;  // without an edit mask, however many digits it takes
    std::string text(std::string_view alpha) const;
};

enum class column_origin {
    extract,
    calculated,  // for each record
    summary,     // named by SET TOTAL or SET SUBTOTAL only: it has no value in a record
};

struct list_column {
    std::string name{};
    column_origin origin = column_origin::extract;
    int occurs = 1;  // so many columns in a row bear the name

    // In the record
    int offset = 0;
    field_desc desc = 0;

    // In the line
    shown_form shown{};
    title_lines titles{};
    std::string drill{};
    int width = 0, title_width = 0, position = 0;
    int room = 0;  // blanks before it, besides the one that parts the columns

    bool suppressed = false;
    bool own_titles = false;      // given by FIELD TITLE, and so never folded
    bool repeats = false;         // left blank in this line, because of UNIQUE
    bool shows_subtotal = false;  // in the one line of its group, in place of a value

    bool totalled = false, subtotalled = false;
    running_sum total{};
    subtotal_node* subtotal = nullptr;  // also of a calculated subtotal

    bool numeric() const { return is_numeric(desc); }
    double number_in(const std::uint8_t* record) const;
    std::string_view text_in(const std::uint8_t* record) const;
};

extern std::deque<list_column> list_columns;  // they never move

// The first column of that name, else null; or a later occurrence of it, counted from 1.
list_column* find_column(std::string_view name, int occurrence = 1);

using field_set = std::vector<list_column*>;

// Whether any column of the set has different values in the two records.
bool testset(const field_set& set, const std::uint8_t* one, const std::uint8_t* other);
