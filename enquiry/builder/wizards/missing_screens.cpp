// The screens that the builder doesn't have yet say so.
#include "display/display.h"
#include "enquiry/builder/where/where_editor.h"
#include "enquiry/builder/wizards/calculation_form.h"

namespace zorenq {

void auto_help() {
    message_str("The where editor is not available");
}

bool other_field(const calculation_request&) {
    message_str("The calculation form is not available");
    return false;
}

}  // namespace zorenq
