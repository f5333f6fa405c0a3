// Random commands of the report painter over the sample. Whatever they do to the layout, the comments, the #
// lines and the other sections stay, and the source compiles. STORM_COMMANDS and STORM_SEED vary the run.
#include <random>
#include <regex>

#include "tests/painters/painter_fixture.h"
#include "tests/support/storm_setting.h"

using namespace keys;

// Collects the remarks in their order. A dot stops at the end of the line, so a # line right after
// a // remark is still found. The # needs a line break before it: on the very first line it is not
// collected.
static std::string remarks_of(const std::string& source) {
    static const std::regex remark("//.*|\n#.*");
    std::string all;
    for (std::sregex_iterator found(source.begin(), source.end(), remark), end; found != end; ++found)
        all += found->str() + '\n';
    return all;
}

namespace {

// Plays a user who types at random but looks at the screen first, so that each question gets an
// answer that suits it. The keys are kept in `typed` and shown when a test fails.
struct storm {
    terminal& user;
    std::mt19937 random;
    std::string typed{};

    std::string one_of(const std::vector<std::string>& choices) { return choices[random() % choices.size()]; }
    bool shows(const std::string& text) const { return user.find(text).row >= 0; }

    // Waits until the painter is idle, because the next choice depends on what the screen shows by
    // then.
    void type(const std::string& some_keys) {
        typed += some_keys;
        user.type(some_keys);
        wait_until_idle(user);
    }

    void fill_in_item() {
        if (random() % 6 == 0) return type(cancel);
        const bool is_new = shows("EXPRESSION ADDITION");
        // A value that is there may be a text, for which no numeric picture would do.
        if (!is_new && random() % 2 == 0) return type(up + one_of({"b", "u", " "}) + finish);
        type(one_of({"percent", "owed * 2", "turnover - owed"}) + enter + one_of({" ", "zz9", "zz,zz9.99"}) +
             enter + one_of({"", "b", "u"}) + enter);
    }

    // Goes on until no known question is left, as one answer may bring the next. The messages with
    // " OK " come first, since the dialog they belong to may still be visible behind them.
    void answer_questions() {
        for (;;) {
            if (shows(" OK "))
                type(enter);
            else if (shows("Insert text"))
                type(one_of(
                    {"Sum" + enter, "a b" + enter, "it's" + enter, "\"" + enter, "-" + enter, cancel}));
            else if (shows("EXPRESSION"))
                fill_in_item();
            else if (shows("Global dictionary"))
                type(one_of({down, enter, enter, page_up, cancel}));
            else if (shows("Enter line number"))
                type(cancel);
            else if (shows("Confirm?"))
                type(one_of({"y", "n"}) + enter);
            else if (shows("(B)old"))
                type(one_of({"b", "u", " "}) + enter);
            else if (shows("Save changes ?"))
                type("y");
            else
                return;
        }
    }

    void command() {
        // While something is being moved or swapped, only a few keys have a meaning, so the choice
        // is smaller.
        if (shows("Transfering")) return type(one_of({"l", "lll", "h", "n", "t", "t"}));
        if (shows(" Swap")) return type(one_of({"n", "p", "s", "s", cancel}));
        // What is listed more often is typed more often: "n" is three times as likely as "dd".
        type(one_of({"n",  "n", "n", "p", "p",  "H", "HB", "j", "k",  "lll", "h", "i",  "i",
                     "7r", ".", "e", "e", "dd", "x", "3x", " ", "2 ", "R",   "o", "2O", "a",
                     "t",  "t", "s", "s", "g",  "M", "m",  "f", "w",  "U",   "q"}));
    }

    void run(int commands) {
        // Goes beyond the number of commands if need be, until "Command" is shown again. Otherwise
        // the "ZZ" of the test could land in an unfinished move or swap.
        for (int count = 0; count < commands || !shows("Command"); ++count) {
            command();
            answer_questions();
        }
    }

