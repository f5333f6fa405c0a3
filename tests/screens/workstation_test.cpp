// What only a user at the workstation client meets: OK and Cancel, clicks, live forms and data grids. A
// dialogue is a table of what the window offers and what the user does then:
//
//     =TEXT [KEY]    types the text, and leaves the field with Enter, with "up" or with a click
//     KEY            one of `named_keys`
//     click LABEL    a click on the button with this text;  pick LABEL: on the field
//     filter COLUMN OPERATION VALUES    shows the rows that pass this filter; the first column is 0
//
// In what is offered ">" marks the focus, "(...)" what is disabled and "*" what is checked.
#include <algorithm>
#include <sstream>

#include "tests/screens/clerk.h"
#include "tests/support/scripted_client.h"

// Plays tables of turns against a program at the workstation client and compares what its window
// offers with the expected line of text. `expect_dialogue` takes a turn, lets `offered` turn the
// window's fields into that line, and passes the answer to `act`, which looks up these key names
// first. Both take the fields from `fields_in_order`, so the numbering of columns in a filter
// follows the order in which they are shown. After the last turn the program must end with status
// 0, and many tests then compare the stored customers.
const std::map<std::string, std::string> named_keys = {{"enter", client_keys::enter},
                                                       {"cancel", client_keys::cancel},
                                                       {"help", client_keys::help},
                                                       {"up", client_keys::up},
                                                       {"right", client_keys::right},
                                                       {"last", client_keys::last_row},
                                                       {"F2", scripted_client::reply_bytes("h2S")}};

// Takes out the "&" of a label and the blanks at both ends, so "&Find " becomes "Find". A text of
// blanks gives npos as its last position; npos + 1 is 0, and so the whole text goes.
static std::string bare(std::string text) {
    std::erase(text, '&');
    text.erase(text.find_last_not_of(' ') + 1);
    return text.erase(0, text.find_first_not_of(' '));
}

// A grid's column has the texts of its rows.
static std::string label_of(const client_field& field) {
    // A column starts from nothing, because its own text is left out of the label. Rows 10 and 20
    // then give "10/20", and a column without rows, like an empty field, gives "_" so that it
    // still has its place in the line.
    std::string label = field.type == client_field::column ? "" : bare(field.text);
    for (const auto& [row, text] : field.cells) label += (label.empty() ? "" : "/") + bare(text);
    return label.empty() ? "_" : label;
}

// The result points into the window's own fields, so callers fetch it again for every turn and
// don't keep it over an action.
static std::vector<const client_field*> fields_in_order(scripted_client& user) {
    std::vector<const client_field*> shown;
    for (const auto& [id, field] : user.window().fields)
        if (!field.hidden() && field.type != client_field::grid && field.type != client_field::bitmap)
            shown.push_back(&field);
    const auto place = [](const client_field* field) {
        // Columns count as being on row 0 and sort among themselves by position, which brings a
        // grid's columns ahead of the fields and buttons on later rows.
        return std::pair(field->type == client_field::column ? 0 : field->row, field->col);
    };
    std::ranges::sort(shown, {}, place);
    return shown;
}

static std::string offered(scripted_client& user) {
    std::string line;
    for (const client_field* field : fields_in_order(user)) {
        // A button is never asked whether it is checked. The marks nest in a fixed order, focus
        // first, then brackets, then the star: a focused and checked box is ">*Paid".
        const bool checked = field->type != client_field::button && field->checked();
        const std::string label = (checked ? "*" : "") + label_of(*field);
        line += (line.empty() ? "" : " ") + std::string(field->id == user.request()['I'] ? ">" : "") +
                (field->greyed() ? "(" + label + ")" : label);
    }
    return line;
}

