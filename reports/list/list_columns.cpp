// The values of columns, and their texts.
#include "reports/list/list_columns.h"

#include <algorithm>

#include "enquiry/common/extract.h"
#include "enquiry/common/result_size.h"
#include "enquiry/common/row_sort.h"
#include "lib/values/pictures.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"

// Holds the list's columns and turns their stored values into numbers and texts. A column reads
// its value from a record by its offset and description, and its shown form then edits that value
// and says how much room it needs. find_column looks a column up by name, and testset compares two
// records to find where a group changes.
std::deque<list_column> list_columns;

int shown_form::width() const {
    if (!edit_mask.empty()) return mask_width;
    return std::max(dispsize(desc, type), dispsize(desc, display_type));
}

std::string shown_form::text(double number) const {
    return fmt_numed_ex(number, desc, edit_mask, display_type != column_type::none ? display_type : type);
}

std::string shown_form::whole_text(double number) const {
    shown_form form = *this;
    // Only a form without a mask is widened to fit the number; with a mask, the picture still
    // decides.
    if (edit_mask.empty()) form.desc = desc_with_room(number, desc);
    return form.text(number);
}

std::string shown_form::text(std::string_view alpha) const {
    return fmt_letters(alpha, desc);
}

double list_column::number_in(const std::uint8_t* record) const {
    double number = 0;
    get_val(record + offset, desc, number);
    return number;
}

std::string_view list_column::text_in(const std::uint8_t* record) const {
    return text_view(record + offset, desc);
}

list_column* find_column(std::string_view name, int occurrence) {
    name = name.substr(0, xtr_descriptor::name_size);
    const auto first = std::ranges::find(list_columns, name, &list_column::name);
    // Columns of one name stand side by side, so occurrence 3 is two places after the first. The
    // occurrence must lie between 1 and the column's occurs.
    return first == list_columns.end() ? nullptr : &first[occurrence - 1];
}

bool testset(const field_set& set, const std::uint8_t* one, const std::uint8_t* other) {
    // An empty set has no differences, so the answer is false.
    return std::ranges::any_of(set, [=](const list_column* column) {
        return !same_value(one + column->offset, other + column->offset, column->desc);
    });
}
