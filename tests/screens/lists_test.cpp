// Lists in a review area: paging, FIND, and that the marked line is always the current record.
#include <algorithm>
#include <random>
#include <utility>

#include "tests/screens/clerk.h"
#include "tests/support/storm_setting.h"

using namespace keys;

// The screens place their first row with @ 3,3, counting from one, while the terminal counts rows
// and columns from zero, so that row is 2 here. The number of lines must agree with the OCCURS 4
// of the screens that use it.
constexpr int first_row = 2, lines = 4;
const std::string marker = "◆";

// The mode Tell shows the current record's code and how often it has run, so that a test knows when the
// program has dealt with all keys before it. A town named "ask", "skip" or "undo" is no town.
static std::string list_screen(const std::string& clauses) {
    // The clauses go between the screen's name and REVIEW, so they may hold a selection as well as
    // review options. A town of "skip" leaves the entry before anything is stored, and "undo"
    // opens a transaction that CONFIRMED rolls back. Only "ask" and the remove mode wait for an
    // answer. The DISPLAY stands on row 10, below the four lines of the list.
    return R"(
        FIELD told PIC 9999
        MODE tell PROMPT "Tell" PERFORM telling
        SCREEN main )" +
           clauses + R"( REVIEW OCCURS 4 ALLOW search entry correct remove tell
        DETAIL
            ACCEPT code @ 3,3
            ACCEPT town @ 3,10
            ACCEPT credit @ 3,20 DEFAULT 5
            IF town = "skip" CONTINUE-ENTRY END-IF
            IF town = "undo" TRANSACTION BEGIN END-IF
            CONFIRM WHEN SCREEN-MODE = remove OR town = "ask"
                CONFIRMED IF town = "undo" TRANSACTION ROLL-BACK END-IF
            END-CONFIRM
        END-SCREEN
        PROCEDURE telling
            SET told += 1
            DISPLAY code @ 10,1  DISPLAY concat("told ", str(told), ".") @ 10,10
        END-PROCEDURE)";
}

// Closes the message why something is refused: that drops what is typed ahead of it.
const std::string ok = "\1";

// Cuts the keys at each ok mark and sends them piece by piece, since keys typed ahead of a message
// would be lost when it closes. For "f25\r" + ok + up it types the find, closes the message with
// "OK", and only then presses up.
static void press_and_close(terminal& user, std::string typed, const std::string& awaited) {
    // The erase takes the piece just typed together with its mark, so that the next search starts
    // behind it. Without a mark the loop does nothing.
    for (std::size_t end; (end = typed.find(ok)) != typed.npos; typed.erase(0, end + 1)) {
        user.type(typed.substr(0, end));
        acknowledge(user, "OK");
    }
    // What is left behind the last mark goes out with the wait for the awaited text, so the caller
    // returns only when the program has got that far.
    press(user, typed, awaited);
}

namespace {

// One session on a list_screen program. Its count of told runs beside the program's own field, so
// the mode Tell must be run through press alone, or the two would differ and the wait would fail.
struct list_user {
    terminal user;
    int told = 0;

    explicit list_user(const customers& shop) : user(shop.start()) { user.wait_for("Tell"); }

    // The keys must end with the mode bar waiting, because the added "t" has to choose Tell there.
    // As the number grows with each run, "told 3." can't be mistaken for what an earlier run has
    // left on the screen. The second wait lets the cursor come back to the bar before anything is
    // compared.
    void press(const std::string& typed) {
        press_and_close(user, typed + "t", "told " + std::to_string(++told) + ".");
        user.wait_until([&] { return user.cursor().row == 22; }, "the mode bar");
    }
    // A line without a record is blank, for which atoi gives 0. So 0 stands for "no record"
    // throughout these tests, and no test record may have that code.
    int code_on(int line) const { return std::atoi(user.text(first_row + line, 2, 3).c_str()); }
    // Gives the line counted from 0, or -1 when no line bears the mark, as in an empty list or
    // while a new record is being entered.
    int marked_line() const {
        for (int line = 0; line < lines; ++line)
            if (user.line(first_row + line).starts_with(marker)) return line;
        return -1;
    }
    // Such as "10 >20 - -".
    std::string picture() const {
        std::string shown;
        // The mark is put before the code without a space, and an empty line becomes a dash. A
        // mark on an empty line would show as ">-", so the expected "- - - -" also says that
        // nothing is marked.
        for (int line = 0; line < lines; ++line)
            shown += std::string(line ? " " : "") + (line == marked_line() ? ">" : "") +
                     (code_on(line) ? std::to_string(code_on(line)) : "-");
        return shown;
    }
};

struct move {
    std::string typed, picture;
};

}  // namespace

// All moves happen in one session, so each picture rests on those before it. The count of told has
// gone up with the press, so the message numbers the moves from 1. The first wrong picture ends
// the run, since the later ones would mean nothing.
static void expect_moves(const customers& shop, std::initializer_list<move> moves) {
    list_user list(shop);
    for (const move& next : moves) {
        list.press(next.typed);
        ASSERT_EQ(list.picture(), next.picture) << "move " << list.told << "\n" << list.user.screen();
    }
}

// Later pictures depend on earlier changes: 90 is removed, 45 is entered, and 40 becomes 95, which
// is why the last but one reads 20 30 45 50. A page down marks the last line and a page up the
// first. After a FIND the page may be short, as in ">95 100 - -", until another mode fills it from
// above.
TEST(lists, keep_the_users_place) {
    expect_moves(customers(10, list_screen("PRIMARY cust")), {{"", ">10 20 30 40"},
                                                              {finish, "50 60 70 >80"},
                                                              {page_up, ">10 20 30 40"},
                                                              {page_up, ">10 20 30 40"},
                                                              {down + down + down, "10 20 30 >40"},
                                                              {down, "20 30 40 >50"},
                                                              {up + up, "20 >30 40 50"},
                                                              {finish, "60 70 80 >90"},
                                                              {finish, "70 80 90 >100"},
                                                              {finish + down, "70 80 90 >100"},
                                                              {up + "ry\r", "60 70 80 >100"},
                                                              {"f20\r", ">20 30 40 50"},
                                                              {down + "f" + cancel, ">30 40 50 60"},
                                                              {"e45\rnew\r\r" + cancel, "20 30 40 >45"},
                                                              {"e" + cancel, "20 30 40 >45"},
                                                              {up + "c95\r\r\r", "70 80 >95 100"},
                                                              {"f95\r", ">95 100 - -"},
                                                              {up + "c\rsame\r\r", ">80 95 100 -"},
                                                              {"e" + cancel, "70 >80 95 100"},
                                                              {"f25\r" + ok + up, ">20 30 45 50"},
                                                              {"f97\r" + ok + down, "70 80 95 >100"}});
}

