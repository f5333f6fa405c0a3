// A form and a list over a file of customers, as 4GL programs, for the measurements of screens.
#pragma once

#include <string>

#include "tests/support/screen_program.h"

// Makes the file, with customers 1, 2, 3 ..., and the programs `form` and `list`.
inline void make_clerk_screens(screen_program& site, int customers) {
    // Put in front of each of the three programs, so they agree on the record: 7 + 20 + 20 + 20 =
    // 67 characters with a unique code.
    const std::string file = R"(
        OBJECT cust TYPE INDEXED FILE "cust"
            RECORD code PIC 9(7) firm PIC X(20) street PIC X(20) town PIC X(20) END-RECORD KEY code UNIQUE
    )";
    // The formulas are those of show_value in clerk_ncurses.cpp and must change together with
    // them. Code 3 gives "Firm 3743", "93 High Street" and "Leeds".
    site.compile("fill",
                 file + "PROCEDURE main OPEN cust CREATE FOR code = 1 TO " + std::to_string(customers) + R"(
            SET firm = concat("Firm ", str(code * 7919 % 10007))
            SET street = concat(str(code * 31 % 97), " High Street")
            IF code % 2 = 0 SET town = "Northampton" ELSE SET town = "Leeds" END-IF
            INSERT cust
        END-FOR END-PROCEDURE)");
    // Titles, help texts and places match the table in clerk_ncurses.cpp, but rows and columns
    // count from 1 here.
    site.compile("form", file + R"(
        SCREEN main PRIMARY cust ALLOW search correct DETAIL
            ACCEPT code @ 3,12 TITLE "Customer" HELP "The customer's number"
            ACCEPT firm @ 5,12 TITLE "Firm" HELP "The name on the invoice"
            ACCEPT street @ 7,12 TITLE "Street" HELP "Street and number of the house"
            ACCEPT town @ 9,12 TITLE "Town" HELP "Where the goods go"
            CONFIRM END-CONFIRM
        END-SCREEN)");
    // Shows 16 records from row 4 on, in the columns of the table in clerk_ncurses.cpp plus one.
    site.compile("list", file + R"(
        SCREEN main PRIMARY cust REVIEW OCCURS 16 ALLOW search correct DETAIL
            ACCEPT code @ 4,3
            ACCEPT firm @ 4,12
            ACCEPT street @ 4,34
            ACCEPT town @ 4,56
        END-SCREEN)");
    // Runs after its compilation and puts the customers into the file; form and list are only
    // compiled here.
    site.run("zorspl -b 0 fill");
}
