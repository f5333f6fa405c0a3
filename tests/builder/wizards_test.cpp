// The where editor, its grid, the expression wizard and the calculation form on a terminal.
#include "tests/builder/builder_fixture.h"
#include "tests/support/expect_holds.h"

// Keys, and a text that they bring; with a leading '!' one that they take away.
using dialogue = std::vector<std::pair<std::string, std::string>>;

namespace {

// Tests play keys on a terminal through talk, then check the outcome in the saved enquiry, in the
// rows it selects, or in both. The order matters: saved() writes the enquiry, and rows() and
// words_of_file() read what was written, so they come after it.
struct wizards_test : builder_test {
    // Steps are played strictly in order, and each waits for its own outcome before the next keys
    // are typed. So {"y", "!Fld~Where"} types y and goes on once Fld~Where has left the screen,
    // while {"", main_screen} types nothing and just waits.
    static void talk(terminal& user, const dialogue& steps) {
        for (const auto& [typed, awaited] : steps) {
            // The mark is cut off before the text is looked for, so a text that itself begins with
            // an exclamation mark can't be awaited here.
            if (awaited.starts_with('!'))
                leave(user, typed, awaited.substr(1));
            else
                press(user, typed, awaited);
        }
    }

    // Needs a terminal that was just opened. The first w brings the where editor and the second,
    // typed inside it, the grid.
    static void open_grid(terminal& user) {
        talk(user, {{"", main_screen}, {"w", "Fld~Where"}, {"w", "Criteria1"}});
    }

    // The text of the saved enquiry, with one blank between its words.
    std::string saved(terminal& user) const {
        // Tests call this right after they leave the grid or the editor, so the main screen may
        // still be on its way when the saving keys are due.
        user.wait_for(main_screen);
        save(user);
        return words_of_file();
    }
    // Reading by words makes line breaks and indents count as one blank, so a test need not know
    // where the enquiry breaks its lines. Every word gets a blank behind it, also the last one; an
    // empty file gives an empty text.
    std::string words_of_file() const {
        std::istringstream words(file());
        std::string text;
        for (std::string word; words >> word;) text += word + ' ';
        return text;
    }

    std::string rows() const {
        // Everything from "format is" on is replaced in a copy, so the saved enquiry itself stays
        // as it was. If those words don't occur, find gives npos, substr takes the whole text and
        // the new format is put behind it.
        book.write_file("rows.enq", file().substr(0, file().find("format is")) + "format is external\n");
        run_enquiry("-b rows.enq");
        // The carriage returns are removed so that the expected rows can be written with plain
        // line ends.
        return book.run("tr -d '\\r' < rows.txt");
    }

    const std::string enter = keys::enter, cancel = keys::cancel;
};

}  // namespace

// The condition is put together from pieces on lines of their own: a field, an operator and a
// value. Accepting it while it still ends with the operator must give the error and keep the
// editor open, so that the missing 1002 can be typed in.
TEST_F(wizards_test, the_editor_takes_fields_from_its_list_and_refuses_errors) {
    terminal user = open("select town from c = customers\n");
    talk(user, {{"", main_screen},
                {"w", "*c.town"},
                {"f" + keys::down + "s", "*c.cust-no"},
                {keys::down + "c" + keys::down + ">" + keys::finish, "*>"},
                {"a", "End of text"},
                {enter, "Errors found in expression"},
                {enter + "c" + keys::down + keys::down + keys::down + "1002" + keys::finish, "1002"},
                {cancel, "Save changes ?"},
                {"y", "!Fld~Where"}});
    // The blank at the end is the one that words_of_file puts behind the last word. It shows that
    // the number ends there and isn't the start of a longer one.
    EXPECT_HOLDS(saved(user), "where c.cust-no > 1002 ");
}

