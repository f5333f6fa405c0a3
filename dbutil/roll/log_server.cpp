/*
 * Serves one mirror over its socket: finds out who asks, takes on his rights, opens the log he
 * names and answers his requests until he quits or something fails. `talk_to_slave` sets `client`,
 * which the reading and answering functions share. `open_requested_log` logs the user in before it
 * opens the file, so the file is opened with his rights. `shipped_log` keeps the position and the
 * log's first head, by which it notices that the log was begun anew. Errors on the connection end
 * the process through `fail`.
 */
#include "dbutil/roll/log_server.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <optional>
#include <thread>
#include <vector>

#include "dbaccess/remote/accounts.h"
#include "dbaccess/remote/daemons.h"
#include "dbaccess/remote/server_proof.h"
#include "dbutil/roll/log_records.h"
#include "dbutil/roll/log_rights.h"
#include "dbutil/roll/log_shipping.h"
#include "display/process/notifications.h"
#include "lib/held_file.h"
#include "lib/program_hooks.h"
#include "lib/site/error_log.h"
#include "lib/site/local_peer.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/user_registration.h"
#include "lib/terminal_text.h"
#include "lib/text.h"

std::string log_server_name;

static error_log errors;
static int client = -1;

void log_failure(const std::string& text) {
    if (!errors.is_open()) std::fputs("\r\n\aNOTICE:\r\n", stderr);
    const std::string shown = terminal_text(text);  // names come from outside
    errors.add(log_server_name, shown);
    std::fprintf(stderr, "%s: %s\r\n", log_server_name.c_str(), shown.c_str());
}

void close_failure_log() {
    errors.close();
}

// Serves as the `tidy_up` hook, too. The closing line is written only while the error log is open.
[[noreturn]] static void end_connection(int status) {
    end_utab();
    if (errors.is_open()) log_failure("Aborting connection to backup machine!");
    std::exit(status);
}

[[noreturn]] static void fail(const std::string& text) {
    log_failure(text);
    end_connection(-1);
}

// --- the connection

constexpr char timed_out[] = "Connection to backup machine timed out";

// Returns only with all the bytes: a failed or overdue read ends the process, so callers can use
// them at once.
static void slave_read(byte_span to) {
    if (const int error = ship_read(client, to))
        fail(error == ETIMEDOUT ? timed_out : text_format("Read error %d encountered from client", error));
}

static int read_short() {
    std::array<std::uint8_t, 2> word;
    slave_read(word);
    return Get_S(word.data());
}

static int read_long() {
    std::array<std::uint8_t, 4> bytes;
    slave_read(bytes);
    return Get_L(bytes.data());
}

static void answer(int word, const_bytes behind = {}) {
    if (const int error = ship_write(client, word, behind))
        fail(error == ETIMEDOUT ? timed_out : text_format("Error %d writing to client", error));
}

static std::string client_key;  // from another host

// A length word and that many bytes, which may have zero bytes among them. The length is checked
// before room is made for it; one below 1 or above `ship_longest_path` ends the connection with
// `fault`.
static std::string read_text(const char* fault) {
    const int length = read_short();
    if (length < 1 || length > ship_longest_path) fail(fault);
    std::string text(static_cast<std::size_t>(length), '\0');
    slave_read({reinterpret_cast<std::uint8_t*>(text.data()), text.size()});
    return text;
}

// `login` is what follows the path: "USER TIME PROOF", or "USER ?" for a proof that answers a question. None
// when the client isn't who he says.
static std::optional<account> find_user(std::string_view login) {
    // For a client on this machine the owner of his end of the connection counts, and a name in
    // `login` is not looked at.
    if (const local_peer peer = find_local_peer(client); peer.found)
        return peer.connected ? find_account(peer.owner) : std::nullopt;
    const std::size_t blank = login.find(' ');
    socket_ends ends;
    if (blank == login.npos || !get_socket_ends(client, ends)) return std::nullopt;
    const std::string user(login.substr(0, blank));
    std::string speaker = user, proof(login.substr(blank + 1));
    // After "USER ?" the proof must cover the question as well, so `speaker` becomes the name, a
    // blank and the question, the same text that the mirror puts together in `answer_question`.
    const bool answers = proof == login_asks;
    if (answers) {
        const std::string question = make_login_question();
        answer(ship_question, {reinterpret_cast<const std::uint8_t*>(question.data()), question.size()});
        proof = read_text("bad proof from slave");
        speaker += ' ' + question;
    }
    // Kept for `prove_to_be_master`, which needs the same key. A local login returns before this
    // and leaves it empty.
    client_key = find_server_key(talvenlib + "zorserver.keys", 0, user);
    // The client made his proof with his own end first, and that is the peer's end here.
    const bool is_his =
        is_login_proof(proof, client_key, speaker, time_of_proof(answers), ends.peer, ends.own);
    return is_his ? find_account(user) : std::nullopt;
}

