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

#include "tests/support/developer_fixture.h"
#include "tests/support/scripted_client.h"

struct builder_test : developer_test {
    builder_test() { load_order_book(); }

    terminal start(const std::vector<std::string>& arguments = {}) const {
        return start_tool("zorenq", arguments);
    }
    std::string file(const std::string& name = "test.enq") const { return developer_test::file(name); }

    // The builder started on test.enq with this text. `main_screen` is the text to wait for.
    terminal open(const std::string& enquiry) const {
        book.write_file("test.enq", enquiry);
        return start({"test.enq"});
    }
    inline static const std::string main_screen = "Comment ";

    // The same for a user at the workstation client.
    scripted_client open_at_client(const std::string& enquiry) {
        book.write_file("test.enq", enquiry);
        environment["TALVEN"] = book.installation;
        environment["TMPDIR"] = book.temporaries;
        return scripted_client({"env", "-C", book.directory, book.installation / "bin/zorenq", "test.enq"},
                               {.environment = environment});
    }

    // Leaves the main screen of a changed test.enq with Yes, and gives the file's text.
    std::string save(terminal& user) const {
        press(user, keys::cancel, "Save changes ?");
        user.type("y");
        const auto is_warned = [&] { return user.screen().find("so all pairs come") != std::string::npos; };
        user.wait_until([&] { return user.has_ended() || is_warned(); }, "an end or a warning");
        if (!user.has_ended()) user.type(keys::enter);
        EXPECT_EQ(user.wait_for_end(), 0);
        return file();
    }

    // The output of zorsql with these arguments.
    std::string run_enquiry(const std::string& arguments) const {
        return book.run("ZORDICT=firm zorsql " + arguments);
    }
};
