// Screens made at random, whose fields open, close and set one another, on two pages and in a loop, under
// random keys. What the question shows is what gets stored, and what VALIDATIONS keep in step stays so.
#include <random>
#include <sstream>

#include "tests/screens/clerk.h"
#include "tests/support/storm_setting.h"

using namespace keys;

namespace {

const std::string names = "abcdefg";
constexpr int first_row = 3, first_part = 12, parts = 3, total_row = 16, column = 10;

struct random_screen {
    std::mt19937& random;
    struct field {
        char opener = 0;  // else it is always open
        int above = 0;    // which the opener's value must lie
        bool is_shown_closed = false, is_in_if = false;
        std::string clauses = {};
    };
    std::map<char, field> fields = {};
    bool has_all_parts = true;  // else the loop comes to as many as there are now
    std::string source = {};

    int below(int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); }
    bool one_in(int count) { return below(count) == 0; }
    char any_name(int from = 0) { return names[static_cast<std::size_t>(from + below(7 - from))]; }

    explicit random_screen(std::mt19937& numbers) : random(numbers) { make(); }

    // The first two are the sort of a customer and his rebate: the sort's VALIDATIONS give him one, or none.
    // Nothing else sets these, nor the number of parts, which is the third.
    void make_fields() {
        for (const char name : names) {
            field& made = fields[name];
            std::ostringstream clauses;
            if (name == 'b' || (name > 'c' && one_in(2))) {
                made.opener = name == 'b' ? 'a' : any_name();
                if (made.opener == name) made.opener = 'a';
                made.above = name == 'b' ? 4 : 1 + below(7);
                made.is_shown_closed = one_in(2);
                clauses << " WHEN " << made.opener << " > " << made.above
                        << (made.is_shown_closed ? " SHOW-VALUE" : "");
            }
            if (name == 'c') clauses << " ALLOW 0 TO " << parts;
            std::string sets;
            if (name == 'a') sets = " SET b = if-then-else(a > 4, a + 10, 0)";
            for (int i = one_in(2) ? 1 + below(2) : 0; i > 0; --i) {
                std::ostringstream set;
                set << " SET " << any_name(3) << " = if-then-else(" << any_name() << " > " << below(9) << ", "
                    << any_name() << ", " << below(9) << ")";
                sets += set.str();
            }
            if (!sets.empty()) clauses << " VALIDATIONS" << sets << " END-VALIDATIONS";
            made.clauses = clauses.str();
        }
    }

    std::string accept(char name) {
        std::ostringstream text;
        text << "ACCEPT " << name << " @ " << first_row + static_cast<int>(names.find(name)) << "," << column
             << " OPTIONAL DEFAULT " << name << fields[name].clauses << "\n";
        return text.str();
    }

    std::string loop() {
        std::ostringstream text;
        has_all_parts = one_in(2);
        text << "FOR n = 1 TO " << (has_all_parts ? "3" : "c") << " ACCEPT part[n] @ " << first_part - 1
             << " + n," << column << " OPTIONAL DEFAULT part[n]"
             << " VALIDATIONS SET parts = part[1] + part[2] + part[3] END-VALIDATIONS END-FOR\n"
             << "ACCEPT parts @ " << total_row << "," << column << " READ-ONLY DEFAULT parts\n";
        return text.str();
    }

    void make() {
        make_fields();
        const int on_first = 3 + below(5);
        std::string first, second;
        for (int i = 0; i < 7; ++i) {
            const char name = names[static_cast<std::size_t>(i)];
            const bool is_in_if = i > 2 && one_in(6);
            fields[name].is_in_if = is_in_if;
            (i < on_first ? first : second) +=
                is_in_if ? "IF a > 2 " + accept(name) + "END-IF\n" : accept(name);
        }
        if (one_in(2)) (one_in(2) ? first : second) += loop();
        const std::string form = one_in(3) ? " FORM-ENTRY" : "";
        source = "SCREEN main PRIMARY things" + form + " ALLOW search entry correct DETAIL\n" +
                 "ACCEPT code @ 2,10 READ-ONLY DEFAULT top + 1\n" + first;
        if (!second.empty()) source += "DO second-page SAME ONCE SUB-SCREEN\n";
        source += "CONFIRM CONFIRMED SET top = code MESSAGE concat('[', str(code)";
        for (const char name : names) source += std::string(", ' ', str(") + name + ")";
        for (int i = 1; i <= parts; ++i) source += ", ' ', str(part[" + std::to_string(i) + "])";
        source += ", ' ', str(parts), ']') END-CONFIRM END-SCREEN\n";
        if (!second.empty())
            source += "SCREEN second-page" + std::string(one_in(4) ? " FORM-ENTRY" : "") + " DETAIL\n" +
                      second + "END-SCREEN\n";
    }
};

