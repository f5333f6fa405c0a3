// Keys on the canvas, and what they make of the text.
#include "curses/curses.h"
#include "painter/screen/commands/paint.h"
#include "painter/screen/reading/unit_fixture.h"

namespace painter::screen {

// In the keys of these tests a carriage return is Enter, which also acknowledges a message.
constexpr char cancel = '\33';

static std::string down(int rows) {
    return std::string(rows, 'j');
}
static std::string right(int columns) {
    return std::string(columns, 'l');
}

namespace {

// The keys are put into `script` beforehand, and a real paint run reads them from there.
struct commands : unit_test {
    static void add_keys(const std::string& keys) {
        for (const char key : keys)
            script.emplace_back(key == '\r' ? di_key_enter : key == cancel ? di_key_cancel : int{key});
    }

    static std::string after(const std::string& source, const std::string& keys) {
        load(source);
        // ZZ saves at once, so the keys of a case needn't answer the save question. The script
        // must be empty afterwards: a key left over means that the run ended sooner than the case
        // intended.
        add_keys(keys + "ZZ");
        painter::screen::paint();
        EXPECT_TRUE(script.empty());
        return painter::atext.text();
    }

    // The screen while the painter waits for the key behind these.
    static std::string shown_after(const std::string& source, const std::string& keys) {
        load(source);
        add_keys(keys);
        std::string screen;
        script.emplace_back(di_key_enter);  // `seen` is taken when a key is read
        // Without ZZ the run can't end by itself, so it stops with the exception once the script
        // has run out. By then `seen` holds the display from the reading of the added Enter.
        EXPECT_THROW(painter::screen::paint(), std::runtime_error);
        for (const std::string& row : seen) screen += trimmed(row) + '\n';
        return screen;
    }
};

}  // namespace

static std::string screen_of(const std::string& statements) {
    return "screen s local f pic x(10)\n" + statements + "\nend_screen\n";
}

// Each case loads `before`, types the keys from the top left corner and compares the whole text,
// so a change to any other statement fails too. An object moves by as much as the cursor does
// between the two steps, wherever it was gripped: "lltjjlt" takes 'Hello' at its third letter,
// goes two rows down and one column right, and turns @1,1 into @3,2.
TEST_F(commands, keys_rearrange_the_text) {
    // 'Hello' fills columns 1 to 5 and f, ten wide, 8 to 17. A swap keeps the gap of two: f goes
    // to 1 and 'Hello' to 1 + 10 + 2 = 13. In "12 2x" twelve columns are opened before f and two
    // closed again, so 8 becomes 18.
    const std::string row = "DISPLAY 'Hello' @1,1 accept f @1,8";
    // One text in each of three rows shows which rows move. O at row 2 shifts 'b' and 'c', while
    // 3o there shifts only 'c', from 3 to 6. R asks first, as the row is occupied: y goes ahead,
    // and Enter alone means no. In the block case the corners are @3,2 and @2,1, and the last T is
    // at @4,3, so 'b' and 'c' move by two rows and two columns.
    const std::string rows = "display 'a' @1,2 'b' @2,2 'c' @3,2";
    const struct {
        std::string before, keys, after;
    } cases[] = {
        {row, "lltjjlt", "DISPLAY 'Hello' @3,2 accept f @1,8"},
        {row, "tnT", "DISPLAY 'Hello' @1,8 accept f @1,8"},
        {row, "sns", "DISPLAY 'Hello' @1,13 accept f @1,1"},
        {row, "nsPs", "DISPLAY 'Hello' @1,13 accept f @1,1"},
        {"display 'a' @9,9 'b' @10,10", "nsns", "display 'a' @10,10 'b' @9,9"},
        {row, std::string("sn") + cancel + "dd", "DISPLAY 'Hello' @1,1"},
        {row, right(5) + "12 2x", "DISPLAY 'Hello' @1,1 accept f @1,18"},
        {rows, "jO", "display 'a' @1,2 'b' @3,2 'c' @4,2"},
        {rows, "j3o", "display 'a' @1,2 'b' @2,2 'c' @6,2"},
        {rows, "jRy", "display 'a' @1,2 'c' @2,2"},
        {rows, "jR\r", rows},
        {"display 'a' @3,2", "R", "display 'a' @2,2"},
        {"display 'a' @21,2", "3O\rO", "display 'a' @22,2"},
        {"display 'a' @2,2 box @1,1 to @5,80", "jl ", "display 'a' @2,3 box @1,1 to @5,80"},
        {rows, "jjlTkhTjjllT", "display 'a' @1,2 'b' @4,4 'c' @5,4"},
        {rows, "OlnddjjU", "display 'a' @2,2 'b' @3,2 'c' @4,2"},
        {rows, "OOUU", "display 'a' @2,2 'b' @3,2 'c' @4,2"},
        {"accept f @2,10 prompt 'P'", "ntjt", "accept f @3,10 prompt 'P'"},
        {"accept f @2,10 prompt 'P' @1,1", "tlt", "accept f @2,10 prompt 'P' @1,2"},
        {"display f @2,10 prompt title 'T' @1,1", "tlt", "display f @2,10 prompt title 'T' @1,2"},
        {"display f @1,3 title 'T'", std::string("sns\r") + cancel, "display f @1,3 title 'T'"},
        {"display 'abc' @1,3 right-coordinate", "tjlt", "display 'abc' @2,4 right-coordinate"},
        {"display 'abcde' @1,3 right-coordinate", "tlllt", "display 'abcde' @1,8 right-coordinate"},
        {"display 'abc' @1,4 right-coordinate 'd' @1,6", "ll ",
         "display 'abc' @1,4 right-coordinate 'd' @1,7"},
        {"display 'abc' @1,3 centre-coordinate", "TlTjT", "display 'abc' @2,3 centre-coordinate"},
        {"display 'a' @+5,2", "O", "display 'a' @+6,2"},
        {"option 'Ok' @1,1 to @2,8 end_option", "tjt", "option 'Ok' @2,1 to @3,8 end_option"},
        {"exit", "jjllbkhB", "exit\nbefore\n\tbox @3,3 to @2,2"},
        {"exit", std::string("bjj") + cancel, "exit"},
        {"box @2,2 to @5,9", down(2) + "ltkt", "box @1,2 to @5,9"},
        {"box @2,2 to @5,9", down(4) + right(4) + "tllT", "box @2,2 to @5,11"},
        {"exit box @2,2 to @5,9", "ndd", "exit"},
    };
    // The keys are printed on a failure, since many cases share the same source.
    for (const auto& each : cases)
        EXPECT_EQ(after(screen_of(each.before), each.keys), screen_of(each.after)) << each.keys;
}

TEST_F(commands, the_box_of_a_window_moves_the_corner_of_the_window) {
    // Only the first corner of the window varies. The other corner and the relative position are
    // fixed, so the comparison also proves that they stay put. The keys go one row down and two
    // columns right, from 1,1 to 2,3.
    const auto unit = [](const std::string& corner) {
        return "screen s prompt @9,3 window @" + corner + " to @9,30 relative to @5,10\nbefore box\nend\n";
    };
    EXPECT_EQ(after(unit("1,1"), "ntjllt"), unit("2,3"));
}

TEST_F(commands, the_lines_below_the_canvas_and_the_refusals) {
    // Offers something for each refusal: a text in row 1, a field behind it, a box further down
    // and free cells between. In "jbkb" the box starts in the free row 2, and its other corner
    // then falls on 'Hi'. "kh" wraps from the top left to 022:080, the last cell.
    const std::string screen = screen_of("display 'Hi' @1,1 bold dim accept f @1,8 box @3,3 to @5,5");
    // Needed because fields are refused only in a menu, and i has its special message only on an
    // option.
    const std::string menu = "menu m\noption 'Go' @1,1 exit\nend_menu\n";
    const struct {
        std::string source, keys, shown;
    } cases[] = {
        {screen, "",
         "  Attributes BD                                           (001:001) Command\n  a Attributes"},
        {screen, "kh", "(022:080) Command\n  n/p move to next/previous non-blank position, F2 full help\n"},
        {screen, "n", "  Field f "},
        {screen, "tj", "(002:001) Transfering\n  Position cursor then press t to transfer\n"},
        {screen, "jb", "Box addition\n  Position cursor then press B for other corner\n"},
        {screen, "jbkb", "Position already occupied - reposition and try again"},
        {screen, "jbx", "Command invalid while adding a box"},
        {screen, "sjJ", "Command invalid during a swap"},
        {screen, "sjs", "Invalid on current position"},
        {screen, "tZ", "Command invalid during a transfer"},
        {screen, "jdd", "Invalid on current position"},
        {screen, "lll9x", "Invalid on current position"},
        {screen_of("box @3,3 to @22,5"), "jjo", "This would push something off the screen"},
        {screen_of("display 'Edge' @4,77"), "jjj ", "This would push something off the screen"},
        {screen, "dx", "Unknown command - try F2 for help"},
        {screen, "12a", "Unknown command - try F2 for help"},
        {screen, "jm", "Can't put options in a screen"},
        {screen, "P", "- Show Attributesc :N"},
        {menu, "jf", "Can't put fields in a menu"},
        {menu, "i", "Invalid for menu options, use the 'm' or 't' instead"},
    };
    for (const auto& each : cases) {
        // Only a part of the display is looked for, so each case names just the words that matter
        // to it.
        const std::string shown = shown_after(each.source, each.keys);
        EXPECT_NE(shown.find(each.shown), shown.npos) << each.keys << '\n' << shown;
    }
}

TEST_F(commands, the_answers_to_the_save_question) {
    using enum paint_result;
    // O opens a row and so makes a change; without one, as in the first case, leaving discards and
    // no question is asked. Enter then saves and n discards, a second cancel goes back to
    // painting, and s or S leads on to the sorting questions. After an x the Enter acknowledges
    // the message, and the question is still open for the n.
    constexpr int enter = di_key_enter, leave = di_key_cancel;
    const struct {
        std::deque<scripted_input> keys;
        paint_result result;
        word_id sorted = 0;
    } cases[] = {
        {{leave}, discard},
        {{'O', leave, enter}, save},
        {{'O', leave, "x", enter, "n"}, discard},
        {{'O', leave, leave, 'Z', 'Z'}, save},
        {{'O', leave, "s", "d", "r"}, sorted_by_row, kw_display},
        {{'O', leave, "S", "d", leave, enter, enter}, sorted_by_column, kw_accept},
        {{'O', leave, "s", leave, "y"}, save},
    };
    for (const auto& each : cases) {
        load(screen_of("display 'a' @1,1"));
        script = each.keys;
        // Cleared for every case, so that a word left by an earlier sorted one can't satisfy the
        // cases that expect 0.
        det_word = 0;
        EXPECT_EQ(painter::screen::paint(), each.result);
        EXPECT_EQ(det_word, each.sorted);
        EXPECT_TRUE(script.empty());
    }
}

TEST_F(commands, a_double_click_changes_what_it_hits_but_not_during_a_transfer) {
    load(screen_of("display 'a' @1,1 'b' @4,7"));
    // The mouse counts from 0, so row 3 and column 6 are @4,7, the cell of 'b'.
    x_mouse_row = 3, x_mouse_col = 6;
    // The first double click comes while 'a' is being carried: it moves the cursor to 'b', but its
    // x is refused, and Enter acknowledges that. One step right, t puts 'a' down at @4,8. The
    // second double click finds nothing pending and opens 'b', which becomes 'c'.
    script = {'t', di_key_lookup, di_key_enter, 'l', 't', di_key_lookup, "c", di_key_enter, 'Z', 'Z'};
    painter::screen::paint();
    EXPECT_EQ(painter::atext.text(), screen_of("display 'a' @4,8 'c' @4,7"));
}

}  // namespace painter::screen