// With nine records and four lines, three page keys are enough to reach either end from the other.
// A drawn row contains its town, such as "town90", and Tell shows only a code and a count. So the
// absence of "town" in the bytes sent since then proves that no row was drawn again.
TEST(lists, draw_no_row_again_for_page_keys_held_at_their_ends) {
    list_user list(customers(9, list_screen("PRIMARY cust")));
    for (const std::string& key : {finish, page_up}) {
        list.press(key + key + key);
        const std::size_t before = list.user.bytes().size();
        list.press(key + key);
        EXPECT_EQ(list.user.bytes().find("town", before), std::string::npos) << list.user.screen();
    }
}

TEST(lists, keep_their_rows_in_sight_while_new_ones_are_entered) {
    // Each string is one attempt that stores nothing: the question is answered with n, the code 10
    // is already in the file, the entry is left early, or the transaction is rolled back. The
    // credit is passed with return, which keeps its default.
    const std::string declined = "46\rask\r\rn\r", taken = "10\rnew\r\r" + ok, skipped = "47\rskip\r\r",
                      undone = "49\rundo\r\r";
    // This last entry is left unfinished at its credit, so that the picture is taken while the new
    // line is still open.
    const std::string refused = declined + taken + skipped + undone, stored = "45\rnew\r\r",
                      open = "48\rnext\r";
    // New rows are entered on the last line and the earlier ones move up, so with nine customers
    // the page 10 20 30 40 gives way to 20 30 40 48. The cases with no customers leave out the
    // attempt with code 10, which nobody would refuse there, and so no message would come to be
    // closed.
    const struct {
        int customers;
        std::string typed, picture;
    } cases[] = {{2, refused + stored + refused + open, "10 20 45 48"},
                 {9, refused + refused + open, "20 30 40 48"},
                 {0, declined + skipped + open, "- - - 48"},
                 {0, undone + stored + undone + open, "- - 45 48"}};
    for (const auto& test : cases) {
        const customers shop(test.customers, list_screen("PRIMARY cust REVIEW-FROM-START"));
        list_user list(shop);
        press_and_close(list.user, "e" + test.typed, "next");
        // The town can be on the screen before the cursor has moved on. Row 5 and column 19,
        // counted from zero, are the credit on the fourth line, which shows that the entry has
        // really stayed there.
        list.user.wait_until([&] { return list.user.cursor() == terminal::position{5, 19}; }, "the credit");
        EXPECT_EQ(list.picture(), test.picture) << testing::PrintToString(test.typed);
    }
}

// From the end, the first page holds the last four of six records with the last one marked. After
// 35 is entered the page ends with it, so the rows behind it, 40 to 60, are out of sight.
TEST(lists, start_where_the_screen_says) {
    expect_moves(customers(6, list_screen("REVIEW-FROM-END PRIMARY cust")),
                 {{"", "30 40 50 >60"}, {"e35\rnew\r\r" + cancel, "10 20 30 >35"}});
    // From bottom to top the lowest code stands at the foot, so a page up leads to higher codes,
    // and a found record comes to the last line with its followers above it.
    expect_moves(customers(6, list_screen("PRIMARY cust REVIEW-BOTTOM-TO-TOP")), {{"", "40 30 20 >10"},
                                                                                  {page_up, ">60 50 40 30"},
                                                                                  {finish, "40 30 20 >10"},
                                                                                  {"f30\r", "60 50 40 >30"}});
    // In an empty list the movement keys must do nothing. The first record entered gets the top
    // line, and removing it leads back to an empty list without a mark.
    expect_moves(customers(0, list_screen("PRIMARY cust")),
                 {{down + up + finish, "- - - -"}, {"e7\ra\r\r" + cancel, ">7 - - -"}, {"ry\r", "- - - -"}});
}

// FIND asks for the town and then the credit. No town45 exists, so the list begins with the next
// one, 50. Correcting the town of 20 to town55 puts it between 50 and 60, and the mark goes with
// it.
TEST(lists, find_by_a_key_of_two_parts_in_a_sorted_selection) {
    expect_moves(customers(6, list_screen("SELECT * FROM cust ORDER BY town credit FOR UPDATE")),
                 {{"ftown30\r\r", ">30 40 50 60"},
                  {"ftown45" + finish, ">50 60 - -"},
                  {"f\r" + left + "town20\r\r", ">20 30 40 50"},
                  {"fother\r" + cancel, ">20 30 40 50"},
                  {"c\rtown55\r\r", "40 50 >20 60"},
                  {up + up, ">40 50 20 60"}});
}

// A credit of 60 takes the row out of the selection, though not out of the file, as the stored
// lines show. After 10 has left, the next keys correct 20 and the cancel comes at 30. When 50
// leaves there is no row behind it, so 40 becomes the current one and correcting ends.
TEST(lists, go_on_correcting_with_the_row_behind_one_that_leaves) {
    const customers shop(5, list_screen("PRIMARY cust WHERE credit < 50 STAY-IN-CORRECT"));
    expect_moves(shop,
                 {{"c\r\r60\r\rnext\r\r" + cancel, "20 >30 40 50"}, {finish + "c\r\r60\r", "20 30 >40 -"}});
    EXPECT_EQ(shop.stored(),
              " 10 town10   60\n 20 next      5\n 30 town30    5\n 40 town40    5\n 50 town50   60\n");
}

// The next row is the one behind the old place. When 10 becomes 35, correcting goes on with 20 and
// not with 40. When the last one, 50, becomes 7, nothing stood behind it, so the mode ends on 40
// instead of starting over with 20.
TEST(lists, go_on_correcting_with_the_next_row_when_the_corrected_one_has_moved) {
    const customers shop(5, list_screen("PRIMARY cust STAY-IN-CORRECT"));
    expect_moves(shop,
                 {{"c35\r\r\r\rsecond\r\r" + cancel, "20 >30 35 40"}, {finish + "c7\r\r\r", "20 30 35 >40"}});
    EXPECT_EQ(shop.stored(),
              "  7 town50    5\n 20 second    5\n 30 town30    5\n 35 town10    5\n 40 town40    5\n");
    // By town, customer 10 with town35 now stands between 30 and 40, yet 20 is still corrected
    // next. Its new town "second" sorts before the others, so it is above the page when 30 is
    // marked.
    expect_moves(
        customers(
            5, list_screen("SELECT * FROM cust ORDER BY town FOR UPDATE STAY-IN-CORRECT REVIEW-FROM-START")),
        {{"c\rtown35\r\r\rsecond\r\r" + cancel, ">30 10 40 50"}});
}

