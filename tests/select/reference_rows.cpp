/*
 * Keeps a copy of the sample tables in an in-memory SQLite database and compares delivered rows
 * with those that a statement's reference gives there. The constructor creates and fills the
 * tables through query, which difference later uses for the reference. Both sets of rows are
 * brought to one plain text per row, and rows with equal sort keys are put in a common order
 * before the comparison.
 */
#include "tests/select/reference_rows.h"

#include <sqlite3.h>

#include <cmath>
#include <stdexcept>

#include "lib/text.h"

static sqlite3* open_in_memory() {
    sqlite3* database = nullptr;
    sqlite3_open(":memory:", &database);
    return database;
}

reference_database::reference_database(const sample_tables& tables)
    : database(open_in_memory(), sqlite3_close) {
    for (const sample_table& table : tables) {
        std::vector<std::string> columns;
        for (const sample_column& column : table.columns)
            columns.push_back(column.name + (column.is_text() ? " TEXT" : " REAL"));
        query("CREATE TABLE " + table.name + " (" + joined(columns, ", ") + ")");
        // Copied, because the literal for an empty text changes: SQLite would tell ' ' from ''.
        for (std::vector<std::string> row : table.rows) {
            std::ranges::replace(row, std::string("' '"), std::string("''"));
            query("INSERT INTO " + table.name + " VALUES (" + joined(row, ", ") + ")");
        }
    }
}

std::vector<result_row> reference_database::query(const std::string& text) const {
    std::vector<result_row> rows;
    // SQLite calls this once per row, with a null pointer for NULL; returning 0 lets it go on.
    const auto take = [](void* all, int count, char** values, char**) {
        result_row& row = static_cast<std::vector<result_row>*>(all)->emplace_back();
        for (int i = 0; i < count; i++) row.emplace_back(values[i] ? values[i] : "NULL");
        return 0;
    };
    if (sqlite3_exec(database.get(), text.c_str(), take, &rows, nullptr) != SQLITE_OK)
        throw std::runtime_error(std::string(sqlite3_errmsg(database.get())) + " in " + text);
    return rows;
}

// Numbers count to three decimals. They are not rounded at the half, where averages often lie.
static std::string plain_form(const random_select& statement, const result_row& row) {
    std::string text;
    // Stops before the sort columns at the end of a reference row.
    for (std::size_t i = 0; i < statement.columns.size() && i < row.size(); i++) {
        if (statement.columns[i].is_text)
            text += strip_trail(std::string_view(row[i]));
        else
            text += text_format("%.3f", std::floor(std::atof(row[i].c_str()) * 1000 + 0.4137) / 1000);
        text += '|';
    }
    return text;
}

std::string reference_database::difference(const random_select& statement,
                                           const std::vector<result_row>& delivered) const {
    const std::vector<result_row> rows = query(statement.reference);
    std::vector<std::string> wanted, got;
    for (const result_row& row : rows) wanted.push_back(plain_form(statement, row));
    for (const result_row& row : delivered) got.push_back(plain_form(statement, row));
    // Without ORDER BY the key is empty, so all rows form one run and their order doesn't count.
    const auto order_key = [&](std::size_t row) {
        return result_row(rows[row].begin() + statement.columns.size(), rows[row].end());
    };
    // Rows that ORDER BY doesn't tell apart may come in any order.
    for (std::size_t first = 0, end = 0; first < rows.size(); first = end) {
        while (end < rows.size() && order_key(end) == order_key(first)) end++;
        // `got` may be shorter than the reference: with a run from 2 to 5 and three delivered
        // rows, only its row at 2 is in the range.
        for (std::vector<std::string>* list : {&wanted, &got})
            std::sort(list->begin() + std::min(first, list->size()),
                      list->begin() + std::min(end, list->size()));
    }
    if (got == wanted) return {};
    // When one list is the beginning of the other, its iterator is at the end, hence "missing" and
    // "none".
    const auto [ours, theirs] = std::ranges::mismatch(got, wanted);
    return text_format("%zu rows for %zu; row %td is %s for %s", got.size(), wanted.size(),
                       ours - got.begin() + 1, ours == got.end() ? "missing" : ours->c_str(),
                       theirs == wanted.end() ? "none" : theirs->c_str());
}
