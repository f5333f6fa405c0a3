// The log-in: the client asks for a seed, then sends its settings with the password scrambled by that seed.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <map>

#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/remote/accounts.h"
#include "dbaccess/remote/daemons.h"
#include "lib/program_hooks.h"
#include "lib/rightful_names.h"
#include "lib/scrambler.h"
#include "lib/site/password_file.h"
#include "lib/site/passwords.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "sqlengine/return_point.h"
#include "sqlengine/server/connection.h"
#include "sqlengine/server/server.h"
#include "sqlengine/server/trace.h"

namespace {

// Statuses of a process whose client didn't begin as it must.
enum { first_unread = -2, first_wrong = -3, second_unread = -4, second_wrong = -5 };
// What the client's DNO setting may name. The first two stand for environment variables that must
// be set; all_dictionaries is exempt from that check.
enum { system_dictionary = 0, user_dictionary = 1, all_dictionaries = 2 };

using connect_settings = std::map<std::string, std::string>;

}  // namespace

// Returns only for a request that has come whole and is the one due; in each other case the
// process ends. One that is too long counts as unread, not as wrong.
static std::string_view expect_request(odbc_op operation, int status_unread, int status_wrong) {
    const std::optional<odbc_request> request = read_head();
    const bool is_read = request && !request->too_long;
    if (is_read && request->operation == operation) return request->text();
    end_login_time();
    if (is_read) tidy_up(status_wrong);
    write_trace("read_head errno=%d\n", errno);
    // If a signal broke off the wait, its number becomes the exit status; otherwise it is -2 or
    // -4, depending on which of the two requests failed to come.
    tidy_up(ending_signal != 0 ? ending_signal : status_unread);
}

// Traces the text, too, but not the password in it: anyone could unscramble that.
static connect_settings read_settings(std::string_view text) {
    connect_settings settings;
    std::string shown;
    while (!text.empty()) {
        const std::size_t start = std::min(text.find_first_not_of(" ;"), text.size());
        // After the last semicolon find gives npos, and substr then takes all that is left. The
        // setting is split at its first "=", so a value may contain more of them.
        const std::string_view setting = text.substr(start, text.find(';', start) - start);
        const std::size_t equals = setting.find('=');
        std::string key(setting.substr(0, equals));
        // Stored as the client spelt it, before the capitals are made, which serve only to
        // recognise the password. odbc_login therefore finds DSN, UID and PWD in capitals only. Of
        // two equal keys the later wins, and a word without "=" is not stored.
        if (equals != setting.npos) settings[key] = setting.substr(equals + 1);
        map2upper(key);
        const bool secret = equals != setting.npos && trimmed(key) == "PWD";
        // The separators before the setting are kept. For ";PWD=abc" start is 1 and equals is 3,
        // so five characters are shown: ";PWD=".
        shown += text.substr(0, start + (secret ? equals + 1 : setting.size()));
        text.remove_prefix(start + setting.size());
    }
    write_trace("%s\n", shown.c_str());
    return settings;
}

// Scrambled are a letter for the length, from "A" for none, and the password.
static int check_odbc_password(int seed, std::string_view scrambled, std::string_view stored) {
    if (scrambled.empty() || scrambled.size() > longest_password + 1) return -1;
    const std::string plain = zor_text_encrypt(seed, scrambled);
    const int length = static_cast<unsigned char>(plain[0]) - 'A';
    // For the password "abc" the text begins "Dabc", and "D" minus "A" gives 3. A wrong seed or
    // password can yield any first character: "7" gives -10 and is refused, as is a length beyond
    // the characters that follow the letter.
    if (length < 0 || length >= static_cast<int>(plain.size())) return -1;
    return zor_pwd_cmp(std::string_view(plain).substr(1, static_cast<std::size_t>(length)), stored);
}

// Whoever tries passwords has to wait for each answer. Only this client's process does.
static int deny(const std::string& name, const std::string& why) {
    // The reason goes to the log alone. The client gets the same login_denied for each of them, so
    // he can't learn which names exist.
    log_refused_login("zordbc", client_fd, name, why);
    sleep(1);
    return login_denied;
}

