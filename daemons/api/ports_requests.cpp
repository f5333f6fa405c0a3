// The requests that the ports server answers. Unlike the manager and the services it minds their case.
#include "daemons/api/api_daemon.h"
#include "daemons/api/ports.h"
#include "lib/text.h"
#include "runtime/qob/protocol/command.h"
#include "runtime/qob/protocol/line_connection.h"

constexpr char killed[] = "API Port Service Killed";

static std::string do_api_ports_list(const ports_server& server) {
    constexpr std::size_t longest_reply = 2047;
    std::string ports;
    for (const api_port& service : server.api_services) {
        if (!ports.empty()) ports += ',';
        ports += std::to_string(service.port);
    }
    const std::string reply =
        text_format("status=0 (max_connections=%d,ports=\"%s\")\n", server.max_connections, ports.c_str());
    return reply.size() <= longest_reply ? reply : refusal("Output buffer overflow");
}

static std::string reply_to(const ports_server& server, std::string_view word) {
    if (word == "ping") return terminate_requested ? refusal(killed, 1) : "status=0\n";
    if (word == "api-ports" || word == "api_ports") return do_api_ports_list(server);
    if (word == "call") return refusal("Can't call functions using this service");
    if (word == "help" || word == "?")
        return "TALVEN API ports server:\napi-ports - list ports defined\nping - test connection\n"
               "terminate - disconnect\n";
    return refusal("Unknown command");
}

int apiports_server_requests(const ports_server& server, int socket) {
    constexpr std::size_t longest_request = 1023;
    line_connection client(socket, longest_request, [] { return final_signal != 0; });
    for (std::string line; client.read(line);) {
        std::string_view rest = trimmed(line);
        const std::string_view word = take_until(rest, " ");
        const bool is_whole = !client.was_too_long();
        if (is_whole && terminate_requested && word != "ping")
            return client.write(refusal(killed)) ? SIGTERM : -1;
        if (is_whole && word == "terminate") return 0;
        if (!client.write(is_whole ? reply_to(server, word) : refusal("Command too long"))) return -1;
    }
    return final_signal;
}
