// The editor's keys and its picture, and the hand-over of the text to the user's preferred editor.
#include "mail/desk/editor/editor.h"

#include <algorithm>

#include "curses/extras.h"
#include "display/process/editor.h"
#include "lib/ascii.h"
#include "lib/character_columns.h"
#include "lib/site/paths.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/desk/message/screen_services.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/session.h"

using namespace oldscreen;

// Edits the text of a mail, either on the desk's own screen or in the editor the user prefers.
// start_reply and start_forward ask how much of the original to include and make the buffer;
// enter_mail then places the cursor and chooses the editor. On the screen each key changes the
// buffer, which holds text, cursor and insert mode, and the window is drawn again from it. An
// outside editor gets the whole text and may give back a new one.
constexpr int first_row = 3, last_row = 20, text_rows = last_row - first_row + 1, hint_row = 23;
// Two fewer than the 18 rows of text that the window shows, from 3 to 20.
constexpr int page_rows = 16;
constexpr int forward_context_rows = 8;  // of the header, above the cursor

text_buffer start_reply(const mail_msg& original) {
    enum { yes, no, header };
    const form_text question[] = {{2, 2, A_DIM, "Include original message in reply"}};
    menu_option buttons[] = {{5, 0, " Yes ", "Include the original message without its header"},
                             {5, 0, " No  ", "Exclude the original message"},
                             {5, 0, "Header", "Include the original message with its header"}};
    const int width = static_cast<int>(question[0].text.size()) + 4;
    const int answer = get_messagebox({6, width}, question, buttons, {}, no);
    // Escape matches neither answer and so leaves the original out, just like No.
    return reply_text(original, answer == yes      ? quoting::body
                                : answer == header ? quoting::header_and_body
                                                   : quoting::nothing);
}

text_buffer start_forward(const mail_msg& original) {
    return forward_text(original, yes_no_box(0, "Include original message header in forwarding mail") == 0);
}

static void refresh_editor_screen(WINDOW* window, const text_buffer& buffer, int top) {
    const mail_screen_line none;
    for (int row = 0; row < text_rows; row++) {
        // Rows beyond the end of the text are drawn empty, which wipes what stood there before.
        std::string text = text_in((top + row < buffer.size() ? buffer.lines[top + row] : none).text);
        // A control character sent to the terminal could move its cursor and upset the columns.
        std::ranges::replace_if(text, is_control, ' ');
        std::vector<cell> cells = cells_of(text);
        // Short lines are filled with blanks to erase old letters on the right, and long ones are
        // cut at the editor's width.
        cells.resize(editor_columns, BLANK);
        for (int column = 0; column < editor_columns; column++)
            put_cell(window, first_row - 1 + row, column, cells[column]);
    }
}

static void show_insert_mode(WINDOW* window, bool on) {
    wsdisplay(window, on ? A_REVERSE : 0, 1, 50, on ? "Insert" : "", 6);
}

namespace {

struct typing {
    utf8_reader reader{};
    bool in_word = false;  // the letter before was no blank, and no other key came behind it

    bool take(text_buffer& buffer, int key);
};

}  // namespace

bool typing::take(text_buffer& buffer, int key) {
    const std::string letter = completed_letters(reader, static_cast<char>(key));
    // Keys come in byte by byte. The first byte of a two-byte letter ends here without a beep, and
    // the second completes it.
    if (letter.empty()) return true;  // its other bytes follow
    // The buffer must be told whether a word was under way before this letter, so in_word changes
    // only afterwards.
    const bool had_room = buffer.type(letter, in_word);
    in_word = letter != " ";
    return had_room;
}

// False for a key that can't be used here.
static bool act_on_key(text_buffer& buffer, int key, typing& typed) {
    // The editing keys all have codes below the blank; anything from there on is a byte of text.
    if (key >= ' ') return typed.take(buffer, key);
    // Any other key ends the word and drops the bytes of an unfinished letter.
    typed = {};
    switch (key) {
        case key_enter: buffer.enter(); break;
        case key_right:
        case key_copy: buffer.right(); break;
        // The buffer's own answer is passed on for left and up, so a move it refuses makes the
        // caller beep.
        case key_left: return buffer.left();
        case key_down: buffer.down(); break;
        case key_up: return buffer.up();
        case key_finish: buffer.move_rows(page_rows); break;
        case key_back: buffer.move_rows(-page_rows); break;
        case key_insert: buffer.insert_mode = !buffer.insert_mode; break;
        case key_delete: buffer.delete_character(); break;
        case key_backspace: buffer.backspace(); break;
        default: return false;
    }
    return true;
}

static void edit_on_screen(WINDOW* window, text_buffer& buffer, int top) {
    show_insert_mode(window, buffer.insert_mode);
    wdisplay(window, 0, hint_row, 1, "Press Home/Cancel to send.");
    info_str("Arrow, DEL char and INS char keys can be used.");
    for (typing typed;;) {
        // Scrolls just far enough to show the cursor's row. With the cursor in row 25 and top 0,
        // top becomes 8 and the row is the last of the 18; with the cursor in row 5 and top 8, it
        // becomes 5.
        top = std::clamp(top, buffer.row - text_rows + 1, buffer.row);
        refresh_editor_screen(window, buffer, top);
        const std::span<const column_letter> line = buffer.lines[buffer.row].text;
        // The screen column is the width of the letters before the cursor, not their number, since
        // some letters take two columns. The row constants count from 1, curses from 0.
        wmove(window, first_row - 1 + buffer.row - top, text_columns(text_in(line.first(buffer.col))));
        wrefresh(window);
        const int key = get_char_all(window);
        if (key == key_escape) return;
        if (!act_on_key(buffer, key, typed)) beep();
        if (key == key_insert) show_insert_mode(window, buffer.insert_mode);
    }
}

// The buffer stays as it is unless a changed text came back.
static void do_edit_one_mail(const std::string& editor, text_buffer& buffer) {
    const edit_result edited = [&] {
        // Closed at the end of this block, so the message boxes below appear on the restored
        // screen.
        const popup_window cover(no_border, full_screen);
        return edit_text(text_of(buffer), {}, {editor});
    }();
    if (edited.status == edit_status::not_written) message_box("Can't create temporary file");
    if (edited.status == edit_status::not_read) message_box("Can't open temporary file");
    if (edited.status == edit_status::changed) buffer = edited_file_text(edited.text);
}

void enter_mail(WINDOW* window, text_buffer& buffer, edit_kind kind) {
    // Needed before top is worked out, which depends on the cursor's row.
    place_cursor(buffer, kind);
    const std::string editor = environment_text("EDIT");
    if (uo.preferred_editor.starts_with('Y') && !editor.empty()) {
        do_edit_one_mail(editor, buffer);
        refresh_editor_screen(window, buffer, 0);
    } else {
        // With the cursor in row 20 the picture starts at row 12, so eight rows of the header stay
        // in sight. In row 5 it starts at 0.
        const int top = kind == edit_kind::forward ? std::max(buffer.row - forward_context_rows, 0) : 0;
        edit_on_screen(window, buffer, top);
    }
    clr_mail(window, hint_row, hint_row);
}
