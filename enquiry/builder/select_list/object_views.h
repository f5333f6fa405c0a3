// The enquiry's select list by objects, as the main screen and the select-list editor show it.
#pragma once

#include <string>
#include <vector>

#include "enquiry/builder/model/model.h"
#include "enquiry/common/picking/dictionary_lists.h"

namespace zorenq {

struct listed_field : browse_field {
    enq_field* calculation = nullptr;  // in the entry of calculations and inputs: the model's node

    std::string label() const;
};

struct obj_fld_entry {
    std::string name;    // the object's or its alias
    std::string object;  // the dictionary's name when `name` is an alias
    std::vector<listed_field> fields;
    bool holds_calculations = false;
};

// An entry for each object of the enquiry with all its fields, the selected ones marked; then one named
// "calculation" when there are calculations or inputs. It holds until fields leave the model.
std::vector<obj_fld_entry> load_obj_fld();

// The model's node for a field of an entry; null when it has none that is selected.
enq_field* model_field(const obj_fld_entry& entry, const listed_field& field);

}  // namespace zorenq
