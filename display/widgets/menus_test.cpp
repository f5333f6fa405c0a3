#include "display/widgets/command_list.h"
#include "display/widgets/command_window.h"
#include "display/widgets/dialogs.h"
#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "tests/support/test_screen.h"

using menus = test_screen;
using boxes = test_screen;

static di_window* open_window() {
    di_window* window = define_window(nullptr, 0, 10, 60, 5, 0);
    activate_window(window);
    return window;
}

// What the user sees as the current entries: there must be one.
static std::string highlighted(const di_window* window) {
    std::string labels;
    for (const auto& field : window->fields)
        if (field->flags & di_fld_highlighted) labels += field->text;
    return labels;
}

TEST_F(menus, choose_by_arrows_letters_and_enter) {
    struct {
        std::vector<int> keys;
        int expected;
        std::int16_t highlighted;  // when the last key came
        int first = 0;
    } const cases[] = {
        {{di_key_enter}, 0, 0},
        {{di_key_right, di_key_enter}, 1, 1},
        {{di_key_left, di_key_enter}, 4, 4},  // wraps, past the entry above the user's level
        {{di_key_right, ' ', ' ', ' ', di_key_enter}, 0, 0},
        {{di_key_enter}, 4, 4, 3},    // begins behind the entry above the user's level
        {{'c'}, 1, 1},                // one entry has the letter
        {{'s', di_key_enter}, 2, 2},  // two have it: only moves there
        {{'s', 's', di_key_enter}, 4, 4},
        {{'x', di_key_previous}, di_key_previous, 0},  // none
        {{0xE4, di_key_previous}, 0, 0},               // the small one
        {{di_key_up}, di_key_up, 0},
        {{di_key_finish}, di_key_finish, 0},
        {{di_key_cancel}, di_key_cancel, 0},
    };
    security = 4;
    for (const auto& c : cases) {
        di_window* window = open_window();
        menu_button table[] = {{.row = 2, .col = 0, .label = "&\xC4ndern"},
                               {.row = 2, .col = 5, .label = "&Change"},
                               {.row = 2, .col = 15, .label = "&Save"},
                               {.row = 2, .col = 25, .security = 5, .label = "Se&cret"},
                               {.row = 2, .col = 35, .label = "&Stop"}};
        script.assign(c.keys.begin(), c.keys.end());
        EXPECT_EQ(di_get_mode(window, table, c.first, true, 0), c.expected);
        EXPECT_EQ(line(7).find("ecret"), std::string::npos);
        EXPECT_EQ(current_menu_opt, c.highlighted);
        EXPECT_EQ(highlighted(window), table[c.highlighted].label);
        destroy_window(window);
    }
}

TEST_F(menus, options_move_in_two_dimensions) {
    struct {
        std::vector<int> keys;
        int expected;
        const char* highlighted;
    } const cases[] = {
        {{di_key_down, di_key_enter}, 2, "&C"},
        {{di_key_down, di_key_down, di_key_finish}, 0, "&A"},
        {{di_key_up, di_key_enter}, 2, "&C"},
        {{di_key_right, di_key_right, di_key_enter}, 2, "&C"},
        {{di_key_left, di_key_enter}, 3, "&D"},
        {{' ', di_key_enter}, 1, "&R&&b"},
        {{di_key_right, di_key_backspace, di_key_lookup, di_key_finish}, 0, "&A"},
        {{di_key_lookup, di_key_previous}, di_key_previous, "&A"},
        {{'d'}, 3, "&D"},
        {{'r'}, 1, "&R&&b"},  // the && is part of the label
    };
    for (const auto& c : cases) {
        di_window* window = open_window();
        menu_button table[] = {{.row = 1, .col = 0, .label = "a"},
                               {.row = 1, .col = 9, .label = "r&&b"},
                               {.row = 2, .col = 0, .label = "c"},
                               {.row = 3, .col = 9, .label = "d"}};
        script.assign(c.keys.begin(), c.keys.end());
        EXPECT_EQ(di_get_option(window, table, 0, true, 0), c.expected);
        EXPECT_EQ(highlighted(window), c.highlighted);
        destroy_window(window);
    }
}

TEST_F(menus, with_the_callers_arrows_take_the_first_letter_that_fits) {
    di_window* window = open_window();
    menu_button table[] = {{.row = 1, .label = "&Save"}, {.row = 1, .col = 9, .label = "&Stop"}};
    script = {'s', di_key_down, di_key_enter, '?', di_key_lookup};
    EXPECT_EQ(di_get_mode_arrow(window, table, 1, true, 0), 0);
    for (int key : {di_key_down, di_key_close, di_key_lookup})
        EXPECT_EQ(di_get_mode_arrow(window, table, 0, false, 0), key);
}

TEST_F(menus, place_and_size_their_buttons) {
    di_window* window = define_window(nullptr, 0, 10, 40, 0, 0);
    menu_button table[] = {{.row = 1, .label = "OK"}, {.row = 1, .label = "&Ten chars && more"}};
    EXPECT_EQ(calc_menubutton_length(table[0], -6), 6);
    EXPECT_EQ(calc_menubutton_length(table[1], -6), 16);
    center_menu(window, table, 8);
    EXPECT_EQ(table[0].col, 11);
    EXPECT_EQ(table[1].col, 20);
}