// Here the mode asks for a key before it corrects. Cancelling at the first question must leave the
// list as it was. In the second move 20 is found and corrected, and cancelling the next question
// leaves the page that begins with it.
TEST(lists, come_back_when_no_further_key_is_given_for_a_mode_that_asks_for_one) {
    expect_moves(customers(6, list_screen("PRIMARY cust FIND-FOR-CURRENCY REVIEW-FROM-START")),
                 {{"c" + cancel, ">10 20 30 40"}, {"c20\r\rnew\r\r" + cancel, ">20 30 40 50"}});
}

// CONFIRM AUTO reads the totals anew each time Tell is used, first on 30 and then on 40. The step
// up afterwards must lead to 30 with 10 and 20 still above it.
TEST(lists, keep_the_totals_above_the_current_one_when_they_are_read_anew) {
    for (const std::string anew : {"RE-SELECT", "REFRESH REVIEW"}) {
        list_user list(customers(5, R"(
            FIELD worth PIC 9999
            MODE tell PROMPT "Tell"
            SCREEN main SELECT code, worth = SUM(credit) FROM cust GROUP BY code
                REVIEW OCCURS 4 REVIEW-FROM-START ALLOW search tell
            DETAIL ACCEPT code @ 3,3 CONFIRM AUTO )" +
                                        anew + " END-CONFIRM END-SCREEN"));
        // This screen shows no count of told, so list.press can't be used here and the test waits
        // for the picture itself.
        list.user.type(down + down + "t" + down + "t" + up);
        list.user.wait_until([&] { return list.picture() == "10 20 >30 40"; }, anew);
    }
}

TEST(lists, stay_on_a_row_that_a_new_selection_puts_elsewhere) {
    // The mode gives the second row the town "z" and the credit 9, so it sorts last by either.
    // With most = "zz" it stays in the selection and the mark must follow it. With most = "u" it
    // drops out, since "z" is not below "u", and the mark goes to 10.
    const struct {
        std::string select, most, picture;
    } cases[] = {
        {"code, town FROM cust WHERE town < :most ORDER BY town", "zz", "10 30 40 >20"},
        {"code, town FROM cust WHERE town < :most ORDER BY town", "u", ">10 30 40 -"},
        {"* FROM cust, others WHERE others.code = cust.code AND cust.town < :most ORDER BY others.town", "zz",
         "10 30 40 >20"},
        {"code, credit FROM cust WHERE town < :most ORDER BY credit", "zz", "10 30 40 >20"},
        {"* FROM cust WHERE town < :most ORDER BY credit", "zz", "10 30 40 >20"}};
    for (const auto& test : cases) {
        // The mode writes through the second object, others, so the list's own cust record isn't
        // the one being updated. RE-SELECT then has to find the row again at its new place.
        const customers shop(4, R"(
            OBJECT others LIKE cust NO-JOINS
            FIELD most LIKE town
            MODE put-last PROMPT "Last" CURRENT
            MODE tell PROMPT "Tell"
            SCREEN main SELECT )" + test.select +
                                    R"( REVIEW OCCURS 4 REVIEW-FROM-START ALLOW search put-last tell
            BEFORE SET most = ")" + test.most +
                                    R"("
            DETAIL ACCEPT code @ 3,3
            CONFIRM AUTO
                IF SCREEN-MODE = put-last
                    GET others KEY IS code LOCK  SET others.town = "z"  SET others.credit = 9
                    UPDATE others
                    RE-SELECT
                END-IF
            END-CONFIRM END-SCREEN)");
        list_user list(shop);
        list.user.type(down + "l");
        list.user.wait_until([&] { return list.picture() == test.picture; }, test.select);
    }
}

// The removals happen while the list waits, so it learns of them only with the next key. Stepping
// up from the vanished 10 has nowhere to go and must end on 20, shown once. Stepping down from the
// vanished 40 must end on 30, and nothing can fill the page from above, as 10 is gone too.
TEST(lists, show_no_row_twice_when_somebody_has_removed_the_marked_one_at_an_end) {
    const customers shop(4, list_screen("PRIMARY cust REVIEW-FROM-START"));
    list_user list(shop);
    colleague other(shop);
    other.does(colleague::deletes, 10);
    list.press(up);
    EXPECT_EQ(list.picture(), ">20 30 40 -");
    list.press(down + down);
    other.does(colleague::deletes, 40);
    list.press(down);
    EXPECT_EQ(list.picture(), "20 >30 - -");
}

// A union can't be read backwards, so its list knows only the rows since the last FIND.
TEST(lists, offer_their_start_when_earlier_rows_are_out_of_reach) {
    // Code 20 belongs to neither half of the union, so the rows are 10, 30 and 40, one more than
    // the two lines can show.
    const customers shop(4, R"(
        SCREEN main SELECT code FROM cust WHERE code < 20 UNION ALL SELECT code FROM cust WHERE code > 20
            REVIEW OCCURS 2 ALLOW search
        DETAIL ACCEPT code @ 3,3 END-SCREEN)");
    terminal user = shop.start();
    user.wait_for("Find");
    press(user, down, " 40");
    press(user, "f" + up + up, "There may be valid records prior to this position");
    // The choice Go-to-start must disappear before the rows are looked at. That 10 is shown again
    // proves that the list was read from its start.
    user.type("g");
    user.wait_until_gone("Go-to-start");
    user.wait_for(" 10");
    leave(user);
}

// The parameter brings 20, so only town20 may appear. If :code were taken for the column, the
// condition would compare each code with itself, and town10 would be in the list too.
TEST(lists, select_by_a_parameter_that_is_named_like_the_column) {
    const customers shop(4, R"(
        PROCEDURE main DO list-of PARAMETERS 20 END-PROCEDURE
        SCREEN list-of PARAMETERS code PIC 999 SELECT * FROM cust WHERE code = :code REVIEW OCCURS 3 ALLOW search
        DETAIL DISPLAY town @ 3,3 END-SCREEN)");
    terminal user = shop.start();
    user.wait_for("Next-scr");
    EXPECT_EQ(user.screen().find("town10"), std::string::npos) << user.screen();
    EXPECT_NE(user.screen().find("town20"), std::string::npos) << user.screen();
    leave(user);
}

