// A file that is written beside its place and takes it only when it is whole and on the disk. What a killed
// writer has left there is written over by the next.
#pragma once

#include <string>
#include <string_view>

#include "lib/descriptor.h"

std::string working_name(const std::string& path);

// Calls that fail leave the reason in `errno`.
bool sync_file(const std::string& path);
bool sync_directory_of(const std::string& path);

class new_file {
  public:
    explicit new_file(const std::string& final_path);  // waits for another writer of the same file
    ~new_file();                                       // removes what was neither put in place nor kept
    new_file(const new_file&) = delete;
    new_file& operator=(const new_file&) = delete;

    explicit operator bool() const { return static_cast<bool>(file); }
    int descriptor() const { return file.get(); }
    bool put_in_place();
    void keep_aside() { file.close(); }

  private:
    std::string path;
    file_descriptor file;
};

// Gives a file this content, or leaves it as it was. The file keeps its mode and, where the system allows it,
// its owner; a symbolic link to it stays a link. One that the user may not write is not replaced. `new_mode`,
// less the umask, is for a file that doesn't exist yet.
bool replace_file(const std::string& path, std::string_view content, mode_t new_mode = 0666);

// The same for a file that may lie in a directory of somebody else's, where nothing can be put in its place.
// There it is written over. A full disk still leaves it as it was, but a crash may leave old and new mixed:
// so this is not for what can't be made again.
bool replace_or_overwrite_file(const std::string& path, std::string_view content, mode_t new_mode = 0666);
