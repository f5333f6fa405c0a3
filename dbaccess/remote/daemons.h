// What the system's daemons share: their start, a file with their process id, the option that stops them, and
// the processes of their clients.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <string>

#include "lib/descriptor.h"

// Goes on in a child, in a session of its own. The caller's process waits until that has called
// `announce_start` or has ended, so that whoever started the daemon learns how it went and can stop it at
// once.
enum class detached { daemon, daemon_runs, daemon_failed, no_fork };
detached fork_daemon();
// From now on the daemon's messages go to the log, by default lib/error.log: who started it may be waiting
// for the end of its output. Only a file to which that was directed keeps getting them.
void announce_start();
void announce_start(const file_descriptor& log);

// The port at which a daemon meets its clients.
struct daemon_port {
    std::uint16_t number;
    const char* service;  // whose number holds when the system knows one
    int most_failures;    // in a row, a second apart
    // Once, when the port is had. Now the daemon may write its pid file: one that is started beside it must
    // not take that over, or the first could not be stopped any more.
    void (*on_start)();
    void (*tell)(const std::string& failure);
};
// The next client, or -1 after the last failure. The first call announces the start: whoever started a daemon
// whose port is taken learns that it failed.
int next_client(const daemon_port& port);
// The time by which a client's proof is judged. That of an older one, which answers no question, must have
// been made since this daemon has its port: before, anybody may have heard it there.
std::int64_t time_of_proof(bool answers_question);

// As `fork`, but a full process table is waited for. Each refusal is told. Only the last hundred clients are
// given the whole login time.
pid_t fork_for_client(void (*tell)(int error));

// Whoever connects gets a process of the super-user's before he has said a word. So when more than so many
// come, the login time of the first is over. Called after a fork on both sides: in the child, `latest` is 0.
void hurry_newcomers(pid_t latest, std::size_t most);

// How a daemon words the messages of its option to stop, and whom that signals.
struct daemon_manners {
    const char* cannot = "can't";
    const char* ended = "killed";
    const char* target = "pid";
    const char* line_end = "\r\n";
    bool whole_group = false;
    int seconds_to_end = 0;  // for so long the option waits until the daemon is gone
};

bool save_pid_file(const std::string& path);  // for daemons that deal with a failure themselves
// Both write what goes wrong to standard error, behind the program's name, and then end the program with
// status -1. The daemon keeps a lock on the file as long as it lives: process ids come round.
void write_pid_file(const std::string& program, const std::string& path);
void remove_pid_file();  // if this process has written one; also for signal handlers
// Sends SIGTERM to the daemon whose process id is in the file, if that still runs, and ends the program.
[[noreturn]] void stop_daemon(const std::string& program, const std::string& path,
                              const daemon_manners& manners = {});
pid_t running_daemon(const std::string& path);  // the one that has written the file, or 0

// Before a daemon's child runs another program, which would inherit what is ignored or blocked.
void restore_signals();

// For the process of a new connection: it ends, and the connection with it, unless the client has said who
// he is within `login_seconds`.
inline constexpr unsigned login_seconds = 10;
void start_login_time();
void end_login_time();
