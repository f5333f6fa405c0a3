// SQLite: write-ahead log, no sync, prepared statements, a clustered table.
#include <sqlite3.h>

#include "peers.h"

namespace {

// Compiles its four statements once, then binds, steps and resets them for each call. A walk holds
// no statement open between calls: next asks for the first number above the last one, so it also
// sees what others have written since.
struct sqlite_store : store {
    sqlite3* database = nullptr;
    sqlite3_stmt *inserting, *reading, *stepping, *rewriting;
    char last[8];

    sqlite3_stmt* prepare(const char* text) {
        sqlite3_stmt* statement = nullptr;
        // The length of -1 means up to the terminating zero. After an error the message is printed
        // and the statement stays null.
        if (sqlite3_prepare_v2(database, text, -1, &statement, nullptr) != SQLITE_OK)
            std::puts(sqlite3_errmsg(database));
        return statement;
    }
    explicit sqlite_store(const std::string& path, bool create) {
        sqlite3_open(path.c_str(), &database);
        // Waits up to 60 seconds for the lock of another process instead of failing at once.
        sqlite3_busy_timeout(database, 60000);
        auto run = [&](const char* text) { sqlite3_exec(database, text, nullptr, nullptr, nullptr); };
        // Run at each opening, as the settings for sync, cache and map hold for one connection
        // only. A negative cache size counts in units of 1024 bytes, so this is about 100 MB.
        run("pragma journal_mode=wal; pragma synchronous=off; pragma cache_size=-100000; pragma "
            "mmap_size=1000000000");
        // The table must exist before the statements below are compiled against it.
        if (create)
            run("create table records(number text primary key, name text, grp text, rest text) without rowid;"
                "create index by_name on records(name); create index by_group on records(grp)");
        inserting = prepare("insert into records values(?,?,?,?)");
        reading = prepare("select number, name, grp, rest from records where number = ?");
        stepping =
            prepare("select number, name, grp, rest from records where number > ? order by number limit 1");
        // The numbered places let the number be bound first, as in the other statements. Only the
        // rest is set, so neither index has to change.
        rewriting = prepare("update records set rest = ?2 where number = ?1");
    }
    ~sqlite_store() override {
        // sqlite3_close refuses to close a database that still has statements.
        for (sqlite3_stmt* statement : {inserting, reading, stepping, rewriting}) sqlite3_finalize(statement);
        sqlite3_close(database);
    }
    static void bind(sqlite3_stmt* statement, int at, const char* text, int length) {
        // SQLite doesn't copy the text, so it must stay in place until the statement has been
        // stepped.
        sqlite3_bind_text(statement, at, text, length, SQLITE_STATIC);
    }
    static bool run(sqlite3_stmt* statement) {
        // A statement without rows ends with SQLITE_DONE. A number that already exists gives an
        // error instead, and so false.
        bool done = sqlite3_step(statement) == SQLITE_DONE;
        // Makes the statement ready for the next call and ends its hold on the database.
        sqlite3_reset(statement);
        return done;
    }
    bool insert(const bench_record& record) override {
        bind(inserting, 1, record.number, 8);
        bind(inserting, 2, record.name, 12);
        bind(inserting, 3, record.group, 4);
        // The four parts make 8 + 12 + 4 + 76 = 100 characters.
        bind(inserting, 4, record.rest, 76);
        return run(inserting);
    }
    // Serves both read and next: the statements differ in their condition but deliver the same
    // columns in the same order.
    bool fetch(sqlite3_stmt* statement, const char* number, bench_record& record) {
        bind(statement, 1, number, 8);
        bool found = sqlite3_step(statement) == SQLITE_ROW;
        if (found) {
            // The texts belong to SQLite and last only until the reset, so they are copied before
            // it.
            std::memcpy(record.number, sqlite3_column_text(statement, 0), 8);
            std::memcpy(record.name, sqlite3_column_text(statement, 1), 12);
            std::memcpy(record.group, sqlite3_column_text(statement, 2), 4);
            std::memcpy(record.rest, sqlite3_column_text(statement, 3), 76);
        }
        sqlite3_reset(statement);
        return found;
    }
    bool read(bench_record& record) override { return fetch(reading, record.number, record); }
    bool first() override {
        std::memset(last, 0, sizeof last);
        return true;
    }
    bool next(bench_record& record) override {
        bool found = fetch(stepping, last, record);
        // Keeps the number just delivered as the lower bound of the next call.
        std::memcpy(last, record.number, sizeof last);
        return found;
    }
    bool rewrite(const bench_record& record) override {
        bind(rewriting, 1, record.number, 8);
        bind(rewriting, 2, record.rest, 76);
        return run(rewriting);
    }
};

}  // namespace

// Only the call that creates may make the table; the processes that follow open the same file with
// create false.
std::unique_ptr<store> open_sqlite(const std::string& directory, bool create) {
    return std::make_unique<sqlite_store>(directory + "/records.db", create);
}