// Also where a new record has got its number in the file.
TEST(lists, refuse_modes_on_a_row_of_several_records_or_columns_whose_record_a_colleague_has_removed) {
    const std::string hires = R"(
        OBJECT hires TYPE INDEXED FILE "hires" RECORD hire PIC 9 code cost PIC 9 END-RECORD KEY hire UNIQUE
)";
    const std::string joined = "* FROM hires, cust", columns = "hire, cost FROM hires",
                      sorted = " ORDER BY cost";
    const std::string remove_hire = "GET hires KEY IS 1 LOCK DELETE hires ";
    // The new hire 7 keeps the code of the removed hire 1, because the record just read still
    // supplies it. The list must not take this record for the one it has shown.
    const std::string replace_hire = remove_hire + "SET hire = 7 SET cost = 9 INSERT hires ";
    const std::string remove_customer = "GET cust KEY IS 10 LOCK DELETE cust ";
    // Each way of selecting is paired with the changes that can touch it. Removing the customer is
    // left to the joined rows, since the others take nothing from cust.
    const std::pair<std::string, std::string> cases[] = {
        {joined, remove_hire},           {joined + sorted, remove_hire},
        {joined, replace_hire},          {columns, remove_hire},
        {columns + sorted, remove_hire}, {columns, replace_hire},
        {joined + sorted, replace_hire}, {columns + sorted, replace_hire},
        {joined, remove_customer},       {joined + sorted, remove_customer}};
    for (const auto& [rows, change] : cases) {
        SCOPED_TRACE(rows + ": " + change);
        const customers shop(3, hires + R"(
            FIELD told PIC 9
            MODE tell PROMPT "Tell" CURRENT PERFORM telling
            PROCEDURE main
                OPEN hires CREATE
                FOR hire = 1 TO 3 SET code = hire * 10 SET cost = hire INSERT hires END-FOR
                CLOSE hires
                DO desk
            END-PROCEDURE
            PROCEDURE telling SET told += 1 DISPLAY concat(str(told), ": ", str(hire), ".") @ 12,5 END-PROCEDURE
            SCREEN desk SELECT )" + rows +
                                    R"( REVIEW OCCURS 3 REVIEW-FROM-START ALLOW tell search
            DETAIL DISPLAY hire @ 2,5 CONFIRM WHEN FALSE END-CONFIRM END-SCREEN)");
        // The change is a program of its own that needs the descriptions of both files. It is
        // compiled before the session starts, but run only once the list stands on the screen, so
        // that the list has already read the rows that are lost.
        shop.write_file("change.spl", customer_file + hires + "PROCEDURE main " + change + "END-PROCEDURE");
        shop.run("zorcmp -l -n change");
        terminal user = shop.start();
        press(user, "", "Tell");
        shop.run_batch("change");
        // The mode is tried twice, because the first refusal must not make the row pass for a
        // valid one. Waiting until the message is gone keeps the next key from being dropped with
        // it.
        for (int i = 0; i < 2; ++i) {
            press(user, "t", "can't re-read");
            user.type("\r");
            user.wait_until([&] { return user.find("can't re-read").row < 0; }, "the list");
        }
        // The next row has kept its records, so the mode works there. The "1" shows that neither
        // of the refused attempts has run the procedure, and the "2" is the hire of this row.
        press(user, down + "t", "1: 2.");
        leave(user);
    }
}

// The rows bring a joining number of only one of its two files.
TEST(lists, keep_their_sorted_rows_when_a_record_joins_another_one) {
    const std::string files = R"(
        OBJECT visits TYPE INDEXED FILE "visits" RECORD visit PIC 9 house PIC 99 END-RECORD KEY visit UNIQUE
        OBJECT houses TYPE INDEXED FILE "houses" RECORD house code street PIC 9 END-RECORD KEY house UNIQUE
)";
    // Selling gives the house to customer 20. The colleague's program sets the house to 11 first,
    // while the user's mode takes the house of the current row, which is also that of visit 1.
    const std::string sell = "GET houses KEY IS house LOCK SET code = 20 UPDATE houses ";
    for (const bool by_colleague : {true, false}) {
        SCOPED_TRACE(by_colleague);
        // Visits 1 to 5 get the houses 11 to 15. Odd ones belong to customer 10 and even ones to
        // 20: for visit 3, 20 - 3 % 2 * 10 is 10. All streets are 1, so the visit alone decides
        // the order, and a sale must not move a row.
        const customers shop(2, files + R"(
            MODE sell PROMPT "Sell" CURRENT PERFORM selling
            PROCEDURE main
                OPEN houses CREATE OPEN visits CREATE
                FOR visit = 1 TO 5
                    SET house = visit + 10 SET code = 20 - visit % 2 * 10 SET street = 1
                    INSERT houses INSERT visits
                END-FOR
                CLOSE houses CLOSE visits
                DO desk
            END-PROCEDURE
            PROCEDURE selling )" + sell +
                                    R"( END-PROCEDURE
            SCREEN desk SELECT visit, house, street, code, town FROM visits, houses, cust ORDER BY street, visit
                REVIEW OCCURS 6 REVIEW-FROM-START ALLOW sell search
            DETAIL DISPLAY concat(str(visit), " for ", town) @ 2,5 CONFIRM WHEN FALSE END-CONFIRM END-SCREEN)");
        shop.write_file("sell.spl",
                        customer_file + files + "PROCEDURE main SET house = 11 " + sell + "END-PROCEDURE");
        shop.run("zorcmp -l -n sell");
        terminal user = shop.start();
        press(user, "", "5 for town10");
        if (by_colleague)
            shop.run_batch("sell");
        else
            press(user, "s", "1 for town20");
        // The mark is already on the first row. The key makes the list look at it again, so that
        // the colleague's change is seen as well.
        press(user, up, "1 for town20");
        user.type(down + down);
        wait_until_idle(user);
        // The first row stands at @ 2,5, which is row 1 counted from zero. Two steps down from it
        // put the mark on row 3, the line of visit 3.
        int line = 1;
        for (const std::string row :
             {"1 for town20", "2 for town20", "3 for town10", "4 for town20", "5 for town10"})
            EXPECT_NE(user.line(line++).find(row), std::string::npos) << user.screen();
        EXPECT_EQ(user.find("◆").row, 3) << user.screen();
        leave(user);
    }
}

// Down then leads to the row that stands below, and to none twice.
TEST(lists, show_a_row_at_its_new_place_as_soon_as_a_mode_has_changed_what_orders_them) {
    // Both ways order by the fee, by the second key of the file or by sorting. Visit 1 goes from
    // 10 to 25 and so behind visit 2. The step down must then lead to 3, whose fee becomes 45 and
    // puts it behind 4. Had the list kept the old place, the step would have led to 2.
    for (const std::string rows : {"PRIMARY visits ON INDEX 2", "SELECT * FROM visits ORDER BY fee, visit"}) {
        SCOPED_TRACE(rows);
        const customers shop(0, R"(
            OBJECT visits TYPE INDEXED FILE "visits" RECORD visit PIC 9 fee PIC 99 END-RECORD
                KEY visit UNIQUE KEY fee
            MODE raise PROMPT "Raise" CURRENT LOCK PERFORM raising
            PROCEDURE main
                OPEN visits CREATE FOR visit = 1 TO 4 SET fee = visit * 10 INSERT visits END-FOR DO desk
            END-PROCEDURE
            PROCEDURE raising SET fee += 15 UPDATE visits END-PROCEDURE
            SCREEN desk )" + rows + R"( REVIEW OCCURS 4 REVIEW-FROM-START ALLOW raise search
            DETAIL DISPLAY concat(str(visit), " for ", str(fee)) @ 2,5 CONFIRM WHEN FALSE END-CONFIRM END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "4 for 40");
        press(user, "r", "1 for 25");
        press(user, down + "r", "3 for 45");
        wait_until_idle(user);
        int line = 1;
        for (const std::string row : {"2 for 20", "1 for 25", "4 for 40", "3 for 45"})
            EXPECT_NE(user.line(line++).find(row), std::string::npos) << user.screen();
        // Row 4 is the fourth line, so the mark has followed visit 3 to the end.
        EXPECT_EQ(user.find("◆").row, 4) << user.screen();
        leave(user);
    }
}

