// The file of the rules that say who may use which table of a database.
#pragma once

#include <sstream>
#include <string>
#include <vector>

// A 4GL program that makes the file anew. Each rule is "USER DATABASE LETTER TABLE".
inline std::string program_for_rules(const std::vector<std::string>& rules) {
    std::string text = R"(
        FIELD db-user-name PIC X(14)  FIELD db-database-name PIC X(14)  FIELD db-rec-type PIC X
        FIELD db-object-name PIC X(30)  FIELD db-access-codes PIC X OCCURS 10
        OBJECT db-permissions TYPE ISAM FILE "$TALVEN/sysinfo/DBPERM0"
          RECORD db-user-name db-database-name db-rec-type db-object-name db-access-codes END-RECORD
          KEY db-user-name db-database-name db-rec-type db-object-name UNIQUE
          KEY db-database-name db-user-name db-rec-type db-object-name UNIQUE
        PROCEDURE main OPEN db-permissions TRUNCATE PERMANENT
    )";
    for (const std::string& rule : rules) {
        std::istringstream words(rule);
        std::string word;
        for (const char* field : {"user-name", "database-name", "rec-type", "object-name"})
            if (words >> word) text += std::string("SET db-") + field + " = '" + word + "' ";
        text += "INSERT db-permissions\n";
    }
    return text + "END-PROCEDURE\n";
}
