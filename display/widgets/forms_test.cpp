/*
 * Tests reading a single input, serving the help key, and whole forms, with a queue named `script`
 * in place of the user. Its entries are texts or keys, taken in order by the reads that the code
 * makes, so a test lists one for each read and one for each message that waits. Then it compares
 * results, stored values or screen lines. Pending keys and the help flag are variables shared with
 * the code under test, so a test sets them before the call that depends on them.
 */
#include "display/widgets/dialogs.h"
#include "tests/support/test_screen.h"

using inputs = test_screen;
using forms = test_screen;

TEST_F(inputs, give_the_text_s_length_or_a_key) {
    di_window* window = define_window(nullptr, 0, 10, 60, 0, 0);
    char text[6] = "old";
    script = {"new text", di_key_cancel, di_key_enter};
    EXPECT_EQ(di_input(window, 0, 1, 1, text, 20), 6);  // as much as the caller has room for
    // Six bytes fill the buffer, so no NUL follows and the length must be given.
    EXPECT_EQ(std::string(text, 6), "new te");
    EXPECT_EQ(di_input(window, 0, 1, 1, text, 5), di_key_cancel);
    EXPECT_EQ(di_input(window, 0, 1, 1, text, 5), di_key_enter);
}

TEST_F(inputs, refuse_an_empty_mandatory_entry) {
    char text[10] = "";
    script = {di_key_enter, di_key_enter, "x"};  // refused, message acknowledged
    EXPECT_EQ(di_input_ex(nullptr, 0, 1, 1, text, 5, di_in_mandatory), 1);
}

// The mask tells which pending keys the caller wants. With both a click and a down key pending,
// the click comes back, and in the last case the unwanted key is dropped while the user is asked.
TEST_F(inputs, return_a_key_that_other_code_left) {
    struct {
        std::uint32_t style;
        int pending, mask, expected;
    } const cases[] = {
        {0, di_pending_down, di_pending_down, di_key_down},
        {0, 1, 1, di_key_finish},
        {di_win_own_close, 1, 1, di_key_close},
        {0, di_pending_select | di_pending_down, di_pending_down, di_key_mouse_select},
        {0, di_pending_hot_key, 0x7FFF, -20000},
        {0, di_pending_down, di_pending_up, di_key_enter},  // not wanted: the user is asked
    };
    for (const auto& c : cases) {
        di_window* window = define_window(nullptr, c.style, 10, 60, 0, 0);
        char text[10] = "";
        have_pending_key = static_cast<std::int16_t>(c.pending);
        pass_thru_pending_key = static_cast<std::int16_t>(c.mask);
        pending_hot_key = -20000;
        script.clear();
        if (c.expected == di_key_enter) script = {di_key_enter};
        EXPECT_EQ(di_input(window, 0, 0, 0, text, 5), c.expected);
        EXPECT_EQ(have_pending_key, 0);
        destroy_window(window);
    }
}

TEST_F(inputs, serve_help_once_and_hand_it_over_when_there_is_none) {
    static int depth;
    depth = 0;
    hooks.give_help = [] {
        depth++;
        // The count stays at 1, since the help key inside the hook does not call the hook again.
        return disp_proc_fn(di_key_help);  // a second help key while help is shown
    };
    EXPECT_EQ(disp_proc_fn(di_key_help), 0);
    EXPECT_EQ(depth, 1);
    hooks.give_help = [] { return -1; };
    EXPECT_EQ(disp_proc_fn(di_key_help), di_key_help);
    return_help_key = 1;
    EXPECT_EQ(disp_proc_fn(di_key_help2), di_key_help);
    return_help_key = 0;
    EXPECT_EQ(disp_proc_fn(di_key_down), di_key_down);
}

namespace {

class form_test : public test_screen {
  protected:
    std::string name, city = "Bern", note;
    int city_enabled = 1;

    std::vector<screen_field> table() {
        std::vector<screen_field> fields(3);
        fields[0] = {.row = 1, .col = 5, .value = &name, .width = 10};
        fields[1] = {.row = 2, .col = 5, .value = &city, .width = 10, .enabled = &city_enabled};
        fields[2] = {.row = 3, .col = 5, .value = &note, .width = 10};
        return fields;
    }
};

}  // namespace

// The left arrow comes while city is asked and leads back to name, so "Eve" replaces "Ann" and
// city is asked again.
TEST_F(form_test, is_entered_in_order) {
    auto fields = table();
    std::string remarks;
    fields.push_back({.row = 5, .col = 5, .value = &remarks, .input_length = 39, .height = 3, .width = 10});
    script = {"Ann  ", di_key_left, "Eve", "Rome", "none", "more than one line of it"};
    EXPECT_EQ(di_get_screen(nullptr, fields, true), 0);
    EXPECT_EQ(name, "Eve");
    EXPECT_EQ(city, "Rome");
    EXPECT_EQ(note, "none");
    EXPECT_EQ(remarks, "more than one line of it");
}

// "Ann" is stored, city is passed over as only shown, and the cancel meets note; the stored name
// stays on the screen.
TEST_F(form_test, keeps_disabled_fields_and_restores_a_cancelled_one) {
    auto fields = table();
    city_enabled = 0;
    script = {"Ann", di_key_cancel};
    EXPECT_EQ(di_get_screen(nullptr, fields, true), -1);
    EXPECT_EQ(line(1), "     Ann");
    EXPECT_EQ(line(2), "     Bern");
}

// "no" is refused and the first field asked again; "yes" completes the form. City and note are
// then checked with the values they have, without taking anything from the script.
TEST_F(form_test, asks_the_validator_which_can_finish_refuse_or_go_on) {
    auto fields = table();
    std::vector<std::string> checked;
    fields[0].validate = [&](const std::string& value) {
        checked.push_back(value);
        return checked.size() == 1 ? field_verdict::refused : field_verdict::complete;
    };
    fields[1].validate = fields[2].validate = [&](const std::string& value) {
        checked.push_back(value);
        return field_verdict::accepted;
    };
    script = {"no", "yes"};
    EXPECT_EQ(di_get_screen(nullptr, fields, true), di_key_finish);
    EXPECT_EQ(checked, (std::vector<std::string>{"no", "yes", "Bern", ""}));
}

TEST_F(form_test, moves_freely_by_arrows) {
    auto fields = table();
    fields[2].col = 30;
    fields.push_back({.row = 3, .col = 8, .value = &note, .width = 10});
    std::vector<int> visited;
    // The lookup notes which field has the cursor and chooses nothing, so that the help key behind
    // each arrow records where it led.
    for (int i = 0; i < 4; i++)
        fields[i].lookup = [&visited, i] {
            visited.push_back(i);
            return false;
        };
    const auto show = [] { script.push_back(di_key_help); };
    for (int key : {di_key_down, di_key_down, di_key_down, di_key_left, di_key_right}) {
        script.push_back(key);
        show();
    }
    script.push_back(di_key_finish);
    EXPECT_EQ(di_get_screen(nullptr, fields, false), di_key_finish);
    // Down to the closest column, around to the top, left to the last in reading order, right to the first.
    EXPECT_EQ(visited, (std::vector<int>{1, 3, 0, 2, 0}));
}
