// Lists in a review area: paging, FIND, and that the marked line is always the current record.
#include <iomanip>
#include <map>
#include <random>
#include <sstream>

#include "tests/screens/clerk.h"
#include "tests/support/storm_setting.h"

using namespace keys;

namespace {

constexpr int first_row = 2, lines = 4;
const std::string marker = "◆";

// The mode Tell shows the current record's code and how often it has run, so that a test knows when the
// program has dealt with all keys before it.
std::string list_screen(const std::string& clauses) {
    return R"(
        FIELD told PIC 9999
        MODE tell PROMPT "Tell" PERFORM telling
        SCREEN main )" +
           clauses + R"( REVIEW OCCURS 4 ALLOW search entry correct remove tell
        DETAIL
            ACCEPT code @ 3,3
            ACCEPT town @ 3,10
            ACCEPT credit @ 3,20 DEFAULT 5
            CONFIRM AUTO END-CONFIRM
        END-SCREEN
        PROCEDURE telling
            SET told += 1
            DISPLAY code @ 10,1  DISPLAY concat("told ", str(told), ".") @ 10,10
        END-PROCEDURE)";
}

struct list_user {
    terminal user;
    int told = 0;

    explicit list_user(const customers& shop) : user(shop.start()) { user.wait_for("Tell"); }

    void press(const std::string& typed) {
        ::press(user, typed + "t", "told " + std::to_string(++told) + ".");
        user.wait_until([&] { return user.cursor().row == 22; }, "the mode bar");
    }
    int code_on(int line) const { return std::atoi(user.text(first_row + line, 2, 3).c_str()); }
    int marked_line() const {
        for (int line = 0; line < lines; ++line)
            if (user.line(first_row + line).starts_with(marker)) return line;
        return -1;
    }
    // Such as "10 >20 - -".
    std::string picture() const {
        std::string shown;
        for (int line = 0; line < lines; ++line)
            shown += std::string(line ? " " : "") + (line == marked_line() ? ">" : "") +
                     (code_on(line) ? std::to_string(code_on(line)) : "-");
        return shown;
    }
};

struct move {
    std::string typed, picture;
};

void expect_moves(const customers& shop, std::initializer_list<move> moves) {
    list_user list(shop);
    for (const move& next : moves) {
        list.press(next.typed);
        ASSERT_EQ(list.picture(), next.picture) << "move " << list.told << "\n" << list.user.screen();
    }
}

}  // namespace

TEST(lists, keep_the_users_place) {
    expect_moves(customers(10, list_screen("PRIMARY cust")), {{"", ">10 20 30 40"},
                                                              {down + down + down, "10 20 30 >40"},
                                                              {down, "20 30 40 >50"},
                                                              {up + up, "20 >30 40 50"},
                                                              {finish, "40 50 60 >70"},
                                                              {finish, "80 90 >100 -"},
                                                              {down, "80 90 >100 -"},
                                                              {page_up, ">60 70 80 90"},
                                                              {up, ">50 60 70 80"},
                                                              {down + "ry\r", "50 >70 80 -"},
                                                              {"f20\r", ">20 30 40 50"},
                                                              {"f" + cancel, ">20 30 40 50"},
                                                              {"e45\rnew\r\r" + cancel, "20 30 40 >45"},
                                                              {"e" + cancel, "20 30 40 >45"},
                                                              {"c95\r\r\r", ">95 100 - -"},
                                                              {down + "ry\r", ">95 - - -"}});
}

TEST(lists, start_where_the_screen_says) {
    expect_moves(customers(6, list_screen("REVIEW-FROM-END PRIMARY cust")),
                 {{"", "30 40 50 >60"}, {"e35\rnew\r\r" + cancel, "10 20 30 >35"}});
    expect_moves(
        customers(6, list_screen("PRIMARY cust REVIEW-BOTTOM-TO-TOP")),
        {{"", "40 30 20 >10"}, {page_up, ">50 40 30 20"}, {page_up, "- - - >60"}, {"f30\r", "60 50 40 >30"}});
    expect_moves(customers(0, list_screen("PRIMARY cust")),
                 {{down + up + finish, "- - - -"}, {"e7\ra\r\r" + cancel, "- - - >7"}, {"ry\r", "- - - -"}});
}

