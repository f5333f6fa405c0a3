// The work copy, NAME.pnt beside the source or else in the user's home directory: it takes every change of a
// session, and the source gets its text only at the end.
// 1. It is locked from the start to the end of a session, so a source has one painter at a time.
// 2. It is never written in place, and its successor is locked before it gets the name.
// 3. It goes with the session, unless it is the only file that holds a text which the user wanted saved.
// 4. What an earlier session left in it, and the source lacks, is set aside before it is used again.
#pragma once

#include <string>

#include "lib/descriptor.h"
#include "painter/common/source_file.h"

namespace painter::screen {

class work_copy {
  public:
    work_copy() = default;
    ~work_copy() { remove(); }
    work_copy(const work_copy&) = delete;
    work_copy& operator=(const work_copy&) = delete;

    // Failures leave their reason in `errno`.
    enum class opening { done, being_painted, source_unreadable, not_created };
    opening open(const std::string& source_path, const std::string& copy_path);

    const std::string& text() const { return content; }
    bool differs() const { return content != source.text; }  // from the source as it was read

    bool store(std::string new_text);  // after a failure the text is as before
    void hold(std::string new_text);   // takes a text that `store` couldn't write
    painter::save_result copy_back();
    bool remove();
    const std::string& name() const { return path; }
    std::string source_name() const { return source.held.path(); }  // of the one that was read

  private:
    opening open_at(const std::string& copy_path, const std::string& source_path);
    opening take_lock();
    bool set_aside_earlier_text() const;

    painter::source_file source;
    std::string path, content;
    file_descriptor lock;
    bool is_on_disk = false, is_kept = false;
};

}  // namespace painter::screen