// He gets no log that is closed to him: it has the records of private files, too.
static int log_in(std::string_view login) {
    const std::optional<account> user = find_user(login);
    end_login_time();
    // An unknown, an expired and an unentitled user get the same EACCES, so the answer doesn't
    // tell which it was. Anybody but the super-user then takes on his own rights, and the file's
    // permissions hold for him when it is opened.
    if (!user || has_expired(*user) || !is_trusted_with_logs(user->name)) return EACCES;
    return user->user == 0 ? 0 : become(*user);
}

static void prove_to_be_master() {
    socket_ends ends;
    // A client from this machine has left no key and gets `ship_failed`.
    if (client_key.empty() || !get_socket_ends(client, ends)) return answer(ship_failed);
    const std::string proof =
        make_login_proof(client_key, ship_master_name, std::time(nullptr), ends.own, ends.peer);
    answer(static_cast<int>(proof.size()),
           {reinterpret_cast<const std::uint8_t*>(proof.data()), proof.size()});
}

// --- the log

namespace {

class shipped_log {
  public:
    explicit shipped_log(std::string name) : path(std::move(name)) {}

    // 0 or an error number. What is no log is refused; a device is not even opened.
    int open() {
        // Others may write its folder, and lay a link there to what is closed to them.
        const held_file found(path);
        struct stat status;
        if (!found.file || fstat(found.file.get(), &status) != 0) return errno;
        if (!S_ISREG(status.st_mode)) return EACCES;
        file = file_descriptor(found.path(), O_RDONLY | O_NONBLOCK | O_NOCTTY);
        if (!file) return errno;
        position = 0;
        first_head = read(0, tr_rec_head::size);
        // An empty log is accepted, as its first record may still come. Some bytes that make no
        // whole head are refused just like a wrong head.
        return first_head.empty() || (is_whole_head(first_head) && tr_is_sound_head(first_head.data()))
                   ? 0
                   : EACCES;
    }

    // `error` goes to the error log and `word` to the mirror. At the start they are the same
    // number; once records are being sent the mirror gets `ship_failed`.
    [[noreturn]] void refuse(int error, int word) const {
        log_failure(text_format("can't open log file '%s' (err=%d)", path.c_str(), error));
        answer(word);
        end_connection(-1);
    }

    // `try_to_send` has answered when it returns true, so a request gets one answer. The pauses
    // double from 1 to 128 ms and then stay at 200. The deadline of `ship_quiet_seconds` is well
    // below `ship_patience_seconds`, so the mirror hears that there is nothing before he takes the
    // connection for dead.
    void send_next() {
        using namespace std::chrono;
        const auto deadline = steady_clock::now() + seconds(ship_quiet_seconds);
        for (milliseconds pause{1}; !try_to_send(); pause = std::min(2 * pause, milliseconds(200))) {
            if (steady_clock::now() >= deadline) return answer(ship_no_record);
            std::this_thread::sleep_for(pause);
            serve_signals();
        }
    }

    // A negative offset leaves the position alone. One behind the log's end is accepted here and
    // shows at the next record request, when `was_emptied` finds the file shorter than the
    // position.
    void seek(int offset) {
        if (offset >= 0) position = offset;
        answer(offset >= 0 ? ship_ok : ship_failed);
    }

    // The position moves by what was read even when the head is no EN, so after `ship_failed` the
    // mirror has to seek again.
    void check_for_end() {
        const bytes head = read(position, tr_rec_head::size);
        position += static_cast<off_t>(head.size());
        answer(is_whole_head(head) && log_record{0, head}.type() == tr_rec_type::end ? ship_ok : ship_failed);
    }

