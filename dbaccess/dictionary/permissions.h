// Which tables a user may read through SQL and enquiries. The rules stand in sysinfo/DBPERM0, each for one
// user or all and for one database or all; lib/databases names the databases. A process reads them once.
#pragma once

#include <string>
#include <string_view>

// 0 allowed, -1 refused. An empty user is the session's, an empty database the current one; the table has its
// name of the dictionary. Without a permission file all is allowed, with one that can't be read nothing.
int db_perm_check(std::string_view user, std::string_view database, std::string_view table);

int db_perm_open();    // 0 or -1; the first check calls it
void db_perm_close();  // the next check reads the rules anew

// The name under which the working directory is registered; empty when it isn't.
std::string current_database();
