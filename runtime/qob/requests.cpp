// The requests that a service answers on one connection.
#include <unistd.h>

#include <csignal>
#include <ctime>

#include "dbaccess/lock_waits.h"
#include "dbaccess/remote/sockets.h"
#include "display/display.h"
#include "lib/site/error_log.h"
#include "lib/site/session_table.h"
#include "runtime/program/signals.h"
#include "runtime/qob/protocol/command.h"
#include "runtime/qob/protocol/line_connection.h"
#include "runtime/qob/service.h"

namespace {

constexpr std::size_t longest_request = 16383;
constexpr char all_well[] = "status=0\n";

// What the answering functions share about one connection. Once `ended` is set, nothing more is
// sent, pauses stop and the request loop reads no further line.
struct session {
    line_connection connection;
    std::string version{qob_first_version};  // as the peer has announced it
    std::time_t idle_since = 0;              // counted only while shutting down
    // Without leading blanks; dispatch sets it, and call adds it to the reply's size for the
    // throttle.
    std::size_t request_length = 0;
    int status = 0;
    bool ended = false;

    // The callback keeps the address of this session, so the object must stay where it was made.
    explicit session(int socket) : connection(socket, longest_request, [this] { return gives_up(); }) {}

    // Says whether to stop waiting for the peer. A SIGTERM that met a running call sets only
    // `qob_shutdown`; from then on the first question starts a clock, and qob_request_loop resets
    // it with each line. With a timeout of 5, first asked at 100, the answer is yes from 105 on.
    bool gives_up() {
        if (run_signal != 0) return true;
        if (!qob_shutdown) return false;
        if (idle_since == 0) idle_since = std::time(nullptr);
        return std::time(nullptr) - idle_since >= qob.timeout;
    }
    void end(int with_status) {
        status = with_status;
        ended = true;
    }
    // A failed write ends the session with -1, so the later parts of an answer are skipped without
    // further checks.
    void send(std::string_view text) {
        if (!ended && !connection.write(text)) end(-1);
    }
    // sleep() gives the seconds left when a handler interrupts it. Unless that signal has set
    // `run_signal`, the pause goes on with the rest.
    void pause(unsigned seconds) const {
        while (seconds > 0 && !ended && run_signal == 0) seconds = sleep(seconds);
    }
};

}  // namespace

static const session* caller = nullptr;  // while his call runs

// Whoever has given up an order, and perhaps placed it elsewhere, doesn't want it booked when the clerk lets
// go of the record. And others are waiting.
static void give_up_without_caller() {
    // The hook stays installed between calls, when there is no caller to ask about.
    if (!caller || run_signal != 0 || !caller->connection.peer_has_left()) return;
    error_log().add("zorapi", "A call that waited for a lock was given up, because its client has left");
    run_signal = SIGALRM;  // as at the end of a call's last minute
    // qob_on_term sets the same two variables when its SIGALRM comes; this one ends the wait for
    // the lock.
    must_backout = 1;
    serve_run_signals();
}

// Answers with the reply line and then "ready", or with "wait" and, after the pause, "ready". An
// unknown function is refused before the throttle counts anything.
static void call(session& peer, std::string_view text) {
    const std::string name = take_api_name(text, " (");
    const op_link procedure = qob_find_procedure(name);
    if (procedure == 0) return peer.send(refusal("Called function not found"));
    caller = &peer;
    const std::string reply = qob_call(procedure, name, text);
    caller = nullptr;
    // The throttle belongs to the service and not to the session, so on a port the average runs on
    // from one client to the next.
    const unsigned seconds = qob.throttle.pause_after(peer.request_length + reply.size(), std::time(nullptr));
    if (seconds == 0) return peer.send(reply + "ready\n");
    peer.send(reply + "wait\n");
    peer.pause(seconds);
    peer.send("ready\n");
}

