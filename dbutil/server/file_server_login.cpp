// The log-in to the file server: finds out whether the other end of the connection is who he says, and turns
// the process into that user.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <vector>

#include "dbaccess/remote/accounts.h"
#include "dbaccess/remote/daemons.h"
#include "dbaccess/remote/server_proof.h"
#include "dbutil/server/file_server.h"
#include "lib/program_hooks.h"
#include "lib/site/local_peer.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"

// Checked before the buffer is made, because the length comes from a client who hasn't shown yet
// who he is.
constexpr int longest_text = 4095;
constexpr std::size_t longest_name = 29;

// `behind`: what follows the text's end mark.
static std::string read_login_text(std::string* behind = nullptr) {
    const int length = read_word();
    // A length outside 0 to 4095 is answered with EINVAL and ends the process, so callers need no
    // error path.
    if (length < 0 || length > longest_text) {
        send_word(EINVAL);
        tidy_up(-1);
    }
    std::string text(static_cast<std::size_t>(length), '\0');
    read_net({reinterpret_cast<std::uint8_t*>(text.data()), text.size()});
    // Four bytes "ab", end mark, "c" give `end` 2: the text is "ab" and `behind` gets "c". Without
    // an end mark `end` is the size, and the second min keeps substr from throwing, so `behind`
    // becomes empty.
    const std::size_t end = std::min(text.find('\0'), text.size());
    if (behind) *behind = text.substr(std::min(end + 1, text.size()));
    return text.substr(0, end);
}

// --- who is at the other end

static int client_connection() {
    // Good only until log_in() closes the shared connection; refuse() needs it too, so no refusal
    // may come after that.
    return server_state.is_multiplexed ? server_state.shared_connection : server_state.client;
}

// Why the client isn't believed to be that user; empty when he is.
static std::string doubt(const account& user, const std::string& group_and_proof) {
    socket_ends ends;
    if (!get_socket_ends(client_connection(), ends)) return "the connection is lost";
    if (has_expired(user)) return "his account has expired";
    // For a client on this host the owner of his process decides alone; a proof he may have sent
    // isn't looked at.
    if (const local_peer peer = find_local_peer(client_connection()); peer.found) {
        if (peer.may_speak_for(user.user)) return "";
        return peer.connected ? text_format("the client's process belongs to user %u", unsigned{peer.owner})
                              : "the client has gone";
    }
    // The proof starts after the first blank: in "staff abc" the blank is at 5 and the proof is
    // "abc".
    const std::size_t proof = group_and_proof.find(' ');
    if (proof == std::string::npos)
        return "his machine sent no proof: is there a line for this server in his .zorserver.keys?";
    const std::string key_file = talvenlib + "zorserver.keys";
    const std::string key = find_server_key(key_file, 0, user.name);
    if (key.empty()) return "no key for him in '" + key_file + "', which must be root's and of mode 600";
    std::string given = group_and_proof.substr(proof + 1), speaker = user.name;
    // Instead of a proof the client may ask for a question. His next text is then the proof, and
    // it is checked against his name and this question together, so the question must be sent
    // before that text is read.
    const bool answers = given == login_asks;
    if (answers) {
        const std::string question = make_login_question();
        net_bytes message;
        net_put_word(message, net_question);
        net_put(message, {reinterpret_cast<const std::uint8_t*>(question.data()), question.size()});
        server_write_net(message);
        given = read_login_text();
        speaker += ' ' + question;
    }
    if (!is_login_proof(given, key, speaker, time_of_proof(answers), ends.peer, ends.own))
        return "the keys of both ends differ, or their clocks by more than a minute, "
               "or a router between them translates addresses";
    // The two ends change places, since now the server is the one who proves. The result waits in
    // `server_state` until the client asks for it with the `level` request; for local users it
    // stays empty.
    server_state.proof = make_login_proof(key, net_service, std::time(nullptr), ends.own, ends.peer);
    return "";
}

// --- becoming the user

static int refuse(const std::string& name, const std::string& why, int status = EACCES) {
    // The reason goes to the log only; the client gets no more than the number.
    log_refused_login(server_state.name, client_connection(), name, why);
    return status;
}

// The status that the client gets: 0 when he is in.
static int log_in(const std::string& name, const std::string& group_and_proof, const std::string& data_mode) {
    const std::optional<account> user = find_account(name);
    if (!user) return refuse(name, "this machine has no such user");
    if (user->user == 0) return refuse(name, "root is never served");
    user_entry registration;
    if (get_zor_user(name, registration) != 0) return refuse(name, "he has no line in lib/zoruser");
    if (const std::string why = doubt(*user, group_and_proof); !why.empty()) return refuse(name, why);
    // Only the first character counts, and a client who sends no data mode is let in.
    if (!data_mode.empty() && data_mode[0] != _multi_byte_data)
        return refuse(name, text_format("his machine has another data mode than '%c'", _multi_byte_data),
                      net_other_letters);
    end_login_time();
    const std::string& directory =
        server_state.data_directory.empty() ? user->home : server_state.data_directory;
    if (const int error = become(*user); error != 0)
        return refuse(name, text_format("can't take on his rights (errno=%d)", error), error);
    replace_kept_files();  // he may open any name, also /proc/self/fd/1
    leave_closed_folder();
    // Comes after become(), so that the user's own rights decide whether he may enter.
    if (server_state.data_directory.empty() && chdir(directory.c_str()) != 0) {
        // Kept at once, because building the message and logging it may change errno.
        const int error = errno;
        return refuse(name, text_format("can't enter '%s' (errno=%d)", directory.c_str(), error), error);
    }
    if (server_state.is_multiplexed) close(server_state.shared_connection);
    user_name = name;
    store_zor_user_info(registration);
    zor_utab(server_state.name, directory);
    return 0;
}

// Reads all three texts before it judges any, in the order in which the client sends them. When it
// returns, the process runs as the user; a refusal ends it.
void validate_user() {
    const std::string name = read_login_text().substr(0, longest_name);
    std::string data_mode;
    const std::string group_and_proof = read_login_text(&data_mode);
    const std::string node_and_terminal = read_login_text();
    const std::size_t mark = node_and_terminal.find('!');
    // "host!" has its mark at 4 and size 5, so nothing follows and no terminal is set.
    if (mark != std::string::npos && mark + 1 < node_and_terminal.size()) set_utab_tty(node_and_terminal);
    const int status = log_in(name, group_and_proof, data_mode);
    // Sent before the process ends, so that a refused client still learns the status.
    send_word(status);
    if (status != 0) tidy_up(-1);
    // From now on the first open of "/data/a/x" makes "/data/a" the session's directory, unless a
    // change of directory comes first.
    server_state.get_first_directory = true;
}
