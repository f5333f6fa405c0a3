// An SQL statement from its text to its rows. It is compiled like a SELECT of a 4GL program, into a small
// table of its own, and run by the same engine. Errors leave through the return point.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "sqlengine/result_column.h"

struct main_program;
struct sel_state;

struct compiled_query {
    std::vector<std::uint8_t> code, data;  // the table's areas
    std::uint32_t select = 0;              // select_rec
};
// What isn't a SELECT fails without a text.
compiled_query parse_stat(const std::string& text);

// A running statement, with open files, places in them and sort files that no other one shares.
class sql_query {
  public:
    explicit sql_query(compiled_query table);
    ~sql_query();
    sql_query(const sql_query&) = delete;
    sql_query& operator=(const sql_query&) = delete;

    void start();
    std::vector<result_column> columns() const;  // one for each element of an array
    // The next row, good until the next call. Empty with `iserrno` at the end and after a failed read.
    std::string_view fetch();

  private:
    compiled_query compiled;
    std::unique_ptr<main_program> program;
    sel_state* selection = nullptr;
};
std::unique_ptr<sql_query> start_query(compiled_query compiled);

void install_query_hooks();  // once, before the first query
