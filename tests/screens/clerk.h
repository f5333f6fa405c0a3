// What the tests of this folder share: a file of customers, and a user who waits for answers.
#pragma once

#include <gtest/gtest.h>

#include "tests/support/screen_program.h"

inline const std::string customer_file = R"(
    OBJECT cust TYPE INDEXED FILE "cust"
        RECORD code PIC 999 town PIC X(8) credit PIC 999 END-RECORD KEY code UNIQUE
)";

// A program over customers 10, 20, 30 ... whose towns are "town10", "town20" ...
struct customers : screen_program {
    customers(int count, const std::string& routines) {
        write_file("main.spl", customer_file + routines + "\n");
        write_file("create.spl", customer_file +
                                     "FIELD i PIC 999 PROCEDURE main OPEN cust CREATE FOR i = 1 TO " +
                                     std::to_string(count) + R"(
                SET code = i * 10  SET town = concat("town", str(code))  SET credit = 5  INSERT cust
            END-FOR END-PROCEDURE
        )");
        // It fails on a record that somebody has locked.
        write_file("list.spl", customer_file + R"(
            PROCEDURE main
                LOCK-METHOD NO-WAIT
                EXTRACT cust ALL LOCK DETAIL MESSAGE code " " town credit END-EXTRACT
            END-PROCEDURE
        )");
        run("zorcmp -l -n main create list && zorspl -b 0 create");
    }
    std::string stored() const { return run_batch("list"); }
};

// Types, and acknowledges the message that must follow. A help line may read like it, but has no button.
inline void expect_message(terminal& user, const std::string& typed, const std::string& message) {
    press(user, typed, message);
    answer(user, "OK", keys::enter);
    user.wait_until_gone(message);
}

inline void leave(terminal& user) {
    user.type(keys::cancel);
    EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
}
