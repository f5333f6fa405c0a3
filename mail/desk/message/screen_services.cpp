/*
 * Draws rows of text in a window, asks for an answer in a field and runs a child program under a
 * cover window. Whole rows go through put_row, which writes without refreshing; clr_mail and
 * display_subject refresh once after their last row. Rows are at most 80 columns wide, whatever
 * the window's width.
 */
#include "mail/desk/message/screen_services.h"

#include <algorithm>

#include "display/display.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/message/message.h"

using namespace oldscreen;

static int width_of(const WINDOW* window) {
    constexpr int widest = 80;
    return std::min<int>(window->cols, widest);
}

// Each of the layer's own calls would refresh the window.
static void put_row(WINDOW* window, int row, std::string_view text) {
    // Resizing cuts a long text and fills a short one with blanks, so nothing of the row's former
    // content stays. Counting in char32_t keeps a cut from splitting a UTF-8 sequence.
    std::u32string columns = letters_of(without_newline(text));
    columns.resize(static_cast<std::size_t>(width_of(window)), U' ');
    wmove(window, row - 1, 0);
    waddstr(window, text_in(columns));
}

int getdanswer(WINDOW* window, int row, int column, int width, std::string_view default_answer,
               std::string& answer, bool underlined) {
    // In an 80 column window with beg_col 0, column 10 leaves 0 + 80 + 1 - 10 = 71 places, columns
    // 10 to 80. There is at least one.
    const int room = std::max(window->beg_col + width_of(window) + 1 - column, 1);
    if (width == 0 || width > room) width = room;
    if (underlined) wsdisplay(window, und_attr(), row, column, default_answer, width);
    std::string typed(default_answer);
    // A negative result is a key code. Those from key_help up go to the caller, Up and Left clear
    // the field and both give key_up, and for others the input starts again. `answer` is set only
    // when the loop ends without a key.
    for (int result; (result = get_input(window, row, column, typed, width, false)) < 0;) {
        if (result >= key_help) return result;
        if (result != key_up && result != key_left) continue;
        wsdisplay(window, 0, row, column, "", width);
        return key_up;
    }
    answer = typed;
    wsdisplay(window, 0, row, column, answer, width);
    return static_cast<int>(answer.size());
}

void clr_mail(WINDOW* window, int first_row, int last_row) {
    for (int row = first_row; row <= last_row; row++) put_row(window, row, "");
    wrefresh(window);
}

void display_subject(WINDOW* window, std::span<const std::string> lines, std::size_t top) {
    constexpr int first_row = 3, last_row = 20;
    // `top` moves with the row: from 5 on, row 3 shows lines[5] and row 20 lines[22]. Rows past
    // the last line are blanked.
    for (int row = first_row; row <= last_row; row++, top++)
        put_row(window, row, top < lines.size() ? std::string_view(lines[top]) : "");
    wrefresh(window);
}

bool do_mail_child(const std::vector<std::string>& arguments, bool is_foreign) {
    // The cover lasts until the return, thus as long as the child's call. True means that the
    // cover could be opened; it tells nothing of how the child ended.
    const popup_window cover(no_border, {LINES, COLS, 0, 0});
    if (!cover.get()) return false;
    if (is_foreign)
        xwin_do_child(arguments);
    else
        do_child(arguments);
    return true;
}
