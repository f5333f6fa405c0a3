// The log-in to the file server: finds out whether the other end of the connection is who he says, and turns
// the process into that user.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <vector>

#include "dbaccess/remote/accounts.h"
#include "dbaccess/remote/daemons.h"
#include "dbaccess/remote/local_peer.h"
#include "dbaccess/remote/server_proof.h"
#include "dbutil/server/file_server.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"

static constexpr int longest_text = 4095;
static constexpr std::size_t longest_name = 29, most_groups = 16;

static std::string read_login_text() {
    const int length = read_word();
    if (length < 0 || length > longest_text) {
        send_word(EINVAL);
        tidy_up(-1);
    }
    std::string text(static_cast<std::size_t>(length), '\0');
    read_net({reinterpret_cast<std::uint8_t*>(text.data()), text.size()});
    return text.substr(0, text.find('\0'));
}

// --- who is at the other end

static bool is_authentic(const std::string& user, uid_t uid, const std::string& group_and_proof) {
    const int connection = server_state.is_multiplexed ? server_state.shared_connection : server_state.client;
    socket_ends ends;
    if (!get_socket_ends(connection, ends)) return false;
    if (const local_peer peer = find_local_peer(connection); peer.found) return peer.may_speak_for(uid);
    const std::size_t proof = group_and_proof.find(' ');
    if (proof == std::string::npos) return false;
    const std::string key = find_server_key(talvenlib + "zorserver.keys", 0, user);
    return is_login_proof(std::string_view(group_and_proof).substr(proof + 1), key, user, std::time(nullptr),
                          ends.peer, ends.own);
}

// --- becoming the user

// The status that the client gets: 0 when he is in.
static int log_in(const std::string& name, const std::string& group_and_proof) {
    const std::optional<account> user = find_account(name);
    user_entry registration;
    const bool known = user && get_zor_user(name, registration) == 0 && user->user != 0;
    if (!known || !is_authentic(user->name, user->user, group_and_proof)) return EACCES;
    if (server_state.is_multiplexed) close(server_state.shared_connection);
    if (const int error = become(*user, most_groups); error != 0) return error;
    user_name = name;
    store_zor_user_info(registration);
    if (!server_state.data_directory.empty()) return zor_utab(server_state.name, server_state.data_directory);
    return chdir(user->home.c_str()) != 0 ? errno : zor_utab(server_state.name, user->home);
}

void validate_user() {
    const std::string name = read_login_text().substr(0, longest_name);
    const std::string group_and_proof = read_login_text();
    const std::string node_and_terminal = read_login_text();
    end_login_time();
    const std::size_t mark = node_and_terminal.find('!');
    if (mark != std::string::npos && mark + 1 < node_and_terminal.size()) set_utab_tty(node_and_terminal);
    const int status = log_in(name, group_and_proof);
    send_word(status);
    if (status != 0) tidy_up(-1);
    server_state.get_first_directory = true;
}
