// zorapi runs one 4GL program as a service: it answers request lines, of the broker that it connects to or of
// the clients of a port, and runs the program's API procedures for them. In names and messages, the broker
// and all that belongs to it is called QOB.
// 1. No error of the program ends the service. Each call is answered, and leaves no transaction and no lock.
// 2. SIGTERM ends an idle service. A call gets `qob_last_seconds` to finish; only then does `run_signal`
//    break it off.
#pragma once

#include <csignal>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/program/program_state.h"
#include "runtime/qob/protocol/config.h"
#include "runtime/qob/protocol/throttle.h"

struct qob_service {
    std::string data_set_name;  // -a
    int own_port = 0;           // -w: there is no broker
    std::string program;        // as the configuration writes it
    std::string data_dir;       // the last part of its name
    int timeout = default_api_timeout;
    qob_throttle throttle;
    const char* start_failure = nullptr;  // is sent before every reply
};
extern qob_service qob;

inline constexpr unsigned qob_last_seconds = 60;
extern volatile std::sig_atomic_t qob_busy;      // with a call
extern volatile std::sig_atomic_t qob_shutdown;  // SIGTERM has come

// service_start.cpp
[[noreturn]] void qob_server_daemon();

// requests.cpp: serves a connection until it ends, and closes it. Gives the status for the end of the run.
int qob_request_loop(int socket);

// calls.cpp
void qob_load_program();
op_link qob_find_procedure(std::string_view name);  // 0 when there is none to be called
std::string qob_call(op_link procedure, std::string_view name,
                     std::string_view parameters);  // the reply line

// call_parameters.cpp: the values of "(a=1, b[2]='x')" go behind the program's name in `arguments`, one for
// each element of the procedure's parameters. Gives what is wrong with the list, or nothing.
std::string qob_set_params(op_link procedure, std::string_view text, std::vector<std::string>& arguments);
// The name of a procedure or a parameter, from the front of `text`.
std::string take_api_name(std::string_view& text, std::string_view stops);
inline constexpr std::size_t longest_api_name = 30;
