// Lines that come through a pipe, or go into one: each once, and there is no way back.
//
// Which end of a pipe an object needs shows only when it reads or writes. Until then it has neither, so that
// nobody at the other end takes it for what it isn't: whoever opens an end waits for the other one.
#pragma once

#include <string>
#include <string_view>

int open_pipe_path(std::string_view path);  // without an end
int open_pipe_end(int fd, int flags);       // waits for the other one, or for a signal that ends the program

// After a call for the file has failed: whether it is a pipe that was still without an end. It has one now.
bool take_pipe_end(int fd, int flags);

// The next line, without its end. Bytes beyond `room` are dropped.
int read_stream_line(int fd, std::size_t room, std::string& line);
void forget_stream(int fd);  // it is closed
