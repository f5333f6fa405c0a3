// zorapi, the runtime of 4GL programs that are services.
#include <cstdint>

#include "curses/curses.h"
#include "lib/program_hooks.h"
#include "lib/standard_files.h"
#include "lib/text.h"
#include "runtime/program/program_end.h"
#include "runtime/qob/service.h"
#include "runtime/run_start.h"

// Turns output off while the start is still going on; set_up_process does so only later.
static void take_data_set(const std::string& name) {
    qob.data_set_name = name;
    _no_output = 1;
}

static void take_port(const std::string& number) {
    qob.own_port = leading_number(number);
    // 0 would mean a broker, and serve_port narrows the number to 16 bits, where 65536 would
    // become 0.
    if (qob.own_port < 1 || qob.own_port > UINT16_MAX) show_usage();
}

int main(int argc, char** argv) {
    fill_standard_files();
    _batched = 1;
    zor_api_server = true;
    start_run(argc, argv,
              {{'a', option_value::optional, take_data_set}, {'w', option_value::required, take_port}},
              "       [-a dataset] - Run as QOB server daemon\n");
    // Doesn't return: the run ends in tidy_up.
    qob_server_daemon();
}
