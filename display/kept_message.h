// What a window over a waiting program leaves as it was.
#pragma once

#include <string>

#include "display/display.h"
#include "lib/scoped_value.h"

// The information or help that the message line shows, and the help lines of this and the next wait. They
// come back at the end of the scope; the message line's text only where there is no newer one.
class di_kept_message {
  public:
    di_kept_message();
    ~di_kept_message();
    di_kept_message(const di_kept_message&) = delete;
    di_kept_message& operator=(const di_kept_message&) = delete;

  private:
    const std::string text;
    const scoped_value<std::string> next_help{helpline, {}}, last_help{oldhelpline, {}};
};