TEST(lists, go_on_behind_a_changed_record_that_a_colleague_has_given_another_place_in_their_order) {
    const std::string visits = R"(
        OBJECT visits TYPE INDEXED FILE "visits" RECORD visit PIC 99 fee PIC 99 kind PIC 9 END-RECORD
            KEY visit UNIQUE
)";
    const customers shop(0, visits + R"(
        MODE raise PROMPT "Raise" CURRENT LOCK PERFORM raising
        PROCEDURE main
            OPEN visits CREATE FOR visit = 1 TO 3 SET kind = visit / 3 INSERT visits END-FOR CLOSE visits DO desk
        END-PROCEDURE
        PROCEDURE raising SET fee += 1 UPDATE visits END-PROCEDURE
        SCREEN desk SELECT * FROM visits ORDER BY kind, visit REVIEW OCCURS 4 REVIEW-FROM-START ALLOW raise search
        DETAIL DISPLAY concat(str(visit), " for ", str(fee), ".") @ 2,5 CONFIRM WHEN FALSE END-CONFIRM END-SCREEN)");
    shop.write_file("renumber.spl", visits + R"(
        PROCEDURE main GET visits KEY IS 2 LOCK SET visit = 12 UPDATE visits END-PROCEDURE)");
    shop.run("zorcmp -l -n renumber");
    terminal user = shop.start();
    press(user, "", "3 for 0.");
    shop.run_batch("renumber");
    // The colleague has made visit 2 into 12 since the list was drawn. The fee began at 0, so "12
    // for 1." shows that the mode worked on the record under its new number and kept the
    // colleague's change.
    press(user, down + "r", "12 for 1.");
    // The step down must lead on to 3, although the changed record no longer has the number with
    // which the list had placed it.
    press(user, down + "r", "3 for 1.");
    leave(user);
}

TEST(lists, keep_a_sorted_joined_row_that_has_got_another_number_by_a_mode) {
    // Without REVIEW the screen shows one row at a time, and the same must hold there as in a
    // list.
    for (const std::string clauses : {"", " REVIEW OCCURS 3 REVIEW-FROM-START"}) {
        SCOPED_TRACE(clauses);
        // The rows are ordered by place, which the mode leaves alone. Hire 2 becomes 9 and yet has
        // to stay between 1 and 3.
        const customers shop(3, R"(
            OBJECT hires TYPE INDEXED FILE "hires" RECORD hire PIC 9 code place LIKE hire END-RECORD KEY hire UNIQUE
            MODE renumber PROMPT "Number" CURRENT PERFORM last-one
            PROCEDURE main
                OPEN hires CREATE
                FOR hire = 1 TO 3 SET code = hire * 10 SET place = hire INSERT hires END-FOR
                DO desk
            END-PROCEDURE
            PROCEDURE last-one GET hires KEY IS hire LOCK SET hire = 9 UPDATE hires END-PROCEDURE
            SCREEN desk SELECT * FROM hires, cust ORDER BY place)" +
                                    clauses + R"( ALLOW search renumber
            DETAIL DISPLAY concat(str(hire), " of ", str(code), ".") @ 2,5
                CONFIRM WHEN FALSE CONFIRMED REFRESH DATA END-CONFIRM END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "1 of 10.");
        press(user, down + "n", "9 of 20.");
        press(user, down, "3 of 30.");
        user.type(up + up);
        // On the way up the row "9 of 20." is passed. Without waiting for the program to come to
        // rest, the next wait could be met by that passing sight of it instead of by the step
        // down.
        wait_until_idle(user);
        press(user, down, "9 of 20.");
        leave(user);
    }
}

// Somebody gives hire 2 another number, removes customer 30, enters customer 40 anew, and gives hire 5 to the
// first one.
TEST(lists, pass_over_a_sorted_row_that_has_lost_a_record) {
    const std::string hires = R"(
        OBJECT hires TYPE INDEXED FILE "hires" RECORD hire PIC 9 code place LIKE hire END-RECORD KEY hire UNIQUE
)";
    // Hire 2 is out of reach under its old number, and hire 3 has lost its customer. So an inner
    // join goes from 1 straight to 4, while an OUTER file leaves the row standing with 0 for the
    // lost side. The credit 7 tells the new customer 40 from the removed one, which had 5.
    const std::vector<std::string> of_inner = {"4 of 40 with 7.", "5 of 10 with 5."},
                                   of_outer = {"3 of 30 with 0.", "4 of 40 with 7.", "5 of 10 with 5."},
                                   of_customers = {"0 of 20 with 5.", "4 of 40 with 7.", "5 of 10 with 5."};
    for (const auto& [from, rows] : {std::pair("hires, cust", of_inner),
                                     {"hires, OUTER cust", of_outer},
                                     {"cust, OUTER hires", of_customers}}) {
        SCOPED_TRACE(from);
        const customers shop(5, hires + R"(
            PROCEDURE main
                OPEN hires CREATE
                FOR hire = 1 TO 5 SET code = hire * 10 SET place = hire INSERT hires END-FOR
                CLOSE hires
                DO desk
            END-PROCEDURE
            SCREEN desk SELECT * FROM )" +
                                    from + R"( ORDER BY place ALLOW search
            DETAIL DISPLAY concat(str(hire), " of ", str(code), " with ", str(credit), ".") @ 2,5 END-SCREEN)");
        shop.write_file("change.spl", customer_file + hires + R"(
            PROCEDURE main
                GET hires KEY IS 2 LOCK SET hire = 9 UPDATE hires
                GET hires KEY IS 5 LOCK SET code = 10 UPDATE hires
                GET cust KEY IS 40 LOCK DELETE cust SET code = 99 INSERT cust
                SET code = 40 SET credit = 7 INSERT cust
                GET cust KEY IS 30 LOCK DELETE cust
            END-PROCEDURE)");
        shop.run("zorcmp -l -n change");
        terminal user = shop.start();
        press(user, "", "1 of 10 with 5.");
        shop.run_batch("change");
        for (const std::string& row : rows) press(user, down, row);
        // The walk down ended on the last row, so the way back starts with the one before it. With
        // three rows it expects rows[1] and then rows[0]. The same rows must be passed over in
        // both directions.
        for (std::size_t left = rows.size(); --left > 0;) press(user, up, rows[left - 1]);
        press(user, up, "1 of 10 with 5.");
        leave(user);
    }
}

