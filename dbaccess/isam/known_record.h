// A record lock keeps other processes away, but not this one: it may have changed the record through another
// handle.
#pragma once

// The handle's next rewrite or delete is refused with ESTALE unless the record is still `known`.
void isexpect(int handle, const void* known);
