// Learns a service's API procedures and their parameters from its compiled table, without running it.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "daemons/api/api_daemon.h"
#include "daemons/api/manager.h"
#include "lib/descriptor.h"
#include "lib/rightful_names.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "runtime/qob/protocol/api_routines.h"

static void scan_param_list(const table_view& table, std::uint32_t list, api_procedure& procedure,
                            bool returned) {
    for (const auto entry : table_list(table, list, param_rec::next)) {
        const std::uint32_t field = table.get(entry, param_rec::field);
        procedure.parameters.push_back({.name = std::string(table.text(table.get(field, field_rec::f_name))),
                                        .type = table.get(field, field_rec::f_type),
                                        .desc = table.get(field, field_rec::f_desc),
                                        .occurs = table.get(field, field_rec::f_occurs),
                                        .is_returned = returned});
    }
}

static bool scan_api_procedures(const table_view& table, api_service& service) {
    for (const std::uint32_t routine : api_routines(table)) {
        api_procedure& procedure = service.procedures.emplace_back();
        procedure.name = table.text(table.get(routine, screen_rec::s_name));
        trace("Found API procedure '%s' in the '%s' program", procedure.name.c_str(),
              service.program.c_str());
        scan_param_list(table, table.get(routine, screen_rec::s_params), procedure, false);
        scan_param_list(table, table.get(routine, screen_rec::s_returns), procedure, true);
    }
    if (service.procedures.empty())
        say("Error - No API procedures found in the '%s' API program", service.program.c_str());
    return !service.procedures.empty();
}

// The data area, which may be large, is not read.
static bool read_table_header(int file, api_service& service) {
    std::array<std::uint8_t, op_header::size> header{};
    errno = 0;
    if (read(file, header.data(), header.size()) != op_header::size) {
        say("Error reading the file header (errno=%d)", errno);
        return false;
    }
    const unsigned long magic = get(header.data(), op_header::h_magic), needed = get_be32(table_magic);
    const std::uint32_t length = get(header.data(), op_header::h_length);
    if (magic != needed || length <= op_header::size) {
        say("Not the correct operation table format");
        say("Magic number was 0x%lx (needed 0x%lx)", magic, needed);
        return false;
    }
    std::vector<std::uint8_t> code;
    const auto take = [&](std::string_view block) {
        code.insert(code.end(), block.begin(), block.end());
        return true;
    };
    try {
        if (read_blocks(file, 0, length, take)) return scan_api_procedures({code.data(), length}, service);
    } catch (const bad_table_link&) {  // as bad as a table that is cut short
    }
    say("Error in the header of the operations table'");
    return false;
}

bool load_service_table(api_service& service) {
    const auto ends_word = [](unsigned char c) { return c <= ' '; };
    std::string name(service.program.begin(), std::ranges::find_if(service.program, ends_word));
    name = swap_environ(name);
    change_ext(name, ".op6");
    const std::string path = findfile(name, environment_text("ZORPATH"));
    if (path.empty()) {
        say("Cannot locate the operations table for '%s'", name.c_str());
        return false;
    }
    const file_descriptor file(open_rightly_named(path, O_RDONLY));
    if (!file) say("Can't open the '%s' file (errno=%d)", path.c_str(), errno);
    return file && read_table_header(file.get(), service);
}
