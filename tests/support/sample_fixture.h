// The sample application in an installation of its own, and what its files hold. Its test programs are
// declared with uses_sample(NAME).
#pragma once

#include <gtest/gtest.h>

#include <map>
#include <string>

#include "tests/support/screen_program.h"
#include "tests/support/storm_setting.h"

struct sample : testing::Test {
    screen_program book;

    sample() {
        // They lock what they read, and so fail on a record that is still locked.
        book.write_file("contents.spl", R"(
#include "files.inc"
            PROCEDURE main
                LOCK-METHOD NO-WAIT
                EXTRACT customers ALL LOCK MESSAGE cust-no " " cust-name town END-EXTRACT
                EXTRACT orders ALL LOCK WHERE order-no > 6 MESSAGE order-no " " ordered-on " " cust-no END-EXTRACT
                EXTRACT order-lines ALL LOCK WHERE order-no > 6
                    MESSAGE order-no order-line " " item-no quantity amount
                END-EXTRACT
                EXTRACT items ALL LOCK MESSAGE item-no stock END-EXTRACT
            END-PROCEDURE
        )");
        book.write_file("goods.spl", R"(
#include "files.inc"
            PROCEDURE main
                EXTRACT items ALL
                    SELECT quantity FROM order-lines WHERE item-no = :item-no
                        DETAIL SET stock += quantity
                    END-SELECT
                    MESSAGE item-no stock
                END-EXTRACT
            END-PROCEDURE
        )");
    }

    void load() const { book.load_sample(); }

    std::string result_of(const std::string& program) const {
        book.run("zorcmp -ln " + program);
        return book.run_batch(program);
    }
    std::string contents() const { return result_of("contents"); }

    // What is in stock and what has been ordered are together what the price list brought.
    void expect_no_goods_lost() const {
        EXPECT_EQ(result_of("goods"), "B-100  40\nD-450   3\nN-100  40\nS-005   8\n");
    }

    terminal clerk() const { return book.start("desk"); }

    // No shell, no debugger, and no commands.
    void make_user_a_clerk() const {
        book.run("sed -i 's/:9:E:/:0::/' \"$TALVEN/lib/zoruser\"; : > \"$TALVEN/lib/zorcmnd\"");
    }
};

// The contents after the clerk's day, at whatever she sits.
inline const std::string after_the_day =
    "1001 Baker & Sons        Leeds\n"
    "1002 Harbour Garage      Hull\n"
    "1003 Mill Lane School    Selby\n"
    "1004 Abbey Forge         Bath\n"
    "    7 24-NOV-2026 1004\n"
    "    7 1 D-450  1  149.00\n"
    "    7 2 B-100 10  125.00\n"
    "B-100  26\nD-450   0\nN-100  26\nS-005   2\n";