// --- any keys ---

namespace {

// A kind of list, and how its records stand on the screen.
struct list_kind {
    // The clauses go into the program, and the other fields tell the model what to expect of them.
    // They must agree: nothing derives the order or the place of a short list from the clauses.
    std::string clauses;
    enum { by_code, by_code_down, by_town } order = by_code;
    int lines_of_one = 1;
    bool at_foot = false;  // where a short list stands
    bool joined = false;   // its rows are no records that the user could change
    bool reads = false;    // its DETAIL goes through the same objects
};
// GoogleTest finds this through the namespace of list_kind and uses it to name the parameter.
// Otherwise it would print the bytes of the struct.
void PrintTo(const list_kind& kind, std::ostream* out) {
    *out << kind.clauses;
}

// A record leaves this selection when its credit becomes 60 or when the user chooses a higher
// least. The blanks at both ends are needed, as the text is joined to others without any.
const std::string selected = " WHERE code >= :least AND credit < 50 ";
const std::string in_window = "WINDOW @ 2,2 TO @ 23,60 ";  // over the start of what its caller shows

}  // namespace

// Reads the very files of the list while one of its rows is being shown. SAVE and RESTORE put the
// list's record back after GET has gone to the last one. Should the list lose its place in the
// file by this, its rows would no longer be neighbours.
const std::string going_through = R"(
            SAVE cust
            GET cust LAST ON ERROR 110 111 END-ON
            EXTRACT twins SET worth += twins.credit END-EXTRACT
            RESTORE cust
            SELECT worth = SUM(credit) FROM cust DETAIL BREAK END-SELECT
)";

// Besides the modes that every list may have, the program inserts, deletes and selects by itself.
static std::string busy_list(const list_kind& kind) {
    // A joined list gets no mode that would store, change or remove a record. Where a record takes
    // two lines, its town goes to row 4 instead of 3, directly below the code, and
    // expect_full_page looks for it there.
    const std::string modes = kind.joined ? "search" : "search entry correct remove add scrap";
    return R"(
        OBJECT twins LIKE cust NO-JOINS
        FIELD told PIC 9999 least PIC 999 wanted PIC 999 worth PIC 9(6)
        MODE tell PROMPT "Tell" PERFORM telling
        MODE add PROMPT "Add" PERFORM adding
        MODE scrap PROMPT "Drop" CURRENT LOCK PERFORM scrapping
        MODE choose PROMPT "Select" PERFORM choosing
        MODE choose-anew PROMPT "New" PERFORM choosing
        SCREEN main )" +
           kind.clauses + " REVIEW OCCURS 4 BY " + std::to_string(kind.lines_of_one) + R"(
            ALLOW )" +
           modes + R"( tell choose choose-anew
        DETAIL
            ACCEPT code @ 3,3
            ACCEPT town @ )" +
           std::to_string(2 + kind.lines_of_one) + R"(,10
            ACCEPT credit @ 3,20 DEFAULT 5
            )" +
           (kind.reads ? going_through : "") + R"(
            CONFIRM WHEN SCREEN-MODE = remove OR town = "ask"
                CONFIRMED
                    IF SCREEN-MODE = choose OR SCREEN-MODE = choose-anew RE-SELECT END-IF
                    IF SCREEN-MODE = choose-anew REFRESH REVIEW END-IF
            END-CONFIRM
        END-SCREEN
        PROCEDURE telling
            SET told += 1
            DISPLAY code @ 16,3  DISPLAY concat("told ", str(told), ".") @ 16,12
        END-PROCEDURE
        PROCEDURE adding
            ACCEPT wanted @ 17,3
            SET code = wanted  SET town = concat("a", str(wanted))  SET credit = 5
            INSERT cust
        END-PROCEDURE
        PROCEDURE scrapping DELETE cust END-PROCEDURE
        PROCEDURE choosing ACCEPT least @ 17,3 END-PROCEDURE)";
}

namespace {

// Plays random turns on a real list and on a model of its file at the same time. A turn first
// changes the model and chooses the keys, then the keys are typed, and then the screen is compared
// with what the model selects.
class random_list : public testing::TestWithParam<list_kind> {
  protected:
    // Members are initialized in the order they are declared, so kind must come before shop, whose
    // program is made from it, and shop before the user and the colleague who work on it.
    const list_kind& kind = GetParam();
    const customers shop{9, busy_list(kind)};
    // What the file must hold, by code. All changes go into it, whether by the user, the program
    // or the colleague, since the stored file is compared with it at the end.
    customer_map file;
    int least = 0, told = 0;
    bool found = false;  // the page begins with a record that FIND has found
    // The same LIST_SEED gives the same turns again, so a failing run can be repeated.
    std::mt19937 random{static_cast<unsigned>(setting("LIST_SEED", 13))};
    terminal user = shop.start();
    colleague other{shop};
    std::string history;
    // What an entry must lead to: the same page when nothing was stored, or else the last new record.
    std::string before;
    // The code of the last record that an entry has stored in this turn, or 0 for none.
    int entered = 0;

    random_list() {
        for (int code = 10; code <= 90; code += 10) file[code] = {"town" + std::to_string(code), 5};
    }

    // Gives a number from 0 to limit - 1, so limit must be above 0. The plain remainder yields the
    // same choices with each standard library, which the distributions of <random> don't promise.
    int any(int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); }

    // Works out which codes the list must show, and in which order. Kinds without a WHERE take the
    // whole file. The others drop codes below least and credits from 50 up, so a record with
    // credit 60 is stored but not listed.
    std::vector<int> selection() const {
        std::vector<int> codes;
        for (const auto& [code, record] : file)
            if (kind.clauses.find("WHERE") == std::string::npos || (code >= least && record.credit < 50))
                codes.push_back(code);
        if (kind.order == list_kind::by_code_down) std::ranges::reverse(codes);
        if (kind.order == list_kind::by_town)
            std::ranges::sort(codes, {}, [&](int code) { return file.at(code).town; });
        return codes;
    }

    // FIND asks for what the list is ordered by, a town or a code. The code must still be in the
    // model, because its town is looked up there, so the keys have to be made before a record is
    // erased.
    std::string find_keys(int code) const {
        return "f" + (kind.order == list_kind::by_town ? file.at(code).town : std::to_string(code)) + "\r";
    }