const std::string file = R"(
    FIELD code PIC 99 a PIC 99 b PIC 99 c PIC 99 d PIC 99 e PIC 99 f PIC 99 g PIC 99
    FIELD part PIC 99 OCCURS 3 parts PIC 999 n PIC 99 top PIC 99
    OBJECT things TYPE INDEXED FILE "things"
        RECORD code a b c d e f g part parts END-RECORD KEY code UNIQUE
)";

struct typist {
    terminal& user;
    random_screen& screen;
    std::string typed{};

    bool shows(const std::string& text) const { return user.find(text).row >= 0; }

    void type(const std::string& some_keys) {
        typed += testing::PrintToString(some_keys) + " ";
        user.type(some_keys);
        wait_until_idle(user);
    }

    std::string some_key() {
        const int what = screen.below(16);
        if (what < 8) return std::to_string(screen.below(10)) + enter;
        if (what < 11) return enter;
        return what == 11 ? up : what == 12 ? up + up + up : what < 15 ? finish : down;
    }

    void go_to_question() {
        for (int count = 4 + screen.below(14); count > 0; --count) {
            type(some_key());
            while (shows(" OK ")) type(enter);
        }
        for (int count = 0; !shows("(Y/N)?"); ++count) {
            ASSERT_LT(count, 60) << user.screen();
            type(count % 3 == 2 ? "1" + enter : finish);
            while (shows(" OK ")) type(enter);
        }
    }

    std::string shown(int row) const {
        const std::string text = user.text(row - 1, column - 1, 3);
        const std::size_t start = text.find_first_not_of(' ');
        return start == std::string::npos ? "" : text.substr(start, text.find_last_not_of(' ') + 1 - start);
    }

    void confirm() {
        std::map<int, std::string> seen;
        for (int row = first_row; row <= total_row; ++row) seen[row] = shown(row);
        const std::string question = user.screen();
        typed += "y";
        press(user, "y" + enter, "]");
        const std::string answer = user.line(user.find("[").row);
        SCOPED_TRACE("stored " + answer + "\n" + question);
        std::istringstream values(answer.substr(answer.find('[') + 1));
        int code = 0;
        values >> code;
        std::map<int, int> stored;  // by its row
        for (int row = first_row; row < first_row + 7; ++row) values >> stored[row];
        for (int row = first_part; row < first_part + parts; ++row) values >> stored[row];
        values >> stored[total_row];
        const auto value_of = [&](char name) {
            return stored[first_row + static_cast<int>(names.find(name))];
        };
        for (const auto& [row, value] : stored) {
            bool may_be_empty = row >= first_part;
            if (!may_be_empty) {
                const random_screen::field& field =
                    screen.fields[names[static_cast<std::size_t>(row - first_row)]];
                const bool is_open = field.opener == 0 || value_of(field.opener) > field.above;
                may_be_empty = field.is_in_if || (!is_open && !field.is_shown_closed);
            }
            if (!seen[row].empty() || !may_be_empty) {
                EXPECT_EQ(seen[row], std::to_string(value)) << "row " << row;
            }
        }
        EXPECT_TRUE(value_of('a') > 4 || value_of('b') == 0) << "a rebate for nothing";
        const int sum = stored[first_part] + stored[first_part + 1] + stored[first_part + 2];
        EXPECT_TRUE(!screen.has_all_parts || stored[total_row] == sum) << "a wrong sum";
        type(enter);
    }
};

}  // namespace

TEST(random_questions, show_what_gets_stored) {
    const int seed = setting("QUESTION_SEED", 1), screens = setting("QUESTION_SCREENS", 4);
    const screen_program program;
    program.write_file("create.spl", file + "PROCEDURE main OPEN things CREATE END-PROCEDURE");
    program.run("zorcmp -l -n create");
    for (int number = seed; number < seed + screens; ++number) {
        std::mt19937 random(static_cast<unsigned>(number));
        random_screen screen(random);
        program.write_file("main.spl", file + screen.source);
        program.run("zorcmp -l -n main && rm -f things.* && zorspl -b 0 create");
        terminal user =
            program.start("main", {.patience = std::chrono::seconds(setting("QUESTION_PATIENCE", 120))});
        user.wait_for("Entry");
        for (int record = 1; record <= 8; ++record) {
            typist clerk{user, screen};
            clerk.type(record % 2 ? "e" : "c");
            clerk.go_to_question();
            if (HasFatalFailure()) return;
            clerk.confirm();
            if (record % 2) clerk.type(cancel);
            if (HasFailure()) FAIL() << "seed " << number << ": " << clerk.typed << "\n" << screen.source;
        }
        leave(user);
    }
}
