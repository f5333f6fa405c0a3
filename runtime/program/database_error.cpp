/*
 * Turns a database error code into report text: a failure to open or write the transaction log
 * also gets its errno and, for EBUSY, the name of the process that holds it.
 */
#include "runtime/program/database_error.h"

#include <cerrno>

#include "dbaccess/dbaccess.h"
#include "dbaccess/log/log_writer.h"
#include "lib/site/processes.h"
#include "lib/text.h"

std::string database_error_text(int error) {
    const std::string text = err_desc(error);
    if (error == ISERR_FORMAT) return text + " (bcheck)";  // which tells whether it is damaged
    if (error != tr_cannot_open && error != tr_cannot_write) return text;
    return text + text_format(" (errno=%d)", trans_errno) +
           (trans_errno == EBUSY ? name_of_process(trans_holder) : "");
}

bool is_failed_log_write(int error) {
    return error == tr_cannot_write;
}