TEST_F(menus, run_a_command_by_whole_letters_of_its_label) {
    const scoped_value utf8(_multi_byte_data, 'M');
    const std::vector<site_command> commands{{.label = "Πελάτες"}, {.label = "&Date"}};
    for (const auto& [typed, command] : {std::pair{"d", 1}, {"π", 0}, {"Ωπ", no_command}, {"Ω\b\bπ", 0}}) {
        std::string_view keys = typed;
        const auto ask = [&](const std::string&) -> int {
            if (keys.empty()) return di_key_cancel;
            const int key = static_cast<unsigned char>(keys[0]);
            keys.remove_prefix(1);
            return key == '\b' ? di_key_backspace : key;
        };
        EXPECT_EQ(fast_key(commands, ask), command) << typed;
    }
}

TEST_F(boxes, show_long_messages_whole_and_at_most_four_lines) {
    std::string text;
    for (int i = 10; i < 40; i++) text += "word" + std::to_string(i) + " ";
    script = {'?', di_key_enter};  // the first is refused
    EXPECT_EQ(message_box("", text), 0);
    // 80 columns wide, seven rows high, in the middle.
    const int top = (24 - 6) / 2;
    const std::string shown = seen[top + 1].substr(1) + seen[top + 2].substr(1) + seen[top + 3].substr(1);
    for (int i = 10; i < 40; i++) EXPECT_NE(shown.find("word" + std::to_string(i)), std::string::npos) << i;

    script = {di_key_enter};
    message_box("", "1\n2\n3\n4\n5\n6");
    EXPECT_EQ(trimmed(seen[12]), std::string(36, ' ') + "4");
    EXPECT_EQ(trimmed(seen[13]), "");

    const scoped_value utf8(_multi_byte_data, 'M');
    text.clear();
    for (int i = 1; i <= 231; i++) text += i % 77 ? "€" : " ";
    script = {di_key_enter};
    message_box("", text + "Конец");
    EXPECT_NE(seen[12].find("Конец"), std::string::npos) << seen[12];
}

TEST_F(boxes, show_everything_on_narrow_screens) {
    scoped_value<int> cols(DISP_COLS, 40), wide_cols(DISP_WCOLS, 40);
    std::string text = "Shall";
    for (int i = 10; i < 30; i++) text += " word" + std::to_string(i);
    const auto shows_all = [&] {
        std::string screen;
        for (const std::string& row : seen) screen += row + " ";
        for (int i = 10; i < 30; i++)
            EXPECT_NE(screen.find(" word" + std::to_string(i) + " "), screen.npos) << i;
        EXPECT_NE(screen.find(" &"), screen.npos) << "no button";
    };
    script = {di_key_enter, 'y', 'y'};
    message_box("", text);
    shows_all();
    EXPECT_EQ(yes_no_box("", 0, text), 0);
    shows_all();
    EXPECT_EQ(confirm_box("", 0, text, true, false), 1);
    shows_all();
    EXPECT_EQ(widths.find('W'), widths.npos);
}

TEST_F(boxes, ask_and_translate_the_answer) {
    struct {
        std::vector<int> keys;
        int yes_no, confirm;
    } const cases[] = {
        {{'y'}, 0, 1},
        {{'N'}, 1, 0},
        {{di_key_previous, di_key_cancel}, -1, -1},
    };
    for (const auto& c : cases) {
        script.assign(c.keys.begin(), c.keys.end());
        EXPECT_EQ(yes_no_box("Title", 0, "Go on?"), c.yes_no);
        script.assign(c.keys.begin(), c.keys.end());
        EXPECT_EQ(confirm_box("Title", 0, "Go on?", true, true), c.confirm);
    }
    // In the corner there is room for the border and, below it, the message line.
    script = {'y'};
    EXPECT_EQ(confirm_box("Title", 0, "Retry?", false, true), 1);
    EXPECT_NE(seen[21].find("&Yes"), std::string::npos);
    EXPECT_EQ(seen[21].back(), ' ');
    // Without Cancel there must be an answer.
    script = {di_key_cancel, di_key_right, di_key_enter};
    EXPECT_EQ(confirm_box("Title", 0, "Go on?", false, false), 0);
}

TEST_F(boxes, put_a_pending_message_s_button_on_the_message_line) {
    init_disp_int();
    EXPECT_EQ(ackmsg(), 0);
    disp_text(_msg_win, 0, 0, 0, "Record is locked");
    msgflag = 1;
    script = {di_key_down, di_key_cancel};
    EXPECT_EQ(ackmsg(), -1);
    EXPECT_EQ(line(23), "");
    EXPECT_EQ(msgflag, 0);
    info_str("two\n" + std::string(100, 'i'));
    EXPECT_EQ(line(23), "two " + std::string(75, 'i'));
}

TEST_F(boxes, wait_for_ok_in_a_window) {
    di_window* window = open_window();
    script = {di_key_down, di_key_enter, di_key_help, di_key_previous};
    EXPECT_EQ(press_return(window), 0);
    EXPECT_EQ(trimmed(seen[14]), std::string(51, ' ') + "OK");
    EXPECT_EQ(line(14), "");
    EXPECT_EQ(press_return(window), di_key_help);
    EXPECT_EQ(press_return(window), -1);
    di_window* narrow = define_window(nullptr, 0, 5, 3, 0, 0);
    script = {di_key_enter};
    EXPECT_EQ(press_return(narrow), 0);
    EXPECT_NE(seen[11].find("Press OK to continue"), std::string::npos);
}
