// zorapiports starts a service on each port that a file lists, and tells its own clients which ports those
// are.
#pragma once

#include <ctime>
#include <optional>
#include <string>
#include <vector>

#include "dbaccess/remote/sockets.h"

inline constexpr int shortest_pause = 5, longest_pause = 60;

struct api_port {
    int port;
    std::string user;     // empty: the server's own
    std::string program;  // with its arguments, as words for the shell
    listening_port listening{};
    pid_t service = 0;  // until it has got its port
    std::time_t started = 0, ended = 0;
    int pause = shortest_pause;  // from this start to the next, in seconds
};

inline constexpr int default_ports_port = 6800, lowest_api_port = 1000;

struct ports_server {
    int port_number = default_ports_port;
    int max_connections = 0;  // only reported
    std::vector<api_port> api_services;
};

// ports_file.cpp. Bad lines are reported and left out; false when the file can't be read.
bool load_api_ports(ports_server& server, const std::string& path);
bool initiate_apis(ports_server& server);
// Starts those whose port has become free, and those again that have crashed or couldn't start. The port is
// free only behind an end that somebody wanted: a clerk can cause all others by the data.
void look_after_apis(ports_server& server);
std::optional<int> whole_number_of(const std::string& digits);

// ports_requests.cpp: serves a connection until it ends. Gives the status for the end of its process.
int apiports_server_requests(const ports_server& server, int socket);
