#include "runtime/program/database_error.h"

#include "dbaccess/dbaccess.h"
#include "dbaccess/log/trans_log.h"
#include "lib/text.h"

std::string database_error_text(int error) {
    const std::string text = err_desc(error);
    if (error == ISERR_FORMAT) return text + " (bcheck)";  // which tells whether it is damaged
    if (error != tr_cannot_open && error != tr_cannot_write) return text;
    return text + text_format(" (errno=%d)", trans_errno);
}

bool is_failed_log_write(int error) {
    return error == tr_cannot_write;
}
