#pragma once

#include <string>

// The text of a database error, for reports: with the system's reason when the transaction log failed.
std::string database_error_text(int error);
bool is_failed_log_write(int error);
