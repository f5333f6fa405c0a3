// The trace file: a line for every statement that runs, in HOME under the program's name with ".log".
#include <ctime>

#include "lib/file_rights.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "runtime/debugger/session.h"

static void write_mark(const char* state) {
    const std::time_t now = std::time(nullptr);
    char text[32];
    prg->debug->trace << "*** TRACE " << state << ' ' << strip_trail(std::string_view(ctime_r(&now, text)))
                      << " ***" << std::endl;
}

void debug_trace_off() {
    if (!prg->debug->trace.is_open()) return;
    write_mark("OFF");
    prg->debug->trace.close();
}

void toggle_trace(bool append) {
    std::ofstream& trace = prg->debug->trace;
    if (trace.is_open()) {
        debug_trace_off();
        return debug_message("Trace Off");
    }
    const std::string home = environment_text("HOME");
    if (home.empty()) return debug_message("HOME environment variable not set");
    std::string name = home + '/' + prg->path.substr(prg->path.rfind('/') + 1);
    const narrower_mask private_statements(0600);  // with the texts of a program that others may not read
    trace.open(change_ext(name, ".log"), append ? std::ios::app : std::ios::trunc);
    if (!trace.is_open()) return debug_message("Cannot open the trace file '" + name + "'");
    write_mark("ON");
    debug_message("Trace On");
}
