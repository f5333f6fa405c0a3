// The names of files that a program puts together from its own texts and from values. A value may be the name
// that a colleague has given a file, and must not lead to another one.
#pragma once

#include <string_view>
#include <vector>

// While it exists, the texts that `concat` and the like join make such a name: what stands in the program is
// for `swap_environ` to expand, and values stay as they are.
class file_name_scope {
  public:
    explicit file_name_scope(std::string_view program);  // its table
    ~file_name_scope() { current = outer; }
    file_name_scope(const file_name_scope&) = delete;
    file_name_scope& operator=(const file_name_scope&) = delete;

    static inline file_name_scope* current = nullptr;
    bool is_done(std::string_view text) const;  // no value
    void note_done(std::string_view text) {
        if (!text.empty()) done.push_back(text.data());  // else the next text may stand there
    }

  private:
    file_name_scope* outer;
    std::string_view program;
    std::vector<const char*> done;  // where parts of the name stand that are no values
};
