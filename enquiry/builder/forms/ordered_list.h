// The editor of the enquiry's ordered lists of fields.
#pragma once

#include <string_view>

#include "enquiry/builder/model/model.h"

namespace zorenq {

enum class list_kind { group_by, order_by, field_order, unique_records, new_page, breaks };

// There is no cancel: the list as the user leaves it is the new one. `subtotal` is the name of the field
// whose breaks these are.
void mod_ordlist(list_kind kind, field_refs& list, std::string_view subtotal = {});

}  // namespace zorenq