    // One key of whatever stands: the menu of an enquiry or one of its dialogs. No group with lines is
    // removed.
    void menu_key() {
        if (shows(" OK "))
            type(enter);
        else if (shows("not empty"))
            type(one_of({"n", "c", cancel}));
        else if (shows("Select Field"))
            type(one_of({enter, down, "n", "p", cancel, cancel}));
        else if (shows("Add Command Group"))
            type(one_of({down, down, up, enter, enter, cancel}));
        else if (shows("Non-command Group"))
            type(one_of({"0", "70", "0" + enter + "55", down + down + down + "3", up + "2"}) +
                 one_of({finish, finish, cancel}));
        else if (shows("Repeating factor"))
            type(one_of({"2" + enter, "99" + enter, enter, cancel}));
        else if (shows("Multi-Paint"))
            type(one_of({down, down, up, page_up, finish, "p", "m", "a", "a", "r", "r", "d", "d", "o"}));
        else
            type(cancel);
    }
};

using report_storm = painter_test;

}  // namespace

TEST_F(report_storm, the_sources_keep_their_remarks_and_still_compile) {
    load_order_book();
    book.run("cp " examples_folder "/owed.enq .");
    const struct {
        std::string name;
        int section;
        std::string from, to;  // the text outside these is not painted
        std::string check;
    } cases[] = {
        {"owed.enq", 1, "  HEADER", "  AFTER", "ZORDICT=firm zorsql -b -h page.html owed"},
        {"owed.enq", 2, "  AFTER", "  REPORT FOOTER", "ZORDICT=firm zorsql -b -h page.html owed"},
        {"month_end.spl", 0, "PROCEDURE main", "PROCEDURE top-of-page", "zorcmp -ln month_end"},
    };
    const auto seed = static_cast<unsigned>(setting("STORM_SEED", 1));
    for (const auto& [name, section, from, to, check] : cases) {
        const std::string before = file(name);
        terminal user = start_report_painter(name);
        user.wait_for("Multi-Paint");
        for (int row = 0; row < section; ++row) user.type(down);
        leave(user, enter, "Multi-Paint");  // that menu has the word "Command" too
        user.wait_for(canvas);
        // The sections are 0 to 2, so no two cases share a seed: seed 1 gives 3 to 5 and seed 2
        // gives 6 to 8.
        storm keys{user, std::mt19937(seed * 3 + static_cast<unsigned>(section))};
        keys.run(setting("STORM_COMMANDS", 60));
        press(user, "ZZ", "Multi-Paint");
        user.type(cancel);
        ASSERT_EQ(user.wait_for_end(), 0);

        const std::string after = file(name);
        SCOPED_TRACE(testing::PrintToString(keys.typed) + '\n' + after);
        // A storm that changed nothing would pass the checks below without testing anything.
        EXPECT_NE(after, before);
        // The text up to and including `from` and the text from `to` onwards must be the same, so
        // only what lies between them may have changed.
        EXPECT_TRUE(after.starts_with(before.substr(0, before.find(from) + from.size())));
        EXPECT_TRUE(after.ends_with(before.substr(before.find(to))));
        EXPECT_EQ(remarks_of(after), remarks_of(before));
        EXPECT_NO_THROW(book.run(check));
    }
}

TEST_F(report_storm, the_commands_of_the_menu_keep_every_statement) {
    load_order_book();
    book.run("cp " examples_folder "/owed.enq .; cp owed.enq before");
    terminal user = start_report_painter("owed.enq");
    user.wait_for("Multi-Paint");
    storm keys{user, std::mt19937(static_cast<unsigned>(setting("STORM_SEED", 1)))};
    // Twice as many rounds as in the other storm, 120 by default, since each round only answers
    // what is on the screen once.
    for (int count = setting("STORM_COMMANDS", 60) * 2; count > 0; --count) keys.menu_key();
    // The storm may stop in the middle of a dialog, so the session is cut off instead of being led
    // back to the menu.
    user.hang_up();
    user.wait_for_end();

    SCOPED_TRACE(testing::PrintToString(keys.typed) + '\n' + file("owed.enq"));
    EXPECT_NE(file("owed.enq"), file("before"));
    // Leaves out the lines that the menu may add, change or remove: the headings of groups and the
    // settings such as width. What remains must be equal in both files, in the same order.
    const std::string statements =
        "grep -viE '^ *(width|depth|length|margin|default font|before|after|detail|footer)' ";
    EXPECT_EQ(book.run(statements + "owed.enq"), book.run(statements + "before"));
    EXPECT_NO_THROW(book.run("ZORDICT=firm zorsql -b -h page.html owed"));
}
