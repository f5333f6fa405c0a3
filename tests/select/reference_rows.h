// The sample tables in SQLite, as the judge of what a SELECT has delivered.
#pragma once

#include <memory>

#include "tests/select/random_selects.h"

struct sqlite3;

using result_row = std::vector<std::string>;  // numbers in any plain form, texts with or without padding

class reference_database {
  public:
    explicit reference_database(const sample_tables& tables);

    // Empty when these are the statement's rows, in an order that its ORDER BY allows; else what is wrong.
    std::string difference(const random_select& statement, const std::vector<result_row>& delivered) const;

  private:
    std::vector<result_row> query(const std::string& text) const;  // throws when SQLite refuses it

    std::unique_ptr<sqlite3, int (*)(sqlite3*)> database;
};
