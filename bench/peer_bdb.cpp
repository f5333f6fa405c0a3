// Berkeley DB: the concurrent data store, which is its fastest form for several processes, with two secondary
// indexes.
#include <db.h>

#include "peers.h"

// Stores the records in a B-tree by number, with two more trees by name and by group that Berkeley
// DB itself keeps up to date. For each record put, it calls the two functions that point out the
// name and the group inside the record. The store opens the environment, then the three trees, and
// then ties them together; from there on a single put changes all three. A walk needs first, which
// makes the cursor, before next.
static int name_of(DB*, const DBT*, const DBT* data, DBT* key) {
    std::memset(key, 0, sizeof *key);
    key->data = static_cast<char*>(data->data) + 8;
    key->size = 12;
    return 0;
}

// The group follows 8 characters of number and 12 of name. The key points into the record, so
// nothing is allocated.
static int group_of(DB*, const DBT*, const DBT* data, DBT* key) {
    std::memset(key, 0, sizeof *key);
    key->data = static_cast<char*>(data->data) + 20;
    key->size = 4;
    return 0;
}

// With fill, the library copies its answer into the caller's memory, up to size bytes. Without it,
// the memory is only input.
static DBT part(const void* data, std::size_t size, bool fill = false) {
    DBT dbt = {};
    dbt.data = const_cast<void*>(data);
    dbt.size = static_cast<u_int32_t>(size);
    if (fill) {
        dbt.ulen = dbt.size;
        dbt.flags = DB_DBT_USERMEM;
    }
    return dbt;
}

namespace {

struct bdb_store : store {
    DB_ENV* environment;
    DB *records, *names, *groups;
    // Null until first is called, so the destructor knows whether there is a cursor to close.
    DBC* cursor = nullptr;

    DB* open(const char* name, u_int32_t flags) {
        DB* database;
        db_create(&database, environment, 0);
        // Sorted duplicates must be chosen before the tree is opened. The two indexes need them,
        // as several records may share a name or a group.
        if (flags) database->set_flags(database, flags);
        if (int error = database->open(database, nullptr, name, nullptr, DB_BTREE, DB_CREATE, 0666))
            std::puts(db_strerror(error));
        return database;
    }
    explicit bdb_store(const std::string& directory) {
        db_env_create(&environment, 0);
        // 256 MB in one piece; the size has to be set before the environment is opened.
        environment->set_cachesize(environment, 0, 256 << 20, 1);
        if (int error = environment->open(environment, directory.c_str(),
                                          DB_CREATE | DB_INIT_CDB | DB_INIT_MPOOL, 0666))
            std::puts(db_strerror(error));
        records = open("records", 0);
        names = open("names", DB_DUPSORT);
        groups = open("groups", DB_DUPSORT);
        // Each process has to tie the trees together after opening them. With flags of 0, records
        // already stored are not indexed again.
        records->associate(records, nullptr, names, name_of, 0);
        records->associate(records, nullptr, groups, group_of, 0);
    }
    ~bdb_store() override {
        if (cursor) cursor->close(cursor);
        // The indexes are closed before the tree they belong to, and nothing is flushed to disk.
        for (DB* database : {names, groups, records}) database->close(database, DB_NOSYNC);
        environment->close(environment, 0);
    }
    bool put(const bench_record& record, u_int32_t flags) {
        DBT key = part(record.number, 8), data = part(&record, sizeof record);
        return records->put(records, nullptr, &key, &data, flags) == 0;
    }
    // The flag refuses a number that already exists; rewrite passes none and replaces the record.
    bool insert(const bench_record& record) override { return put(record, DB_NOOVERWRITE); }
    bool rewrite(const bench_record& record) override { return put(record, 0); }
    bool read(bench_record& record) override {
        DBT key = part(record.number, 8), data = part(&record, sizeof record, true);
        return records->get(records, nullptr, &key, &data, 0) == 0;
    }
    // A new cursor has no position, so the first DB_NEXT delivers the lowest number.
    bool first() override { return records->cursor(records, nullptr, &cursor, 0) == 0; }
    bool next(bench_record& record) override {
        char number[8];
        DBT key = part(number, 8, true), data = part(&record, sizeof record, true);
        return cursor->get(cursor, &key, &data, DB_NEXT) == 0;
    }
};

}  // namespace

// The second parameter has no use here, because DB_CREATE makes what doesn't exist yet.
std::unique_ptr<store> open_bdb(const std::string& directory, bool) {
    return std::make_unique<bdb_store>(directory);
}
