// A compiled program as the tools read it that only look at it: whatever is there of it, however damaged.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "lib/descriptor.h"
#include "lib/table/table_view.h"

struct table_file {
    explicit table_file(std::string program);  // its extension is replaced

    std::string path;
    file_descriptor file;
    int open_error = 0, read_error = 0;
    std::vector<std::uint8_t> bytes;
    table_status status = table_status::short_header;

    bool has_header() const {
        return status != table_status::short_header && status != table_status::not_a_table;
    }
    bool has_code() const { return has_header() && status != table_status::short_code; }
    // These need the header, and the view the code.
    bool has_known_version() const;
    table_view view() const;
};