TEST(lists, find_by_a_key_of_two_parts_in_a_sorted_selection) {
    expect_moves(customers(6, list_screen("SELECT * FROM cust ORDER BY town credit FOR UPDATE")),
                 {{"ftown30\r\r", ">30 40 50 60"},
                  {"ftown45" + finish, ">50 60 - -"},
                  {"f\r" + left + "town20\r\r", ">20 30 40 50"},
                  {"fother\r" + cancel, ">20 30 40 50"},
                  {"c\rtown55\r\r", ">20 60 - -"},
                  {up + up, ">40 50 20 60"}});
}

// A union can't be read backwards, so its list knows only the rows since the last FIND.
TEST(lists, offer_their_start_when_earlier_rows_are_out_of_reach) {
    const customers shop(4, R"(
        SCREEN main SELECT code FROM cust WHERE code < 20 UNION ALL SELECT code FROM cust WHERE code > 20
            REVIEW OCCURS 2 ALLOW search
        DETAIL ACCEPT code @ 3,3 END-SCREEN)");
    terminal user = shop.start();
    user.wait_for("Find");
    press(user, down, " 40");
    press(user, "f" + up + up, "There may be valid records prior to this position");
    user.type("g");
    user.wait_until_gone("Go-to-start");
    user.wait_for(" 10");
    leave(user);
}

// A map stands for the file. Whatever the keys were, the lines show neighbouring records, and Correct changes
// the marked one.
class random_list : public testing::TestWithParam<const char*> {};

TEST_P(random_list, marks_the_record_that_correct_changes) {
    const int count = 9, turns = setting("LIST_STORM", 120);
    const customers shop(count, list_screen(GetParam()));
    std::map<int, std::string> file;
    for (int i = 1; i <= count; ++i) file[i * 10] = "town" + std::to_string(i * 10);
    list_user list(shop);
    list.press("");
    std::mt19937 random(13);
    std::string history;
    for (int turn = 0; turn < turns; ++turn) {
        const int marked = list.code_on(list.marked_line()), fresh = 1 + static_cast<int>(random() % 120);
        const std::string town = "t" + std::to_string(turn), number = std::to_string(fresh);
        const std::string moves[] = {up, down, up, down, page_up, finish, "e" + cancel, "f" + cancel};
        std::string typed = moves[random() % std::size(moves)];
        const auto kind = random() % 12;
        if (kind == 0 && !file.contains(fresh)) {
            typed = "e" + number + "\r" + town + "\r\r" + cancel;
            file[fresh] = town;
        } else if (kind == 1 && file.size() > 1) {
            typed = "ry\r";
            file.erase(marked);
        } else if (kind == 2 && !file.contains(fresh)) {
            typed = "c" + number + "\r\r\r";
            file[fresh] = file.extract(marked).mapped();
        } else if (kind == 3) {
            typed = "f" + std::to_string(std::next(file.begin(), fresh % std::ssize(file))->first) + "\r";
        } else if (kind <= 5) {
            typed = "c\r" + town + "\r\r";
            file[marked] = town;
        }
        list.press(typed);
        history += testing::PrintToString(typed) + "  " + list.picture() + "\n";

        SCOPED_TRACE(history.substr(history.size() - std::min<std::size_t>(history.size(), 300)));
        ASSERT_GE(list.marked_line(), 0);
        ASSERT_EQ(list.code_on(list.marked_line()), std::stoi(list.user.text(9, 0, 3)));
        for (int line = 0; line < lines; ++line) {
            if (list.code_on(line) == 0) continue;
            const auto record = file.find(list.code_on(line));
            ASSERT_NE(record, file.end());
            ASSERT_TRUE(list.user.text(first_row + line, 9, 9).starts_with(record->second + " "));
            if (line == 0 || list.code_on(line - 1) == 0) continue;
            ASSERT_EQ(std::abs(std::distance(file.begin(), file.find(list.code_on(line - 1))) -
                               std::distance(file.begin(), record)),
                      1);
        }
    }
    std::ostringstream expected;
    for (const auto& [code, town] : file)
        expected << std::right << std::setw(3) << code << ' ' << std::left << std::setw(8) << town << "  5\n";
    EXPECT_EQ(shop.stored(), expected.str());
}

INSTANTIATE_TEST_SUITE_P(orders, random_list,
                         testing::Values("PRIMARY cust", "PRIMARY cust REVIEW-BOTTOM-TO-TOP",
                                         "SELECT * FROM cust ORDER BY code DESC FOR UPDATE"));
