// Connects to file servers and logs in, finds out which server a file name means, and moves bytes.
//
// A program has up to seven connections. The first one is the default server when ZORSERVER names one: then
// all data is there, but for files whose names begin with another host. A connection that breaks ends the
// program, since nobody can tell what became of its last request. Only the SQL server, which just reads, goes
// on.
#include "dbaccess/remote/server_link.h"

#include <grp.h>
#include <poll.h>
#include <pwd.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <ctime>
#include <utility>

#include "dbaccess/dbaccess.h"
#include "dbaccess/remote/server_connection.h"
#include "dbaccess/remote/server_format.h"
#include "dbaccess/remote/server_proof.h"
#include "dbaccess/remote/sockets.h"
#include "display/process/notifications.h"
#include "lib/lock_wait.h"
#include "lib/program_hooks.h"
#include "lib/site/local_peer.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/text.h"

std::int16_t use_network = -1;
std::int16_t server_is_rdbms = 0;
std::string host_name;
std::array<server_slot, server_slots> net_slots;
int net_slot = 0;
int net_operation = 0, net_reply_part = 0;
bool net_connecting = false, net_tells_loss = false;

constexpr int send_seconds = 300, receive_seconds = 180;

// --- bytes

// What has arrived of the one reply that is being waited for. Most replies arrive in one piece.
static std::array<std::uint8_t, 0x10000> arrived_bytes;
static byte_span arrived;

// System errors from 100 on, which only connections have, would read like those of indexed files.
static int connection_error(int error) {
    if (error < ISERR_DUPLICATE || error >= err_no_server) return error;
    if (error == ETIMEDOUT) return ETIME;
    if (error == ECONNREFUSED) return ENXIO;
    if (error != ECONNRESET) return ENONET;
    return net_connecting ? err_no_server : ENOLINK;  // servers hang up on clients that they don't understand
}

[[noreturn]] static void lose_connection(const std::string& text, int error) {
    server_slot& slot = net_slots[net_slot];
    arrived = {};
    if (slot.connected()) close(slot.socket);
    slot.socket = server_slot::broken;
    iserrno = errno = connection_error(error);
    net_connecting = false;
    safe();
    if (net_tells_loss) throw server_lost{};
    ioerror(text, nullptr, errno);
}

[[noreturn]] static void report_timeout(const char* direction) {
    lose_connection(text_format("SERVER %s %s TIMEOUT (op=%d/%d)", net_slots[net_slot].host.c_str(),
                                direction, net_operation, net_reply_part),
                    ETIMEDOUT);
}

void net_send(const_bytes bytes) {
    while (!bytes.empty()) {
        const ssize_t sent = send(net_slots[net_slot].socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent > 0)
            bytes = bytes.subspan(static_cast<std::size_t>(sent));
        else if (errno == EAGAIN)
            report_timeout("WRITE");
        else if (errno != EINTR)
            lose_connection("SERVER WRITE", errno);
    }
}

// Behind a signal. One that asks for the program's end leaves the server little time to answer: it may be
// waiting for somebody's lock, or hang.
static bool await_reply(std::chrono::steady_clock::time_point since) {
    using namespace std::chrono;
    auto limit = since + seconds(receive_seconds);
    bool is_ending = false;
    for (;;) {
        const auto now = steady_clock::now();
        if (!std::exchange(is_ending, is_ending || program_is_ending()) && is_ending)
            limit = std::min(limit, now + lock_patience);
        const auto left = duration_cast<milliseconds>(limit - now).count();
        pollfd reply{net_slots[net_slot].socket, POLLIN, 0};
        const int count = left > 0 ? poll(&reply, 1, static_cast<int>(left)) : 0;
        if (count > 0) return true;
        if (count == 0 || errno != EINTR) return false;
    }
}

static void receive_more() {
    const auto start = std::chrono::steady_clock::now();
    for (;;) {
        const ssize_t count = recv(net_slots[net_slot].socket, arrived_bytes.data(), arrived_bytes.size(), 0);
        if (count > 0) {
            arrived = byte_span(arrived_bytes).first(static_cast<std::size_t>(count));
            return;
        }
        if (count == 0) lose_connection("SERVER READ", ECONNRESET);
        if (errno == EAGAIN) report_timeout("READ");
        if (errno != EINTR) lose_connection("SERVER READ", errno);
        if (!await_reply(start)) report_timeout("READ");
    }
}

void net_recv(byte_span bytes) {
    while (!bytes.empty()) {
        if (arrived.empty()) receive_more();
        const std::size_t count = std::min(bytes.size(), arrived.size());
        std::copy_n(arrived.begin(), count, bytes.begin());
        arrived = arrived.subspan(count);
        bytes = bytes.subspan(count);
    }
}

void net_end_reply() {
    if (!arrived.empty()) net_broken_reply();
}

void net_broken_reply() {
    lose_connection("SERVER READ", EBADMSG);
}

// --- logging in