// Splits the action at blanks, so a typed text, a label or a list of filter values has to be a
// single word. The order of the tests matters: key names come first, and whatever is neither a
// filter nor starts with "=" is taken as a click on its second word, which serves "click" and
// "pick" alike.
static void act(scripted_client& user, const std::string& action) {
    std::istringstream words(action);
    std::string first, second, third, fourth;
    words >> first >> second >> third >> fourth;
    if (named_keys.contains(first)) return user.press(named_keys.at(first));
    if (first == "filter")
        return user.filter(fields_in_order(user).at(std::stoul(second))->id, std::stoi(third), fourth);
    if (!first.starts_with('=')) return user.click(second);
    // With "=3 click OK" the words are "=3", "click" and "OK", so a third word means that the
    // field is left by a click. "=Ulm up" has only two.
    if (!third.empty()) return user.enter_and_click(first.substr(1), third);
    user.enter(first.substr(1), second == "up" ? client_keys::left_upwards : 0);
}

namespace {

struct turn {
    std::string shown, answer;
};

}  // namespace

// ASSERT_EQ leaves this function at the first wrong turn, because later answers would go to the
// wrong window. The calling test still goes on to its own checks. Turns are counted from 0, and
// the last answer must make the program end, as its end is awaited here.
static void expect_dialogue(const customers& shop, std::initializer_list<turn> turns) {
    scripted_client user(shop);
    for (const turn& next : turns) {
        ASSERT_EQ(offered(user), next.shown) << "in turn " << &next - turns.begin();
        // The client is to be told that a record can be corrected exactly when the line has
        // "Correct" in it.
        EXPECT_EQ(user.window().correctable(), next.shown.find("Correct") != next.shown.npos) << next.shown;
        act(user, next.answer);
    }
    EXPECT_EQ(user.wait_for_end(), 0);
}

