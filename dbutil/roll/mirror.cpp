/*
 * Copies the master's log to the end of the local one, record by record. `validate_logs` settles
 * whether an old local log can go on, `next_trans` fetches and appends at most one record per
 * call, and `leave_master` ends the connection. Talks that need the master run inside
 * `with_master`, which connects first and begins the talk again after a `connection_lost`.
 * `master_position` belongs to the present connection, and `seek` must have set it before `fetch`
 * adds to it. Appending is done outside the talk, so a lost connection leaves no part of a record
 * in the local log.
 */
#include "dbutil/roll/mirror.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <ctime>
#include <optional>
#include <utility>
#include <vector>

#include "dbaccess/log/log_writer.h"
#include "dbaccess/log/trans_log.h"
#include "dbaccess/remote/server_proof.h"
#include "dbutil/roll/data_files.h"
#include "dbutil/roll/log_records.h"
#include "dbutil/roll/log_shipping.h"
#include "dbutil/roll/options.h"
#include "dbutil/roll/roll_screen.h"
#include "dbutil/roll/run_log.h"
#include "lib/descriptor.h"
#include "lib/program_hooks.h"
#include "lib/site/local_peer.h"
#include "lib/site/paths.h"
#include "lib/site/processes.h"
#include "lib/site/session_notices.h"
#include "lib/site/session_table.h"
#include "lib/text.h"

namespace {

// Both return to `with_master`.
struct connection_lost {
    // Empty when the connection itself failed, otherwise what was wrong with the master's answer.
    const char* reason = "";
};
// Ends the attempts without asking the user, who has been told the cause before it is thrown.
struct master_unreachable {};

}  // namespace

static file_descriptor connection;
static bool reconnecting = false;                     // until the master's log is known to be the same still
static std::optional<std::uint64_t> master_position;  // in his log
static std::vector<std::uint8_t> record;              // the last one that came
static bool waiting = false;                          // the screen says so
static std::string user_name, user_key;               // for the master

// --- requests

static int ask(int request, const_bytes items = {}, void (*while_waiting)() = nullptr) {
    std::array<std::uint8_t, 2> answer;
    if (ship_write(connection.get(), request, items) != 0 ||
        ship_read(connection.get(), answer, while_waiting) != 0)
        throw connection_lost{};
    return Get_S(answer.data());
}

// The answer to a request for the next record, which is in `record` when that is above 0.
static int fetch(void (*while_waiting)() = nullptr) {
    constexpr connection_lost bad_answer{"ERROR: bad return status from server"};
    const int length = ask(ship_next, {}, while_waiting);
    // After a reset the master stands at his first record, and the position follows him. `record`
    // keeps its old bytes for a reset and for `ship_no_record`.
    if (length == ship_reset) master_position = 0;
    if (length == ship_reset || length == ship_no_record) return length;
    // The length is checked before room is made for it, and compared below with the one in the
    // record's own head, as these bytes go into the local log as they are.
    if (length < tr_rec_head::size || length > tr_max_record) throw bad_answer;
    record.resize(static_cast<std::size_t>(length));
    if (ship_read(connection.get(), record) != 0) throw connection_lost{};
    if (get(record.data(), tr_rec_head::length) != length) throw bad_answer;
    *master_position += record.size();
    return length;
}

// An offset that no long can tell is reached record by record. False when the log was reset meanwhile.
static bool seek(std::uint64_t offset) {
    constexpr connection_lost refused{"ERROR: error seeking in master log file"};
    if (master_position == offset) return true;
    // The request takes a signed long. So 3000000000, which is above 2147483647, is reached from 0
    // by fetching the records before it and dropping them.
    const std::uint64_t start = offset <= INT32_MAX ? offset : 0;
    std::array<std::uint8_t, 4> item;
    put_be32(item.data(), static_cast<std::uint32_t>(start));
    if (ask(ship_seek, item) != ship_ok) throw refused;
    // A master with no further record makes this fail, too, and so does an offset inside a record,
    // since the loop then ends behind it.
    for (master_position = start; *master_position < offset;)
        if (fetch() <= 0) return false;
    return master_position == offset;
}

// --- the connection

