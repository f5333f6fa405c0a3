// Screens made at random, under random keys at a terminal. What the question shows is what gets stored.
#include "tests/screens/clerk.h"
#include "tests/screens/random_screen.h"
#include "tests/support/storm_setting.h"

using namespace keys;

namespace {

// Chance comes from the screen's generator too, so one seed settles both the screen and the keys.
// typed collects the keys for the message of a failure.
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

    // Half of the draws give a digit with Enter, three of 16 an empty Enter, and the rest move
    // about or finish.
    std::string some_key() {
        const int what = screen.below(16);
        if (what < 8) return std::to_string(screen.below(10)) + enter;
        if (what < 11) return enter;
        if (what == 15) return screen.one_in(2) ? right : left;
        return what == 11 ? up : what == 12 ? up + up + up : what == 13 ? finish : down;
    }

    // After 4 to 17 random keys it tries to finish until the question appears, and each third try
    // enters a 1 instead. A failed ASSERT only returns from here, so callers have to look for the
    // failure.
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

    // As often as not in vain: the question is answered with No, or he wants to leave and then doesn't.
    void decline(bool is_new) {
        if (is_new && screen.one_in(3)) {
            type(stop_all);
            type("n");
        } else if (screen.one_in(3)) {
            type("n" + enter);
            while (shows(" OK ")) type(enter);
            // After No a correction has to be started again with c; an entry goes on by itself.
            if (!is_new) type("c");
            go_to_question();
        }
    }

    // Positions on the screen count from 1 and those of text() from 0. Blanks around the value are
    // cut off, and an empty field gives "".
    std::string shown(int value) const {
        const auto [row, column] = screen.place_of(value);
        const std::string text = user.text(row - 1, column - 1, 3);
        const std::size_t start = text.find_first_not_of(' ');
        return start == std::string::npos ? "" : text.substr(start, text.find_last_not_of(' ') + 1 - start);
    }

    void confirm() {
        std::vector<std::string> seen;
        // The values are read before y is typed, because the answer may change the screen.
        for (int value = 0; value < thing_values; ++value) seen.push_back(shown(value));
        const std::string question = user.screen();
        typed += "y";
        press(user, "y" + enter, "]");
        const std::string answer = user.line(user.find("[").row);
        EXPECT_EQ(screen.faults(random_screen::told(answer), seen), "") << answer << "\n" << question;
        type(enter);
    }
};

}  // namespace

TEST(random_questions, show_what_gets_stored) {
    const int seed = setting("QUESTION_SEED", 1), screens = setting("QUESTION_SCREENS", 4);
    const screen_program program;
    program.write_file("create.spl", things_file + "PROCEDURE main OPEN things CREATE END-PROCEDURE");
    program.run("zorcmp -l -n create");
    for (int number = seed; number < seed + screens; ++number) {
        std::mt19937 random(static_cast<unsigned>(number));
        random_screen screen(random);
        program.write_file("main.spl", things_file + screen.source);
        // Each screen starts with a new things file, so records from the one before can't play a
        // part.
        program.run("zorcmp -l -n main && rm -f things.* && zorspl -b 0 create");
        terminal user =
            program.start("main", {.patience = std::chrono::seconds(setting("QUESTION_PATIENCE", 120))});
        user.wait_for("Entry");
        // Odd records are entered and even ones correct what is there.
        for (int record = 1; record <= 8; ++record) {
            typist clerk{user, screen};
            clerk.type(record % 2 ? "e" : "c");
            clerk.go_to_question();
            if (!testing::Test::HasFatalFailure()) clerk.decline(record % 2 != 0);
            if (!testing::Test::HasFatalFailure()) clerk.confirm();
            if (HasFailure()) FAIL() << "seed " << number << ": " << clerk.typed << "\n" << screen.source;
            // Leaves the entry mode, so that the c of the next record is taken as a mode.
            if (record % 2) clerk.type(cancel);
        }
        leave(user);
    }
}