    // Turns a code over: a missing record is inserted and an existing one is removed, in the file
    // and in the model alike. For a missing 35 the model expects the town "o35" and the credit 5.
    void change_elsewhere(int code) {
        const bool is_new = !file.contains(code);
        other.does(is_new ? colleague::inserts : colleague::deletes, code);
        is_new ? void(file[code] = {"o" + std::to_string(code), 5}) : void(file.erase(code));
    }
    // The colleague removes the next row, or inserts one before it.
    std::string step_onto_change(const std::vector<int>& codes, int current) {
        // With the codes 10 20 30 and 20 current, a step down finds 30 removed or has 21 put
        // before it. In a descending list the same step gets 19. At an end there is no neighbour
        // to remove, so the insertion is taken. The current code must be above 1, or max would
        // pick the current record itself.
        const bool goes_down = any(2);
        const auto place = std::ranges::find(codes, current) - codes.begin() + (goes_down ? 1 : -1);
        const bool removes = any(2) && place >= 0 && place < std::ssize(codes);
        const int beside = current + (goes_down == (kind.order == list_kind::by_code) ? 1 : -1);
        change_elsewhere(removes ? codes[static_cast<std::size_t>(place)] : std::max(beside, 1));
        return goes_down ? down : up;
    }

    // The colleague removes the current row, and a new record takes its place in the file.
    std::string meet_replaced(int current, int fresh) {
        // The removal must come before the insertion, or the freed place couldn't be taken. The
        // correction is then refused with a message, and the list still has to find its way from
        // the record that is gone.
        change_elsewhere(current);
        change_elsewhere(fresh);
        return "c" + ok + (any(2) ? down : up);
    }

    // New records, some of them refused. Where all are, the list stands as it stood, but for what the
    // colleague has changed meanwhile.
    std::string enter(int turn, int current) {
        std::string keys = "e";
        // Sometimes the colleague changes something while the new line is already open. For that,
        // the "e" is sent at once and exchange empties the keys, so that it isn't typed a second
        // time. The old page is no longer demanded, as it may have lost or gained a row.
        if (kind.order != list_kind::by_town && any(3) == 0) {
            user.type(std::exchange(keys, ""));
            user.wait_until([&] { return user.cursor().row == first_row + (lines - 1) * kind.lines_of_one; },
                            "the new line");
            change_elsewhere(current != 0 && any(2) ? current : 1 + any(120));
            before.clear();
        }
        for (int left = 1 + any(5); left > 0; --left) {
            const int code = 1 + any(120);
            // The turn and the letter make each town different: the entry with 3 left in turn 7
            // gets "t107d".
            const std::string town = "t" + std::to_string(100 + turn) + static_cast<char>('a' + left);
            const std::string credit = any(4) == 0 ? "60" : "5", number = std::to_string(code) + "\r";
            // The model already holds what earlier rounds of this loop have stored, so a code that
            // comes twice in one entry counts as taken too.
            if (file.contains(code)) {
                keys += number + town + "\r5\r" + ok;
            } else if (any(3) == 0) {
                keys += number + "ask\r5\rn\r";
            } else if (any(3) == 0) {
                // Cancelling in the middle of a record ends the whole mode, so the keys stop here,
                // without the cancel that closes the other entries.
                return keys + number + town + "\r" + cancel + "y";
            } else if (any(2)) {
                // Only here is something stored, so the page may change and the last code is
                // remembered. A credit of 60 is stored too, though the list may not show it. When
                // none of the branches is taken, this round types nothing.
                file[code] = {town, std::stoi(credit)};
                keys += number + town + "\r" + credit + "\r";
                before.clear();
                entered = code;
            }
        }
        return keys + cancel;
    }

    // What the user types next; the model does the same.
    std::string next_keys(int turn) {
        // The current code is read from where Tell has shown it, so Tell must have run before. For
        // an empty selection that place is not asked, since no record is current then.
        const std::vector<int> codes = selection();
        const int current = codes.empty() ? 0 : std::atoi(user.text(15, 2, 3).c_str()), fresh = 1 + any(120);
        const std::string number = std::to_string(fresh), town = "t" + std::to_string(100 + turn);
        const std::string credit = any(4) == 0 ? "60" : "5";
        const int kind_of_turn = any(17);
        const bool changes_row = (kind_of_turn >= 4 && kind_of_turn <= 10) || kind_of_turn == 14;
        // Turns that would change a row become simple steps in a joined list, which has no modes
        // for them.
        if (kind_of_turn < 3 || (changes_row && kind.joined)) return any(2) ? up : down;
        if (kind_of_turn == 3 && current != 0) {
            // A found record stands first, and the page may then be shorter than the selection
            // allows. This holds until something makes the list fill its page again.
            found = true;
            const int wanted = codes[static_cast<std::size_t>(any(static_cast<int>(codes.size())))];
            return find_keys(wanted);
        }
        if (kind_of_turn == 4 && current != 0 &&
            !kind.joined) {  // in its place, unless the town is the list's order
            // The code stays the same, so only a list ordered by town has to move the row and fill
            // the page anew.
            found = found && kind.order != list_kind::by_town;
            file[current].town = town;
            return "c\r" + town + "\r\r";
        }
        // From here on the page is expected to be full again, unless one of the cases puts the old
        // state back.
        const bool was_found = std::exchange(found, false);
        const bool is_new = !file.contains(fresh);
        // A case that can't be played, for want of a current record or a free code, breaks out and
        // becomes a page key below.
        switch (kind_of_turn) {
            case 5:
            // After a FIND the page may be short and an entry then fills it even if nothing is
            // stored, so there is no old page to demand.
            case 14: before = was_found ? "" : page(); return enter(turn, current);
            case 6:
                if (!is_new) break;
                file[fresh] = {"a" + number, 5};
                return "a" + number + "\r";
            case 7:
            case 8:
                if (current == 0) break;
                // Finding the last record first leaves no row behind it that could move up, so the
                // page must be filled from the rows before.
                if (any(3) == 0) {  // the last one
                    const int last = codes.back();
                    const std::string key = find_keys(last);
                    file.erase(last);
                    return key + "ry\r";
                }
                file.erase(current);
                // The same removal takes two ways: the list's own remove mode, which asks first,
                // and the program's DELETE, which doesn't.
                return kind_of_turn == 7 ? "ry\r" : "d";
            case 9:
                if (current == 0 || !is_new) break;
                // The right side is evaluated first, so the record is taken out under its old code
                // before it is put back under the new one, with town and credit unchanged. By town
                // its place therefore stays the same, and a short page may stay short.
                file[fresh] = file.extract(current).mapped();
                found = was_found && kind.order == list_kind::by_town;
                return "c" + number + "\r\r\r";
            case 10:
                if (current == 0) break;
                file[current].credit = std::stoi(credit);
                // Counts in the selection after the credit has been changed: with 60 the row may
                // have left it, and then the page has to be filled.
                found = was_found && std::ranges::count(selection(), current) > 0;
                return "c\r\r" + credit + "\r";
            case 11:
            case 12:
                // The limit becomes 0, 20 or 40. Both modes select anew, and "n" also has the
                // review refreshed.
                least = any(3) * 20;
                return (kind_of_turn == 11 ? "s" : "n") + std::to_string(least) + "\r";
            case 13:
                if (kind.order == list_kind::by_town) {  // which doesn't learn of new ones
                    // The code comes from the selection and so exists in the model, which makes
                    // change_elsewhere remove it and not insert one.
                    if (!codes.empty())
                        change_elsewhere(codes[static_cast<std::size_t>(fresh) % codes.size()]);
                    break;
                }
                if (current > 1 && any(2)) {
                    found = was_found;
                    return step_onto_change(codes, current);
                }
                change_elsewhere(fresh);
                break;
            case 15:
                if (current == 0 || !is_new || kind.joined || kind.order == list_kind::by_town) break;
                return meet_replaced(current, fresh);
            case 16:
                if (current == 0 || kind.joined) break;
                // The user declines or is refused by his own answer, so nothing is stored and the
                // whole page must stand as before, even a short one.
                found = was_found;
                before = page();
                return any(2) ? "rn\r" : "c\rask\r5\rn\r\r";  // and acknowledges "not updated"
            default: break;
        }
        return any(2) ? page_up : finish;
    }

