// What the tests of this folder share: a file of customers, and a user who waits for answers.
#pragma once

#include <gtest/gtest.h>

#include <iomanip>
#include <map>
#include <sstream>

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

// What a model knows of the file.
struct customer {
    std::string town;
    int credit;
};
using customer_map = std::map<int, customer>;

inline std::string line_of(int code, const customer& record) {  // as `customers::stored` gives it
    std::ostringstream line;
    line << std::right << std::setw(3) << code << ' ' << std::left << std::setw(8) << record.town << ' '
         << std::right << std::setw(2) << record.credit << '\n';
    return line.str();
}
inline std::string lines_of(const customer_map& file) {
    std::string lines;
    for (const auto& [code, record] : file) lines += line_of(code, record);
    return lines;
}

// Somebody else at the same file. The town of a record that he inserts is "o" with its code, and "u" where he
// gives it a new one.
class colleague {
  public:
    enum change { inserts, deletes, renames };

    explicit colleague(const customers& shop) : user(start(shop)) {}
    void does(change what, int code) {
        press(user, std::to_string(code) + "\r" + std::to_string(what) + "\r",
              "done " + std::to_string(++done) + ".");
    }

  private:
    static terminal start(const customers& shop) {
        shop.write_file("other.spl", customer_file + R"(
            FIELD wanted PIC 999 what PIC 9 done PIC 9999
            PROCEDURE main
                WHILE 1
                    ACCEPT wanted @ 3,3  ACCEPT what @ 4,3
                    IF what = 0
                        SET code = wanted  SET town = concat("o", str(wanted))  SET credit = 5
                        INSERT cust
                    ELSE
                        GET cust KEY IS wanted LOCK
                        IF what = 1 DELETE cust END-IF
                        IF what = 2 SET town = concat("u", str(wanted)) UPDATE cust END-IF
                    END-IF
                    SET done += 1
                    DISPLAY concat("done ", str(done), ".") @ 5,3
                END-WHILE
            END-PROCEDURE)");
        shop.run("zorcmp -ln other");
        return shop.start("other");
    }

    terminal user;
    int done = 0;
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