TEST_F(wizards_test, what_does_not_fit_stays_as_it_is) {
    std::string ten_lines = "select town from customers where\ncust-no > 0\n";
    // One condition stands in the text already and the loop adds nine, which makes ten lines of
    // condition.
    for (int line = 1; line < 10; line++) ten_lines += "and cust-no > 0\n";
    terminal first = open(ten_lines);
    talk(first, {{"", main_screen}, {"w", "lines exceed the limit"}});

    // This condition is short enough for the editor but not simple enough for the grid. The
    // refusal must lead back to the editor, and accepting there must save the condition with the
    // words it had.
    terminal second = open("select town from customers where not (cust-no = 1 and town = \"York\")\n");
    talk(second, {{"", main_screen},
                  {"w", "Fld~Where"},
                  {"w", "too complex"},
                  {enter, "Fld~Where"},
                  {"a", "!Fld~Where"}});
    EXPECT_HOLDS(saved(second), "where not (cust-no = 1 and town = \"York\" ) ");

    // Cutting from the last "and" takes off the tenth line. The nine that are left open in the
    // editor and also in the grid.
    terminal third = open(ten_lines.substr(0, ten_lines.rfind("and")));
    open_grid(third);
    // The new LIKE criterion is the tenth, so accepting is refused. Once it is deleted there are
    // nine again and the same key leaves the grid.
    talk(third, {{"n", "Relationship"},
                 {"l", "Literal Value"},
                 {"vx" + enter, "Criteria1"},
                 {"a", "Too many criteria."},
                 {enter + "d", "!LIKE"},
                 {"a", "!Criteria1"}});

    // A field that finds no room in its line is for the next one.
    std::string five_fields;
    // With its leading blank one field takes 15 characters, so five take 75. A sixth would need
    // 90, more than the 80 columns of the screen.
    for (int field = 0; field < 5; field++) five_fields += " customers.town";
    terminal fourth = open("select customers.town from customers\n");
    talk(fourth, {{"", main_screen},
                  {"w", "Fld~Where"},
                  {"ssssss", "no more space in this line"},
                  {enter, five_fields}});  // without the mark of the current line
}

TEST_F(wizards_test, between_in_and_abs_with_go_back) {
    terminal user = open("select quantity from order-lines\n");
    open_grid(user);
    // A criterion added in the same column is joined with AND. The step with keys::right moves to
    // the next column, whose criterion is joined with OR. The value 9 is entered and deleted at
    // once, so it must not turn up in the list of the saved condition.
    talk(user, {{"n", "Relationship"},
                {"g", "Criteria1"},  // Go Back at the first menu leaves
                {"nbv1.5" + enter, "please enter numeric value."},
                {enter + "3" + enter, "BETWEEN 3 AND"},
                {"g", "INPUT VALUE"},
                {enter, "BETWEEN 3 AND"},  // the old value was offered
                {"elv2" + enter + "op", "AND ( 2 +"},
                {"gg", "Right-Bracket"},
                {"omua", "Field  or"},
                {cancel + "av-3" + enter, "( 2 * ABS ( -3 )"},
                {"re", "Criteria1"},
                {"nniv", "IN  (  VALUE"},
                {"v9" + enter + "dv", "IN  (  VALUE"},
                {"v4" + enter + "vev2" + enter + "opv3" + enter + "e", "( 2 + 3 )"},
                {"a", "[AND].."},
                {keys::right + "nre", "Literal Value"},
                {"v10" + enter + "a", "!Criteria1"}});
    // The brackets show how the grid groups: one pair for each criterion, one around those of a
    // column that holds several, and OR between the columns.
    EXPECT_HOLDS(
        saved(user),
        "( ( quantity BETWEEN 3 AND ( 2 * ABS ( -3 ) ) ) AND ( quantity NOT IN { 4, ( 2 + 3 ) } ) ) OR "
        "( quantity = 10 )");
    // The upper limit is 2 * ABS ( -3 ) = 6 and the list excludes 4 and 2 + 3 = 5. Of the
    // quantities from 3 to 6 that leaves 3 and 6, and the second column adds 10.
    EXPECT_EQ(rows(), "6\n10\n");
}

