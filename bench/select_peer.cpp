// The statements of bench/select_speed in the SQLite library: select_peer FILE
// fill|range|join|group|order|single. Every row is fetched into variables, and the same total is printed.
#include <sqlite3.h>

#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>

// Opened by main before any other function runs, and left open until the process ends.
static sqlite3* db;

// Never returns null for a faulty statement: it prints SQLite's message and ends the program with
// status 1.
static sqlite3_stmt* prepare(const char* sql) {
    sqlite3_stmt* statement = nullptr;
    if (sqlite3_prepare_v2(db, sql, -1, &statement, nullptr) == SQLITE_OK) return statement;
    std::fprintf(stderr, "%s\n", sqlite3_errmsg(db));
    std::exit(1);
}

static void fill() {
    // The recursive queries count from 1 to 100,000 customers and 1,000,000 sales. A sale's code
    // is i * 7919 % 100000 + 1, so sale 1 belongs to customer 7920; the result lies between 1 and
    // 100,000, so each sale finds its customer in the join. Regions run from 0 to 999, which gives
    // 1000 groups.
    sqlite3_exec(
        db,
        "CREATE TABLE cust (code INTEGER PRIMARY KEY, title TEXT);"
        "CREATE TABLE sale (nr INTEGER PRIMARY KEY, code INTEGER, region INTEGER, amount INTEGER, note TEXT);"
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 100000)"
        " INSERT INTO cust SELECT i, printf('%-30s', 'a customer') FROM n;"
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1000000)"
        " INSERT INTO sale SELECT i, i * 7919 % 100000 + 1, i * 31 % 1000, i * 104729 % 999983,"
        " printf('%-186s', 'a sale') FROM n;",
        nullptr, nullptr, nullptr);
}

// The first column is added up.
static long fetch_all(sqlite3_stmt* statement) {
    long total = 0;
    std::string text;
    const int columns = sqlite3_column_count(statement);
    while (sqlite3_step(statement) == SQLITE_ROW) {
        total += sqlite3_column_int64(statement, 0);
        // The other columns are read only so that their cost is counted. Texts are copied into one
        // string that keeps its memory from row to row.
        for (int i = 1; i < columns; ++i) {
            if (sqlite3_column_type(statement, i) != SQLITE_TEXT)
                sqlite3_column_int64(statement, i);
            else
                text = reinterpret_cast<const char*>(sqlite3_column_text(statement, i));
        }
    }
    // one_by_one binds a new number to the same statement, which SQLite refuses until it has been
    // reset.
    sqlite3_reset(statement);
    return total;
}

static long one_by_one() {
    // One transaction around all reads spares SQLite from taking and releasing its lock for each
    // of them.
    sqlite3_exec(db, "BEGIN", nullptr, nullptr, nullptr);
    sqlite3_stmt* const statement = prepare("SELECT amount, note FROM sale WHERE nr = ?");
    long total = 0;
    for (long i = 1; i <= 100000; ++i) {
        // Jumps through the table instead of reading neighbours: 7920, then 15839, and for i = 127
        // it wraps round to 5714. 7919 shares no factor with 1,000,000, so the 100,000 numbers are
        // all different.
        sqlite3_bind_int64(statement, 1, i * 7919 % 1000000 + 1);
        total += fetch_all(statement);
    }
    return total;
}

static const char* statement_named(std::string_view name) {
    if (name == "range") return "SELECT amount, nr, note FROM sale WHERE nr BETWEEN 100001 AND 900000";
    if (name == "join") return "SELECT amount, nr, title FROM sale JOIN cust USING (code)";
    if (name == "group") return "SELECT sum(amount), region, count(*) FROM sale GROUP BY region";
    // Serves "order" and also any name not matched above; main handles "fill" and "single" itself.
    return "SELECT amount, nr, code, region, note FROM sale ORDER BY amount";
}

int main(int argc, char** argv) {
    if (argc != 3 || sqlite3_open(argv[1], &db) != SQLITE_OK) return 1;
    const std::string_view name = argv[2];
    if (name == "fill")
        fill();
    else
        std::printf("%ld\n", name == "single" ? one_by_one() : fetch_all(prepare(statement_named(name))));
}
