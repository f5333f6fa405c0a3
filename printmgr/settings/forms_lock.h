// How those who administer lib/forms take turns, by a lock on lib/forms.lok.
//
// 1. One administrator at a time, for as long as he edits. He reads the forms after he has become that, and
//    writes them before he lets go, so nobody's change is lost. Readers need no lock: they find lib/forms
//    whole, as it is replaced by a new one.
// 2. The system keeps the lock, and no longer than its process lives. Only who may write the forms can open
//    the file, so no other user holds them up. What stands in it only tells whom to ask.
// 3. Where the file can't be opened, everything is granted.
#pragma once

#include "lib/descriptor.h"

class forms_lock {
  public:
    forms_lock();  // waits until the user at the screen gives up
    forms_lock(const forms_lock&) = delete;
    forms_lock& operator=(const forms_lock&) = delete;
    ~forms_lock();
    explicit operator bool() const { return granted; }

  private:
    file_descriptor file;
    bool granted = false;
};