    // Takes whole lines, so that comparing two pages covers the mark and each field, not just the
    // codes.
    std::string page() const {
        std::string rows;
        for (int row = first_row; row < first_row + lines * kind.lines_of_one; ++row)
            rows += user.line(row) + "\n";
        return rows;
    }

    void type_and_tell(const std::string& typed) {
        // The keys are kept in printable form, with control characters escaped, so that a failure
        // shows how the list came to its state.
        history += testing::PrintToString(typed) + "  ";
        press_and_close(user, typed + "t", "told " + std::to_string(++told) + ".");
        user.wait_until([&] { return user.cursor().row == 22; }, "the mode bar");
    }

    // The lines show neighbours in the selection, as many as there is room for; the marked one is current.
    void expect_full_page() const {
        const std::vector<int> codes = selection();
        std::vector<int> run;
        int marked = 0, last_used = -1;
        for (int line = 0; line < lines; ++line) {
            const int row = first_row + line * kind.lines_of_one;
            const int code = std::atoi(user.text(row, 2, 3).c_str());
            if (code == 0) continue;
            ASSERT_TRUE(run.empty() || last_used == line - 1);
            last_used = line;
            run.push_back(code);
            // On a line without a mark find gives npos, which is far above 3.
            if (user.line(row).find(marker) < 3) marked = code;
            ASSERT_TRUE(file.contains(code)) << code;
            // The blank behind the town makes sure that it ends there, so that "town1" would not
            // pass for "town10".
            const std::string town = user.text(row + kind.lines_of_one - 1, 9, 9);
            ASSERT_TRUE(town.starts_with(file.at(code).town + " ")) << town;
        }
        // Four lines or fewer if the selection is smaller. Only after a FIND may there be less,
        // but at least one.
        const std::size_t room = std::min<std::size_t>(codes.size(), lines);
        ASSERT_TRUE(run.size() == room || (found && !run.empty())) << "of " << testing::PrintToString(codes);
        if (run.empty()) return;
        // The codes must occur in the selection as one unbroken stretch. Of 10 20 30 40 50, the
        // page 20 30 40 50 passes, while 10 30 40 50 fails for the missing 20.
        ASSERT_FALSE(std::ranges::search(codes, run).empty()) << "in " << testing::PrintToString(codes);
        ASSERT_EQ(last_used, kind.at_foot ? lines - 1 : std::ssize(run) - 1);
        ASSERT_EQ(marked, std::atoi(user.text(15, 2, 3).c_str()));
    }
};

}  // namespace

TEST_P(random_list, shows_a_full_page_of_neighbours_and_marks_the_current_record) {
    user.wait_for("Tell");
    // Runs Tell once before the first turn, because next_keys reads the current code from what
    // Tell shows.
    type_and_tell("");
    for (int turn = 0, turns = setting("LIST_STORM", 60); turn < turns; ++turn) {
        SCOPED_TRACE(history.substr(history.size() - std::min<std::size_t>(history.size(), 300)));
        // These demands hold for one turn only. Left over from an earlier one, they would ask for
        // a page that has rightly changed since.
        before.clear();
        entered = 0;
        type_and_tell(next_keys(turn));
        // An ASSERT in the helper only leaves the helper, so this is needed to end the test at the
        // first wrong page.
        ASSERT_NO_FATAL_FAILURE(expect_full_page()) << history << user.screen();
        if (!before.empty()) {
            ASSERT_EQ(page(), before) << history;
        }
        // A new record is demanded as the current one only if the selection holds it. With credit
        // 60 or a code below least it may be stored and not listed, and the 0 for "none" is no
        // code at all.
        if (std::ranges::count(selection(), entered) > 0) {
            ASSERT_EQ(std::atoi(user.text(15, 2, 3).c_str()), entered) << history;
        }
    }
    // The screen can't show changes to records outside the selection, so the file itself is
    // compared with the model at the end.
    EXPECT_EQ(shop.stored(), lines_of(file));
}

// The values stand in the order of the fields: clauses, order, lines of one record, at foot,
// joined, reads. A flag further back needs those before it written out, as in "1, false, false,
// true" for a list that only reads.
INSTANTIATE_TEST_SUITE_P(
    kinds, random_list,
    testing::Values(
        list_kind{"PRIMARY cust REVIEW-FROM-START"},
        list_kind{"PRIMARY cust REVIEW-BOTTOM-TO-TOP", list_kind::by_code_down, 1, true},
        list_kind{"PRIMARY cust" + selected, list_kind::by_code, 1, false, false, true},
        list_kind{"PRIMARY cust" + selected + "REVIEW-FROM-END", list_kind::by_code, 1, true},
        list_kind{"SELECT * FROM cust" + selected + "ORDER BY code DESC FOR UPDATE", list_kind::by_code_down,
                  2},
        list_kind{"SELECT * FROM cust" + selected + "ORDER BY town FOR UPDATE", list_kind::by_town, 1, false,
                  false, true},
        list_kind{in_window + "PRIMARY cust" + selected + "REVIEW-FROM-END", list_kind::by_code, 2, true},
        list_kind{in_window + "SELECT cust.* FROM cust, twins WHERE cust.code >= :least AND cust.credit < 50 "
                              "AND twins.code = cust.code ORDER BY cust.code",
                  list_kind::by_code, 1, false, true, true}));
