// A user at the enquiry builder, in a folder with the order book's data and dictionary and without enquiries.
//
//     TEST_F(builder_test, ...) {
//         terminal user = open("select cust-name from customers\n");
//         press(user, "w", "FIELDS");
//         ...
//         EXPECT_EQ(save(user), "select\n\tcust-name\n...");
//
// Every NAME_test.cpp of this folder is a test program.
#pragma once

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "tests/support/screen_program.h"

struct builder_test : testing::Test {
    screen_program book;
    std::map<std::string, std::string> environment = {{"ZORDICT", "firm"},
                                                      {"ZORUSRDICT", ""},
                                                      {"EDIT", ""},
                                                      {"ASAN_OPTIONS", "exitcode=99"},
                                                      {"UBSAN_OPTIONS", "halt_on_error=1:exitcode=99"}};

    builder_test() {
        book.run("cp " examples_folder "/*.spl " examples_folder "/*.inc " examples_folder
                 "/*.csv . && "
                 "for name in order_book load_prices enter_orders discount month_end; do "
                 "zorcmp -ln $name || exit 1; done && zorspl -b order_book && "
                 "zordict create firm && zordict load firm month_end.op6");
    }

    // Teaches a dictionary, which is made if need be, the fields and objects of a 4GL text.
    void define(const std::string& definitions, const std::string& dictionary = "firm") {
        book.compile("more", definitions + "\nPROCEDURE main END-PROCEDURE", "-n");
        book.run("[ -n \"$(ls " + dictionary + "*.dat 2> /dev/null)\" ] || zordict create " + dictionary +
                 "; zordict load " + dictionary + " more.op6");
    }

    terminal start(const std::vector<std::string>& arguments = {}) const {
        terminal_options options{.environment = environment};
        options.environment["TALVEN"] = book.installation;
        options.environment["TMPDIR"] = book.temporaries;
        std::vector<std::string> command{"env", "-C", book.directory, book.installation / "bin/zorenq"};
        command.insert(command.end(), arguments.begin(), arguments.end());
        return terminal(command, options);
    }

    // The builder started on test.enq with this text. `main_screen` is the text to wait for.
    terminal open(const std::string& enquiry) const {
        book.write_file("test.enq", enquiry);
        return start({"test.enq"});
    }
    inline static const std::string main_screen = "Comment ";

    static void press(terminal& user, const std::string& typed, const std::string& awaited) {
        user.type(typed);
        user.wait_for(awaited);
    }
    static void leave(terminal& user, const std::string& typed, const std::string& gone) {
        user.type(typed);
        user.wait_until_gone(gone);
    }

    std::string file(const std::string& name = "test.enq") const {
        std::ostringstream text;
        text << std::ifstream(book.directory / name).rdbuf();
        return text.str();
    }

    // Leaves the main screen of a changed test.enq with Yes, and gives the file's text.
    std::string save(terminal& user) const {
        press(user, keys::cancel, "Save changes ?");
        user.type("y");
        EXPECT_EQ(user.wait_for_end(), 0);
        return file();
    }

    // The output of zorsql with these arguments.
    std::string run_enquiry(const std::string& arguments) const {
        return book.run("ZORDICT=firm zorsql " + arguments);
    }
};
