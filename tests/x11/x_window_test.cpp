// A clerk at an X11 window. The test reads the window as she would copy it: with Control and the pointer.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <set>
#include <thread>
#include <utility>
#include <vector>

#include "tests/support/screen_program.h"

// Behind the others: it takes everyday names for its macros.
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/keysym.h>

namespace {

constexpr int cell_width = 6, line_height = 13;  // of the font "fixed"
// Pixels of a 24-bit screen, red in the high byte; white also serves colours_at as the mask for
// these bits.
constexpr unsigned long gray = 0xBEBEBE, black = 0, blue = 0x0000FF, red = 0xFF0000, white = 0xFFFFFF;

const std::string files = R"(FIELD cust-name PIC X(12)  FIELD town PIC X(12)
OBJECT cust TYPE ISAM FILE "cust" RECORD cust-name town END-RECORD KEY IS cust-name
)";
// Positions here count from 1, those given to colours_at and pointer_to from 0: "late" @ 2, 20 is
// looked up at (1, 19). The first INSERT stays uncommitted until the CONFIRM, and the 132 columns
// of wide are what the tests see as a wider window.
const std::string form = files + R"(PROCEDURE main
  OPEN cust TRUNCATE PERMANENT
  TRANSACTION BEGIN
  INSERT cust
  DISPLAY "Lausanne" @ 2, 1  DISPLAY "late" @ 2, 20 INVERSE
  DISPLAY BOX @ 8, 1 TO @ 10, 20
  ACCEPT cust-name @ 4, 10
  ACCEPT town @ 5, 10
  CONFIRM CONFIRMED INSERT cust TRANSACTION COMMIT DO wide EXIT END-CONFIRM
END-PROCEDURE
PROCEDURE wide WINDOW @ 1, 1 TO @ 23, 132 DISPLAY "far right" @ 3, 120 PAUSE END-PROCEDURE)";

// Each test has an X server of its own, so it may end it or change its keyboard. The helpers that
// look at or point into the window need await_form first, which sets it.
struct x_window : testing::Test {
    screen_program program{form};
    pid_t server = -1;
    std::string display_name;
    Display* display = nullptr;
    Window window = 0;

    void SetUp() override {
        program.compile(
            "listing",
            files + R"(PROCEDURE main EXTRACT cust MESSAGE cust-name town END-EXTRACT END-PROCEDURE)");
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        if ((server = fork()) == 0) {
            execlp("Xvfb", "Xvfb", "-displayfd", std::to_string(ends[1]).c_str(), "-screen", "0",
                   "1024x768x24", "-nolisten", "tcp", "-noreset", nullptr);
            // Leaves the forked copy of the test at once if Xvfb cannot be run, without its
            // destructors or exit handlers.
            _exit(1);
        }
        // With this end still open here, the read below would wait forever if the server died
        // before it wrote its number.
        close(ends[1]);
        display_name = ":";
        // Xvfb chooses a free display and writes its number and a newline, so "1\n" gives ":1". If
        // nothing comes, the name stays ":" and the assertion on XOpenDisplay is what stops the
        // test.
        for (char digit; read(ends[0], &digit, 1) == 1 && digit != '\n';) display_name += digit;
        close(ends[0]);
        ASSERT_TRUE(display = XOpenDisplay(display_name.c_str()));
    }
    void TearDown() override { end_server(); }
    // May be called twice, as when a test ends the server before TearDown: the exchanged values
    // make the second call do nothing. The display is closed first, because Xlib ends the whole
    // process when it finds its connection broken.
    void end_server() {
        if (display) XCloseDisplay(std::exchange(display, nullptr));
        if (server > 0 && kill(server, SIGTERM) == 0) waitpid(std::exchange(server, -1), nullptr, 0);
    }

