// A developer at one of the interactive tools, in an empty folder. The dictionary is "firm", once it has been
// made. Its test programs are declared with uses_sample(NAME).
#pragma once

#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "tests/support/file_text.h"
#include "tests/support/screen_program.h"

struct developer_test : testing::Test {
    screen_program book;
    std::map<std::string, std::string> environment = {{"ZORDICT", "firm"}, {"ZORUSRDICT", ""}, {"EDIT", ""}};

    // The sample's sources, its data and its dictionary.
    void load_order_book() const { book.load_sample(); }

    // Teaches a dictionary, which is made if need be, the fields and objects of a 4GL text.
    void define(const std::string& definitions, const std::string& dictionary = "firm") {
        book.compile("more", definitions + "\nPROCEDURE main END-PROCEDURE", "-n");
        book.run("[ -n \"$(ls " + dictionary + "*.dat 2> /dev/null)\" ] || zordict create " + dictionary +
                 "; zordict load " + dictionary + " more.op6");
    }

    terminal start_tool(const std::string& program, const std::vector<std::string>& arguments,
                        terminal_options options = {}) const {
        options.environment.insert(environment.begin(), environment.end());
        options.environment["TALVEN"] = book.installation;
        options.environment["TMPDIR"] = book.temporaries;
        std::vector<std::string> command{"env", "-C", book.directory, book.installation / "bin" / program};
        command.insert(command.end(), arguments.begin(), arguments.end());
        return terminal(command, options);
    }

    static void leave(terminal& user, const std::string& typed, const std::string& gone) {
        user.type(typed);
        user.wait_until_gone(gone);
    }

    std::string file(const std::string& name) const { return file_text(book.directory / name); }
};
