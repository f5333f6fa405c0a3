// For tests of the report writer: a batch run with a report directory of its own.
#pragma once

#include <sstream>

#include "spool/spool.h"
#include "tests/support/installation_fixture.h"

// Gives each test a batch run whose reports go to the installation's directory, and takes the
// settings back afterwards. A test fills the report's line with `place`, sends it off with
// `end_line`, and reads the file back with `contents` or `behind`.
struct report_fixture : installation {
    spool_ctx report;

    void SetUp() override {
        installation::SetUp();
        setenv("REPORTDIR", directory.c_str(), 1);
        unsetenv("ZORXMLREPORTS");
        _batched = 1;
    }
    void TearDown() override {
        unsetenv("REPORTDIR");
        _batched = 0;
        installation::TearDown();
    }

    void place(std::size_t column, std::string_view text, report_attr attributes = 0) {
        put_letters(report.line.subspan(column), text);
        std::fill_n(&report.line_attr[column], text.size(), attributes);
    }
    // The single bar makes both calls run, and the result is 0 only if both give 0.
    int end_line() { return put_sf(report) | skip_sf(report, 1); }
    int print(std::string_view text) {
        place(0, text);
        return end_line();
    }

    static std::string contents(const std::string& path) {
        std::ostringstream text;
        text << std::ifstream(path).rdbuf();
        return text.str();
    }
    std::string behind(std::string_view mark) const {  // in the report's file
        const std::string text = contents(report.path);
        // The mark must be in the file, and its first place counts.
        return text.substr(text.find(mark) + mark.size());
    }
};