// They are typed as on a screen, where digits alone are no number. Only in an expression they count days.
TEST_F(wizards_test, dates_and_times_are_saved_as_the_moments_that_are_meant) {
    // The same text goes to the builder's definitions and to the program that fills the file, so
    // both work with one record layout.
    const std::string visits =
        "FIELD due TYPE DATE FIELD opens TYPE TIME FIELD done TYPE DATE-TIME\n"
        "OBJECT visits TYPE INDEXED FILE \"visits\" RECORD due opens done END-RECORD KEY IS due UNIQUE\n";
    define(visits);
    // Three of the four records fail in exactly one condition, by one day or one minute: the first
    // by its due date, the third with 11:59 and the fourth with 13:04. Values stay in the record
    // between the inserts, so the second is stored with 12:00 and 13:05 as well, and the fourth
    // has to set its time back to 12:00.
    book.compile("main", visits + R"(
        PROCEDURE main OPEN visits CREATE
          SET opens = 12:00 SET done = date-time(1-MAR-2030, 13:05, TRUE)
          SET due = 31-DEC-2029 INSERT visits  SET due = 1-JAN-2030 INSERT visits
          SET due = 2-JAN-2030 SET opens = 11:59 INSERT visits
          SET due = 3-JAN-2030 SET opens = 12:00 SET done = date-time(1-MAR-2030, 13:04, TRUE) INSERT visits
        END-PROCEDURE)");
    // The program creates and fills the file, so it must have run before rows() selects from it.
    book.run_batch();
    terminal user = open("select due from visits\n");
    open_grid(user);
    // The digits 311229 become 31-DEC-2029, while the 7 behind the plus remains a number. A bare
    // 12 is completed to 12:00:00, and a date without a time, such as 31.12.2030, to midnight. The
    // day comes before the month: 1/3/2030 is the first of March.
    talk(user, {{"nrrv311229" + enter, "Criteria1"},
                {"nrlefsopv7" + enter + "e", "[AND].."},
                {keys::down + "nrav25:00" + enter, "please enter time value."},
                {enter + "12" + enter, "12:00:00"},
                {keys::down + "nbv14:30" + enter, "please enter date value."},
                {enter + "1/3/2030 13:05" + enter, "BETWEEN {ts"},
                {"g", "INPUT VALUE"},
                {enter, "BETWEEN {ts"},
                {"v31.12.2030" + enter, "!Relationship"},
                {"a", "!Criteria1"}});
    EXPECT_HOLDS(saved(user),
                 "( due > 31-DEC-2029 ) AND ( due < due + 7 ) AND ( opens >= 12:00:00 ) AND "
                 "( done BETWEEN {ts '2030-03-01 13:05:00'} AND {ts '2030-12-31 00:00:00'} )");
    // Just the second record is left. It stands on the very limits of the time and the date-time,
    // so this also shows that >= and BETWEEN include them.
    EXPECT_EQ(rows(), "01-JAN-2030\n");
}

TEST_F(wizards_test, substring_concat_and_input_with_go_back) {
    terminal user = open("select town from customers\n");
    open_grid(user);
    // Both function dialogs are first accepted too early and must stay open with a message. Going
    // back from AND must bring the SUBSTRING dialog with its string still filled in. The input
    // form takes prompt, help, case and length in this order; the help is left empty and so is
    // missing from the saved text.
    talk(user, {{"nbus", "   FROM:"},
                {"a", "Need finish all the entry."},
                {enter + "svH,ul'l" + enter + "fv1" + enter + "tv3" + enter + "a", "AND"},
                {"g", "STRING: \"H,ul'l\""},
                {"auo", "STRING  ,"},
                {"a", "please select STRING."},
                {enter + "sv'\"x" + enter, "both kinds of quotes"},
                {enter + "Le" + enter + "sfsa", "Criteria1"},
                {"nnli" + enter, "Please enter prompt"},
                {enter + "Not in" + enter + enter + "u" + enter + "99" + enter, "Invalid length"},
                {enter + "5" + enter, "Criteria1"},
                {"a", "!Criteria1"}});
    EXPECT_HOLDS(saved(user),
                 "( ( town BETWEEN SUBSTRING ( \"H,ul'l\", 1, 3) AND CONCAT ( \"Le\", town ) ) AND "
                 "( town NOT LIKE INPUT ALPHA uppercase right-justify 5 prompt is \"Not in\" ) )");
    // The closing "true" gives the command a status of zero although the enquiry itself can't be
    // carried out, so the message is what counts.
    EXPECT_HOLDS(run_enquiry("-b test.enq; true"), "INPUT can't be answered in batch");  // so it was compiled
}

