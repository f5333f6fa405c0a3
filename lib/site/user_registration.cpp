// Finds out who the user is and loads his registration.
#include "lib/site/user_registration.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cctype>
#include <fstream>

#include "lib/program_hooks.h"
#include "lib/site/message_texts.h"
#include "lib/site/paths.h"
#include "lib/text.h"

// Turns the process's user id into a name, finds that name's line in the registration file and
// spreads its fields over the globals here. `zor_user` runs this chain and ends the program when
// no line is found. `get_full_name` reads the same file separately to complete abbreviated names
// and leaves the globals alone.
std::string user_name;
int security = 0;
char user_group = ' ';
bool expert = false;
bool training = false;
std::string def_task;
std::string user_comment;
int zoruser_flags = 0;

// The name under which the user logged in at the terminal; empty in batch, in an X11 window and without a
// terminal.
static std::string terminal_login() {
    if (_batched || hooks.x_windows() || (!isatty(STDIN_FILENO) && !isatty(STDOUT_FILENO))) return {};
    const char* name = getlogin();
    return name ? name : "";
}

// Asks the account database first, then the terminal, and at last falls back to the user id in
// digits, so the result is never empty.
static std::string login_name() {
    const passwd* entry = getpwuid(getuid());
    std::string name = entry ? entry->pw_name : "";
    endpwent();
    if (name.empty()) {
        name = terminal_login();
        return name.empty() ? std::to_string(getuid()) : name;
    }
    // The product's own login account keeps its identity when it works as the super-user.
    return name == "root" && terminal_login() == "talven" ? "talven" : name;
}

void zor_user() {
    user_name = login_name();
    user_entry entry;
    // Also fails when the file can't be opened; then `get_zor_user` has already given its own
    // message before this one.
    if (get_zor_user(user_name, entry) != 0) {
        format_message2("%s - %s", lang_trans(common_text::not_registered), user_name.c_str());
        tidy_up(-1);
    }
    store_zor_user_info(entry);
}

static user_entry split_entry(std::string_view line) {
    user_entry entry;
    // The pointers stand in the order of the fields in the line. "ann:5:E" fills three and leaves
    // seven empty; whatever follows a tenth field is dropped.
    for (std::string* field :
         {&entry.name, &entry.security, &entry.mode, &entry.default_task, &entry.comment, &entry.max_sessions,
          &entry.group, &entry.mail_host, &entry.mail_user, &entry.flags}) {
        const std::size_t end = std::min(line.find(':'), line.size());
        *field = line.substr(0, end);
        line.remove_prefix(std::min(end + 1, line.size()));
    }
    return entry;
}

int get_zor_user(const std::string& name, user_entry& entry) {
    if (talvendir.empty()) get_talven();
    const std::string path = talvenlib + "zoruser";
    std::ifstream file(path);
    if (!file) {
        format_message2("Can't access user registration file: %s", path.c_str());
        return -1;
    }
    for (std::string line; std::getline(file, line);) {
        // Compares the whole first field, so a name that merely begins alike doesn't match. The
        // first matching line wins, and `entry` stays untouched when there is none.
        if (std::string_view(line).substr(0, line.find(':')) != name) continue;
        entry = split_entry(line);
        return 0;
    }
    return -1;
}

void store_zor_user_info(const user_entry& entry) {
    security = leading_number(entry.security);
    // A level out of range falls to the lowest instead of the nearest: 12 gives 0, not 9.
    if (security < 0 || security > highest_level) security = 0;

    // The cast matters because `toupper` is undefined for negative values. An empty field yields
    // '\0', which becomes a blank below.
    const char group = static_cast<char>(std::toupper(static_cast<unsigned char>(entry.group[0])));
    user_group = group >= 'A' && group <= 'Z' ? group : ' ';
    expert = entry.mode[0] == 'E' && !_batched;
    training = entry.mode[0] == 'T';
    if (!entry.default_task.empty()) def_task = entry.default_task.substr(0, 40);

    zoruser_flags = leading_number(entry.flags);
    // Only an empty field takes rights from the level: 8 gives 3, and 9 gives 7. A written "0"
    // grants none, even at level 9.
    if (entry.flags.empty()) {
        if (security >= 8) zoruser_flags = right_command_window | right_odbc;
        if (security == highest_level) zoruser_flags |= right_developer;
    }
    // Comes last so that it limits whatever was set above: level 9 with flags 15 ends as level 6
    // with flags 10.
    if (zoruser_flags & right_internet) {
        security = std::min(security, 6);
        zoruser_flags &= right_internet | right_odbc;
    }
    user_comment = entry.comment;
}

std::string get_full_name(const std::string& name) {
    if (name.empty() || getpwnam(name.c_str())) return name;
    if (talvendir.empty()) get_talven();
    std::string completed;
    bool is_only = true;  // or his mail who has left went to a colleague
    std::ifstream file(talvenlib + "zoruser");
    for (std::string line; std::getline(file, line);) {
        const std::string registered = line.substr(0, line.find(':'));
        // An exact match wins even after longer names were found, so the search can't stop at the
        // first completion.
        if (registered == name) return name;
        if (!registered.starts_with(name)) continue;
        if (completed.empty()) completed = registered;
        // Repeated lines of one name don't make it ambiguous, but two different names do: "sal"
        // stays as it is when both "sales" and "salmon" are registered.
        is_only &= registered == completed;
    }
    return completed.empty() || !is_only ? name : completed;
}
