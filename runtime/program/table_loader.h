// Finds the compiled table of a program along ZORPATH and makes it runnable.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "runtime/program/program_state.h"

// A copy of a file's bytes, which stays as it is when somebody writes into the file. A page of zeros follows,
// which makes every record behind a good link readable.
struct table_image {
    std::string path;
    std::vector<std::uint8_t> area = {};
    const_bytes bytes = {};

    explicit table_image(std::string name) : path(std::move(name)) {}
    table_image(const table_image&) = delete;
    table_image& operator=(const table_image&) = delete;
};
// The file of that path; programs of one process that use it share it. Null, with `errno`, when it can't be
// read.
std::shared_ptr<table_image> read_image(const std::string& path);

// Loads into the current program record: 0, or -1 (and when not `quiet`, an error report). The name needs no
// extension.
int loadop(const std::string& name, bool quiet, bool is_main);
// Leaves the found path in `path`: the number of its ZORPATH element, from `first` on, or -1.
int find_on_path(std::string& path, const std::string& name, int first);

extern std::string zor_language;
int load_nls();

int ck_db_locked();  // tells the user when the database is locked: -1, or 0
void open_log(const std::string& program);
