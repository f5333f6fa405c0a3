// Finds the compiled table of a program along ZORPATH and makes it runnable.
#pragma once

#include <memory>
#include <string>

#include "runtime/program/program_state.h"

// A file's bytes: mapped, and so shared with all processes that use it, or read. In both cases a page of
// zeros follows, which makes every record behind a good link readable.
struct mapped_table {
    std::string path;
    const_bytes bytes;

    explicit mapped_table(std::string name) : path(std::move(name)) {}
    ~mapped_table();
    mapped_table(const mapped_table&) = delete;
    mapped_table& operator=(const mapped_table&) = delete;

    void* area = nullptr;
    std::size_t area_length = 0;
};
// The file of that path; programs of one process that use it share it. Null, with `errno`, when it can't be
// read.
std::shared_ptr<mapped_table> open_mapped(const std::string& path);

// Loads into the current program record: 0, or -1 (and when not `quiet`, an error report). The name needs no
// extension.
int loadop(const std::string& name, bool quiet, bool is_main);
// Leaves the found path in `path`: the number of its ZORPATH element, from `first` on, or -1.
int find_on_path(std::string& path, const std::string& name, int first);

extern std::string zor_language;
int load_nls();

int ck_db_locked();  // tells the user when the database is locked: -1, or 0
void open_log(const std::string& program);
