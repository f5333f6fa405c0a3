// Blocks of plain files, read ahead of the place at which a program reads on. While there is one, the file's
// place is the one in the block, and the descriptor's own is older: whatever needs that stops reading ahead.
#pragma once

#include <cstdint>
#include <string_view>

std::int64_t reading_place(int fd);  // negative, as from lseek, for what has no places

// What stands ahead from that place on. `fresh` leaves out what was read some milliseconds ago.
std::string_view read_ahead(int fd, bool fresh);
// Reads a block from a place on: it is shorter at the end of the file, and empty when it can't be read.
std::string_view read_block(int fd, std::int64_t place, std::size_t length);
void pass_ahead(int fd, std::size_t bytes);

void stop_reading_ahead(int fd);                     // the descriptor gets the place
void set_reading_place(int fd, std::int64_t place);  // it gets it when it needs it
void forget_read_ahead(int fd);                      // the descriptor went elsewhere
void expire_read_ahead();                            // this process empties or removes a file
