// For a program that has something to do before it waits for somebody else's lock, and for drivers that wait
// themselves.
#pragma once

#include <cstdint>
#include <string_view>

// Called before each pause of the wait. It may leave by an exception.
extern void (*before_lock_wait)();

// Tells the user whom the driver of a text file waits for, and takes that back. A program without users, such
// as a server, leaves it off.
extern bool tells_of_file_waits;
void show_file_wait(std::string_view path, std::int32_t holder);
void end_file_wait();