static void qob_who(session& peer, std::string_view) {
    std::string host;
    get_node_name(host);
    ZorAPIProperties items{{"type", "service"}, {"version", std::string(qob_own_version)}};
    ZorAPIProperties_AddElementByKeyValue(items, "host", host);
    ZorAPIProperties_AddElementByKeyValue(items, "name", qob.data_set_name);
    ZorAPIProperties_AddElementByKeyValue(items, "data-dir", qob.data_dir);
    ZorAPIProperties_AddElementByKeyValue(items, "program", qob.program);
    peer.send("status=0 (" + ZorAPIProperties_ToString(items, ",") + ")\n");
}

static void qob_check_compatible(session& peer, std::string_view text) {
    skip_blanks(text);
    const auto list = embraced(text, '(', ')');
    if (!list) return peer.send(refusal("Invalid 'check-compatible' command"));
    ZorAPIProperties items;
    ZorAPIProperties_AddElementsFromString(items, *list);
    for (const auto& [key, version] : items) {
        if (!same_word(ZorAPIProperty_NormalizeKey(key), "version")) continue;
        // Kept even when it is refused below, because terminate chooses by it whether to answer.
        peer.version = version;
        const bool is_known = version == qob_own_version || version == qob_first_version;
        return peer.send(is_known ? all_well : refusal("Unsupported QOB server version"));
    }
    peer.send(refusal("No 'check-compatible' version specified"));
}

// On a port of its own the service goes on, and the next client may be waiting.
static void terminate(session& peer, std::string_view) {
    constexpr unsigned time_to_read = 3;
    const bool is_the_end = qob.own_port == 0;
    if (is_the_end) end_utab();
    // A peer that has announced no version counts as one of the first version and gets no reply.
    if (peer.version != qob_first_version) {
        peer.send(all_well);
        if (is_the_end) peer.pause(time_to_read);
    }
    // Not by end(), so `status` stays: 0, or the -1 that serve_line sets after a failed start.
    peer.ended = true;
}

// The empty word is what a blank line gives; it is handled as a call.
static const struct {
    std::string_view word;
    void (*answer)(session&, std::string_view arguments);
} requests[] = {
    {"call", call},
    {"", call},
    {"who", qob_who},
    {"check-compatible", qob_check_compatible},
    {"check_compatible", qob_check_compatible},
    {"ping", [](session& peer, std::string_view) { peer.send(all_well); }},
    {"terminate", terminate},
};

static void dispatch(session& peer, std::string_view line) {
    skip_blanks(line);
    // Measured before take_until takes the word off the line: "  ping" counts 4.
    peer.request_length = line.size();
    const std::string_view word = take_until(line, " ");
    for (const auto& request : requests)
        if (same_word(word, request.word)) return request.answer(peer, line);
    peer.send(refusal("Unknown command"));
}

// The order matters: a failed start is told first, and after the pause the request still gets its
// usual answer, so the peer receives both.
static void serve_line(session& peer, std::string_view line) {
    constexpr unsigned failure_pause = 10;  // keeps a broker from asking without rest
    if (qob.start_failure) {
        peer.status = -1;
        peer.send(refusal(qob.start_failure));
        peer.pause(failure_pause);
        if (peer.ended || run_signal != 0) return;
    }
    if (peer.connection.was_too_long()) return peer.send(refusal("Request too long"));
    if (!qob_shutdown) return dispatch(peer, line);
    peer.send(refusal("API service shutting down"));
    // If the refusal could not be sent, the session has already ended with -1, which is not
    // overwritten.
    if (!peer.ended) peer.end(SIGTERM);
}

int qob_request_loop(int socket) {
    session peer(socket);
    before_lock_wait = give_up_without_caller;
    // Both conditions are tested before read(), so that an ended session doesn't wait for another
    // line.
    for (std::string line; !peer.ended && run_signal == 0 && peer.connection.read(line);) {
        peer.idle_since = 0;
        serve_line(peer, line);
    }
    // A signal takes precedence over what the session itself ended with.
    return run_signal != 0 ? int{run_signal} : peer.status;
}
