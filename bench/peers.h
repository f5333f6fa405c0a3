// What the benchmark asks of every store of records: all that one process does must be visible to the others
// before its next call begins; nothing waits for the disk.
#pragma once

#include <array>
#include <cstdio>
#include <cstring>
#include <functional>
#include <memory>
#include <string>

// 100 bytes: a unique number, a name and a group with duplicates, and the rest.
struct bench_record {
    char number[8], name[12], group[4], rest[76];
};
static_assert(sizeof(bench_record) == 100);

inline void set_number(bench_record& record, unsigned number) {
    for (int digit = 7; digit >= 0; digit--, number /= 10)
        record.number[digit] = static_cast<char>('0' + number % 10);
}

inline bench_record make_record(unsigned number) {
    bench_record record;
    char text[32];
    std::memset(&record, 'x', sizeof record);
    set_number(record, number);
    std::snprintf(text, sizeof text, "%012u", number * 2654435761U % 50000);
    std::memcpy(record.name, text, 12);
    std::snprintf(text, sizeof text, "%04u", number * 40503U % 1000);
    std::memcpy(record.group, text, 4);
    return record;
}

struct store {
    virtual ~store() = default;
    virtual bool insert(const bench_record& record) = 0;
    virtual bool read(bench_record& record) = 0;           // by its number
    virtual bool first() = 0;                              // before the first number
    virtual bool next(bench_record& record) = 0;           // in the order of the numbers
    virtual bool rewrite(const bench_record& record) = 0;  // the one just read
};

// Opens the store in a directory; with `create`, makes it.
std::unique_ptr<store> open_isam(const std::string& directory, bool create);
std::unique_ptr<store> open_sqlite(const std::string& directory, bool create);
std::unique_ptr<store> open_bdb(const std::string& directory, bool create);
std::unique_ptr<store> open_lmdb(const std::string& directory, bool create);
