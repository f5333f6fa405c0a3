// Reads enquiries into the model, and checks what the user has typed. The dictionaries must be open; the
// records in `dict` stay as they were, but not the places from which nxt_field and nxt_record read on.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "enquiry/builder/model/model.h"
#include "lib/source_file.h"

namespace zorenq {

enum class error_reports {
    none,
    listed,  // as compile errors, through `err_print`
    boxes,   // each as a message to acknowledge
};

enum class reading {
    statement,
    empty,   // nothing but comments, which are in the model
    errors,  // the model is partial and must not be saved
    cant_open,
};

// Both replace `enq`. A file that can't be opened leaves it alone, and the message to the caller.
reading read_enquiry(std::string_view source_name, std::string text, error_reports reports);
reading read_enquiry_file(const std::string& path, error_reports reports);
extern source_file enquiry_file;  // the one that was read or stored last

// Whether the lines are one where or having condition and nothing more. The model stays as it is.
bool is_condition(const text_lines& lines, error_reports reports);

// The same for the value of a field. The runner must know its names: fields of the enquiry's objects, and
// calculations that stand before this one.
bool is_value_for(const enq_field& field, const text_lines& lines, error_reports reports);
// Whether the list can print this as a title or label line. It knows the selected fields only.
bool is_title_line(const std::string& line, error_reports reports);
// Takes the items out of title and label lines that name a field which was selected `before` and is no
// longer. Gives those names.
std::set<std::string> drop_deselected_from_titles(const std::set<std::string>& before);
// Whether the text of an enquiry could be opened. The model stays as it is.
bool is_readable(const std::string& text, error_reports reports);

// Whether the field's value, as it is defined now, is a number; dates and times are.
bool yields_number(const enq_field& field);

struct words_used {
    std::set<std::string> names;   // of fields, as they are written
    bool needs_statement = false;  // an aggregate, an INPUT or a sub-select is among them
    bool has_aggregate = false;
};
words_used words_in(const text_lines& expression);
// The names in the conditions and values of the model, as they are written.
std::set<std::string> names_in_statement();

}  // namespace zorenq
