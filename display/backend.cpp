// The choice between back ends.
#include "display/internal.h"

static const di_back_end_operations* replacement;

const di_back_end_operations& di_back_end() {
    // The workstation client's operations will stand here for zorclient_mode.
    return replacement ? *replacement : di_character_back_end;
}

void di_replace_back_end(const di_back_end_operations* operations) {
    replacement = operations;
}
