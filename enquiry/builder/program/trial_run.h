// Whether an enquiry would run. Only the runner and its generators know, so they are asked.
#pragma once

#include <optional>
#include <string>

namespace zorenq {

// The first thing that the runner has against the model, or why it could not be asked. No INPUT is asked for
// and no record is read. A union, which the runner never takes, is left out of the question.
struct objection {
    std::string text;
    bool is_warning = false;
};
std::optional<objection> runner_objection();

}  // namespace zorenq