    static void await(const std::string& what, const std::function<bool()>& condition) {
        for (int turn = 0; !condition(); ++turn) {
            // 6000 turns of 20 ms are two minutes, as long as act gives xdotool.
            if (turn == 6000) throw std::runtime_error("waited in vain for " + what);
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        }
    }
    terminal start(const std::string& colours = "") {
        return program.start(
            "main",
            {.environment = {{"DISPLAY", display_name}, {"ZORFONT", "fixed"}, {"ZORCOLOUR", colours}}});
    }
    void await_form() {
        window = std::stoul(act("search --sync --onlyvisible --name 'T A L V E N'"));
        // An empty field has one colour per cell, so a single colour at (3, 9) that differs from
        // its neighbour's is the cursor at the start of cust-name: the form is drawn and waits for
        // keys.
        await("the cursor",
              [&] { return colours_at(3, 9).size() == 1 && colours_at(3, 9) != colours_at(3, 10); });
        act(pointer_to(20, 70));  // without a window manager the keys go where the pointer is
    }
    std::string act(const std::string& actions) const {
        return program.run("DISPLAY=" + display_name + " timeout 120 xdotool " + actions);
    }
    // Aims at the middle of a cell, past the one-pixel margin: (3, 9) gives x 58 and y 46, in a
    // cell that spans 55 to 60 and 40 to 52. The blanks around it let it stand between other
    // actions.
    std::string pointer_to(int row, int col) const {
        return " mousemove --window " + std::to_string(window) + ' ' + std::to_string(col * cell_width + 4) +
               ' ' + std::to_string(row * line_height + 7) + ' ';
    }
    int width() const {
        XWindowAttributes attributes{};
        XGetWindowAttributes(display, window, &attributes);
        return attributes.width;
    }
    // One colour means a blank cell, two mean a character on its ground. XGetImage needs the
    // window mapped and the cell on the screen.
    std::set<unsigned long> colours_at(int row, int col) const {
        XImage* const image = XGetImage(display, window, col * cell_width + 1, row * line_height + 1,
                                        cell_width, line_height, AllPlanes, ZPixmap);
        std::set<unsigned long> colours;
        for (int y = 0; y < line_height; ++y)
            for (int x = 0; x < cell_width; ++x) colours.insert(XGetPixel(image, x, y) & white);
        XDestroyImage(image);
        return colours;
    }
    // As another program gets it.
    std::string primary_selection() const {
        // A new window for each question, so that no earlier answer can be taken for this one.
        const Window asker = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
        XConvertSelection(display, XA_PRIMARY, XA_STRING, XA_STRING, asker, CurrentTime);
        XEvent event;
        await("an answer", [&] { return XCheckTypedWindowEvent(display, asker, SelectionNotify, &event); });
        XTextProperty text{};
        // An owner that refuses, or no owner at all, leaves no property, which reads as empty
        // text.
        if (!XGetTextProperty(display, asker, &text, XA_STRING)) return {};
        const std::string result(reinterpret_cast<char*>(text.value), text.nitems);
        XFree(text.value);
        return result;
    }
};

using colours = std::set<unsigned long>;

}  // namespace

TEST_F(x_window, takes_a_customer_by_keys_pointer_and_menu_bar_and_widens) {
    terminal shell = start();
    await_form();
    EXPECT_EQ(colours_at(1, 0), (colours{black, gray}));
    EXPECT_EQ(colours_at(1, 19), (colours{white, red}));
    EXPECT_EQ(colours_at(7, 5), (colours{blue, gray}));
    act("type 'Annx'");
    act("key BackSpace Return keydown ctrl" + pointer_to(1, 3) + "click 2 click 3 keyup ctrl key Return");
    // The corners (3, 9) and (4, 12) span four columns of two rows, hence "Ann " with its blank
    // and "Laus", not the running text between them.
    act("keydown ctrl" + pointer_to(3, 9) + "mousedown 1" + pointer_to(4, 12) + "mouseup 1 keyup ctrl");
    await("the copied rectangle", [&] { return primary_selection() == "Ann \nLaus"; });

    act(pointer_to(24, 4) + "click 1");  // Y
    // The window may widen before it is drawn, so this also waits for the first letter of "far
    // right".
    await("the wide screen",
          [&] { return width() == 132 * cell_width + 2 && colours_at(2, 119).size() == 2; });
    act(pointer_to(10, 10) + "click 2");  // Enter
    EXPECT_EQ(shell.wait_for_end(), 0);
    EXPECT_EQ(shell.bytes(), "");
    EXPECT_EQ(program.run_batch("listing"), "Ann         Lausanne\n");
}

