// LMDB without sync: one write transaction a change; reads renew their transaction, or they would not see
// what others wrote meanwhile.
#include <lmdb.h>

#include "peers.h"

namespace {

// Three tables, of which names and groups serve as indexes from a value to the number. LMDB
// doesn't maintain such indexes, so insert writes all three itself. One read transaction and its
// cursor are kept for the life of the store and renewed for each read.
struct lmdb_store : store {
    MDB_env* environment;
    MDB_dbi records, names, groups;
    MDB_txn* reading = nullptr;
    MDB_cursor* cursor = nullptr;
    // The number from which next goes on, since its position has to outlast the renewals.
    char last[8];

    static MDB_val part(const void* data, std::size_t size) { return {size, const_cast<void*>(data)}; }

    explicit lmdb_store(const std::string& directory) {
        mdb_env_create(&environment);
        // The most the data may grow to, 1 GB, as the file is mapped into memory.
        mdb_env_set_mapsize(environment, std::size_t{1} << 30);
        // Named tables need their number announced before the environment is opened.
        mdb_env_set_maxdbs(environment, 3);
        if (int error = mdb_env_open(environment, directory.c_str(), MDB_NOSYNC, 0666))
            std::puts(mdb_strerror(error));
        MDB_txn* opening;
        mdb_txn_begin(environment, nullptr, 0, &opening);
        mdb_dbi_open(opening, "records", MDB_CREATE, &records);
        mdb_dbi_open(opening, "names", MDB_CREATE | MDB_DUPSORT | MDB_DUPFIXED, &names);
        mdb_dbi_open(opening, "groups", MDB_CREATE | MDB_DUPSORT | MDB_DUPFIXED, &groups);
        // The commit makes the table handles usable in later transactions.
        mdb_txn_commit(opening);
        mdb_txn_begin(environment, nullptr, MDB_RDONLY, &reading);
        mdb_cursor_open(reading, records, &cursor);
        // Gives up the snapshot but keeps the transaction for renewal. A snapshot held on would
        // keep writers from reusing old pages.
        mdb_txn_reset(reading);
    }
    ~lmdb_store() override {
        // The cursor of a read transaction isn't closed with it, so this is done by hand, before
        // the environment goes.
        mdb_cursor_close(cursor);
        mdb_txn_abort(reading);
        mdb_env_close(environment);
    }
    bool insert(const bench_record& record) override {
        MDB_txn* writing;
        MDB_val number = part(record.number, 8), name = part(record.name, 12), group = part(record.group, 4);
        MDB_val data = part(&record, sizeof record);
        // Waits while another process writes, as LMDB admits one writer at a time.
        mdb_txn_begin(environment, nullptr, 0, &writing);
        // A number that exists makes the first put fail, and the others are then not tried.
        bool put = mdb_put(writing, records, &number, &data, MDB_NOOVERWRITE) == 0 &&
                   mdb_put(writing, names, &name, &number, 0) == 0 &&
                   mdb_put(writing, groups, &group, &number, 0) == 0;
        // Either all three entries become visible or, after the abort, none.
        return put ? mdb_txn_commit(writing) == 0 : (mdb_txn_abort(writing), false);
    }
    // Writes only the main table, so name and group must be the same as when the record was
    // inserted.
    bool rewrite(const bench_record& record) override {
        MDB_txn* writing;
        MDB_val number = part(record.number, 8), data = part(&record, sizeof record);
        mdb_txn_begin(environment, nullptr, 0, &writing);
        return mdb_put(writing, records, &number, &data, 0) == 0 && mdb_txn_commit(writing) == 0;
    }
    bool read(bench_record& record) override {
        MDB_val number = part(record.number, 8), data;
        mdb_txn_renew(reading);
        bool found = mdb_get(reading, records, &number, &data) == 0;
        // The found data points into the map and is valid only until the reset, so it is copied
        // first.
        if (found) std::memcpy(&record, data.mv_data, sizeof record);
        mdb_txn_reset(reading);
        return found;
    }
    // Only sets the starting point; the cursor is placed by next.
    bool first() override {
        std::memset(last, 0, sizeof last);
        return true;
    }
    bool next(bench_record& record) override {
        MDB_val number = part(last, 8), data;
        mdb_txn_renew(reading);
        // The cursor must be tied to the renewed transaction before it is used again.
        mdb_cursor_renew(reading, cursor);
        // Finds the first number not below the last one. If that is the last one itself, the
        // cursor moves on: after 7 it finds 7 and steps to 8, but if 7 were gone it would already
        // stand on the one behind.
        bool found = mdb_cursor_get(cursor, &number, &data, MDB_SET_RANGE) == 0;
        if (found && std::memcmp(number.mv_data, last, 8) == 0)
            found = mdb_cursor_get(cursor, &number, &data, MDB_NEXT) == 0;
        if (found) std::memcpy(&record, data.mv_data, sizeof record);
        mdb_txn_reset(reading);
        std::memcpy(last, record.number, 8);
        return found;
    }
};

}  // namespace

std::unique_ptr<store> open_lmdb(const std::string& directory, bool) {
    return std::make_unique<lmdb_store>(directory);
}
