// The form that sets a field to a calculation, or to a value that is asked for when the enquiry runs.
#pragma once

#include <string>

#include "enquiry/builder/model/model.h"

namespace zorenq {

struct calculation_request {
    enq_field* field = nullptr;  // of the object that an update or an insert changes: it gets its value
    std::string fixed_name{};    // without `field`: the calculation or input to modify
    std::string default_name{};  // without either: offered at the question for the name
    // The dictionary object that the field browser shows, if it runs. In an update or an insert the wizard
    // offers its fields, and not those of the enquiry.
    std::string shown_object{};
};

// True when the model was changed; the field is selected then.
bool other_field(const calculation_request& request = {});

}  // namespace zorenq
