// Random SELECTs over sample tables, each with the statement that makes SQLite give the same rows. Where our
// SELECT differs from SQL on purpose, that statement says so in SQL: an unmatched outer object shows blanks
// and zeros, and aggregates over no rows give no row.
#pragma once

#include "tests/select/sample_tables.h"

enum class select_dialect {
    program,  // the 4GL: host fields, ON INDEX, objects joined by the field that they share
    sql,      // the ODBC server's, where every table keeps its fields apart
};

struct random_select {
    struct column {
        std::string field;  // that receives it in a program
        bool is_text;
    };

    std::string text;
    std::vector<column> columns = {};
    std::string preparation = {};  // 4GL statements that give the host fields their values
    std::string reference = {};    // for SQLite: the same columns, then those that the rows are ordered by
};

random_select make_random_select(dice& random, const sample_tables& tables, select_dialect dialect);

// 4GL definitions of the host fields and of those that receive computed columns.
std::string work_field_definitions();
