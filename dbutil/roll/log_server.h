// The master's side of log shipping: the process of zorcplog that serves one mirror. It only reads the log,
// beside its writers and without their knowledge. See log_shipping.h for what is said.
#pragma once

#include <string>

extern std::string log_server_name;

// To the error log and to standard error.
void log_failure(const std::string& text);
void close_failure_log();

[[noreturn]] void talk_to_slave(int socket);
