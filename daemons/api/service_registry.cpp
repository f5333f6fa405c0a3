// The manager's services: their records, and the start and end of their processes.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "daemons/api/api_daemon.h"
#include "daemons/api/manager.h"
#include "lib/descriptor.h"
#include "lib/site/paths.h"
#include "lib/text.h"

bool load_services(api_manager& manager, const std::vector<api_service_rec>& records) {
    const std::string path = api_config_path();
    const char* const dataset = manager.dataset_name.c_str();
    if (records.empty())
        say("No API services were found in the '%s' configuration file for the '%s' dataset", path.c_str(),
            dataset);
    bool all_loaded = !records.empty();
    for (const api_service_rec& record : records) {
        if (record.program.empty())
            say("Missing API service application found in the '%s' configuration file for the '%s' dataset",
                path.c_str(), dataset);
        else if (!load_service_table(manager.api_servers.emplace_back(api_service{record})))
            say("Error loading operations table for API service '%s' for the '%s' dataset",
                record.program.c_str(), dataset);
        else
            continue;
        all_loaded = false;
    }
    return all_loaded;
}

// The service's parameters are one word: an option of the runtime, or else a parameter of the program.
static std::vector<std::string> command_of(const api_manager& manager, const api_service& service) {
    const bool is_option = service.parameters.starts_with('-');
    std::vector<std::string> words{talvenbin + "zorapi"};
    if (is_option) words.push_back(service.parameters);
    if (!manager.dataset_name.empty()) words.insert(words.end(), {"-a", manager.dataset_name});
    words.push_back(swap_environ(service.program));
    if (!is_option && !service.parameters.empty()) words.push_back(service.parameters);
    return words;
}

static void run_service(const std::vector<std::string>& command) {
    if (!api_daemon.verbose) {
        dup2(file_descriptor("/dev/null", O_RDONLY).get(), STDIN_FILENO);
        dup2(file_descriptor("/dev/null", O_WRONLY).get(), STDOUT_FILENO);
    }
    execute(command);
    say("Can't execute '%s' (errno=%d)", command[0].c_str(), errno);
}

void launch_service(const api_manager& manager, api_service& service) {
    const char* const program = service.program.c_str();
    const auto note = [](const std::string& line) {
        if (api_daemon.verbose) say_plainly(line);
    };
    note("Initiating '" + service.program + "'");
    const pid_t child = start_service(service.login, [&] { run_service(command_of(manager, service)); });
    if (child < 0) return;
    if (api_daemon.debug_mode)
        note(service.last_child == 0 ? text_format("New %s service attached to start of list", program)
                                     : text_format("New %s service attached to end of list. Last PID (%d)",
                                                   program, service.last_child));
    service.last_child = child;
    note(text_format("New %s service PID = (%d)", program, child));
}

void stop_services() {
    for (const pid_t child : running_services()) {
        trace("Killing process %d", child);
        if (kill(-child, SIGTERM) != 0) trace("Got errno (%d) killing process", errno);
    }
}
