// The screen painter's lists: thirty units, thirty objects, and the ways to a field.
#include <utility>

#include "lib/text.h"
#include "tests/painters/painter_fixture.h"
#include "tests/support/documentation.h"
#include "tests/support/screen_changes.h"
#include "tests/support/scripted_client.h"

namespace {

// The tests walk through the painter's lists by key or by mouse and check which entry the cursor
// is on, what is shown about it, and what a choice finally writes into the source. Most waits are
// for a title or a prompt, because the next key must not be sent before the list or form that is
// to receive it is there.
struct screen_browsers : painter_test {
    const std::string objects = "OBJECTS IN DICTIONARY", fields = "FIELDS IN OBJECT",
                      in_code = "FIELDS DEFINED IN CODE";
    const std::string display_only = "display only (Y/N)?";

    // Adding 100 and dropping the first digit gives two digits: 6 becomes "106" and then "06", so
    // the name is u06. For numbers up to 99 the alphabetical order is thus the numerical one.
    static std::string numbered(const std::string& stem, int number) {
        return stem + std::to_string(100 + number).substr(1);
    }

    // A page has 12 rows in two columns, 24 entries in all. The first reversed cell found decides;
    // if it belongs to another entry, the wait goes on.
    static void wait_for_cursor_on(terminal& user, const std::string& entry) {
        user.wait_until(
            [&] {
                for (int row = 2; row < 14; ++row)
                    for (const int column : {2, 42})
                        if (user.at(row, column).reverse) return trimmed(user.text(row, column, 36)) == entry;
                return false;
            },
            "the cursor on " + entry);
    }
    static void answer(terminal& user, const std::string& prompt, const std::string& text) {
        user.wait_for(prompt);
        leave(user, text + keys::finish, prompt);
    }
    // Takes the chosen field as an input or for display, with nothing changed in its form.
    void add_chosen(terminal& user, bool as_input) const {
        // "n" puts the field on the unit with accept, "y" with display. The form that follows is
        // finished as it stands.
        user.wait_for(display_only);
        press(user, as_input ? "n" : "y", "ADDITION");
        leave(user, keys::finish, "ADDITION");
    }
};

}  // namespace

TEST_F(screen_browsers, thirty_units_are_paged_ordered_located_put_behind_and_printed) {
    std::string source = "menu zmenu option \"Go\" @1,1 exit end_menu\nprocedure chore end_procedure\n";
    // Counting down puts u28 first in the file and u01 last, so the order of the file and that of
    // the names can be told apart. Together with the menu and the procedure there are thirty
    // units. u01 alone has a window, which matters when another unit is painted behind it.
    for (int number = 28; number > 0; --number)
        source += "screen " + numbered("u", number) + (number == 1 ? " window @5,5 to @9,40" : "") +
                  "\n\tdisplay \"Text " + std::to_string(number) + ".\" @" + (number == 1 ? "6,7" : "12,7") +
                  "\nend_screen\n";
    terminal user = paint(source);
    wait_for_cursor_on(user, "zmenu");
    EXPECT_EQ(user.line(0), " SCREENS IN FILE - test" + std::string(48, ' ') + "more ->");
    // In file order the left column holds zmenu, chore and u28 to u19, so the right one begins
    // with u18.
    EXPECT_EQ(user.text(2, 0, 7) + user.text(3, 0, 6) + user.text(2, 40, 5), "M zmenuP chorS u18");
    // The first step goes to the right column and the second to the next page, whose first entry
    // is the 25th unit, u06.
    press(user, keys::right + keys::right, "<- more");
    wait_for_cursor_on(user, "u06");
    // Ordering by name keeps the cursor's place and not its entry: chore comes first, then u01 and
    // so on, so the 25th is now u24. The next key returns to the order of the file and to u06.
    user.type("o");
    wait_for_cursor_on(user, "u24");
    user.type("u");
    wait_for_cursor_on(user, "u06");

    user.type("l");
    answer(user, "String Pattern :", "nothing");
    user.wait_for("No match");
    leave(user, keys::enter, "No match");
    user.type("l");
    // The pattern may match a part of the name.
    answer(user, "String Pattern :", "27");
    wait_for_cursor_on(user, "u27");
    press(user, "s", "created");
    // The printout is found by its heading, as its file name isn't known here. The source has a
    // tab before display; the print must have eight blanks instead.
    EXPECT_NE(book.run("grep -h 'Text 27' $(grep -rl 'ZORPAINT FILE PRINT' .)").find("        display "),
              std::string::npos);
    leave(user, keys::enter, "created");

    // The star marks u27 as the unit to be painted behind the one that is opened.
    press(user, "d", "* u27");
    user.type("l");
    answer(user, "String Pattern :", "u01");
    press(user, keys::enter, "Text 1.");
    // Row 12 and column 7 of the source, counted from 0. The window of u01 must not shift the text
    // of the unit behind it.
    EXPECT_EQ(user.find("Text 27."), (terminal::position{11, 6}));
    press(user, keys::cancel, unit_list);
    // This view shows the unit alone, although u27 is still marked.
    press(user, "p", "Text 1.");
    EXPECT_EQ(user.find("Text 27.").row, -1);
    press(user, keys::cancel, unit_list);
    user.type(keys::cancel);
    EXPECT_EQ(user.wait_for_end(), 0);
}

