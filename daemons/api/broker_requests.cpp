// The requests that the manager answers, each with one line.
#include <cerrno>
#include <utility>

#include "daemons/api/api_daemon.h"
#include "daemons/api/manager.h"
#include "dbaccess/remote/sockets.h"
#include "lib/text.h"
#include "runtime/qob/protocol/command.h"
#include "runtime/qob/protocol/line_connection.h"

constexpr char no_program[] = "No 'program' key specified";

static void refuse(ZorAPICommand& command, const char* message) {
    command.status = -1;
    command.message = message;
}

static void add(ZorAPICommand& command, std::string_view key, std::string_view value) {
    ZorAPIProperties_AddElementByKeyValue(command.response, key, value);
}

static void add(ZorAPICommand& command, std::string_view key, std::size_t index, std::string_view value) {
    add(command, ZorAPIProperty_SetIndexOfKey(key, index), value);
}

static api_service* find_service(api_manager& manager, std::string_view program) {
    for (api_service& service : manager.api_servers)
        if (same_word(service.program, program)) return &service;
    return nullptr;
}

// --- the dataset

static void do_api_who(api_manager& manager, ZorAPICommand& command) {
    std::string host;
    get_node_name(host);
    add(command, "type", "attach");
    add(command, "version", qob_own_version);
    add(command, "host", host);
    add(command, "name", manager.dataset_name);
    add(command, "max-con", std::to_string(manager.max_connections));
    add(command, "api-timeout", std::to_string(manager.api_timeout));
    add(command, "data-dir", manager.data_set_dir);
    for (std::size_t index = 0; const api_service& service : manager.api_servers) {
        add(command, "program", index, service.program);
        add(command, "min", index, service.min);
        add(command, "max", index++, service.max);
    }
}

static void do_api_compatibility(api_manager& manager, ZorAPICommand& command) {
    for (const auto& [key, value] : command.request) {
        if (same_word(ZorAPIProperty_NormalizeKey(key), "version"))
            manager.qobserver_version = value;
        else
            refuse(command, "No 'check-compatible' version specified");
    }
    if (manager.qobserver_version != qob_own_version) refuse(command, "Unsupported QOB server version");
}

static void do_api_launch(api_manager& manager, ZorAPICommand& command) {
    for (const auto& [key, value] : command.request) {
        if (!same_word(ZorAPIProperty_NormalizeKey(key), "program"))
            refuse(command, no_program);
        else if (api_service* const service = find_service(manager, value))
            launch_service(manager, *service);
    }
}

// --- procedures and their parameters

static void do_api_list(api_manager& manager, ZorAPICommand& command) {
    const std::string program = ZorAPIProperties_GetPropertyValue(command.request, "program");
    if (program.empty()) return refuse(command, no_program);
    const api_service* const service = find_service(manager, program);
    if (!service) return;
    for (const api_procedure& procedure : service->procedures)
        add(command, "api", command.response.size(), procedure.name);
}

static const char* type_name(column_type type) {
    switch (type) {
        case column_type::alpha: return "alpha";
        case column_type::string: return "string";
        case column_type::numeric: return "numeric";
        case column_type::zoned: return "zoned";
        case column_type::packed: return "packed";
        case column_type::floating: return "float";
        case column_type::boolean: return "boolean";
        case column_type::date: return "date";
        case column_type::time: return "time";
        case column_type::date_time: return "datetime";
        case column_type::blob: return "blob";
        case column_type::none:
        case column_type::money:
        case column_type::local_date_time: break;
    }
    return "unknown";
}

static std::string param_picture(const api_param& parameter) {
    const field_desc desc = parameter.desc;
    if (parameter.type == column_type::string || (parameter.type == column_type::alpha && !is_numeric(desc)))
        return std::to_string(desc);
    if (!is_amount(parameter.type) || !is_numeric(desc)) return {};
    return text_format("%s%d.%d", desc & fd_signed ? "-" : "", integer_digits(desc), decimals(desc));
}

static void list_api_params(const api_procedure& procedure, ZorAPICommand& command) {
    for (std::size_t index = 0; const api_param& parameter : procedure.parameters) {
        if (parameter.name.empty()) continue;
        add(command, "param", index, parameter.name);
        add(command, "type", index, type_name(parameter.type));
        add(command, "pic", index, param_picture(parameter));
        if (parameter.occurs > 1) add(command, "occurs", index, std::to_string(parameter.occurs));
        add(command, "dir", index++, parameter.is_returned ? "OUT" : "IN");
    }
}

static void do_api_params(api_manager& manager, ZorAPICommand& command) {
    const std::string program = ZorAPIProperties_GetPropertyValue(command.request, "program");
    const std::string name = ZorAPIProperties_GetPropertyValue(command.request, "api");
    if (program.empty()) return refuse(command, no_program);
    if (name.empty()) return refuse(command, "No 'api' key specified");
    const api_service* const service = find_service(manager, program);
    if (!service) return;
    for (const api_procedure& procedure : service->procedures)
        if (same_word(procedure.name, name)) return list_api_params(procedure, command);
}

// --- the connection

constexpr std::pair<std::string_view, void (*)(api_manager&, ZorAPICommand&)> requests[] = {
    {"who", do_api_who},
    {"check-compatible", do_api_compatibility},
    {"check_compatible", do_api_compatibility},
    {"launch-service", do_api_launch},
    {"launch_service", do_api_launch},
    {"api-list", do_api_list},
    {"api_list", do_api_list},
    {"api-params", do_api_params},
    {"api_params", do_api_params},
    {"ping", [](api_manager&, ZorAPICommand&) {}},
};

static void dispatch(api_manager& manager, ZorAPICommand& command) {
    for (const auto& [word, answer] : requests)
        if (same_word(command.name, word)) return answer(manager, command);
    refuse(command, "Unknown command");
}

bool api_server_requests(api_manager& manager, int socket) {
    constexpr std::size_t longest_request = 8191;
    line_connection broker(socket, longest_request, [] {
        running_services();
        return terminate_requested != 0;
    });
    for (std::string line; broker.read(line) && !terminate_requested;) {
        ZorAPICommand command;
        if (broker.was_too_long())
            refuse(command, "Request command too long");
        else if (!ZorAPICommand_SetRequestLine(command, line))
            refuse(command, "Unable to parse the request");
        else if (command.is_call)
            refuse(command, "Request is not a system command");
        else if (same_word(command.name, "terminate"))
            return false;
        else
            dispatch(manager, command);
        if (broker.write(ZorAPICommand_GetResponseLine(command))) continue;
        trace("Error writing to the socket (errno=%d)", errno);
        break;
    }
    return true;
}
