// zorapimgr stands for one dataset's services before the broker: it tells what can be called, and starts a
// service process whenever the broker asks for one. The calls themselves go to those processes.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"
#include "runtime/qob/protocol/config.h"

struct api_param {
    std::string name;
    column_type type;
    field_desc desc;
    int occurs;
    bool is_returned;
};

struct api_procedure {
    std::string name;
    std::vector<api_param> parameters;
};

struct api_service : api_service_rec {
    std::vector<api_procedure> procedures = {};
    pid_t last_child = 0;
};

struct api_manager {
    std::string dataset_name;
    std::string qob_host = default_qob_host;
    int qob_port = 7000;
    std::string qob_user;  // that may hold its port, beside those of the system
    int max_connections = 20, api_timeout = default_api_timeout;  // only reported
    std::string data_set_dir;                                     // the last part of its name
    std::vector<api_service> api_servers;
    std::string qobserver_version = "1.0";  // as last announced, on whichever connection
};

// service_registry.cpp
bool load_services(api_manager& manager, const std::vector<api_service_rec>& records);
void launch_service(const api_manager& manager, api_service& service);
void stop_services();

// procedure_scan.cpp: fills in the procedures.
bool load_service_table(api_service& service);

// broker_requests.cpp: serves a connection until it ends, and closes it. False when the broker has told the
// manager to end.
bool api_server_requests(api_manager& manager, int socket);