TEST_F(screen_browsers, fields_are_picked_from_sixty_objects_and_two_dictionaries) {
    make_small_dictionary();
    std::string more = "FIELD note PIC x(30)\n";
    // The 59 objects a01 to a59 come before "parts" in the alphabet, which makes it the last name
    // and puts it on the third page.
    for (int number = 1; number < 60; ++number)
        more += "OBJECT " + numbered("a", number) + " TYPE TEXT FILE \"a\" RECORD note END-RECORD\n";
    define(more);
    // The second dictionary holds a single object and is made known to the painter through the
    // environment variable set next.
    define("FIELD remark PIC x(9) OBJECT personal TYPE TEXT FILE \"p\" RECORD remark END-RECORD", "mine");
    environment["ZORUSRDICT"] = "mine";
    // Only part-no gets documentation, and more lines of it than the box can show.
    write_documentation(book.directory / "firm", documentation_kind::field, "part-no", "Remark", 6);

    terminal user = paint("screen s primary parts\ndetail\n\taccept part-sales[2] @1,1\nend_screen\n");
    go_to(user, 3, 1);
    press(user, "f", fields);
    wait_for_cursor_on(user, "part-no");
    // The star marks the element that the unit already has.
    EXPECT_EQ(user.line(5) + user.line(6) + user.line(7), "  part-sales[1]* part-sales[2]  part-sales[3]");
    // The box ends with the fourth remark, so the fifth must not run over its frame.
    press(user, keys::help, "Remark 4.");
    EXPECT_EQ(user.text(16, 12, 4) + user.text(16, 64, 13), "x(6)Alpha numeric");
    EXPECT_EQ(user.find("Remark 5.").row, -1);
    // Two entries down is part-price, which has no remarks. Those of part-no have to be wiped and
    // not left standing.
    press(user, keys::down + keys::down, "9(4)V9(2)");
    EXPECT_EQ(user.find("Remark").row, -1);

    press(user, "f", objects + " - firm");
    user.type("f");
    answer(user, "Object :", "zzzzz");  // as long as the last name, and yet not that
    // No object has the name asked for, and the cursor ends up on the last one.
    wait_for_cursor_on(user, "parts");
    press(user, "n", objects + " - mine");
    press(user, keys::enter, "remark");
    press(user, keys::page_up, objects);
    press(user, "n", objects + " - firm");
    // Sixty objects fill two pages of 24 and half of a third. Arrows on both sides show that this
    // is the middle page.
    press(user, keys::right + keys::right, "<- more ->");
    user.type("f");
    // An exact name leads straight to the fields of that object, even from another page.
    answer(user, "Object :", "parts");
    // Going up leads to part-sales[3], the last field of the list, as the saved source shows.
    press(user, keys::up, fields);
    user.type(keys::enter);
    add_chosen(user, true);
    EXPECT_EQ(save(user),
              "screen s primary parts\ndetail\n\taccept part-sales[2] @1,1\n\taccept part-sales[3] "
              "@3,1\nend_screen\n");
}

