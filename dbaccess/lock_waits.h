// For a program that has something to do before it waits for somebody else's lock.
#pragma once

// Called before each pause of the wait. It may leave by an exception.
extern void (*before_lock_wait)();