static int ask_with(const std::string& text) {
    // The length stands where a request would: a word, what belongs to it, and a word as the
    // answer.
    return ask(static_cast<int>(text.size()),
               {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

// To be called when `ship_question` has been read and the question's bytes are still to come. The
// proof covers the name, the question and both ends of the connection, and the master's answer to
// it is the result of the login.
static int answer_question() {
    std::string question(question_size, ' ');
    socket_ends ends;
    if (ship_read(connection.get(), {reinterpret_cast<std::uint8_t*>(question.data()), question.size()}) !=
            0 ||
        !get_socket_ends(connection.get(), ends))
        throw connection_lost{};
    return ask_with(
        make_login_proof(user_key, user_name + ' ' + question, std::time(nullptr), ends.own, ends.peer));
}

// Any user of the master's machine can listen there while the master doesn't, and what he sends would be done
// with this user's rights.
static bool is_master() {
    constexpr int longest_proof = 200;
    // On the same machine the owner of the other end decides, and no proof is asked for.
    if (const local_peer peer = find_local_peer(connection.get()); peer.found)
        return peer.may_speak_for(geteuid());
    socket_ends ends;
    const int length = get_socket_ends(connection.get(), ends) ? ask(ship_prove) : ship_failed;
    // Whoever sent this length has proved nothing yet, so it is bounded before room is made for
    // the proof.
    if (length <= 0 || length > longest_proof) return false;
    std::string proof(static_cast<std::size_t>(length), ' ');
    return ship_read(connection.get(), {reinterpret_cast<std::uint8_t*>(proof.data()), proof.size()}) == 0 &&
           is_login_proof(proof, user_key, ship_master_name, std::time(nullptr), ends.peer, ends.own);
}

static void connect_to_master() {
    // A new connection has to be told where to read, however far the last one had come.
    master_position.reset();
    connection = file_descriptor(std::max(open_server(*options.master, ship_port, ship_service), -1));
    // When reconnecting, a master who can't be reached counts as one more lost connection, and the
    // user is asked again. At the first attempt he is given up at once.
    if (!connection && reconnecting) throw connection_lost{};
    if (!connection) {
        tell("ERROR: Could not connect to master machine");
        throw master_unreachable{};
    }
    if (reconnecting) show_reconnected();
    std::string text = options.log;
    // With a key the login goes behind a zero byte and asks for a question. Without one the path
    // goes alone, which is enough for a master on the same machine.
    if (!user_key.empty()) text += '\0' + user_name + ' ' + login_asks;
    int error = text.size() > ship_longest_path ? ENAMETOOLONG : ask_with(text);
    if (error == ship_question) error = answer_question();
    // The master has to prove himself after he has opened the log, but before a record of it is
    // asked for.
    if (error == 0 && is_master()) return;
    if (error == 0)
        tell("ERROR: Who answers on the master machine has not proved to be the master");
    else
        tell(text_format("ERROR: Could not open log file on master machine (errno=%d)", error));
    throw master_unreachable{};
}

// Has a talk with the master, and begins it anew after each lost connection. None when he is given up.
template <typename Talk>
static auto with_master(Talk talk) -> std::optional<decltype(talk())> {
    // `talk` runs from its beginning on each new connection, so it must not build on what an
    // earlier try had reached there.
    for (bool again = true; again;) {
        try {
            if (!connection) connect_to_master();
            return talk();
        } catch (const connection_lost& lost) {
            connection.close();
            again = reconnecting = ask_to_reconnect(lost.reason);
            if (!again) log_error("** Lost connection to master machine **");
            if (!again && *lost.reason) tell("Aborting");
        } catch (const master_unreachable&) {
            connection.close();
            again = false;
        }
    }
    // Reached only when the master was given up, as a finished talk has returned from inside the
    // loop.
    totals.unfinished = true;
    return std::nullopt;
}

// --- records

// A new connection knows nothing of a reset that has happened while there was none.
static bool begins_like(shared_log& log) {
    std::array<std::uint8_t, tr_rec_head::size> first;
    // Only the heads of the two first records are compared. `fetch` lets no record through that is
    // shorter than a head, which keeps `std::equal` inside `record`. The position is behind that
    // first record afterwards, and the caller has to seek.
    return log.read(0, first) == 0 && seek(0) && fetch() > 0 &&
           std::equal(first.begin(), first.end(), record.begin());
}

static fetched await_record(shared_log& log, std::uint64_t end, bool after_end_mark) {
    // With `end` at 0 there is nothing here yet that a reset could contradict, so the comparison
    // is left out.
    const bool same_log = !reconnecting || end == 0 || begins_like(log);
    reconnecting = false;
    if (!same_log)
        log_error("The master's log was emptied while there was no connection: if it had more than " +
                  std::to_string(end) +
                  " bytes, changes are missing here, and the mirror needs a new backup");
    // An `end` that can't be reached in the master's log is taken for a reset, too, and
    // `next_trans` then empties the local log.
    if (!same_log || !seek(end)) return fetched::reset;
    for (;;) {
        const int answer = fetch(show_counts);
        if (answer == ship_reset) return fetched::reset;
        if (answer != ship_no_record) break;
        // Behind an EN one quiet spell of the master is enough to return. Anywhere else the
        // request is repeated until a record or a reset comes.
        if (after_end_mark) return fetched::nothing;
        waiting = true;
        show_mirror_state("Waiting");
    }
    if (std::exchange(waiting, false)) show_mirror_state("");
    return fetched::record;
}

static void append_record(shared_log& log, std::uint64_t end) {
    const int error = with_room([&] {
        return as_owner(log, [&] {
            // The end is compared while the log is owned, so that no other owner can write between
            // the look and the append.
            return log.end() == end ? log.append(record) : EILSEQ;  // somebody else has written it
        });
    });
    if (error != 0) abort_run(text_format("FATAL: error %d encountered writing to log file", error));
}

static void empty_log(shared_log& log) {
    const int error = as_owner(log, [&] { return log.empty(); });
    if (error == 0) return;
    log_error(text_format("Can't reset log file (err=%d)", error));
    tell(text_format("ERROR: can't reset log file (err=%d)", error));
    tidy_up(-1);
}

// --- the start

static bool ends_with_mark(shared_log& log, std::uint64_t size) {
    std::array<std::uint8_t, tr_rec_head::size> head;
    // An EN is a bare head, so the last bytes of the log must be a head that tells just its own
    // size as its length.
    return size >= head.size() && log.read(size - head.size(), head) == 0 &&
           get(head.data(), tr_rec_head::length) == head.size() &&
           static_cast<tr_rec_type>(get(head.data(), tr_rec_head::type)) == tr_rec_type::end;
}

static bool can_continue(shared_log& log, std::uint64_t size) {
    constexpr char reset_it[] = "successful backup and reset the log file on this machine before",
                   restart[] = "mirroring can be restarted.";
    if (!ends_with_mark(log, size)) {
        show_notice({"NOTICE: The backup log file contained on this machine indicates that",
                     "either the mirroring process was not stopped correctly, or entries",
                     "have been added to the log file locally!  You must restore the last", reset_it,
                     restart});
        return false;
    }
    // There are three outcomes: the master has an EN at the same place, he hasn't, or he was given
    // up. The third counts as a no, but gets no notice that the logs differ.
    const std::optional<bool> agrees = with_master([&] {
        const bool found = seek(size - tr_rec_head::size) && ask(ship_check_end) == ship_ok;
        // The check has moved the master behind the EN, which `master_position` doesn't know.
        // Without a value the next `seek` is sent in any case.
        master_position.reset();
        return found;
    });
    if (agrees == false)
        show_notice({"NOTICE: The log file on this machine does not correspond to the log",
                     "file contained on the master machine.  You must restore the last", reset_it, restart});
    return agrees == true;
}

void read_user_key() {
    const passwd* user = getpwuid(getuid());
    // Without an account the name and the key stay empty, and the master gets the path without a
    // login.
    if (!user) return;
    user_name = user->pw_name;
    user_key = find_server_key(user->pw_dir + std::string(user_key_file), getuid(), *options.master);
}

void check_if_alone() {
    const auto table = read_session_table();
    if (!table) {
        tell(text_format("Can't open '%szorutab' (errno=%d)\n", talvenlib.c_str(), errno));
        tell("Aborting!");
        tidy_up(-1);
    }
    // An entry in the table isn't enough: it counts when `runs_own_program` confirms its process,
    // and this process is left out.
    const auto is_other = [](const utab_entry& entry) {
        return entry.pid != getpid() && runs_own_program(entry.pid);
    };
    const auto other = std::ranges::find_if(*table, is_other);
    if (other == table->end()) return;
    // Anybody may write the table: only the system knows whose the process is.
    const std::optional<uid_t> user = owner_of_process(other->pid);
    tell("There are other TALVEN tasks running!");
    tell(text_format("One is process %d%s.", other->pid, user ? (" of " + login_name(*user)).c_str() : ""));
    tell("Mirroring must be the only TALVEN task on this machine!");
    tidy_up(-1);
}

bool validate_logs(shared_log& log) {
    std::uint64_t whole = 0;
    log.settle(whole);
    const auto size = static_cast<std::uint64_t>(lseek(log.descriptor(), 0, SEEK_END));
    // An empty log needs no agreement with the master, as it can take his records from the first
    // one on.
    if (size == 0) return true;
    if (can_continue(log, size)) {
        show_notice({"WARNING: The backup log file contained on this machine is not empty.",
                     "The mirroring process will continue on from the end of this log file."});
        if (ask_to_continue()) return true;
    } else {
        // A log that can't go on leaves the run unfinished; a user who declines to continue
        // doesn't.
        totals.unfinished = true;
    }
    tell("Database mirroring aborted!");
    return false;
}

fetched next_trans(shared_log& log, std::uint64_t& end, bool after_end_mark) {
    // A master who was given up looks like `fetched::nothing` to the caller, and
    // `totals.unfinished` tells the difference.
    const fetched news =
        with_master([&] { return await_record(log, end, after_end_mark); }).value_or(fetched::nothing);
    if (news == fetched::record) {
        append_record(log, end);
        // Moved only after the append, so that `end` stays the length of the local log, which
        // `append_record` compares it with.
        end += record.size();
    } else if (news == fetched::reset) {
        // A reset brings no record with it: the next call begins at 0 in both logs.
        empty_log(log);
        end = 0;
    }
    return news;
}

// The master hangs up first, once he has read the request.
void leave_master() {
    // Taken out of `connection`, so that it is closed on each way out of here. `ship_quit` has no
    // answer, which is why `ask` isn't used. The loop reads on until an error, and the master's
    // hang-up comes as one, ETIMEDOUT.
    const file_descriptor last = std::move(connection);
    std::array<std::uint8_t, 1> rest;
    if (!last || ship_write(last.get(), ship_quit) != 0) return;
    while (ship_read(last.get(), rest, {}, ship_quiet_seconds) == 0) continue;
}
