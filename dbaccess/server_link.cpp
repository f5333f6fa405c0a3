// Until file servers can be reached, all data is local and a name with a host in it can't be opened.
#include "dbaccess/server_link.h"

#include "lib/program_hooks.h"

std::int16_t use_network = -1;
std::int16_t server_is_rdbms = 0;
std::string host_name;

static int no_server() {
    iserrno = 10010;
    return -1;
}

int conn_server(std::string_view /*server*/) {
    use_network = 0;
    return no_server();
}

std::optional<std::string> net_file_name(std::string_view name, int& /*slot*/) {
    const std::size_t colon = name.find(':');
    if (colon == name.npos || colon < 2) return std::nullopt;  // one letter: a drive
    ioerror("SERVER " + std::string(name.substr(0, colon)) + " CONNECTION (connect)", nullptr, 10010);
}

int io_net(char /*letter*/, const io_call& call) {
    return call.op == io_op::close_all || call.op == io_op::disconnect ? 0 : no_server();
}

int io_net_begin() {
    return 0;
}

int io_net_commit() {
    return 0;
}

int io_net_rollback() {
    return 0;
}
