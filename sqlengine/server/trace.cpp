/*
 * Formats messages and appends them to two files held in static descriptors. The trace stays
 * silent until open_trace succeeds, and processes forked later inherit it, whereas the debug log
 * is made by the first debmsg.
 */
#include "sqlengine/server/trace.h"

#include <unistd.h>

#include <cerrno>
#include <cstdarg>

#include "lib/descriptor.h"
#include "lib/file_rights.h"
#include "lib/text.h"

static file_descriptor odbc_trace_file, debug_log;

static void append(const file_descriptor& file, std::string_view text) {
    // Callers trace between a failed call and their use of errno, and a signal handler may
    // interrupt such code, so writing must leave it unchanged.
    const int error = errno;
    if (file) write_all(file.get(), text);
    errno = error;
}

bool open_trace() {
    odbc_trace_file = create_for_user_alone("/tmp/zordbc.log");
    return is_tracing();
}

bool is_tracing() {
    return static_cast<bool>(odbc_trace_file);
}

void write_trace_text(std::string_view text) {
    append(odbc_trace_file, text);
}

void write_trace(const char* format, ...) {
    if (!odbc_trace_file) return;
    std::va_list arguments;
    va_start(arguments, format);
    append(odbc_trace_file, text_vformat(format, arguments));
    va_end(arguments);
}

void close_trace() {
    odbc_trace_file.close();
}

void debmsg(const char* format, ...) {
    if (!debug_log) debug_log = create_for_user_alone(text_format("/tmp/odbc%d.log", getpid()));
    std::va_list arguments;
    va_start(arguments, format);
    append(debug_log, text_vformat(format, arguments));
    va_end(arguments);
}

void debfinish() {
    debug_log.close();
}
