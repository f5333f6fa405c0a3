// Mail that programs have read and work with. Until they are done it stays in the Inbox, so that no failure
// loses it; meanwhile nobody else takes or counts it. Each such program notes its message in a file beside
// the user's folders and keeps that file locked. A note that nobody has locked was left by a program that is
// gone.
#pragma once

#include <string>
#include <vector>

#include "lib/descriptor.h"

class mail_note {  // of this process
  public:
    bool make();  // false with `errno`; true also when it is there already
    void drop();
    const std::string& path() const { return name; }
    bool holds_message() const;

  private:
    std::string name;
    file_descriptor file;
};

// The messages of the user that programs have in hand, as the Inbox has them.
std::vector<std::string> mail_in_hand();
// Whether there is nothing else in an Inbox of that size.
bool is_all_in_hand(const std::string& inbox, std::size_t size);
