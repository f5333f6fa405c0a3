// What only a user at the workstation client meets: OK and Cancel, clicks, live forms and data grids. The
// client is the script of scripted_workstation.cpp.
#include <algorithm>

#include "tests/screens/clerk.h"

namespace {

struct turn {
    std::string shown, answer;
};

void expect_dialogue(const customers& shop, std::initializer_list<turn> turns) {
    std::string script, expected;
    for (const turn& next : turns) {
        expected += next.shown + '\n';
        script += next.answer + '\n';
    }
    shop.write_file("script", script);
    std::string shown = shop.run(zorspl_at_workstation_path " main < script");
    std::erase(shown, '\a');
    EXPECT_EQ(shown, expected);
}

}  // namespace

TEST(workstation, ok_and_cancel_take_the_place_of_the_mode_bar_and_of_the_question) {
    const customers shop(1, R"(
        SCREEN main PRIMARY cust ALLOW find entry correct DETAIL
            ACCEPT code @ 2,10 OPTIONAL  ACCEPT town @ 3,10 OPTIONAL  ACCEPT credit @ 4,10 OPTIONAL
            CONFIRM END-CONFIRM
        END-SCREEN)");
    expect_dialogue(shop, {{"10 town10 5 >Find Entry Correct", "click Correct"},
                           {">10 town10 5 OK Cancel", "pick town10"},
                           {"10 >town10 5 OK Cancel", "=Ulm up"},
                           {">10 Ulm 5 OK Cancel", "click OK"},
                           {"10 Ulm 5 Find Entry >Correct", "click Entry"},
                           {">0 _ _ OK Cancel", "=15"},
                           {"15 >_ _ OK Cancel", "=new"},
                           {"15 new >0 OK Cancel", "=3 click OK"},
                           {">0 _ _ OK Cancel", "=16"},
                           {"16 >_ _ OK Cancel", "=never"},
                           {"16 never >0 OK Cancel", "=4"},
                           {"16 never 4 >OK Cancel", "up"},
                           {"16 never >4 OK Cancel", "enter"},
                           {"16 never 4 >OK Cancel", "right"},
                           {"16 never 4 OK >Cancel", "enter"},
                           {">0 _ _ OK Cancel", "click Cancel"},
                           {"15 new 3 Find >Entry Correct", "cancel"}});
    EXPECT_EQ(shop.stored(), " 10 Ulm       5\n 15 new       3\n");
}

TEST(workstation, a_form_follows_its_conditions_and_checks_all_fields_on_ok) {
    const customers shop(0, R"(
        FIELD paid PIC X
        SCREEN main PRIMARY cust FORM-ENTRY ALLOW entry-once DETAIL
            ACCEPT code @ 2,10 ALLOW 1 TO 99
            ACCEPT town @ 3,10 DEFAULT "Ulm"
            CHECK-BOX paid @ 4,10 TITLE "Paid"
            ACCEPT credit @ 5,10 WHEN paid = "Y" SHOW-VALUE DISALLOW 0
            OPTION "More" @ 9,10 HOT-KEY 2 WHEN paid = "Y"  SET credit += 1  REFRESH credit END-OPTION
            CONFIRM END-CONFIRM
        END-SCREEN)");
    expect_dialogue(shop, {{">0 Ulm Paid (0) (More) OK Cancel", "click OK"},
                           {"Allowed: 1 -> 99 >OK", "enter"},
                           {">0 Ulm Paid (0) (More) OK Cancel", "=7 pick Paid"},
                           {"7 Ulm >*Paid 0 More OK Cancel", "click OK"},
                           {"Disallowed: 0 >OK", "enter"},
                           {"7 Ulm *Paid >0 More OK Cancel", "=3 click More"},
                           {"7 Ulm *Paid >4 More OK Cancel", "F2"},
                           {"7 Ulm *Paid >5 More OK Cancel", "click OK"}});
    EXPECT_EQ(shop.stored(), "  7 Ulm       5\n");
}

TEST(workstation, a_help_screen_hands_back_the_row_that_is_chosen) {
    expect_dialogue(customers(3, R"(
        FIELD who PIC 999
        PROCEDURE main
            ACCEPT who @ 3,3 LOOK-UP cust HELP-SCREEN PRIMARY cust SHOWING code town USING code OCCURS 2
            MESSAGE "<" who ">"
        END-PROCEDURE)"),
                    {{">_", "help"},
                     {"10/20 town10/town20 >Select Find", "last"},
                     {"20/30 town20/town30 >Select Find", "enter"},
                     {">30", "enter"},
                     {"< 30> >OK", "enter"}});
}

TEST(workstation, a_data_grid_shows_the_rows_that_pass_a_filter) {
    expect_dialogue(customers(4, R"(
        SCREEN main PRIMARY cust DATA-GRID OCCURS 4 ALLOW search remove DETAIL ACCEPT code @ 3,3 END-SCREEN)"),
                    {{"10/20/30/40 >Find Remove", "filter code 5 20 30"},  // between
                     {"20/30 >Find Remove", "filter code 20 10 30"},       // not one of
                     {"20/40 >Find Remove", "filter code 3 40"},           // greater
                     {"_ >Find (Remove)", "filter town 39 WN3"},           // contains, in any case
                     {"30 >Find Remove", "filter town 6 %n_0"},            // like
                     {"10/20/30/40 >Find Remove", "filter code 2 20"},     // less
                     {"10 >Find Remove", "filter code 1 ten"},
                     {"Invalid NUMERIC value for filter 'ten' >OK", "enter"},
                     {"10/20/30/40 >Find Remove", "cancel"}});
}
