// The choice between back ends.
#include "display/internal.h"

static const di_back_end_operations* chosen = &di_character_back_end;
static const di_back_end_operations* replacement;

const di_back_end_operations& di_back_end() {
    return replacement ? *replacement : *chosen;
}

void di_choose_back_end(bool client) {
    zorclient_mode = client;
    chosen = client ? &di_client_back_end : &di_character_back_end;
}

void di_replace_back_end(const di_back_end_operations* operations) {
    replacement = operations;
}
