// What ends other programs only ends a request here: the reporters of errors leave their text and come back
// to the request's return point.
#pragma once

#include <exception>
#include <string>
#include <string_view>

#include "lib/scoped_value.h"

extern std::string odbc_err_msg;  // the first error since it was cleared, short enough to be sent
void note_error(std::string_view text);

extern bool can_jump;  // a return point is armed: `tidy_up` throws instead of ending the process
struct request_failed {};

// False when an error has cut the work short.
template <class Work>
bool attempt(Work work) {
    const scoped_value armed(can_jump, true);
    odbc_err_msg.clear();
    try {
        work();
        return true;
    } catch (const request_failed&) {
    } catch (const std::bad_alloc&) {
        note_error("memory allocation error");
    } catch (const std::exception&) {
        note_error("Internal error");
    }
    return false;
}

// Makes all reports of the libraries notes. `hooks.tidy_up` is the program's.
void install_error_notes();
