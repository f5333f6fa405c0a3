#include "runtime/program/database_error.h"

#include "dbaccess/dbaccess.h"
#include "dbaccess/log/trans_log.h"
#include "lib/text.h"

std::string database_error_text(int error) {
    constexpr int log_not_opened = 120, log_not_written = 121;
    const std::string text = err_desc(error);
    if (error != log_not_opened && error != log_not_written) return text;
    return text + text_format(" (errno=%d)", trans_errno);
}
