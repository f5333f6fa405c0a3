// Where the installation is, how files are found along search paths, names for temporary files, and
// environment variables in paths. Paths have no fixed length: one that the system can't hold fails with
// ENAMETOOLONG.
#pragma once

#include <optional>
#include <string>
#include <string_view>

class file_descriptor;

// Directories of the installation, each ending in '/'. Empty until `get_talven` has run; the functions of
// this library call it on demand.
extern std::string talvendir;
extern std::string talvenbin;
extern std::string talvenlib;
extern std::string nettalvendir;  // files shared by the site
extern std::string nettalvenlib;

// The session's data directory: "HOST:" before it when all data is on a server, empty when there is none.
extern std::string _zor_cwd;

// Takes the installation from TALVEN. A program that runs with other rights than its user's takes the folder
// above its own bin instead, because that user chose the variable.
void get_talven();
bool runs_with_raised_rights();

// The value of an environment variable, empty when it is not set.
std::string environment_text(const char* name);
std::string terminal_type();  // ZORTERM, else TERM
// Whether its value could let somebody in, going by its name and its look: such values are neither logged nor
// sent, nor shown to others. Sites have variables of their own, so there is no list of harmless ones.
bool is_secret_variable(std::string_view name, std::string_view value);

// The process's current directory, empty when it can't be told.
std::string current_directory();
// From the root on, so that it holds when the process goes to another directory.
std::string whole_path(const std::string& path);

// Looks a file up along a ':'-separated list of directories, then in the installation's program folders.
// Empty when there is none.
std::string findfile(std::string_view name, std::string_view search_path);
// The same for a program and its PATH. An empty one means the system's folders, not the current one, in which
// others may write.
std::string find_program_file(std::string_view name, const std::string& path);

// A walk through the names in a directory that match a pattern (see `match`); an empty pattern matches all.
// There is one walk per process: `save_search` ends it and gives the position from which `restart_search`
// goes on.
int set_search(const std::string& directory, std::string_view pattern);  // 0, or -1 when it can't be opened
std::optional<std::string> nxt_match();
long save_search();
int restart_search(const std::string& directory, std::string_view pattern, long position);
void fin_search();

// TMPDIR, else "/tmp"; also where others could exchange what lies in TMPDIR.
std::string get_tmp_dir();

// This process's own folder of mode 0700 in the temporary directory, removed at the end when it is empty.
// Empty, with `errno` set, when none can be made.
std::string private_tmp_dir();

// A fresh temporary name: 0, or -1 with `errno` set. The mode is 'M' for an in-memory file, 'I' for an
// indexed file (whose data file is NAME.dat) and 0 for any other.
int get_tmp_name(std::string& name, char mode = 0);
// The same with a suffix, in a directory of the caller's (empty: the private one). `create` also makes the
// file, exclusively and with mode 0600.
int get_tmp_name_ext(std::string& name, const std::string& directory, std::string_view suffix, bool create);
// The same file for folders where others may write, too. By the file's name somebody else's may lie there a
// moment later, or a link into the user's own files, so only the descriptor leads to it.
file_descriptor create_tmp_file(std::string& name, const std::string& directory, std::string_view suffix);

// Expands $NAME, $(NAME) and ${NAME}, turns '\' into '/', puts the data directory before a relative path and
// resolves "." and "..". Only for what a programmer or operator has written; see `as_it_stands` for the rest.
std::string swap_environ(std::string_view text);

// Resolves "." and ".." and turns '\' into '/'. True when the path ends at the start of a segment.
bool strip_dots(std::string& path);

// Sets an environment variable; the name is upper-cased. 0, or -1 with `errno` set.
int put_env(std::string_view name, const std::string& value);

// The runtime's two standard menus.
int run_talven_menu();
int run_talven_favourites();