namespace {

// One step of a case in the table below. The rows there are filled by position and leave out what
// is at the end, so the order of the members and their defaults are part of the table's meaning.
struct wizard_move {
    std::string keys;
    std::string shown, result;  // what they bring: a text, and the result line unless that is `covered`
    std::string back = "g";     // takes the move back; empty when nothing does
    std::size_t undone = 1;     // how many moves go with it
    std::string redo = "";      // when an old answer is offered; else the moves are made again
};
// An empty text means two things, depending on its place: as `back` it says that the move stays,
// as `result` it says that the result line must be blank. A line that can't be compared needs
// `covered` instead.
const std::string covered = "?", kept = "";

}  // namespace

static void wait_for_outcome(terminal& user, const wizard_move& move) {
    // The result line is read from column 38 to the edge of the screen, 42 characters.
    constexpr int result_row = 6, result_column = 38;
    const auto stands = [&] {
        std::string result = user.text(result_row, result_column, 80 - result_column);
        // On a blank line find_last_not_of gives npos, and npos + 1 is 0, so the whole text is
        // erased and equals an empty result.
        result.erase(result.find_last_not_of(' ') + 1);
        // Both must hold at the same moment. Some moves stay in the same menu: after the left
        // bracket "Negative" is shown as before, and just the result line tells that the key has
        // been taken.
        return user.find(move.shown).row >= 0 && (move.result == covered || result == move.result);
    };
    user.wait_until(stands, move.shown + " with the result '" + move.result + "'");
}