TEST_F(screen_browsers, lists_stand_above_what_is_known_of_their_entries) {
    make_small_dictionary();
    terminal user = paint("screen s primary parts\ndetail\n\taccept part-sales[2] @1,1\nend_screen\n");
    go_to(user, 3, 1);
    // Three steps, each with its keys and the rows to be seen afterwards: the fields of the
    // object, the help for part-price two entries further down, and the objects of the dictionary.
    // The blank rows named in the later steps show that nothing of the earlier list or box is
    // left.
    expect_looks(user, {
                           {"f", R"(
0| FIELDS IN OBJECT - parts  {r1-16}
2|  part-no  {r2-37}
3|  part-name
4|  part-price
5|  part-sales[1]
6|* part-sales[2]
7|  part-sales[3]
14|┌──────────────────────────────────────────────────────────────────────────────┐
15|│ *Global dictionary : firm                                                    │
16|│  Local dictionary  :                                                         │
17|│                                                                              │
18|│ Find Other-field Fields-in-Code                                              │ ^33
19|│                                                                              │
20|│ ESC - Cancel, PageUp - Prev screen, F2 - Help, F3 - Command, F4 - Next screen│
21|│                  Use arrow keys to position on a field                       │
22|└──────────────────────────────────────────────────────────────────────────────┘)"},
                           {keys::help + keys::down + keys::down, R"(
2|  part-no
4|  part-price  {r2-37} ^38
15|│ Description :                                                                │
16|│ Picture:  9(4)V9(2)                                    Type : Numeric        │
18|│                                                                              │
20-21|│                                                                              │)"},
                           {"f", R"(
0| OBJECTS IN DICTIONARY - firm  {r1-21}
2|  parts  {r2-37}
3-7|
15|│ *Global dictionary : firm                                                    │
16|│  Local dictionary  :                                                         │
18|│ Find Next-dict Other-field Fields-in-Code                                    │ ^43
20|│ ESC - Cancel, PageUp - Prev screen, F2 - Help, F3 - Command, F4 - Next screen│
21|│                  Use arrow keys to position on an object                     │)"},
                       });
}

TEST_F(screen_browsers, objects_above_the_users_security_level_are_not_listed) {
    make_small_dictionary();
    define("FIELD wage PIC 9(5) OBJECT wages TYPE TEXT FILE \"w\" RECORD wage END-RECORD");
    ASSERT_EQ(open_dict(book.directory / "firm", false), 0);
    // The levels are written straight into the object records of the dictionary, which is closed
    // again before the painter starts.
    for (const auto& [object, level] : {std::pair("parts", 8), {"wages", 9}}) {
        ASSERT_EQ(read_object(0, object), 0);
        put(dict.obj.data(), dict_object::obj_sec, level);
        ASSERT_EQ(upd_dict(dictionary_files[object_file], 0), 0);
    }
    close_dict();
    // The user's level falls from 9 to 8. "parts" at 8 is equal to it and stays in the list,
    // "wages" at 9 is above it and must go.
    book.run("sed -i 's/:9:E/:8:E/' \"$TALVEN/lib/zoruser\"");

    // The unit names "wages" first, so a list that opens on "parts" has really left it out.
    terminal user = paint("screen s select * from wages parts\nend_screen\n");
    user.wait_for(canvas);
    press(user, "f", objects);
    // The first round sees the objects that the unit uses. Going to the fields and back leads to
    // the dictionary's own list, which has to hide the same object.
    for (const char* list : {"the unit's", "the dictionary's"}) {
        wait_for_cursor_on(user, "parts");
        EXPECT_EQ(user.find("wages").row, -1) << list;
        press(user, keys::enter, fields);
        press(user, "f", objects);
    }
}

