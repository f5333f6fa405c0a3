// What the check of an input field tells its form.
#pragma once

#include <functional>
#include <string>

enum class field_verdict {
    accepted,
    changed_others,  // accepted, and all fields are shown again
    complete,        // accepted, and the form is finished
    missing,         // refused as empty: the form says so
    refused,         // the check has said why
    undone,          // the same, where the form then brings back the text from before
};
constexpr bool is_refusal(field_verdict verdict) {
    return verdict >= field_verdict::missing;
}

using field_check = std::function<field_verdict(std::string& value)>;