TEST(workstation, ok_and_cancel_take_the_place_of_the_mode_bar_and_of_the_question) {
    const customers shop(1, R"(
        SCREEN main PRIMARY cust ALLOW find entry correct DETAIL
            ACCEPT code @ 2,10 OPTIONAL  ACCEPT town @ 3,10 OPTIONAL  ACCEPT credit @ 4,10 OPTIONAL
            CONFIRM END-CONFIRM
        END-SCREEN)");
    // "=Ulm up" keeps Ulm although the user goes backwards, and OK then confirms from the first
    // field. After an entry is stored the next empty one appears, until Cancel brings back the
    // mode bar. Order 16 is typed in full, but Enter on Cancel drops it, so the bar returns with
    // 15, the last one stored.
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

TEST(workstation, what_was_typed_stays_whatever_button_or_key_ends_the_field) {
    const customers shop(1, R"(
        SCREEN main PRIMARY cust ALLOW find entry DETAIL
            ACCEPT code @ 2,10  ACCEPT town @ 3,10 DEFAULT "none"  ACCEPT credit @ 4,10 DEFAULT 77
            OPTION "Look" @ 9,10 HOT-KEY 2 SET credit = credit END-OPTION
            CONFIRM END-CONFIRM
        END-SCREEN)");
    // A click on Look takes the typed text into the field first and then returns to the same
    // field, as the hot key F2 does. Going up from 77 to the town replaces Bonn with the default
    // "none". OK after Bern likewise stops at the credit, where 77 has replaced the 4, and the
    // entry is stored only after a 5 and Enter.
    expect_dialogue(shop, {{"10 town10 5 Look >Find Entry", "click Entry"},
                           {">_ _ _ Look OK Cancel", "=15"},
                           {"15 >none _ Look OK Cancel", "=Ulm click Look"},
                           {"15 >Ulm _ Look OK Cancel", "enter"},
                           {"15 Ulm >77 Look OK Cancel", "=3 click Look"},
                           {"15 Ulm >3 Look OK Cancel", "F2"},
                           {"15 Ulm >3 Look OK Cancel", "enter"},
                           {"15 Ulm 3 Look >OK Cancel", "up"},
                           {"15 Ulm >3 Look OK Cancel", "click OK"},
                           // Where a default takes the place of what stands there, OK isn't meant for it.
                           {">_ _ _ Look OK Cancel", "=16"},
                           {"16 >none _ Look OK Cancel", "=Bonn"},
                           {"16 Bonn >77 Look OK Cancel", "=4 up"},
                           {"16 >none 4 Look OK Cancel", "=Bern click OK"},
                           {"16 Bern >77 Look OK Cancel", "=5"},
                           {"16 Bern 5 Look >OK Cancel", "enter"},
                           {">_ _ _ Look OK Cancel", "click Cancel"},
                           {"16 Bern 5 Look Find >Entry", "cancel"}});
    EXPECT_EQ(shop.stored(), " 10 town10    5\n 15 Ulm       3\n 16 Bern      5\n");
}

TEST(workstation, buttons_in_a_loops_last_line_leave_the_user_there_and_ok_stores_what_he_has_seen) {
    const customers shop(1, R"(
        FIELD n PIC 9  part PIC 9 OCCURS 2
        SCREEN main PRIMARY cust FORM-ENTRY ALLOW find entry DETAIL
            ACCEPT code @ 2,10
            FOR n = 1 TO 2 ACCEPT part[n] @ n + 2,10 OPTIONAL END-FOR
            ACCEPT credit @ 5,10 WHEN code > 20 SHOW-VALUE DEFAULT 77
            OPTION "Look" @ 9,10 SET credit = credit END-OPTION
            CONFIRM BEFORE SET town = str(part[1] * 10 + part[2]) END-CONFIRM
        END-SCREEN)");
    // Look is clicked in the second pass of the loop, and the focus stays on part 2 with its value
    // taken. The first OK stops at the credit, because its default 77 has only now replaced the 0;
    // the second OK stores it. The town is made from the parts, 1 * 10 + 2, hence "12". The next
    // entry still shows the parts 1 and 2.
    expect_dialogue(shop, {{"10 0 0 (5) Look >Find Entry", "click Entry"},
                           {">0 0 0 (0) Look OK Cancel", "=30"},
                           {"30 >0 0 0 Look OK Cancel", "=1"},
                           {"30 1 >0 0 Look OK Cancel", "=2 click Look"},
                           {"30 1 >2 0 Look OK Cancel", "click OK"},
                           {"30 1 2 >77 Look OK Cancel", "click OK"},
                           {">0 1 2 (0) Look OK Cancel", "click Cancel"},
                           {"30 1 2 77 Look Find >Entry", "cancel"}});
    EXPECT_EQ(shop.stored(), " 10 town10    5\n 30 12       77\n");
}

TEST(workstation, a_button_leads_to_another_record_or_only_looks_at_some) {
    const customers shop(4, R"(
        SCREEN main PRIMARY cust FORM-ENTRY ALLOW search remove DETAIL
            ACCEPT code @ 2,10  ACCEPT town @ 3,10
            OPTION "Third" @ 9,10  GET cust KEY IS 30 END-OPTION
            OPTION "Look" @ 9,20  SELECT town FROM cust WHERE code = 40 DETAIL BREAK END-SELECT END-OPTION
            OPTION "Rename" @ 9,30  GET cust LAST LOCK SET town = "last" UPDATE cust END-OPTION
            CONFIRM END-CONFIRM
        END-SCREEN)");
    // Begins and ends with a blank, since it stands between the fields and the mode bar.
    const std::string bar = " Third Look Rename ";
    // Look reads customer 40 but leaves 10 on the form, so Remove must not be tried before Third
    // has brought up 30. Once 30 is removed the fields are empty, and Rename fetches the last
    // customer, changes it and shows it.
    expect_dialogue(shop, {{"10 town10" + bar + ">Find Remove", "click Look"},
                           {"10 town10" + bar + ">Find Remove", "click Third"},
                           {"30 town30" + bar + ">Find Remove", "click Remove"},
                           {"Confirm Remove? (CANCEL returns to the last field) Yes No Cancel", "click Yes"},
                           {"_ _" + bar + "Find >Remove", "click Rename"},
                           {"40 last" + bar + "Find >Remove", "cancel"}});
    EXPECT_EQ(shop.stored(), " 10 town10    5\n 20 town20    5\n 40 last      5\n");
}

TEST(workstation, a_value_keeps_what_its_field_hides) {
    const customers shop(0, R"(
        FIELD born TYPE DATE  owed PIC 999.99  opens TYPE TIME  shuts TYPE TIME
        SCREEN main ALLOW correct
        BEFORE SET born = 3-JAN-1924  SET owed = 5.25  SET opens = 47130  SET shuts = 47130
        DETAIL
            ACCEPT born @ 2,10 PIC "dd/mm/yy"  ACCEPT owed @ 3,10 PIC "zz9.9"
            ACCEPT opens @ 4,10 PIC "hh:mm"  ACCEPT shuts @ 5,10 PIC "hh:mm"
            CONFIRM CONFIRMED MESSAGE born owed " " opens " " shuts END-CONFIRM
        END-SCREEN
        MODE correct)");
    // The pictures show less than the values hold: 1924 as 24, 5.25 as 5.3 and 13:05:30 as 13:05.
    // Typing what already stood there keeps the hidden part, so `owed` stays 5.25 and `shuts`
    // keeps its 30 seconds. A new time has none to keep, so 14:15 becomes 14:15:00, while the new
    // day stays in 1924.
    expect_dialogue(shop, {{">03/01/24 5.3 13:05 13:05 OK Cancel", "=15/01/24"},
                           {"15/01/24 >5.3 13:05 13:05 OK Cancel", "=5.3"},
                           {"15/01/24 5.3 >13:05 13:05 OK Cancel", "=14:15"},
                           {"15/01/24 5.3 14:15 >13:05 OK Cancel", "=13:05"},
                           {"15/01/24 5.3 14:15 13:05 >OK Cancel", "enter"},
                           {"15-JAN-1924  5.25 14:15:00 13:05:30 >OK", "enter"}});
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
    // Ticking Paid frees the credit and More at once, without leaving the form. OK then finds the
    // 0 that was harmless while the field was disabled, and puts the focus there. More adds to
    // what was just typed, 3 to 4, and F2 makes it 5. With entry-once, a stored record ends the
    // program.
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
    // Two of three customers fit, so "last" scrolls by one row and makes 30 the current one. Enter
    // hands it back to the field, and the message shows it three places wide, as "< 30>".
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
    const std::string all = "10/20/30/40 town10/town20/town30/town40 >Find Remove";
    // A new filter on column 0 replaces the one before: after "20,30", leaving out 10 and 30 shows
    // 20 and 40, not 20 alone. With no row left, Remove is disabled. A value that isn't a number
    // gives a message, and afterwards the grid shows all rows, not those of the earlier filter.
    expect_dialogue(customers(4, R"(
        SCREEN main PRIMARY cust DATA-GRID OCCURS 4 ALLOW search remove DETAIL
            ACCEPT code @ 3,3  ACCEPT town @ 3,10
        END-SCREEN)"),
                    {{all, "filter 0 5 20,30"},                                  // between
                     {"20/30 town20/town30 >Find Remove", "filter 0 20 10,30"},  // not one of
                     {"20/40 town20/town40 >Find Remove", "filter 0 3 40"},      // greater
                     {"_ _ >Find (Remove)", "filter 0 0"},                       // off
                     {all, "filter 1 39 WN3"},                                   // contains, in any case
                     {"30 town30 >Find Remove", "filter 1 6 %n_0"},              // like
                     {all, "filter 0 2 20"},                                     // less
                     {"10 town10 >Find Remove", "filter 0 1 ten"},
                     {"Invalid NUMERIC value for filter 'ten' >OK", "enter"},
                     {all, "cancel"}});
}
