// The ports file, and the services that its lines ask for. A line reads: port, text, user, anything, program.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>

#include "daemons/api/api_daemon.h"
#include "daemons/api/ports.h"
#include "lib/open_to_others.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "runtime/qob/protocol/config.h"
#include "runtime/qob/protocol/properties.h"

std::optional<int> whole_number_of(const std::string& digits) {
    if (digits.find_first_not_of("0123456789") != digits.npos) return std::nullopt;
    return leading_number(digits);
}

static void take_line(ports_server& server, std::string_view line) {
    constexpr int highest_offset = 99;
    enum { port_field, text_field, user_field, unused_field, program_field, field_count };
    std::string fields[field_count];
    for (std::string& field : fields) {
        field = trimmed(take_until(line, ","));
        take_character(line, ',');
    }
    const std::optional<int> written = whole_number_of(fields[port_field]);
    if (!written) return say("invalid API port (%s)", fields[port_field].c_str());
    if (fields[program_field].empty()) return say("No program specified for API port %d", *written);
    const int port = *written >= 1 && *written <= highest_offset ? server.port_number + *written : *written;
    if (port < lowest_api_port || port > UINT16_MAX) return say("Illegal port %d", port);
    server.api_services.push_back({port, fields[user_field], fields[program_field]});
}

bool load_api_ports(ports_server& server, const std::string& path) {
    constexpr std::size_t longest_line = 1023;
    // Its lines are commands, and those without a user are for who has started the server, such as root.
    if (access(path.c_str(), F_OK) == 0 && !is_users_own_work(path)) {
        say("Others may have written %s: it must be your own, where nobody else may write", path.c_str());
        return false;
    }
    auto lines = ZorAPIConfig_ReadFromFile(path, longest_line);
    if (!lines) {
        say("Can't open %s (errno=%d)", path.c_str(), errno);
        return false;
    }
    for (std::string& line : *lines)
        if (!strip_trail(line).empty() && line[0] != '#' && line[0] != ',') take_line(server, line);
    return true;
}

// The installation may lie in a folder with blanks in its name.
static std::string as_shell_word(const std::string& path) {
    if (path.find_first_of(" \t\n\"'\\$`&;|<>()*?[]#~") == path.npos) return path;
    std::string word = "'";
    for (const char c : path) word += c == '\'' ? "'\\''" : std::string(1, c);
    return word + "'";
}

// The shell puts the service in its own place, so the process id is the service's.
static bool initiate(api_port& service) {
    const std::string command =
        text_format("exec %s -w %d %s </dev/null >/dev/null 2>&1",
                    as_shell_word(talvendir + "bin/zorapi").c_str(), service.port, service.program.c_str());
    if (api_daemon.verbose) say_plainly("Initiating '" + command + "'");
    service.started = std::time(nullptr);
    service.service = start_service(service.user, [&] {
        if (hand_over(service.listening)) execute({"/bin/sh", "-c", command});
        say("Can't exec '%s' (errno=%d)", "/bin/sh", errno);
    });
    return service.service > 0;
}

// One whose port is taken waits for that, as behind a restart for a call that still runs.
static bool initiate_at_port(api_port& service) {
    service.listening = listen_for_service(static_cast<std::uint16_t>(service.port));
    return !service.listening.server || initiate(service);
}

bool initiate_apis(ports_server& server) {
    for (api_port& service : server.api_services) {
        if (!initiate_at_port(service)) return false;
        if (!service.listening.server)
            say("%s", connection_error(errno, static_cast<std::uint16_t>(service.port), nullptr).c_str());
    }
    return true;
}

// One that can't start writes the reason into the log each time, so it is tried less and less often.
static void start_again(api_port& service) {
    const std::time_t now = std::time(nullptr);
    if (service.ended < service.started) service.ended = now;
    if (now < service.started + service.pause) return;
    const bool has_served = service.ended - service.started >= shortest_pause;
    service.pause = has_served ? shortest_pause : std::min(2 * service.pause, longest_pause);
    initiate(service);
}

void look_after_apis(ports_server& server) {
    const std::vector<pid_t>& running = running_services();
    for (api_port& service : server.api_services) {
        if (service.service == 0)
            initiate_at_port(service);
        else if (!service.listening.server || std::ranges::find(running, service.service) != running.end())
            continue;
        else if (was_ended(service.service))
            service.listening = {};
        else
            start_again(service);
    }
}
