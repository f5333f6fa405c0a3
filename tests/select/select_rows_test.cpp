// Random SELECT loops in 4GL programs must deliver the rows that SQLite does. Each seed makes a database and
// a program; SELECT_STORM says how many seeds each test takes, SELECT_SEED the first. A failed one leaves its
// folder.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "tests/select/reference_rows.h"
#include "tests/support/storm_setting.h"

constexpr int statements_per_program = 150, side_by_side = 4;

// The output has a line "select" for each statement, then a line "|value|value|" for each of its rows.
static std::string program_for(const sample_tables& tables, const std::vector<random_select>& statements) {
    std::string text = object_definitions(tables) + work_field_definitions() + fill_procedure(tables) +
                       "PROCEDURE main\n  DO fill-tables\n";
    for (const random_select& statement : statements) {
        text += "  MESSAGE 'select' " + statement.preparation + "\n  " + statement.text +
                "\n  DETAIL MESSAGE '|'";
        for (const auto& [field, is_text] : statement.columns)
            text += (is_text ? ' ' + field : " str(" + field + ")") + " '|'";
        text += " END-SELECT\n";
    }
    return text + "END-PROCEDURE\n";
}

static std::vector<std::vector<result_row>> read_results(const std::string& path, std::string& other_lines) {
    std::vector<std::vector<result_row>> results;
    std::ifstream output(path);
    for (std::string line; std::getline(output, line);) {
        if (line.starts_with("select")) {
            results.emplace_back();
        } else if (line.starts_with('|') && !results.empty()) {
            result_row& row = results.back().emplace_back();
            std::istringstream values(line.substr(1));
            for (std::string value; std::getline(values, value, '|');) row.push_back(value);
        } else if (line.find("INFO ") == line.npos && line.find("WARNING ") == line.npos &&
                   other_lines.size() < 2000) {
            other_lines += line + '\n';
        }
    }
    return results;
}

static void try_seed(int seed) {
    dice random(seed);
    const sample_tables tables = make_sample_tables(random);
    std::vector<random_select> statements;
    while (statements.size() < statements_per_program)
        statements.push_back(make_random_select(random, tables, select_dialect::program));

    std::string folder = testing::TempDir() + "selects.XXXXXX";
    ASSERT_NE(mkdtemp(folder.data()), nullptr);
    SCOPED_TRACE("seed " + std::to_string(seed) + " in " + folder);
    std::ofstream(folder + "/rows.spl") << program_for(tables, statements);
    // The limit is on processor time and on the output: a SELECT that never ends must not fill the disk.
    const std::string command =
        "cd '" + folder + "' && ulimit -t 120 && ulimit -f 200000 && " +
        R"({ "$TALVEN/bin/zorcmp" -ln rows && "$TALVEN/bin/zorspl" -b 0 rows; } < /dev/null > output 2>&1)";
    const int status = std::system(command.c_str());
    std::string other_lines;
    const auto results = read_results(folder + "/output", other_lines);
    EXPECT_EQ(status, 0) << other_lines << (results.empty() ? "" : statements[results.size() - 1].text);
    EXPECT_EQ(results.size(), statements.size());

    const reference_database reference(tables);
    for (std::size_t i = 0; i < results.size(); i++)
        EXPECT_EQ(reference.difference(statements[i], results[i]), "")
            << statements[i].preparation << statements[i].text << '\n'
            << statements[i].reference;
    if (!testing::Test::HasFailure()) std::filesystem::remove_all(folder);
}

namespace {

struct random_selects : testing::TestWithParam<int> {};

}  // namespace

TEST_P(random_selects, deliver_the_rows_that_sqlite_does) {
    for (int round = 0; round < setting("SELECT_STORM", 3) && !HasFailure(); round++)
        try_seed(setting("SELECT_SEED", 1) + round * side_by_side + GetParam());
}
INSTANTIATE_TEST_SUITE_P(programs, random_selects, testing::Range(0, side_by_side));