static void put_login_text(net_bytes& to, std::string_view text) {
    net_put_word(to, static_cast<int>(text.size()));
    net_put(to, {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

static std::string node_and_terminal() {
    constexpr std::size_t longest = 259;
    std::string node;
    get_node_name(node);
    node.resize(std::min(node.find('.'), node.size()));
    const char* terminal = isatty(STDERR_FILENO) ? ttyname(STDERR_FILENO) : nullptr;
    if (!terminal) return node;
    std::string_view name = terminal;
    if (name.starts_with("/dev/")) name.remove_prefix(5);
    return node.size() + 1 + name.size() <= longest ? node + '!' + std::string(name) : node;
}

// What the user shares with the server on another host.
static std::string server_key(const passwd& user, std::string_view host) {
    const std::string path = std::string(user.pw_dir) + user_key_file;
    const std::string key = find_server_key(path, user.pw_uid, net_slots[net_slot].host);
    return key.empty() ? find_server_key(path, user.pw_uid, host) : key;
}

// What that server needs to believe the user.
static bool answer_question(const passwd& user, std::string_view host) {
    std::string question(question_size, ' ');
    net_recv({reinterpret_cast<std::uint8_t*>(question.data()), question.size()});
    socket_ends ends;
    if (!get_socket_ends(net_slots[net_slot].socket, ends)) return false;
    net_bytes answer;
    put_login_text(answer, make_login_proof(server_key(user, host), user.pw_name + (' ' + question),
                                            std::time(nullptr), ends.own, ends.peer));
    net_send(answer);
    return true;
}

// On this host a colleague may have taken the port while the server was away.
static bool is_colleagues(const local_peer& server) {
    return server.connected && !server.may_serve(getuid());
}

// Whoever listens there need not answer, either. 0, or why nobody waits for him.
static int await_answer(int socket) {
    using clock = std::chrono::steady_clock;
    constexpr std::chrono::seconds longest{30};  // a server hangs up sooner
    pollfd answer{socket, POLLIN, 0};
    for (const auto start = clock::now();;) {
        const bool has_answered = poll(&answer, 1, 1000) > 0;
        if (is_colleagues(find_local_peer(socket))) return EACCES;
        if (has_answered) return 0;
        if (clock::now() - start >= longest) return ETIMEDOUT;
    }
}

// 0, or the reason why the server refuses the user.
static int net_login(std::string_view host) {
    const passwd* user = getpwuid(getuid());
    const group* user_group = user ? getgrgid(user->pw_gid) : nullptr;
    net_bytes message;
    net_put_word(message, use_network != 0 && net_slot == 0 ? net_default_server : net_named_server);
    if (user && user_group) {
        put_login_text(message, user->pw_name);
        const bool has_key = !server_key(*user, host).empty();
        const std::string asks = has_key ? std::string(" ") + login_asks : "";
        put_login_text(message, user_group->gr_name + asks + '\0' + _multi_byte_data);
        put_login_text(message, node_and_terminal());
    }
    endpwent();
    endgrent();
    if (!user || !user_group) return EACCES;
    net_send(message);
    const auto receive_status = [] {
        if (const int refusal = await_answer(net_slots[net_slot].socket)) return refusal;
        std::array<std::uint8_t, 2> status;
        net_recv(status);
        return int{get_be16(status.data())};
    };
    int refusal = receive_status();
    if (refusal == net_question) refusal = answer_question(*user, host) ? receive_status() : EACCES;
    if (refusal != 0) return refusal;
    const local_peer server = find_local_peer(net_slots[net_slot].socket);
    return server.found && !server.may_serve(getuid()) ? EACCES : 0;
}

static bool is_proof_of_server(std::string_view proof, std::string_view host) {
    const passwd* const user = getpwuid(getuid());
    socket_ends ends;
    return user && get_socket_ends(net_slots[net_slot].socket, ends) &&
           is_login_proof(proof, server_key(*user, host), net_service, std::time(nullptr), ends.peer,
                          ends.own);
}

// Only servers that know field lists and row identifiers will do. On another host any of its users could
// listen while the server is away: so that one has to know the user's key.
static bool check_server_level(std::string_view host) {
    constexpr int level = net_field_lists | net_row_ids;
    const bool is_elsewhere = !find_local_peer(net_slots[net_slot].socket).found;
    server_is_rdbms = 0;
    io_answer proof;
    const int answer = io_net(0, {.op = io_op::level,
                                  .mode = slot_mode(net_slot) | level | (is_elsewhere ? net_proves : 0),
                                  .answer = is_elsewhere ? &proof : nullptr});
    if (answer >= 0 && (answer & ~level) == 0 && (!is_elsewhere || is_proof_of_server(proof.text, host)))
        return true;
    if (answer >= 0) io_net(0, {.op = io_op::disconnect, .mode = slot_mode(net_slot)});
    errno = iserrno = answer >= 0 && is_elsewhere ? EACCES : err_no_server;
    return false;
}

static bool change_directory() {
    const std::string& directory = net_slots[net_slot].directory;
    if (directory.empty()) return true;
    const io_mode mode = slot_mode(net_slot);
    if (io_net(0, {.op = io_op::change_dir, .mode = mode, .path = directory}) >= 0) return true;
    const int error = iserrno;
    io_net(0, {.op = io_op::disconnect, .mode = mode});
    errno = error;
    return false;
}

static void set_timeouts(int socket) {
    const timeval longest_send{send_seconds, 0}, longest_receive{receive_seconds, 0};
    setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &longest_send, sizeof longest_send);
    setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &longest_receive, sizeof longest_receive);
}

// Why no connection came about, with `errno`; none when it is there.
static const char* connect_slot(server_slot& slot) {
    slot.socket = open_server(slot.host, net_port, net_service);
    if (!slot.connected()) {
        if (slot.socket == unknown_host) errno = ENONET;
        return "connect";
    }
    set_timeouts(slot.socket);
    errno = net_login(slot.name);
    if (errno == net_other_letters) return "its data is in other letters";
    if (errno != 0) return "user validation";
    if (!change_directory()) return "CHDIR";
    return check_server_level(slot.name) ? nullptr : "CHECK SERVER LEVEL";
}

static int connect(server_slot& slot) {
    net_slot = static_cast<int>(&slot - net_slots.data());
    slot.host = slot.name;
    rhost(slot.host);
    ++slot.number;
    slot.open_files = 0;
    if (net_slot == 0) host_name = slot.host;

    net_connecting = true;
    const char* failure = connect_slot(slot);
    const int error = errno;
    net_connecting = false;
    if (use_network < 0) use_network = 1;  // also when nobody answers: the data isn't here
    if (!failure) {
        // A server that a program comes to during a transaction takes part in it. The default server is there
        // before, since the beginning already goes to it.
        if (in_a_trans() && (use_network != 1 || net_slot != 0))
            io_net(0, {.op = io_op::begin, .mode = slot_mode(net_slot)});
        return net_slot;
    }
    if (slot.connected()) close(slot.socket);
    slot.socket = server_slot::broken;
    ioerror("SERVER " + slot.host + " CONNECTION (" + failure + ")", nullptr, connection_error(error));
}

int conn_server(std::string_view server) {
    const bool has_default = use_network == 1 && !net_slots[0].name.empty();  // which keeps the first slot
    if (server.empty() && has_default) return connect(net_slots[0]);
    const std::string fallback = server.empty() ? environment_text("ZORSERVER") : "";
    if (server.empty()) server = fallback;
    if (server.empty()) {
        use_network = 0;
        errno = err_no_server;
        return io_fail(err_no_server);
    }
    const auto free = std::find_if(net_slots.begin() + has_default, net_slots.end(),
                                   [](const auto& slot) { return !slot.connected(); });
    if (free == net_slots.end()) {
        errno = err_too_many_servers;
        return io_fail(err_too_many_servers);
    }
    free->name = server.substr(0, server.find(':'));
    free->directory = server.substr(std::min(free->name.size() + 1, server.size()));
    return connect(*free);
}

bool is_lost_file(io_mode mode, int handle) {
    return handle > 0 && !net_slots[net_slot_of(mode)].knows(handle);
}

bool renew_connections() {
    const auto renew = [](server_slot& slot) {
        return slot.socket == server_slot::broken && (slot.socket = server_slot::unused) != 0;
    };
    return std::ranges::count_if(net_slots, renew) != 0;
}

bool has_hung_up(const server_slot& slot) {
    char byte;
    const ssize_t count = recv(slot.socket, &byte, 1, MSG_PEEK | MSG_DONTWAIT);
    return count >= 0 || (errno != EAGAIN && errno != EINTR);
}

void forget_if_lost(server_slot& slot) {
    if (!slot.connected() || slot.open_files > 0 || !has_hung_up(slot)) return;
    close(slot.socket);
    slot.socket = server_slot::unused;
}

// --- file names

static int find_slot(std::string_view host) {
    const auto same = [&](const server_slot& slot) { return slot.connected() && slot.host == host; };
    const auto found = std::find_if(net_slots.begin(), net_slots.end(), same);
    return found == net_slots.end() ? -1 : static_cast<int>(found - net_slots.begin());
}

std::optional<std::string> net_file_name(std::string_view name, int& slot) {
    if (use_network < 0) conn_server();
    const std::size_t colon = name.find_first_of(":/\\");  // one in a folder's or file's name is none
    if (colon == name.npos || name[colon] != ':' || colon < 2) return std::nullopt;  // one letter: a drive
    // The default server is connected anew by its next request, in the folder where it was.
    if (!in_a_trans()) std::for_each(net_slots.begin() + (use_network == 1), net_slots.end(), forget_if_lost);
    std::string host(name.substr(0, colon));
    int found = find_slot(host);
    if (found < 0) {
        std::string full_name = host;
        rhost(full_name);
        found = find_slot(full_name);
    }
    if (found < 0) found = conn_server(host);
    if (found < 0) return std::nullopt;
    slot = found;
    return std::string(name.substr(colon + 1));
}