  private:
    using bytes = std::vector<std::uint8_t>;

    static bool is_whole_head(const bytes& found) { return found.size() >= tr_rec_head::size; }

    // As many as there are.
    bytes read(off_t offset, std::size_t count) const {
        bytes found(count);
        const std::int64_t got = read_at(file.get(), offset, found);
        if (got < 0) {
            log_failure(text_format("error %d reading log file '%s'", errno, path.c_str()));
            answer(ship_failed);
            end_connection(-1);
        }
        found.resize(static_cast<std::size_t>(got));
        return found;
    }

    // An emptied log may have grown past the position again: its first record tells.
    bool was_emptied() {
        struct stat status;
        bytes head = read(0, tr_rec_head::size);
        // A `first_head` that isn't whole can't be compared: it comes from a log that had no
        // record yet. The head read now is kept in either case, so the same reset isn't found a
        // second time.
        const bool emptied = (is_whole_head(first_head) && head != first_head) ||
                             (fstat(file.get(), &status) == 0 && status.st_size < position);
        first_head = std::move(head);
        return emptied;
    }

    // Device and inode tell whether the path names another file than the open one. While nothing
    // stands at the path this is false, and the old file is still served.
    bool was_replaced() const {
        struct stat named, held;
        return stat(path.c_str(), &named) == 0 && fstat(file.get(), &held) == 0 &&
               (named.st_dev != held.st_dev || named.st_ino != held.st_ino);
    }

    // A record is read in one piece and always afresh: a torn one may be written over. Whether it is of the
    // same log is asked afterwards. A log that was moved away is sent to its end first.
    bool try_to_send() {
        const bytes found = read(position, tr_max_record);
        // Without a whole head the length is SIZE_MAX, which no read reaches, so the record counts
        // as not there yet.
        const std::size_t length = is_whole_head(found) ? get(found.data(), tr_rec_head::length) : SIZE_MAX;
        if (was_emptied()) {
            position = 0;
            answer(ship_reset);
        } else if (is_whole_head(found) && !tr_is_sound_head(found.data())) {
            answer(ship_failed);
        } else if (length <= found.size()) {
            position += static_cast<off_t>(length);
            answer(static_cast<int>(length), const_bytes(found).first(length));
        } else if (was_replaced() && read(position, tr_max_record) == found) {
            // The old file was read a second time before it is left, since a record may have been
            // added between the first read and the look at the path. `open` starts the new file at
            // position 0.
            if (const int error = open()) refuse(error, ship_failed);
            answer(ship_reset);
        } else {
            return false;
        }
        return true;
    }

    std::string path;
    file_descriptor file;
    off_t position = 0;
    bytes first_head;
};

}  // namespace

static shipped_log open_requested_log() {
    const std::string text = read_text("bad log file name from slave");
    // A text without a zero byte is all path. The login is then empty, which `find_user` accepts
    // only from this machine, and the `min` below keeps `substr` within the text.
    const std::size_t path_end = std::min(text.find('\0'), text.size());
    shipped_log log(text.substr(0, path_end));
    int error = log_in(std::string_view(text).substr(std::min(path_end + 1, text.size())));
    if (error == 0) error = log.open();
    if (error != 0) log.refuse(error, error);
    answer(ship_ok);
    return log;
}

void talk_to_slave(int socket) {
    client = socket;
    hooks.tidy_up = end_connection;
    end_tidily_on_signals();
    shipped_log log = open_requested_log();
    user_name = "root";
    zor_utab(log_server_name, talvendir);
    for (;; serve_signals()) {
        // `read_short` waits for `ship_patience_seconds`, so a mirror that stays silent longer
        // than that loses the connection. The last two cases need no `break`, as neither of their
        // calls returns.
        switch (const int request = read_short()) {
            case ship_next: log.send_next(); break;
            case ship_seek: log.seek(read_long()); break;
            case ship_check_end: log.check_for_end(); break;
            case ship_prove: prove_to_be_master(); break;
            case ship_quit: end_connection(0);
            default: fail(text_format("Unknown request from slave (%d)", request));
        }
    }
}
