// Greets the user. It starts and ends as every small tool does, so it shows whether an installation works.
#include <cstdio>

#include "lib/program_hooks.h"
#include "lib/release.h"
#include "lib/session_table.h"
#include "lib/settings.h"
#include "lib/user_registration.h"

int main() {
    zor_ctrl();
    zor_user();
    zor_utab("hello", ".");
    std::printf("Hello %s, this is %s\n", user_name.c_str(), release + 5);
    tidy_up(0);
}
