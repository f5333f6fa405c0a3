// Screens, lists and procedures made at random, at the workstation: whatever keys, clicks and buttons end the
// fields, what the question shows is what gets stored, and nothing else is.
#include <algorithm>

#include "tests/screens/clerk.h"
#include "tests/screens/random_screen.h"
#include "tests/support/scripted_client.h"
#include "tests/support/storm_setting.h"

// Reduces a label or value to what a user reads: " &OK " becomes "OK". A text of blanks becomes
// empty, as npos + 1 is 0 and erases it all.
static std::string bare(std::string text) {
    std::erase(text, '&');
    text.erase(text.find_last_not_of(' ') + 1);
    return text.erase(0, text.find_first_not_of(' '));
}

namespace {

constexpr int records = 8;

// Plays the user one step at a time: act looks at what the window holds, takes one fitting step at
// random, and notes it in done for the failure message.
struct clicker {
    random_screen& screen;
    scripted_client user;
    std::map<int, std::string> stored = {};  // what the last message has told of each record
    // Counts messages, not records: one that is corrected counts again, while stored keeps just
    // its last message.
    int confirmed = 0;
    bool at_question = false;
    std::map<std::pair<int, int>, std::string> shown = {};  // there, by row and column
    std::string done = {};                                  // for this record

    // Goes by how the text begins, so "[" finds a message whatever follows. Hidden and greyed
    // fields are passed over, since a user could not click them.
    const client_field* field_with(const std::string& text) {
        for (const auto& [id, field] : user.window().fields)
            if (bare(field.text).starts_with(text) && !field.hidden() && !field.greyed()) return &field;
        return nullptr;
    }
    void press(const std::string& key, const std::string& name) {
        done += name + "; ";
        user.press(key);
    }
    void click(const std::string& label) {
        done += "click " + label + "; ";
        user.click(label);
    }

    // Keeps a copy of the values by place, because the window has changed by the time the message
    // tells what was stored. Places count from 1 as in the source, so a field in row 2, column 4
    // is kept under {3, 5}.
    void look_at(const client_window& window) {
        at_question = true;
        shown.clear();
        for (const auto& [id, field] : window.fields)
            if ((field.type == client_field::input || field.type == client_field::label) && !field.hidden())
                shown[{static_cast<int>(field.row) + 1, static_cast<int>(field.col) + 1}] = bare(field.text);
    }

    // A list shows the record on one of its lines.
    std::vector<std::string> shown_values(int code) const {
        // Value 0 is the code, so the line sought is the one with this code in the code's column.
        // If it is two lines below the first, the other values are read two lines below their
        // places as well.
        int line = 0;
        const auto [row, column] = screen.place_of(0);
        while (line < 5 && !(shown.contains({row + line, column}) &&
                             shown.at({row + line, column}) == std::to_string(code)))
            ++line;
        // If no line shows the code, line has reached 5 and the result stays empty.
        std::vector<std::string> values;
        for (int value = 0; value < thing_values && line < 5; ++value) {
            const random_screen::place at = screen.place_of(value);
            const auto found = shown.find({at.row + line, at.column});
            // A value that is not shown still takes its position, so that the indexes go on
            // matching those of the message.
            values.push_back(found == shown.end() ? "" : found->second);
        }
        return values;
    }

    // Holds the message, which tells what was stored, against what the question showed. Without a
    // question there is nothing shown to compare, and faults gets an empty list.
    void take_record(const std::string& message) {
        const std::vector<int> values = random_screen::told(message);
        EXPECT_EQ(screen.faults(values, at_question ? shown_values(values[0]) : std::vector<std::string>()),
                  "")
            << message << "\n"
            << done;
        // A later message about the same code replaces the earlier one, as the file holds the
        // record only as last stored.
        stored[values[0]] = message;
        ++confirmed;
        done.clear();
        user.press(client_keys::enter);
    }

    void act_in_field() {
        // Of 20 draws, 0 to 8 and 19 type a value, 9 types one and clicks OK, 10 and 11 click a
        // button, and the rest press a key.
        const int what = screen.below(20);
        const std::string value = std::to_string(screen.below(10));
        const bool has_buttons = field_with("OK") != nullptr;
        if (what < 9 || what == 19) {
            done += value + (what == 8 ? " up; " : "; ");
            user.enter(value, what == 8 ? client_keys::left_upwards : 0);
        } else if (what == 9 && has_buttons) {
            done += value + " OK; ";
            user.enter_and_click(value, "OK");
        } else if (what < 12 && has_buttons) {
            click(what == 10 ? "OK" : "Cancel");
        } else {
            const std::pair<std::string, const char*> some[] = {{client_keys::up, "up"},
                                                                {client_keys::down, "down"},
                                                                {client_keys::finish, "finish"},
                                                                {client_keys::close, "close"},
                                                                {client_keys::enter, "enter"}};
            // 12 to 15 give the first four keys and 16 to 18 give Enter. Without buttons 9, 10 and
            // 11 come here too and give down, finish and close.
            const auto& [key, name] = some[what < 16 ? what % 4 : 4];
            press(key, name);
        }
    }