// Each move is made, taken back and made again.
TEST_F(wizards_test, go_back_undoes_every_step_also_inside_the_dialogs) {
    const std::string numbers = "select quantity from order-lines\n", texts = "select town from customers\n";
    // Each name stands for a text that tells where the wizard is. The case of letters and the
    // number of blanks count: "Input value at" belongs to a menu, "INPUT VALUE" to the entry of a
    // literal.
    const std::string value = "Input value at", literal = "INPUT VALUE", picker = "FIELDS",
                      operand = "Negative", operation = "Operator eg", abs = "Field  or",
                      substring = "   FROM:", concat = "STRING  ,", in = "Value  ,", grid = "Criteria1";
    const wizard_move between{"b", value, "BETWEEN"};
    // A case gives the enquiry to start from, the moves that build a criterion, and the condition
    // that must come out. Since moves are undone by going back in this list, a row can't be
    // removed or inserted without looking at the `undone` of the rows behind it.
    const struct {
        std::string enquiry;
        std::vector<wizard_move> moves;
        std::string condition;
    } cases[] = {
        {numbers,
         {{"n", "Between", "NOT"},
          {"b", value, "NOT BETWEEN"},
          {"v", literal, "NOT BETWEEN", cancel},
          {"3" + enter, value, "NOT BETWEEN 3 AND", "g", 1, enter},
          {"e", operand, "NOT BETWEEN 3 AND"},
          {"l", operand, "NOT BETWEEN 3 AND ("},
          {"n", "Function", "NOT BETWEEN 3 AND ( -"},
          {"f", picker, "NOT BETWEEN 3 AND ( -", "b"},
          {"s", "Right-Bracket", "NOT BETWEEN 3 AND ( - quantity"},
          {"r", "Expression - End", "NOT BETWEEN 3 AND ( - quantity )"},
          {"o", "Remainder", "NOT BETWEEN 3 AND ( - quantity )"},
          {"p", "Left-Bracket", "NOT BETWEEN 3 AND ( - quantity ) +"},
          {"v", literal, "NOT BETWEEN 3 AND ( - quantity ) +", cancel},
          {"9" + enter, operation, "NOT BETWEEN 3 AND ( - quantity ) + 9", cancel, 1, enter},
          {"e", grid, covered, kept}},
         "quantity NOT BETWEEN 3 AND ( - quantity ) + 9"},
        {numbers,
         {between,
          {"e", operand, "BETWEEN"},
          {"v1" + enter, operation, "BETWEEN 1", kept},
          {"e", value, "BETWEEN 1 AND"},
          {"f", picker, "BETWEEN 1 AND", cancel},
          {"s", grid, covered, kept}},
         "quantity BETWEEN 1 AND quantity"},
        {numbers,
         {between,
          {"u", "ABS", "BETWEEN"},
          {"a", abs, "BETWEEN ABS", cancel},
          {"f", picker, covered, "b"},
          {"s", value, "BETWEEN ABS ( quantity ) AND", "g", 2},
          {"e", operand, "BETWEEN ABS ( quantity ) AND"},
          {"u", "ABS   ", "BETWEEN ABS ( quantity ) AND"},
          {"a", abs, "BETWEEN ABS ( quantity ) AND ABS", cancel},
          {"v", literal, "BETWEEN ABS ( quantity ) AND ABS", cancel},
          {"7" + enter, operation, "BETWEEN ABS ( quantity ) AND ABS ( 7 )", "g", 2},
          {"o", "Remainder", "BETWEEN ABS ( quantity ) AND ABS ( 7 )"},
          {"mua", abs, covered, kept},
          {"e", "ABS  (  Expression  )", ""},
          {"v", literal, "", cancel},
          {"2" + enter, operation, "2", "g", 1, enter},
          {"e", "( 2 )", covered, "g", 4},
          {"e", grid, covered, kept}},
         "quantity BETWEEN ABS ( quantity ) AND ABS ( 7 ) * ABS ( 2 )"},
        {numbers,
         {{"i", in, "IN", cancel},
          {"v", "IN  (  VALUE", ""},
          {"v", literal, "", cancel},
          {"4" + enter, in, "IN", "d", 3},
          {"v", "IN  (  VALUE", ""},
          {"f", picker, "", "b"},
          {"s", in, "IN", kept},
          {"v", "IN  (  VALUE", "", cancel},
          {"e", operand, ""},
          {"v5" + enter + "e", in, "IN", kept},
          {"vu", "ABS   ", "", kept},
          {"a", abs, "ABS", cancel},
          {"v6" + enter, in, "IN", kept},
          {"a", grid, covered, kept}},
         "quantity IN { 4, quantity, 5, ABS ( 6 ) }"},
        {texts,
         {between,
          {"i", "Justify :", "BETWEEN INPUT", cancel},
          {"a" + enter, "Please enter help", "BETWEEN INPUT", cancel, 2},
          {"h" + enter + "l" + enter + "2" + enter, " AND", covered, "g", 2, enter + enter + enter + enter},
          {"v", literal, covered, cancel},
          {"z" + enter, grid, covered, kept}},
         "town BETWEEN INPUT ALPHA lowercase right-justify 2 help is \"h\" prompt is \"a\" AND \"z\""},
        {texts,
         {between,
          {"u", "CONCAT", "BETWEEN"},
          {"s", substring, "BETWEEN SUBSTRING", cancel},
          {"s", " Go Back", "BETWEEN SUBSTRING"},
          {"f", picker, covered, "b", 2},
          {"s", "STRING: town", "BETWEEN SUBSTRING", kept},
          {"f", " Go Back", "BETWEEN SUBSTRING"},
          {"v", "Numeric or Numeric", "BETWEEN SUBSTRING", cancel, 2},
          {"1" + enter, "FROM: 1", "BETWEEN SUBSTRING", kept},
          {"t", " Go Back", "BETWEEN SUBSTRING", cancel},
          {"e", "SUBSTRING (  String", "", "g", 2},
          {"v", literal, "", cancel},
          {"3" + enter, operation, "3", "g", 1, enter},
          {"e", "TO: 3", "BETWEEN SUBSTRING", kept},
          {"a", value, "BETWEEN SUBSTRING ( town, 1, 3) AND"},
          {"fs", grid, covered, kept}},
         "town BETWEEN SUBSTRING ( town, 1, 3) AND town"},
        {texts,
         {between,
          {"u", "CONCAT", "BETWEEN"},
          {"o", concat, "BETWEEN CONCAT", cancel},
          {"s", "CONCAT  (  STRING", ""},
          {"v", literal, "", cancel},
          {"a" + enter, concat, "BETWEEN CONCAT", "d", 3},
          {"s", "CONCAT  (  STRING", ""},
          {"f", picker, "", cancel},
          {"s", concat, "BETWEEN CONCAT", kept},
          {"s", "CONCAT  (  STRING", ""},
          {"u", "SUBSTRING", ""},
          {"s", substring, "SUBSTRING", cancel},
          {cancel + "gg", concat, "BETWEEN CONCAT", kept},
          {"a", value, "BETWEEN CONCAT ( \"a\", town ) AND"},
          {"fs", grid, covered, kept}},
         "town BETWEEN CONCAT ( \"a\", town ) AND town"},
    };
    for (const auto& each : cases) {
        terminal user = open(each.enquiry);
        open_grid(user);
        // These two moves stand before the ones of the case, so that its first move has a state to
        // go back to. The opening of the grid has no keys and is kept; the n after it can be taken
        // back to the grid.
        std::vector<wizard_move> moves{{"", grid, covered, kept}, {"n", "Relationship", ""}};
        moves.insert(moves.end(), each.moves.begin(), each.moves.end());
        for (std::size_t at = 0; at < moves.size(); at++) {
            const wizard_move& move = moves[at];
            // The number counts the two moves put in front, so move 2 is the first one in the
            // table.
            SCOPED_TRACE(each.condition + ", move " + std::to_string(at));
            // Keys and outcome are given apart because going back types the key of one move and
            // must bring the outcome of an earlier one.
            const auto make = [&](const std::string& typed, const wizard_move& outcome) {
                user.type(typed);
                wait_for_outcome(user, outcome);
            };
            make(move.keys, move);
            if (move.back == kept) continue;
            // The state to be found again is that of the move before the undone ones. For the 4 in
            // the IN list, "d" with 3 undone leads back to the outcome of "i", where the list is
            // still empty.
            make(move.back, moves[at - move.undone]);
            // Here the dialog still holds the old answers. They are confirmed by the keys in
            // `redo`, and the loop below is then skipped.
            if (!move.redo.empty()) make(move.redo, move);
            // Repeats the undone moves from the oldest to this one. With 3 undone at move 5 these
            // are 3, 4 and 5, which leaves the wizard where the next row expects it.
            for (std::size_t again = at + 1 - move.undone; move.redo.empty() && again <= at; again++)
                make(moves[again].keys, moves[again]);
        }
        leave(user, "a", grid);
        // A single criterion is saved in one pair of brackets, which the table leaves out.
        EXPECT_HOLDS(saved(user), "( " + each.condition + " )");
    }
}

