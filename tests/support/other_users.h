// For the super-user's tests with other users, who can't follow links into a build under his home.
#pragma once

#include "tests/support/screen_program.h"

inline void copy_programs_if_out_of_reach(const screen_program& site) {
    site.run(R"sh(cd "$TALVEN" && built="$(readlink -f terminfo)" &&
        setpriv --reuid nobody --regid nogroup --clear-groups test -r "$built" ||
        for shared in bin terminfo; do cp -rL $shared copy && chmod -R a+rX copy && rm -r $shared && mv copy $shared; done)sh");
}
