// Children of zorcopy: each is the same program with the same options, does one object, and writes its
// messages into a log that the parent takes over when the child has ended.
#pragma once

#include <string>

namespace zorcopy {

inline constexpr int most_children = 8;

void multi_zorcopy(const std::string& object);  // waits first while all children are busy
void wait_for_zorcopys(bool all);               // or only until one has ended

}  // namespace zorcopy