    void answer_question(const char* yes, const char* no) {
        const int what = screen.below(10);
        if (what < 6) return click(yes);
        what < 8 ? click(no) : press(client_keys::up, "up");
    }

    void choose_mode() {
        // Before the first record is confirmed there is none to correct or duplicate, so 7 is
        // taken without a draw, which means Entry.
        const int what = confirmed > 0 ? screen.below(8) : 7;
        if (what < 2) return press(what == 0 ? client_keys::up : client_keys::down, "another record");
        click(what < 5 ? "Correct" : what == 5 ? "Duplicate" : "Entry");
    }

    // The order of the tests matters, since several of these texts can be in the window at once.
    // Each call takes one step and leaves the answer to be seen by the next.
    void act() {
        user.request();
        // Comes before at_question is reset, because take_record has to know whether a question
        // preceded the message.
        if (const client_field* const message = field_with("[")) return take_record(bare(message->text));
        at_question = false;
        // Answered with No, so that the screen goes on.
        if (field_with("Really cancel")) return click("No");
        if (field_with("Entry")) return choose_mode();
        if (field_with("Yes")) {
            // The question has a window of its own; the values it asks about are in the one
            // behind.
            look_at(user.window_behind());
            return answer_question("Yes", "No");
        }
        // Fields can have OK and Cancel beside them too, so these buttons count as the question
        // only when the current field takes no input.
        if (user.current_field().type == client_field::input) return act_in_field();
        if (!field_with("Cancel")) return press(client_keys::enter, "enter");  // a message
        look_at(user.window());
        answer_question("OK", "Cancel");
    }
};

class random_buttons : public testing::TestWithParam<entered_in> {};

}  // namespace

TEST_P(random_buttons, store_what_was_seen) {
    const int seed = setting("BUTTON_SEED", 1), screens = setting("BUTTON_SCREENS", 10);
    const screen_program program;
    program.write_file("create.spl", things_file + "PROCEDURE main OPEN things CREATE END-PROCEDURE");
    program.write_file("list.spl", things_file + "PROCEDURE main EXTRACT things ALL DETAIL " +
                                       random_screen::tells_record() + " END-EXTRACT END-PROCEDURE");
    program.run("zorcmp -l -n create list");
    // Each screen has a generator of its own, seeded with its number, so a failing one can be
    // repeated alone with BUTTON_SEED set to that number and BUTTON_SCREENS to 1.
    for (int number = seed; number < seed + screens; ++number) {
        std::mt19937 random(static_cast<unsigned>(number));
        random_screen screen(random, GetParam());
        SCOPED_TRACE("seed " + std::to_string(number) + "\n" + screen.source);
        program.write_file("main.spl", things_file + screen.source);
        // The file is made anew for each screen; records left by the one before would turn up in
        // the list.
        program.run("zorcmp -l -n main && rm -f things.* && zorspl -b 0 create");
        clicker clerk{screen, scripted_client(program)};
        for (int turn = 0; clerk.confirmed < records; ++turn) {
            // Ends a run in which the clerk gets no further, such as one going round between the
            // same windows.
            ASSERT_LT(turn, 5000) << clerk.done;
            clerk.act();
            // The check in take_record does not stop the test by itself, so it is stopped here,
            // with the trace of this screen.
            if (HasFailure()) return;
        }
        clerk.user.line.hang_up();
        clerk.user.line.wait_for_end();
        std::string expected;
        // The map goes by code, and the list has to give its records in that order, each in the
        // wording of its message. A record too many fails as well as a missing one.
        for (const auto& [code, record] : clerk.stored) expected += record + "\n";
        ASSERT_EQ(program.run_batch("list"), expected);
    }
}

INSTANTIATE_TEST_SUITE_P(kinds, random_buttons,
                         testing::Values(entered_in::screen, entered_in::list, entered_in::procedure),
                         [](const auto& tested) {
                             return tested.param == entered_in::screen ? "screens"
                                    : tested.param == entered_in::list ? "lists"
                                                                       : "procedures";
                         });
