/*
 * Turns the libraries' error reports into a note for the client. The first text is kept in
 * `odbc_err_msg`; failures then leave by `tidy_up` for the return point that `attempt` has armed,
 * while plain messages let the work go on.
 */
#include "sqlengine/return_point.h"

#include <cerrno>

#include "dbaccess/object_info.h"
#include "lib/program_hooks.h"
#include "lib/text.h"
#include "sqlengine/odbc_format.h"

std::string odbc_err_msg;
bool can_jump = false;

void note_error(std::string_view text) {
    if (odbc_err_msg.empty()) odbc_err_msg = strip_trail(text.substr(0, odbc_longest_error));
}

static void fail_with(const std::string& text) {
    note_error(text);
    tidy_up(-1);
}

static void fail_in_file(std::string_view operation, const object_info* object, int error, bool) {
    // With -1 the number is taken from `iserrno`, or else from `errno`; if both are 0, -1 is
    // reported.
    if (error == -1 && (iserrno != 0 || errno != 0)) error = iserrno != 0 ? iserrno : errno;
    fail_with(text_format("%s %s - I/O error %d", std::string(operation).c_str(),
                          object ? object->layout.name.c_str() : "", error));
}

void install_error_notes() {
    hooks.message = [](const std::string& text) { note_error(text); };
    hooks.miscerror = hooks.execerror = fail_with;
    hooks.ioerror = fail_in_file;
}
