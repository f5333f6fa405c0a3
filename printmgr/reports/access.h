// Who may handle a report: its owner, everybody of the owner's security level or above, and those whom its
// access list names. A text report has that list in its head, an XML report in a file beside it.
#pragma once

#include <string>
#include <string_view>

#include "printmgr/reports/report_file.h"

inline constexpr std::size_t longest_access_list = 80;

int level_of_user(const std::string& name);  // 0 for one who isn't registered
bool check_security(const report_facts& report);
bool check_user_security(std::string_view user, std::string_view list);

std::string user_access_of(const report_facts& report);                  // names between commas and blanks
bool change_access(const std::string& report, const std::string& list);  // false after a message