TEST_F(screen_browsers, a_workstation_client_clicks_through_lists_and_forms) {
    make_small_dictionary();
    std::string others;
    // With "stock" there are 26 units. A page holds 24, so u25 and "stock" are the two entries of
    // the second page.
    for (int number = 1; number < 26; ++number) others += "screen " + numbered("u", number) + " end_screen\n";
    book.write_file("test.spl", others + "screen stock primary parts\nend_screen\n");
    environment["TALVEN"] = book.installation;
    environment["TMPDIR"] = book.temporaries;
    scripted_client user({"env", "-C", book.directory, book.installation / "bin/zorpaint", "-I", "test"},
                         {.environment = environment});
    user.wait_for("u24");
    // The click lands on the "more ->" at the right end of the title; the one below, at column 69,
    // lands on "<- more" and pages back.
    user.point(client_mouse::click, 0, 76);
    user.wait_for("stock");
    user.point(client_mouse::click, 0, 69);
    user.wait_for("u24");
    user.point(client_mouse::click, 0, 77);
    // Row 2 has the first entry, u25, so row 3 is "stock".
    user.point(client_mouse::double_click, 3, 5);
    user.wait_for("Blank");
    // The mouse counts from 0, so this is the place that the saved source calls @6,11.
    user.point(client_mouse::click, 5, 10);
    user.press("f");
    user.wait_for(fields);
    // The second entry in the list of fields, part-name.
    user.point(client_mouse::click, 3, 5);
    user.press(client_keys::enter);
    user.wait_for(display_only);
    user.click("No");
    user.wait_for("FIELD ADDITION");
    user.press(client_keys::finish);
    // A double click on the new field opens its form again, where the picture input is clicked and
    // filled.
    user.point(client_mouse::double_click, 5, 12);
    user.wait_for("FIELD MODIFY");
    user.point(client_mouse::click, 6, 32);
    user.enter("x(5)");
    user.press(client_keys::finish);
    user.point(client_mouse::click, 2, 3);
    user.press("i");
    user.wait_for("Insert text");
    user.enter_and_click("Parts", "Accept");
    // Opening the text and accepting it unchanged must neither double it nor move it.
    user.point(client_mouse::double_click, 2, 4);
    user.wait_for("Insert text");
    user.click("Accept");
    user.press("Z");
    user.press("Z");
    user.wait_for(unit_list);
    user.press(client_keys::cancel);
    user.click("Yes");
    EXPECT_EQ(user.wait_for_end(), 0);
    // The units before "stock" are cut off by their length, so they must have been saved unchanged
    // for the rest to match.
    EXPECT_EQ(file("test.spl").substr(others.size()),
              "screen stock primary parts\ndetail\n\taccept part-name @6,11 pic x(5)\nbefore\n\tdisplay "
              "\"Parts\" @3,4\nend_screen\n");
}

TEST_F(screen_browsers, an_unknown_field_is_defined_on_the_spot) {
    terminal user = paint("field amount pic 9(5) own pic 9\n  SCREEN main LOCAL own pic x\nEND-SCREEN\n");
    go_to(user, 2, 2);
    press(user, "f", in_code);
    wait_for_cursor_on(user, "main.own");
    // The screen's own "own" hides the global field of that name, so "amount" is the last entry
    // and the row below it is empty.
    EXPECT_EQ(user.line(3) + user.line(4), "  amount");

    // Sends an answer that must be turned down and dismisses the complaint, so that the same
    // prompt can be answered again.
    const auto refused = [&](const std::string& prompt, const std::string& text,
                             const std::string& complaint) {
        user.wait_for(prompt);
        press(user, text + keys::enter, complaint);
        leave(user, keys::enter, complaint);
    };
    // The first round defines a local field and takes it as an input, the second defines a global
    // one and displays it.
    for (const bool is_local : {true, false}) {
        user.type("o");
        if (is_local) refused("Field name :", "a.b", "Invalid field name");
        // The name is typed with a capital, and the source gets it in lower case.
        answer(user, "Field name :", is_local ? "Near" : "far");
        user.wait_for("Field unknown - create");
        press(user, "y", "Is this a local field");
        user.type(is_local ? "y" : "n");
        // A definition with a further statement behind it is refused, as is an unknown type in the
        // other round.
        if (is_local) refused("Definition :", "pic x exit", "Errors found in field definition");
        if (!is_local) refused("Definition :", "pic 99 type nonsense", "Errors found in field definition");
        answer(user, "Definition :", is_local ? "pic x(12)" : "pic 99 occurs 3");
        // "occurs 3" allows the subscripts 1 to 3, so nothing, 0 and 4 are refused and 2 is taken.
        if (!is_local) {
            for (const char* wrong : {"", "0", "4"})
                refused("Subscript (none) :", wrong, "Invalid subscript");
            answer(user, "Subscript (none) :", "2");
        }
        add_chosen(user, is_local);
        if (!is_local) break;
        go_to(user, 4, 2);
        // The field just defined is now listed under its screen's name, with a star because it is
        // on the unit.
        press(user, "f", "* main.near");
    }
    // The global field goes in front of the screen and the local one between the screen's name and
    // its first LOCAL. The old clause is moved to a line of its own but keeps its spelling.
    EXPECT_EQ(save(user),
              "field amount pic 9(5) own pic 9\nfield far pic 99 occurs 3\n  SCREEN main\nlocal field near "
              "pic x(12)\n"
              "  LOCAL own pic x\ndetail\n\taccept near @2,2\n\tdisplay far[2] @4,2\nEND-SCREEN\n");
    // The saved source has to compile with both definitions in their new places.
    book.run("zorcmp -n test");
}
