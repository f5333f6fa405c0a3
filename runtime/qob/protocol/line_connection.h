// A connection that carries lines of text, for the services and both their daemons. No wait on it is deaf to
// signals, and no line can use up the memory.
#pragma once

#include <array>
#include <functional>
#include <string>
#include <string_view>

#include "lib/descriptor.h"

class line_connection {
  public:
    // Takes the socket over. While it waits, `gives_up` is asked after each signal and at least every second.
    line_connection(int connected, std::size_t longest_line, std::function<bool()> gives_up);

    // False when the connection has ended or the wait was given up. Carriage returns are dropped, and other
    // control characters read as blanks. It also ends at once when its first line comes from a browser, which
    // sends to any port of its user's machine what a web page wants.
    bool read(std::string& line);
    bool was_too_long() const { return overflowed; }  // the line last read lacks its end
    bool write(std::string_view text);
    bool peer_has_left() const;  // also when a part of what he sent is still to be read

  private:
    bool receive();

    file_descriptor socket;
    std::size_t longest;
    std::function<bool()> must_stop;
    std::array<char, 16384> received;
    std::size_t next = 0, end = 0;  // of what is received and not yet read
    bool overflowed = false, has_begun = false;
};
