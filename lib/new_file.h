// A file that is written beside its place and takes it only when it is whole and on the disk. What a killed
// writer has left there is written over by the next.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "lib/descriptor.h"

struct file_rights;
struct held_file;

std::string working_name(const std::string& path);
// Where a name leads: what is put in a file's place must not take the place of a link to it. Empty, with
// `errno`, when another user's link leads there, and for devices, whose place nothing can take.
std::string behind_links(const std::string& path);

// Calls that fail leave the reason in `errno`.
bool sync_file(const std::string& path);
bool sync_directory_of(const std::string& path);

class new_file {
  public:
    explicit new_file(const std::string& final_path);  // waits for another writer, for a minute at most
    ~new_file();                                       // removes what was neither put in place nor kept
    new_file(const new_file&) = delete;
    new_file& operator=(const new_file&) = delete;

    explicit operator bool() const { return static_cast<bool>(file); }
    int descriptor() const { return file.get(); }
    bool put_in_place();
    bool put_in_free_place();  // EEXIST where somebody else has made a file meanwhile
    std::string keep_aside() { return file.close(), working_name(path); }

  private:
    bool put_in_place(int (*rename_it)(const std::string& from, const std::string& to));

    std::string path;
    file_descriptor file;
};

// For a message that such a file can't be made: ": 'NAME.new~' is in the way (ann)", if another user's is.
std::string note_on_obstacle(const std::string& path);

// Gives a file this content, or leaves it as it was. The file keeps its mode and, where the system allows it,
// its owner; a symbolic link to it stays a link. One that the user may not write is not replaced. `new_mode`,
// less the umask, is for a file that doesn't exist yet.
bool replace_file(const std::string& path, std::string_view content, mode_t new_mode = 0666);

// Gives an open text file this content where nothing can be put in its place. A full disk leaves it as it
// was. The text goes in with one write, so a killed writer leaves the old lines or the new ones, perhaps with
// empty ones behind. Only a power cut, or a kill within that write, can leave old and new pages mixed. The
// file is locked meanwhile, for `settled_contents`, unless somebody keeps it locked for more than a second.
bool overwrite_file(int file, std::string_view content);

// `replace_file` for a file that may lie in a directory of somebody else's. There it is written over: so this
// is not for what can't be made again.
bool replace_or_overwrite_file(const std::string& path, std::string_view content, mode_t new_mode = 0666);
// The same under the name of a held file, with that one's rights, whatever has its name by now: others may
// have put one there that they can read. Then the new file is held. Where none is, it gets the rights of the
// old.
bool replace_held_file(held_file& held, std::string_view content);

// The same for a name that the user gave, which may also be a device, a pipe or the standard output. What is
// written there was never in the old file: one of another user's gives it no more rights than a new file has,
// and none gives more than `widest`, but where only the user can have put it there.
bool write_named_output(const std::string& path, std::string_view content, mode_t widest = 0666);

// Opens such an output to be written at its end, as a new file if there is none. One that lets in others than
// a new file would is not written: another takes its place.
file_descriptor open_to_append(const std::string& path);
bool may_hold_output(int file, const std::string& path);  // whether it is written as it is

// Such an output that is written piece by piece. What was there stays until `finish`, and what was not
// finished is removed, wherever a file can be put in another's place.
class named_output {
  public:
    bool open(const std::string& path);
    explicit operator bool() const { return descriptor() >= 0; }
    int descriptor() const { return beside ? beside->descriptor() : direct.get(); }
    bool finish();

  private:
    std::optional<new_file> beside;
    file_descriptor direct;
};

// For a program, or what belongs to it, in the place of `replaced`. Whoever may write a program, be it for a
// moment, can do all that its users can, and a colleague may have put a file there that he can write, or a
// link to one in his own folder: `path` is as it was named. `source` is what the program was made of.
bool give_rights_of_program(file_rights replaced, const std::string& path, const std::string& source,
                            int file);
