// What a window over a waiting program leaves as it was.
#pragma once

#include <string>

// The information or help that the message line shows. It comes back at the end of the scope, unless there is
// a newer one.
class di_kept_message {
  public:
    di_kept_message();
    ~di_kept_message();
    di_kept_message(const di_kept_message&) = delete;
    di_kept_message& operator=(const di_kept_message&) = delete;

  private:
    const std::string text;
};
