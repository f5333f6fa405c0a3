// How print managers take turns at lib/forms, through the one record of lib/forms.lok.
//
// 1. One writer at a time. He is noted only as long as he lives. Readers need no lock, which any user could
//    keep from them: they find lib/forms whole, as it is replaced by a new one.
// 2. One administrator at a time, for as long as he edits. He reads the file after he has become that, and
//    writes it before he lets go, so nobody's change is lost. One whose process is gone is replaced.
// 3. The record changes only under the system's lock on its file.
// 4. Where the file can't be opened, everything is granted.
#pragma once

class forms_lock {
  public:
    enum kind { administration = 1, writing = 2 };

    explicit forms_lock(kind wanted);  // waits until the user at the screen gives up
    forms_lock(const forms_lock&) = delete;
    forms_lock& operator=(const forms_lock&) = delete;
    ~forms_lock();
    explicit operator bool() const { return granted; }

    static void release_all();  // when a signal ends the program

  private:
    kind taken;
    bool granted = false;
};
