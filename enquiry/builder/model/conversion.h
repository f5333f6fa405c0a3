// Turns a list enquiry into a report enquiry that prints the same. The model must be fresh from the reader,
// and is to be read again afterwards: the conversion changes it.
#pragma once

#include <optional>
#include <string>

namespace zorenq {

struct converted_enquiry {
    std::string text;  // the list enquiry as comments, then the statement and the report's source
    bool headings_dropped = false;  // a line of column headings got too long
};
// None when the list is wider than a report can be.
std::optional<converted_enquiry> convert_to_report();

// Replaces the file that was read, once, and shows the messages. `may_store` is asked when the model is the
// report's. False when the old file stays.
bool convert_rpt(bool (*may_store)());

}  // namespace zorenq
