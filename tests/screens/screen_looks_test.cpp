// What a program's forms, lists, menus and questions look like, whole.
#include "tests/screens/clerk.h"
#include "tests/support/screen_changes.h"

using namespace keys;

// Plays one session against a small program with a menu, a form and a list in windows, and
// compares the screen after each group of keys with a drawing of it. The session is one chain: the
// menu opens the form, where a correction meets a disallowed value and is then declined, and
// afterwards the list, which is paged and left again. A step starts from the screen and the record
// that the step before has left, so none can be moved, dropped or changed alone.
TEST(screen_looks, a_menu_leads_to_a_form_and_a_list_in_windows) {
    // Positions here count from 1, those in the drawings below from 0: the option "Customer" @ 4,5
    // is expected in row 3, columns 4 to 11. The option "Nobody" asks for a credit above 900 and
    // is there to be missing from the menu. DISALLOW 130 gives the form a value to refuse. The
    // list shows 4 of the 7 customers at a time, so that there is something to page through.
    const customers shop(7, R"(
        MENU main TITLE "Shop"
            OPTION "Customer" @ 4,5 HELP "One of them" DO customer
            OPTION "All" @ 5,5 HELP "All of them" DO everybody
            OPTION "Nobody" @ 6,5 WHEN credit > 900 DO everybody
        END-MENU
        SCREEN customer WINDOW @ 3,10 TO @ 18,70 TITLE "Customer" PRIMARY cust
            ALLOW search entry correct remove
        DETAIL
            BOX @ 5,12 TO @ 10,60 TITLE "Who"
            DISPLAY "Number" @ 6,14 BOLD
            ACCEPT code @ 6,24 HELP "Code?" PIC zz9
            ACCEPT town @ 7,24 TITLE "Town" @ 7,14 UNDERLINE HELP "Town?"
            ACCEPT credit @ 8,24 TITLE "Credit" @ 8,14 INVERSE HELP "Credit?" DISALLOW 130
            DISPLAY credit * 1000 @ 9,24 PIC z,zzz,zz9.99
            CONFIRM PROMPT "Right" @ 12,15 END-CONFIRM
        END-SCREEN
        SCREEN everybody WINDOW @ 8,30 TO @ 20,75 PRIMARY cust REVIEW OCCURS 4 ALLOW search correct
        DETAIL
            ACCEPT code @ 11,34 TITLE "No"
            ACCEPT town @ 11,42 TITLE "Town"
        END-SCREEN)");
    terminal user = shop.start();
    // A step has the keys to type and the rows that then look different; "10-14|" stands for rows
    // that are blank again. Behind a row come the columns that stand out, as b13-18 for the BOLD
    // "Number", and after "^" the cursor's column. The form's window begins in column 9 and leaves
    // "Custo" of the menu beside it. The credit times 1000 follows once a value is accepted: 130
    // is refused and 5,000.00 stays, 4 gives 4,000.00, and "n" at the question brings back 5 and
    // town10.
    expect_looks(user, {
                           {"", R"(
3|    Customer  {r4-11} ^12
4|    All
23|One of them)"},
                           {enter, R"(
3|    Custo  {u4-8}
4|    All    ┌───────────────────────────────────────────────┐
5|           │ Number     10                                 │  {b13-18}
6|           │ Town      town10                              │
7|           │ Credit      5                                 │  {r23-25}
8|           │               5,000.00                        │
9|           └───────────────────────────────────────────────┘
17|          Find Entry Correct Remove  {r10-13} ^14
23|Find record by key)"},
                           {"c" + enter, R"(
6|           │ Town      town10                              │  {u23-30} ^23
17|          Find Entry Correct Remove  {u21-27}
23|Town?)"},
                           {"new" + enter + "130" + enter, R"(
6|           │ Town      new                                 │
7|           │ Credit    130                                 │
8|           │               5,0┌─────────────────┐          │
9|           └──────────────────│    TALVEN-Vu    │──────────┘  {u35-43}
10|                              │                 │
11|                              │ Disallowed: 130 │
12|                              │                 │
13|                              │    OK           │  {r35-42} ^43
14|                              └─────────────────┘
23|)"},
                           {enter, R"(
7|           │ Credit    130                                 │  {u23-25} ^23
8|           │               5,000.00                        │
9|           └───────────────────────────────────────────────┘
10-14|
23|Credit?)"},
                           {"4" + enter, R"(
7|           │ Credit      4                                 │  {r23-25}
8|           │               4,000.00                        │
11|               Right  {u21-21} ^21
23|Enter 'Y' to confirm, 'N' to cancel, or Up-Arrow)"},
                           {"n\r", R"(
6|           │ Town      town10                              │
7|           │ Credit      5                                 │  {r23-25}
8|           │               5,┌────────────────────┐        │
9|           └─────────────────│     TALVEN-Vu      │────────┘  {u35-43}
10|                             │                    │
11|                             │ Record not updated │
12|                             │                    │
13|                             │      OK            │  {r36-43} ^44
14|                             └────────────────────┘
23|)"},
                           {enter, R"(
8|           │               5,000.00                        │
9|           └───────────────────────────────────────────────┘
10-14|
17|          Find Entry Correct Remove  {r21-27} ^28
23|Correct values on the screen)"},
                           {cancel, R"(
3|    Customer  {r4-11} ^12
4|    All
5-9|
17|
23|One of them)"},
                           {down + enter, R"(
3|    Customer
4|    All  {u4-11}
9|                                 No      Town
10|                             ◆    10     town10
11|                                  20     town20
12|                                  30     town30
13|                                  40     town40
19|                              Find Correct  {r30-33} ^34
23|Find record by key)"},
                           {finish, R"(
10|                                  40     town40
11|                                  50     town50
12|                                  60     town60
13|                             ◆    70     town70
23|At end)"},
                           {up, R"(
12|                             ◆    60     town60
13|                                  70     town70
23|Find record by key)"},
                           {cancel, R"(
4|    All  {r4-11} ^12
9-13|
19|
23|All of them)"},
                       });
}
