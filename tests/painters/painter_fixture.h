// A developer at the painters, in a folder with a small dictionary. `load_order_book` brings the sample in
// its place, and `define` adds to either.
//
//     TEST_F(painter_test, ...) {
//         terminal user = paint("screen main\nend_screen\n");
//         go_to(user, 5, 10);
//         press(user, "i", "Accept");
//         ...
//         EXPECT_EQ(save(user), "screen main\n...");
//
// Every screen_NAME_test.cpp and report_NAME_test.cpp of this folder is a test program.
#pragma once

#include <cstdlib>

#include "tests/support/developer_fixture.h"

struct painter_test : developer_test {
    // The least that lets a painter start: the object `parts`, with its key `part-no`.
    void make_small_dictionary() {
        define(R"(
            FIELD part-no PIC x(6)  part-name PIC x(20)  part-price PIC 9(4)v99  part-sales PIC 9(5) OCCURS 3
            OBJECT parts TYPE INDEXED FILE "parts" RECORD part-no part-name part-price part-sales END-RECORD
                KEY part-no UNIQUE)");
    }
    void need_dictionary() {
        if (book.run("ls firm*.dat 2> /dev/null || true").empty()) make_small_dictionary();
    }

    // A painter on a file of the folder. The small dictionary is made unless there is one.
    terminal start_screen_painter(const std::vector<std::string>& arguments, terminal_options options = {}) {
        need_dictionary();
        return start_tool("zorpaint", arguments, options);
    }
    terminal start_report_painter(const std::string& name, terminal_options options = {}) {
        need_dictionary();
        return start_tool("zorr_pnt", {name}, options);
    }

    // zorpaint on test.spl with this text. Wait for `canvas` when it has one unit, else for `unit_list`.
    terminal paint(const std::string& source, terminal_options options = {}) {
        book.write_file("test.spl", source);
        return start_screen_painter({"-I", "test"}, options);
    }
    inline static const std::string canvas = "Command", unit_list = "SCREENS IN FILE";

    // Moves the screen painter's cursor to a row and column, both from 1.
    static void go_to(terminal& user, int row, int column) {
        user.wait_for(canvas);
        user.screen();
        const terminal::position from = user.cursor(), to{row - 1, column - 1};
        user.type(std::string(std::abs(to.row - from.row), to.row > from.row ? 'j' : 'k') +
                  std::string(std::abs(to.col - from.col), to.col > from.col ? 'l' : 'h'));
        user.wait_until([&] { return user.cursor() == to; }, "the cursor at its new place");
    }

    // Leaves the canvas of the only unit with ZZ, and gives the file's text.
    std::string save(terminal& user, const std::string& name = "test.spl") const {
        user.type("ZZ");
        EXPECT_EQ(user.wait_for_end(), 0);
        return file(name);
    }

    // Makes a shell script the editor; the file to edit is its "$1".
    void use_editor(const std::string& script) {
        book.write_file("editor", "#!/bin/sh\n" + script + "\n");
        book.run("chmod +x editor");
        environment["EDIT"] = book.directory / "editor";
    }
};