TEST_F(x_window, types_shows_and_copies_letters_of_latin_1_where_the_data_is_utf8) {
    // Overwrites one byte in place; without notrunc, dd would cut the file off behind it.
    program.run("printf M | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
    // Without a key, the letter would get one while it is typed, and the program may read it by its old one.
    int first_key, last_key;
    KeySym letter = XK_eacute;
    XDisplayKeycodes(display, &first_key, &last_key);
    XChangeKeyboardMapping(display, last_key, 1, &letter, 1);
    // The server must have the new mapping before the program starts.
    XSync(display, False);
    terminal shell = start();
    await_form();
    act("type 'Zoé'");
    act("key Return keydown ctrl" + pointer_to(3, 10) + "click 2 click 3 keyup ctrl");
    // Either the selection holds the é as one Latin-1 byte, or the third cell of town already
    // shows a letter.
    await("the copied word",
          [&] { return primary_selection() == "Zo\xE9" || colours_at(4, 11).size() == 2; });
    act("key Return");
    act(pointer_to(24, 4) + "click 1");  // Y
    await("the wide screen", [&] { return width() == 132 * cell_width + 2; });
    act(pointer_to(10, 10) + "click 2");  // Enter
    EXPECT_EQ(shell.wait_for_end(), 0);
    // The twelve places count bytes: Zoé takes four in UTF-8, so eight blanks follow.
    EXPECT_EQ(program.run_batch("listing"), "Zoé        Zoé\n");
}

TEST_F(x_window, takes_nothing_typed_for_a_field_as_the_answer_to_a_call) {
    terminal shell = start();
    await_form();
    // One column through sixteen rows shows that a question has appeared, wherever in them it
    // stands.
    const auto middle = [&] {
        std::vector<colours> column;
        for (int row = 6; row < 22; ++row) column.push_back(colours_at(row, 40));
        return column;
    };
    const auto before = middle();
    const std::string process = std::to_string(shell.process());
    // Puts a message of type 2 with the text "otto" into the queue whose key is made from the
    // process number, creating it if need be. The signal follows only if that worked, so the
    // message is there when it arrives.
    program.run(R"(python3 -c 'import ctypes, struct
calls = ctypes.CDLL(None)
queue = calls.msgget()" +
                process + R"( | 0x4D000000, 0o1666)
calls.msgsnd(queue, struct.pack("q", 2) + b"otto", 4, 0)' && zornotify )" +
                process + " USR2");
    await("the question", [&] { return middle() != before; });
    // Starts with the letter that would say yes; the listing below shows that all five went into
    // the field.
    act("type 'Young'");
    act("key Return B e r n Return" + pointer_to(24, 4) + "click 1");  // Y
    await("the wide screen", [&] { return width() == 132 * cell_width + 2; });
    act(pointer_to(10, 10) + "click 2");
    EXPECT_EQ(shell.wait_for_end(), 0);
    EXPECT_EQ(program.run_batch("listing"), "Young       Bern\n");
}

TEST_F(x_window, takes_its_colours_from_the_environment_and_is_whole_after_being_hidden) {
    terminal shell = start("rev=yellow/blue, nor = red/red,box=nonsense,bold=green");
    await_form();
    // Hiding loses the window's contents, so the program has to draw them anew.
    XUnmapWindow(display, window);
    XMapWindow(display, window);
    await("the text", [&] { return colours_at(1, 19) == colours{0xFFFF00, blue}; });
    // With nor given as red on red, the text is expected in white.
    EXPECT_EQ(colours_at(1, 0), (colours{white, red}));
    shell.wait_for("ZORCOLOUR: unknown colour 'nonsense'");
    // Somebody has copied a whole book, and pastes it by mistake.
    const std::string book(4'000'000, 'x');
    XStoreBytes(display, book.data(), static_cast<int>(book.size()));
    act("keydown ctrl" + pointer_to(3, 9) + "click 3 keyup ctrl");
    // The signal comes right after the paste has begun, and must still end the program.
    kill(shell.process(), SIGTERM);
    EXPECT_NE(shell.wait_for_end(), 0);
}

TEST_F(x_window, a_lost_server_is_a_hang_up_and_a_dead_display_leaves_the_terminal) {
    terminal shell = start();
    await_form();
    end_server();
    EXPECT_NE(shell.wait_for_end(), 0);
    program.compile("counting",
                    files + R"(PROCEDURE main EXTRACT cust LOCK MESSAGE "stored" END-EXTRACT END-PROCEDURE)");
    // The record was inserted but never committed, so nothing may be found.
    EXPECT_EQ(program.run_batch("counting"), "");

    display_name = ":59999";
    terminal user = start();
    user.wait_for("Lausanne");
}

TEST_F(x_window, a_lost_server_also_ends_a_program_that_is_not_reading_keys) {
    program.compile("main", files + R"(PROCEDURE main
  OPEN cust TRUNCATE PERMANENT TRANSACTION BEGIN INSERT cust
  COMMAND "echo" PARAMETERS "posted" NO-XTERM NO-REFRESH
  WHILE SLEEP(1) < 9 END-WHILE
END-PROCEDURE)");
    terminal shell = start();
    // The command runs after the INSERT, so its output proves that there is an open transaction to
    // lose.
    shell.wait_for("posted");
    // Waits for the window, so that the server does not end before the program has reached it.
    act("search --sync --onlyvisible --name 'T A L V E N'");
    end_server();
    EXPECT_NE(shell.wait_for_end(), 0);
    EXPECT_EQ(program.run_batch("listing"), "");
}
