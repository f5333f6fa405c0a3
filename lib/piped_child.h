// A program that works in the background of this one, with a pipe to its input or from its output. It runs
// with the user's own rights.
#pragma once

#include <string>
#include <vector>

#include "lib/descriptor.h"

class piped_child {
  public:
    enum pipe_end {
        to_input,         // what it prints is thrown away
        from_output,      // its error output is this program's
        from_all_output,  // and its error output; it has no terminal, which its owner could use
    };

    // The program is the first argument: a path, or a name along PATH. False afterwards, with `errno` set,
    // when it could not be started.
    piped_child(const std::vector<std::string>& arguments, pipe_end end);
    ~piped_child() { wait(); }
    piped_child(const piped_child&) = delete;
    piped_child& operator=(const piped_child&) = delete;

    explicit operator bool() const { return child > 0; }
    int output() const { return pipe.get(); }
    bool write(std::string_view bytes);  // false when the child has gone, which doesn't end this program
    void end_if_stopped();               // nobody waits for one that its owner has stopped
    int wait();                          // closes the pipe; the wait status, or -1

  private:
    file_descriptor pipe;
    pid_t child = -1;
};
