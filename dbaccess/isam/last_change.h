// A change in which its program was killed is whole only together with the control file, until the next
// change finishes it. A copy of the other two files would lack it.
#pragma once

#include <functional>
#include <string>

// Finishes it, if there is one and `may_change` doesn't refuse: 0 or an error number.
int isfinish(const std::string& path, const std::function<bool()>& may_change);
