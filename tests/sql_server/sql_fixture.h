// An installation with a small firm and a running SQL server. It has a network and a list of the machine's
// users of its own, which takes the super-user. The user ann may log in; the files are root's, and she may
// read them.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <memory>

#include "lib/site/session_table.h"
#include "tests/support/odbc_client.h"

inline constexpr int test_port = 27040;
inline constexpr char ann_password[] = "Open sesame; 42";
extern const std::string firm_definitions;

using text_row = std::vector<std::string>;

struct sql_session : odbc_client {
    sql_session() : odbc_client(test_port) {}

    int statement = 0;
    // Of a request with a result; `failure` is "STATUS/VALUE TEXT" of whatever went wrong.
    std::vector<text_row> rows_of(int operation, std::string_view data);
    std::string failure;
    // The rows in one text, "1|Abel; 2|Baker", and the failure.
    std::string ask(int operation, std::string_view data);
    std::string sql(std::string_view text) { return ask(odbc_execute, text); }
    std::string column_names();
};

struct sql_server : testing::Test {
    std::string folder, data;

    void SetUp() override;
    void TearDown() override;

    int shell(const std::string& line) const;  // in the data directory, with the installation's programs
    std::string output_of(const std::string& line) const;  // with its errors, and "=STATUS" behind
    void write_file(const std::string& path, const std::string& text) const;
    std::string read_file(const std::string& path) const;
    // Runs a program, and enters its objects into a dictionary unless that is empty.
    void run_4gl(const std::string& source, const std::string& dictionary = "") const;

    std::unique_ptr<sql_session> log_in(const std::string& more_settings = "") const;
    static std::vector<utab_entry> sessions();  // of the server
    static void wait_until(const std::function<bool()>& has_happened);
};
