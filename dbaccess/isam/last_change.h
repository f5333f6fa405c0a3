// What can be asked about the last change of an indexed file.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

// A change in which its program was killed is whole only together with the control file, until the next
// change finishes it. A copy of the other two files would lack it.
// Finishes it, if there is one and `may_change` doesn't refuse: 0 or an error number.
int isfinish(const std::string& path, const std::function<bool()>& may_change);

// Another number after each change, whoever makes it, for as long as the handle is open.
std::uint64_t isstate(int handle);
