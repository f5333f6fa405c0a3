// Functions that say who runs the program, how it was called, and on which machine.
#include <sys/stat.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <charconv>

#include "dbaccess/dbaccess.h"
#include "lib/held_signals.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/release.h"
#include "lib/site/session_table.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "lib/values/number_tables.h"
#include "runtime/functions/built_in.h"

static void login_id(int at, int) {
    give_text(at, user_name);
}
static void group_letter(int at, int) {
    // A single character, not a terminated string, so its length is given.
    give_text(at, {&user_group, 1});
}
static void security_level(int at, int) {
    give_number(at, security);
}
static void user_flags(int at, int) {
    // Read without a sign, so that a set top bit doesn't make the number negative.
    give_number(at, static_cast<std::uint16_t>(zoruser_flags));
}
static void batch(int at, int) {
    give_number(at, _batched);
}
static void escape(int at, int) {
    give_number(at, static_cast<std::uint16_t>(fn_hooks.escape()));
}
static void last_exit_status(int at, int) {
    give_number(at, fn_hooks.exit_status());
}

// The program's own name comes first and doesn't count. The maximum gives 0, not -1, for an empty
// list.
static int parameter_count() {
    return std::max(static_cast<int>(fn_hooks.arguments().size()) - 1, 0);
}
static void param_count(int at, int) {
    give_number(at, parameter_count());
}
static void get_param(int at, int) {
    const auto arguments = fn_hooks.arguments();
    const int number = whole_number(at);
    // Number 0 gives the program's name; numbers outside the list give an empty text.
    const bool given = number >= 0 && number < static_cast<int>(arguments.size());
    give_text(at, given ? std::string_view(arguments[static_cast<std::size_t>(number)]) : "");
}
// Case doesn't count, nor do blanks at the end.
static void find_param(int at, int) {
    const std::string_view wanted = strip_trail(text_to_nul(at));
    const auto arguments = fn_hooks.arguments();
    // Starts behind the program's name, so a position is at least 1 and 0 can mean that nothing
    // was found.
    for (std::size_t i = 1; i < arguments.size(); ++i) {
        const std::string_view parameter(arguments[i]);
        if (cmpalpha_nocase(parameter.substr(0, parameter.find_last_not_of(' ') + 1), wanted) == 0)
            return give_number(at, static_cast<double>(i), float_desc(4));
    }
    give_number(at, 0, float_desc(4));
}

static void process_id(int at, int) {
    give_number(at, getpid());
}
static void active_pid(int at, int) {
    // Keeps the type of the argument, while the description becomes that of a four-byte binary
    // number.
    give_number(at, process_exists(whole_number(at)), binary_desc(4), st_type[at]);
}
static void user_id(int at, int) {
    give_number(at, getuid());
}
static void group_id(int at, int) {
    give_number(at, getgid());
}
static void tty(int at, int) {
    give_number(at, 0);
}

static void node_name(int at, int) {
    utsname names{};
    // Starts zeroed, so both names are empty and not arbitrary bytes if uname fails.
    uname(&names);
    const std::string_view name = *names.nodename ? names.nodename : names.sysname;
    give_copy(at, name.empty() ? std::string_view("", 1) : name);
}
static void operating_system(int at, int) {
    give_text(at, "UNIX");
}
// "Release 6.5" is 6.5.
static void release_number(int at, int) {
    constexpr std::string_view text = release, word = "Release ";
    double number = 0;
    // The number stays 0 if the word is missing or no digits follow. from_chars reads a point
    // whatever the locale says, and stops at the first character that doesn't belong to the
    // number.
    if (const std::size_t start = text.find(word); start != text.npos)
        std::from_chars(text.data() + start + word.size(), text.data() + text.size(), number,
                        std::chars_format::fixed);
    give_number(at, number);
}

static void error_description(int at, int) {
    give_copy(at, err_desc(whole_number(at)),
              column_type::string);  // the next call gives its text in the same place
}

static void diary(int at, int) {
    // The directory is looked up only once it is needed, and must be known before the path is put
    // together.
    if (talvendir.empty()) get_talven();
    // A diary has one file per user and day, named by the day's number: the time divided by the
    // seconds of a day.
    const std::string path = text_format("%sdiary/%s/%d", talvendir.c_str(), user_name.c_str(),
                                         static_cast<int>(ztime() / seconds_per_day));
    struct stat status {};
    // An empty file counts as no entry, like a missing one.
    give_number(at, stat(path.c_str(), &status) == 0 && status.st_size > 0);
}

// Gives the seconds that a signal left unslept. Notices, which other users may send, wait for the end.
static void pause_seconds(int at, int) {
    const int seconds = whole_number(at);
    // Must be built before sleep and live until the function returns; otherwise one of these
    // signals would cut the pause short.
    const held_signals notices{SIGUSR1, SIGUSR2, SIGABRT};
    // Zero and negative numbers return at once with 0. Without the test, the conversion would turn
    // -5 into a pause of more than a century.
    stack[at].number = seconds > 0 ? sleep(static_cast<unsigned>(seconds)) : 0;
}

static void screen_mode(int at, int) {
    give_number(at, fn_hooks.mode().number);
}
static void search_mode(int at, int) {
    const running_mode mode = fn_hooks.mode();
    // A mode with a list doesn't count as a search and gives 0, whereas screen_mode gives its
    // number regardless.
    give_number(at, mode.has_list ? 0 : mode.number);
}
static void mode_name(int at, int) {
    give_copy(at, fn_hooks.mode().name);
}

// Connects the codes with the functions above; one that is missing here can't be reached by a
// program.
constexpr built_in list[] = {
    {fn_login_id, login_id},
    {fn_user_group, group_letter},
    {fn_security_level, security_level},
    {fn_talven_user_flags, user_flags},
    {fn_batch, batch},
    {fn_escape, escape},
    {fn_screen_mode, screen_mode},
    {fn_search, search_mode},
    {fn_mode_name, mode_name},
    {fn_exit_status, last_exit_status},
    {fn_param_cnt, param_count},
    {fn_get_param, get_param},
    {fn_find_param, find_param},
    {fn_pid, process_id},
    {fn_active_pid, active_pid},
    {fn_uid, user_id},
    {fn_gid, group_id},
    {fn_tty, tty},
    {fn_node_name, node_name},
    {fn_operating_system, operating_system},
    {fn_talven_release, release_number},
    {fn_error_description, error_description},
    {fn_diary, diary},
    {fn_sleep, pause_seconds},
};

constinit const std::span<const built_in> session_functions = list;
