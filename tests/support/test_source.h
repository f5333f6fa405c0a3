// Compiles texts inside the test program and shows what came of them.
#pragma once

#include <string>

#include "compiler/compiler.h"
#include "compiler/driver.h"
#include "language/compile_messages.h"
#include "language/scanner.h"
#include "lib/program_hooks.h"
#include "tests/support/table_listing.h"

inline std::string test_messages;  // each line without the source's name

struct test_source {
    table_view table;

    explicit test_source(const std::string& text) {
        hooks.tidy_up = end_program;
        cmp_options.need_dict = cmp_options.use_disp_int = false;
        err_print = [](std::string_view shown) { test_messages += shown; };
        test_messages.clear();
        filename = "test.spl";
        gw_err_file.clear();
        opt_version = oldest_table_version;
        errflg = error_cnt = 0;
        open_text("", text);
        compiling_source = true;
        try {
            parse();
            if (errflg == 0) complete_table();
        } catch (const source_abandoned&) {
        }
        compiling_source = false;
        table = {code_at(0), code_length(), data_area, data_length()};
    }
    ~test_source() {
        close_spec(0);
        setbss(0);
        dsetbss(0);
        ti_reset();
    }
    test_source(const test_source&) = delete;

    bool good() const { return errflg == 0; }
    // The first section of the program's first routine.
    std::uint32_t body() const {
        const std::uint32_t routine = table.header(op_header::h_screens);
        for (be24_at section : {screen_rec::s_before, screen_rec::s_detail, screen_rec::s_after})
            if (const std::uint32_t chain = table.get(routine, section)) return chain;
        return 0;
    }
    std::string listing() const { return good() ? list_chain(table, body()) : test_messages; }
    // The condition of a program's first operation, which is an IF, or the value of a SET.
    std::uint32_t first_expression() const { return table.get(body(), be24_at{4}); }
};

// A procedure with some fields.
inline std::string with_fields(const std::string& statements) {
    return "FIELD a PIC 9999 FIELD b PIC 9999 FIELD c PIC 9999 FIELD d PIC 99.99 "
           "FIELD txt PIC X(20) FIELD list PIC 999 OCCURS 5\n"
           "PROCEDURE main " +
           statements + "\nEND-PROCEDURE\n";
}