TEST_F(wizards_test, like_is_offered_for_texts_only) {
    terminal user = open("select quantity from order-lines\n");
    open_grid(user);
    // Waiting for the menu's Go Back makes sure that the menu is drawn before Like is looked for;
    // on an unfinished screen its absence would prove nothing.
    press(user, "n", "Go Back");
    EXPECT_LT(user.find("Like").row, 0);
    // The second n leads to the menu for NOT. It also has a Go Back, so the first menu must be
    // seen to go before the second is awaited.
    talk(user, {{"n", "!Relationship"}, {"", "Go Back"}});
    EXPECT_LT(user.find("Like").row, 0);
}

TEST_F(wizards_test, a_workstation_client_clicks_in_editor_grid_and_wizard) {
    std::string fields, names;
    // Thirty fields are more than the lists show at once, so the scroll bar is needed to reach the
    // ones picked below.
    for (int number = 10; number < 40; ++number) {
        fields += "FIELD part" + std::to_string(number) + " PIC 9\n";
        names += " part" + std::to_string(number);
    }
    define(fields + "OBJECT wide TYPE INDEXED FILE \"wide\" RECORD" + names +
           " END-RECORD KEY IS part10 UNIQUE");
    scripted_client user = open_at_client("select part10 from wide\n");
    const std::string page_down = "t4S";  // on the scroll bar
    user.click("Where");
    user.wait_for("WHERE CONDITION");
    user.point(client_mouse::click, 15, 20);  // the third line
    user.reply(page_down);
    user.wait_for("part20");
    user.point(client_mouse::double_click, 3, 12);
    user.wait_for("* part20");
    user.point(client_mouse::double_click, 15, 20);
    // The edit goes through nine lines. Index 2 is the third line, where part20 was put; the
    // others are passed with enter alone.
    for (int line = 0; line < 9; line++)
        line == 2 ? user.enter("part20 > 1") : user.press(client_keys::enter);

    user.click("Wizard");
    user.wait_for("Criteria1");
    user.reply(page_down);
    user.wait_for("part39");
    // The cell is found where the row of part30 meets the column of Criteria2, so the test doesn't
    // depend on fixed places in the grid.
    const client_field row = user.field("part30"), column = user.field("Criteria2");
    user.point(client_mouse::double_click, static_cast<int>(row.row), static_cast<int>(column.col) + 2);
    user.wait_for("Relationship");
    user.click("In");
    // Two ways to pick a field are tried: a double click takes the one in row 7, and a click
    // followed by Select the one in row 8. After the scrolling these are part26 and part27.
    for (const int picked_row : {7, 8}) {
        user.click("Value");
        user.click("Field");
        user.wait_for("FIELDS");
        user.reply(page_down);
        user.wait_for("part39");
        user.point(picked_row == 7 ? client_mouse::double_click : client_mouse::click, picked_row, 5);
        if (picked_row == 8) user.click("Select");
    }
    // The second value must be in the list before it can be pointed at and deleted.
    user.wait_for("part27");
    user.point(client_mouse::click, 19, 5);  // the second value
    user.click("Delete");
    user.click("Accept");
    user.wait_for("Criteria1");
    user.click("Accept");
    user.wait_for(main_screen);
    user.press(client_keys::cancel);
    user.click("Yes");
    // The file is read after the program has ended, so what was confirmed with Yes has been
    // written by then.
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_HOLDS(words_of_file(), "( part20 > 1 ) OR ( part30 IN { part26 } )");
}