static int become_user(std::string name, int seed, std::string_view password, bool debugging) {
    constexpr std::size_t longest_name = 29;
    std::optional<account> user = find_account(name);
    // The name is tried as sent first. If the second attempt is made, it stays in small letters
    // for all the steps below, the log included.
    if (!user && map2lower(name)) user = find_account(name);
    user_entry entry;
    if (!user) return deny(name, "this machine has no such user");
    if (has_expired(*user)) return deny(name, "his account has expired");
    if (get_zor_user(name, entry) != 0) return deny(name, "he has no line in lib/zoruser");
    std::string stored;
    if (!find_password(name, stored))
        return deny(name, "only the super-user may be able to read '" + password_file() + "'");
    if (stored.empty()) return deny(name, "zorpwd has given him no password");
    if (check_odbc_password(seed, password, stored) != 0) return deny(name, "the password is wrong");
    user_name = name.substr(0, longest_name);
    store_zor_user_info(entry);
    // What needs the super-user's rights, such as reading the stored password, has to come before
    // this. From here on files are opened with the user's own rights.
    const int error = become(*user);
    if (error == 0 && !debugging) replace_kept_files();  // a table can lie anywhere, also in /proc/self/fd/1
    if (error == 0) leave_closed_folder();
    // An error of become is returned as it is and reaches the client as the status of his log-in.
    // While debugging it is passed over, and the session goes on as whoever started the server.
    return debugging ? 0 : error;
}

static std::string dictionary_name(int number) {
    if (number == system_dictionary) return environment_text("ZORDICT");
    return number == user_dictionary ? environment_text("ZORUSRDICT") : "";
}

static bool open_dictionary(int number) {
    write_trace("About to open dictionary\n");
    // A failure inside open_dict comes out through tidy_up as request_failed, which attempt turns
    // into false, so that the client can still be given an answer.
    if (attempt([&] { open_dict(dictionary_name(number), true); })) return true;
    write_trace("In tidy_up/open_dict,ret=%d)\n", -1);
    write_trace("Dictionary open error %d\n", iserrno);
    return false;
}

static int start_session(connect_settings& settings, int seed, bool debugging) {
    // This reference stays good although the lookups below may add missing settings as empty ones:
    // a std::map doesn't move its elements.
    const std::string& directory = settings["DIR"];
    int status = become_user(settings["UID"], seed, settings["PWD"], debugging);
    const int dictionary = status == login_accepted ? leading_number(settings["DNO"]) : system_dictionary;
    if (dictionary != all_dictionaries && dictionary_name(dictionary).empty())
        status = login_bad_dictionary_number;
    // Comes after become_user, so that the user's rights decide whether he may enter. Each check
    // from here on runs only while the status is still good, which keeps the first refusal.
    if (status == login_accepted && !directory.empty() && chdir_rightly_named(directory) != 0)
        status = login_no_directory;
    if (status == login_accepted && !(zoruser_flags & right_odbc)) status = login_no_right;
    if (status != login_accepted) return status;  // and open nothing: this may still be the super-user
    if (!open_dictionary(dictionary)) return login_no_dictionary;
    zoruser_flags &= ~right_internet;
    // Never the name of a terminal: the session would take its user's place in the table.
    set_utab_tty("<sql>" + (settings["HOST"].empty() ? user_name : settings["HOST"]));
    zor_utab("TALVEN ODBC", directory);
    return login_accepted;
}

void odbc_login(bool debugging) {
    write_trace("New connection (pid=%d)\n", getpid());
    if (!debugging) start_login_time();
    expect_request(odbc_get_seed, first_unread, first_wrong);
    // The same seed must go to the client and into the check of his password, so it is drawn once
    // and handed on.
    const int seed = zor_encrypt_seed();
    write_status(0, seed);
    connect_settings settings = read_settings(expect_request(odbc_connect, second_unread, second_wrong));
    end_login_time();
    if (!settings.contains("DSN") || !settings.contains("UID") || !settings.contains("PWD")) {
        write_trace("Incomplete connection info\n");
        write_status(login_incomplete, 0);
        tidy_up(-1);
    }
    const int status = start_session(settings, seed, debugging);
    write_trace("Connection status = %d\n", status);
    // Sent for a refusal too, before the process ends, as tidy_up doesn't come back.
    write_status(status, login_reply_value);
    if (status != login_accepted) tidy_up(-1);
}
