// Functions on directories and files of the host. Changing the data directory is the program's business.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "display/client/client_info.h"
#include "display/display.h"
#include "lib/rightful_names.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "runtime/functions/built_in.h"

// Shared by the three search functions below and by `function_scope`, which sets it aside for an
// inner program and starts it again from its directory and pattern.
directory_search file_search;

static std::string path_text(int entry) {
    return std::string(name_text(entry));
}

// Takes `text_at` and no stripped name, since the hook wants the blanks behind the text too.
static void change_directory(int at, bool close_files, bool own) {
    give_number(at, fn_hooks.cd(std::string(text_at(at)), close_files, own), float_desc(1));
}
static void cd(int at, int) {
    change_directory(at, true, false);
}
static void cd_without_close_all(int at, int) {
    change_directory(at, false, false);
}
static void local_cd(int at, int) {
    change_directory(at, true, true);
}
static void local_cd_without_close_all(int at, int) {
    change_directory(at, false, true);
}

static void data_directory(int at, int) {
    give_copy(at, fn_hooks.directory());  // the same expression may change it
}
static void local_dir(int at, int) {
    give_copy(at, current_directory());
}

static void start_dir_search(int at, int) {
    // Cleared first, so that after a failed start `next_dir_entry` finds no search.
    file_search = {};
    std::string directory(strip_trail(text_to_nul(at)));
    std::string wanted(strip_trail(text_to_nul(at + 1)));
    const bool started = set_search(directory, wanted) == 0;
    if (started)
        file_search = {.started = true, .directory = std::move(directory), .pattern = std::move(wanted)};
    give_number(at, started, float_desc(1));
}
// A name that begins like a variable or a host would lead there as a FILE.
static void next_dir_entry(int at, int) {
    // Without a search, or when there is no further match, the name is empty.
    const std::string name = (file_search.started ? nxt_match() : std::nullopt).value_or("");
    const bool leads_elsewhere = name.starts_with('$') || name.find(':') != name.npos;
    // `./` keeps the entry the same: "$tmp" becomes "./$tmp", "a:b" becomes "./a:b".
    give_copy(at, leads_elsewhere ? "./" + name : name);
}
// Gives 1 even if no search was started, so it may be called twice.
static void finish_dir_search(int at, int) {
    if (file_search.started) fin_search();
    file_search = {};
    give_number(at, 1);
}

// 0, or the system's error number.
static void give_outcome(int at, int result) {
    // `errno` must still be that of the failed call, so nothing may come in between. If it is 0,
    // -1 keeps the failure from looking like success.
    give_number(at, result == 0 ? 0 : errno != 0 ? errno : -1, signed_float_desc(4));
}
static void make_directory(int at, int) {
    // The last part of the path is made inside the open folder that `rightful_place` holds;
    // without a folder `mkdirat` isn't called. The process's umask takes bits from 0777.
    const rightful_place place(path_text(at));
    give_outcome(at, place.folder ? mkdirat(place.folder.get(), place.name.c_str(), 0777) : -1);
}
static void remove_directory(int at, int) {
    const rightful_place place(path_text(at));
    // `AT_REMOVEDIR` makes this an rmdir, which refuses a directory that isn't empty.
    give_outcome(at, place.folder ? unlinkat(place.folder.get(), place.name.c_str(), AT_REMOVEDIR) : -1);
}
static void is_a_directory(int at, int) {
    struct stat status {};
    // `stat` follows links, so a link to a directory counts; a path that can't be looked at gives
    // 0.
    give_number(at, stat(path_text(at).c_str(), &status) == 0 && S_ISDIR(status.st_mode),
                signed_float_desc(4));
}

static void modification_time(int at, int) {
    struct stat status {};
    const std::string path(strip_trail(text_to_nul(at)));
    const bool found = stat(path.c_str(), &status) == 0;
    // The system counts these seconds in Greenwich, hence `date_time` and not the local type; 0
    // stands for a file that isn't found.
    give_number(at, found ? static_cast<double>(status.st_mtime) : 0, float_desc(8), column_type::date_time);
}
// On the host, or on the workstation of a user who has one.
static void file_exists(int at, int) {
    const std::string path = path_text(at);
    const bool on_workstation = whole_number(at + 1) != 0;
    // For a user without a workstation the second test fails before `di_file_exists` is asked.
    const bool found =
        !on_workstation ? access(path.c_str(), F_OK) == 0 : zorclient_mode && di_file_exists(path);
    give_number(at, found, binary_desc(4));
}

constexpr built_in list[] = {
    {fn_cd, cd},
    {fn_cd_without_close_all, cd_without_close_all},
    {fn_local_cd, local_cd},
    {fn_local_cd_without_close_all, local_cd_without_close_all},
    {fn_dir, data_directory},
    {fn_local_dir, local_dir},
    {fn_start_dir_search, start_dir_search},
    {fn_next_dir_entry, next_dir_entry},
    {fn_finish_dir_search, finish_dir_search},
    {fn_mk_dir, make_directory},
    {fn_rm_dir, remove_directory},
    {fn_is_a_dir, is_a_directory},
    {fn_modification_time, modification_time},
    {fn_file_exists, file_exists},
};

constinit const std::span<const built_in> file_functions = list;