TEST_F(wizards_test, an_empty_text_becomes_a_blank) {
    terminal user = open("select town from customers\n");
    open_grid(user);
    // The two quotes are typed as the value, which gives a text without characters that the wizard
    // accepts as an answer.
    talk(user, {{"nrev\"\"" + enter, "Criteria1"}, {"a", "!Criteria1"}});
    EXPECT_HOLDS(saved(user), "( town = \" \" )");
}

TEST_F(wizards_test, a_part_of_a_cell_is_corrected_or_deleted) {
    terminal user =
        open("select cust-no from customers where cust-no > 1 and cust-no < 5 and cust-no <> 3\n");
    open_grid(user);
    // The cell holds three conditions, so correcting and deleting first ask which one is meant.
    // The corrected part is typed with its operator, so < 5 becomes <= 1002 in one entry.
    talk(user, {{enter, "Select Expression"},
                {keys::down + enter, "INPUT VALUE"},
                {"<= 1002" + enter, "!Select Expression"},
                {"d", "Select Expression"},
                {"d", "!Select Expression"},
                {cancel, "Save changes ?"},
                {"y", "!Criteria1"}});
    // Called for the saving alone; the rows tell whether the right parts are left. With the old
    // limit of 5 neither 1001 nor 1002 could be selected.
    saved(user);
    EXPECT_EQ(rows(), "1001\n1002\n");
}

TEST_F(wizards_test, calculations_and_inputs_come_from_the_form) {
    terminal user = open("select stock from items where item-no = \"D-450\"\n");
    // Wrong answers come first at each entry, and after the message the form must still be there
    // to take a right one. The first calculation is made with the wizard; the third is typed,
    // found incomplete and given up.
    talk(user, {{"", main_screen},
                {"s", "OBJECTS"},
                {"cstock" + enter, "Field 'stock' is not a calculation"},
                {enter + "cnet*10" + enter, "Invalid name"},
                {enter + "-Twice" + enter + "x" + enter, "Enter C or I only"},
                {enter + enter, "Calculation wizard ?"},
                {"ynefsomv2" + enter + "e", "!CALCULATION"},
                {"cwho" + enter + "i" + enter + "q" + enter, "Type not in allowed set"},
                {enter + "a" + enter + "Who" + enter + "u" + enter + "-3" + enter, "Invalid length"},
                {enter + keys::up + "l" + enter + "8" + enter, "!CALCULATION"},
                {"cthird" + enter + enter, "Calculation wizard ?"},
                {"nstock -" + enter, "End of text found"},
                {enter, "Errors found in expression"},
                {enter + cancel, "!CALCULATION"},
                {cancel, "!OBJECTS"}});
    // The names are saved in small letters. "from" directly behind the prompt shows that the
    // calculation given up has left nothing in the enquiry.
    EXPECT_HOLDS(saved(user),
                 "-twice = stock * 2 who = input alpha lowercase justify 8 prompt is \"Who\" from");
}
