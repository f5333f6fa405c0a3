// Boxes with a text and a row of buttons: messages, questions, and those that callers build from tables.
#include "display/widgets/dialogs.h"

#include "display/expected_message.h"
#include "display/internal.h"
#include "display/text_width.h"
#include "lib/site/message_texts.h"

// While this is true, message_box keeps the keys typed ahead, so they can answer the box.
bool message_is_expected = false;

constexpr int box_button_width = 8;
constexpr std::uint32_t box_text_flags = di_fld_centred | di_fld_dim;

// A window of the dialog's own over the current one; null, with a message, when there can't be one. What was
// laid out for a larger screen moves up and to the left.
static di_window* open_dialog(std::uint32_t style, int height, int width, int row, int col,
                              std::string_view title, std::span<screen_text> prompts) {
    // On 24 lines a box of height 8 meant for row 20 moves up to row 15. A row or column of 0 or
    // less is left alone, so the -1 that the message boxes pass reaches define_window unchanged.
    if (di_character_mode()) {
        if (row > 0 && row + height > DISP_LINES) row = std::max(DISP_LINES - 1 - height, 0);
        if (col > 0 && col + width > DISP_WCOLS) col = std::max(DISP_COLS - width, 0);
    }
    di_window* window = define_window(_curr_win, style, height, width, row, col);
    if (!window) {
        info_str("Can't allocate a window");
        return nullptr;
    }
    activate_window(window, title);
    print_screen_text(window, prompts);
    return window;
}

// Fills in the caller's table as it prints. A message number is looked up only for an empty text,
// and a length of 0 or less becomes the text's width. Both stay in the table, so a caller that
// puts a new text into a used entry has to reset its length as well.
void print_screen_text(di_window* window, std::span<screen_text> table) {
    for (screen_text& prompt : table) {
        if (prompt.text.empty() && prompt.text_number) prompt.text = lang_trans(prompt.text_number);
        if (prompt.length <= 0) prompt.length = text_width(prompt.text);
        disp_text_ex(window, prompt.flags, prompt.row, prompt.col, prompt.text, prompt.length);
    }
}

// Asks again in the same window until the result is -1 or more. The procedure sees each result
// first and can replace it, so it keeps the box open by returning something below -1; without a
// procedure the result of the buttons counts as it is. -1 also stands for a window that couldn't
// be opened, which callers can't tell from a -1 given as an answer.
int get_messagebox(int height, int width, int row, int col, std::string_view title,
                   std::span<screen_text> prompts, std::span<menu_button> buttons, int button_width,
                   const choice_proc& proc, int current) {
    di_window* window = open_dialog(di_win_dialog, height, width, row, col, title, prompts);
    if (!window) return -1;
    // At the bottom of the screen the message line takes the box's last row.
    for (menu_button& button : buttons) button.row = std::min<std::int16_t>(button.row, window->height - 1);
    center_menu(window, buttons, button_width);
    int result;
    do {
        result = di_get_mode(window, buttons, current, true, button_width);
        // Turned into a cancel before the procedure is called, so procedures need no case of their
        // own for a timeout.
        if (result == di_key_timeout) result = di_key_cancel;
        if (proc) result = proc(window, result);
        if (result >= 0) current = result;
    } while (result < -1);
    destroy_window(window);
    return result;
}

int message_proc(di_window*, int choice) {
    return choice;
}

// The answer is the button's index, 0 for Yes and 1 for No: the reverse of what confirm_proc
// gives.
int yes_no_proc(di_window*, int choice) {
    return choice;
}

// Here 0 means retry and 1 means cancel, in the order of the buttons.
int retry_cancel_proc(di_window*, int choice) {
    return choice;
}

// Turns button indexes into answers: Yes, button 0, gives 1; No, button 1, gives 0; Cancel, button
// 2, gives -1. Other values pass unchanged, so a key below -1 makes get_messagebox ask again.
int confirm_proc(di_window*, int choice) {
    switch (choice) {
        case 0: return 1;
        case 1: return 0;
        case 2: return -1;
        default: return choice;
    }
}

constexpr int widest_line = 78, most_lines = 4;

// The client's windows aren't bound to the columns of a terminal, so only a terminal limits the
// width.
int on_screen(int width) {
    return zorclient_mode ? width : std::min(width, DISP_COLS);
}

// The workstation client's proportional letters take less room than a terminal's.
std::vector<std::string> box_lines(std::string_view text, int room, int most) {
    // A room of 0 or less counts as one column. Text that is left over after the allowed number of
    // lines is dropped without a sign.
    const auto width = static_cast<std::size_t>(std::max(room, 1));
    std::vector<std::string> lines;
    while (!text.empty() && static_cast<int>(lines.size()) < most) {
        std::size_t end = std::min(text.find('\n'), text.size());
        // For the client a long line breaks at the first blank from byte 90 on, and without one it
        // runs on to the line's end.
        if (zorclient_mode && end > 90) {
            end = std::min(text.find(' ', 90), end);
        } else if (const std::size_t fitting = text_in_columns(text, width).size();
                   !zorclient_mode && end > fitting) {
            // The search includes the position just after the fitting part, so a word that fills
            // the room exactly stays whole: in 5 columns "hello world" gives "hello" and "world".
            // A word without a usable blank is cut at the room's edge, and the minimum of one byte
            // keeps the loop moving when not even one letter fits.
            const std::size_t blank = text.rfind(' ', fitting);
            end = blank == text.npos || blank == 0 ? std::max<std::size_t>(fitting, 1) : blank;
        }
        lines.emplace_back(text.substr(0, end));
        // The blank or newline at the break belongs to neither line. After a cut inside a word
        // there is none, and nothing is skipped.
        const bool at_separator = end < text.size() && (text[end] == '\n' || text[end] == ' ');
        text.remove_prefix(std::min(end + at_separator, text.size()));
    }
    // An empty text still gives one empty line, so a box has a text row in any case.
    if (lines.empty()) lines.emplace_back();
    return lines;
}

int message_box(std::string_view title, std::string_view text, bool bell) {
    // On a terminal of 80 columns the text may take 76, which leaves room for two columns of
    // margin and two of frame. With 40 columns it gets 36, but never less than a button's width.
    const int frame = di_character_mode() ? 2 : 0, usual = widest_line - frame;
    const int widest = std::max(on_screen(usual + 2 + frame) - 2 - frame, box_button_width);
    // What takes four lines of a usual screen takes more of a narrow one.
    const int most = most_lines * ((usual + widest - 1) / widest);
    // One column more than the widest text, because the prompts below are given width + 1 columns.
    // The text itself is cut at 511 columns first. At 36 columns the line limit has grown from 4
    // to 12, as (76 + 35) / 36 is 3.
    const std::vector<std::string> lines = box_lines(text_of_width(text, 511), widest + 1, most);
    const int line_count = static_cast<int>(lines.size());
    int width = box_button_width;
    for (const std::string& line : lines) width = std::max(width, text_width(line));
    width = std::min(width, widest);
    std::vector<screen_text> prompts;
    for (int line = 0; line < line_count; line++)
        prompts.push_back({line + 1, 1, 1, width + 1, box_text_flags, 0, lines[line]});
    // The text takes the rows from 1 on, so this leaves one blank row above the button, which
    // stands in the last row of the box.
    menu_button buttons[] = {
        {.row = static_cast<std::int16_t>(line_count + 2), .label_number = common_text::ok}};
    if (bell) disp_beep();
    // Keys pressed before the box appeared could otherwise close it before anyone has read it.
    if (!message_is_expected) di_drop_typed_ahead();
    return get_messagebox(line_count + 3, width + 2, -1, -1, title, prompts, buttons, box_button_width,
                          message_proc, 0);
}

static int length_of(std::string_view text, int longest) {
    return std::min(text_width(text), longest);
}

// The question's lines from row 1 on: one, unless the box is too narrow for it.
static std::vector<screen_text> question_lines(std::string_view text, int width) {
    std::vector<screen_text> prompts;
    for (std::string& line : box_lines(text, width, DISP_LINES)) {
        // Shorter lines are filled up to the box's width: 12 columns of text in a box of 20 get 8
        // blanks. The test also keeps the count from going negative, which would turn into a huge
        // length.
        if (const int used = text_width(line); used < width) line.append(width - used, ' ');
        prompts.push_back({static_cast<int>(prompts.size()) + 1, 0, 1, width, box_text_flags, 0, line});
    }
    return prompts;
}

// A question over a row of buttons.
static int question_box(std::string_view title, int default_button, std::string_view text, int width,
                        std::span<menu_button> buttons, const choice_proc& proc) {
    // Has to come before the text is broken into lines, or they would be laid out for more columns
    // than the terminal has. The number of lines then decides the buttons' row and the height.
    width = on_screen(width);
    std::vector<screen_text> prompts = question_lines(text, width);
    const int lines = static_cast<int>(prompts.size());
    for (menu_button& button : buttons) button.row = static_cast<std::int16_t>(lines + 2);
    return get_messagebox(lines + 3, width, -1, -1, title, prompts, buttons, box_button_width, proc,
                          default_button);
}

int yes_no_box(std::string_view title, int default_button, std::string_view text) {
    menu_button buttons[] = {{.label_number = common_text::yes}, {.label_number = common_text::no}};
    // The title counts two columns less because two are added to the width below: if a title of 40
    // columns is the longest part, the box becomes 40 wide. The sum is limited to 78 + 2.
    const int width =
        std::max({text_width(text), calc_menu_length(buttons, box_button_width), text_width(title) - 2});
    return question_box(title, default_button, text, std::min(width, widest_line) + 2, buttons, yes_no_proc);
}

int retry_cancel_box(std::string_view title, int default_button, std::string_view text) {
    menu_button buttons[] = {{.label_number = common_text::retry}, {.label_number = common_text::cancel}};
    const int width = std::max(length_of(text, 80), calc_menu_length(buttons, box_button_width));
    return question_box(title, default_button, text, width + 2, buttons, retry_cancel_proc);
}

// Gives 1 for Yes, 0 for No and -1 for Cancel. Without a Cancel button -1 is no answer, and the
// question is put again.
int confirm_box(std::string_view title, int default_button, std::string_view text, bool with_cancel,
                bool bottom_right) {
    std::vector<menu_button> buttons = {{.label_number = common_text::yes},
                                        {.label_number = common_text::no}};
    if (with_cancel) buttons.push_back({.label_number = common_text::cancel});
    const std::string note = with_cancel ? lang_trans(common_text::what_cancel_does) : std::string();
    int width = std::max(length_of(text, 80), calc_menu_length(buttons, box_button_width)) + 4;
    width = std::max(width, length_of(title, 70));
    if (with_cancel) width = std::max(width, text_width(note) + 2);
    width = on_screen(width);
    std::vector<screen_text> prompts = question_lines(text, width);
    // Two lines of question with Cancel make a height of 7: the question in rows 1 and 2, the note
    // in row 4 and the buttons in row 6. Without Cancel the height is 5 and the buttons stand in
    // row 4.
    const int lines = static_cast<int>(prompts.size()), height = lines + (with_cancel ? 5 : 3);
    if (with_cancel) prompts.push_back({lines + 2, 0, 1, width, box_text_flags, 0, note});
    for (menu_button& button : buttons) button.row = static_cast<std::int16_t>(height - 1);

    int row = -1, col = -1;
    if (bottom_right && main_win) {
        // On a terminal the box has a border, and the last line is that of the messages.
        row = std::max(main_win->height - height - (di_character_mode() ? 2 : 0), 0);
        col = std::max(main_win->width - width - (di_character_mode() ? 1 : 0), 0);
    }
    for (;;) {
        if (!with_cancel) stop_exit_all();
        // Each showing gets its own copy, since get_messagebox changes the buttons it is given
        // while it places them.
        std::vector<menu_button> shown = buttons;
        const int result = get_messagebox(height, width, row, col, title, prompts, shown, box_button_width,
                                          confirm_proc, default_button);
        if (result != -1 || with_cancel) return result;
        if (_batched || must_backout > 0) return 0;  // nobody will ever answer: No
    }
}

// --- lists in a window of their own ---

int get_review(int height, int width, int row, int col, std::string_view title,
               std::span<screen_text> prompts, std::span<menu_button> buttons, int button_width,
               int first_row, int last_row, int elements, int subscript, int placement,
               const rev_line_proc& line, const choice_proc& proc, bool stop) {
    di_window* window = open_dialog(0, height, width, row, col, title, prompts);
    if (!window) return -1;
    // Lists share one current state. The outer list's is put aside before this one starts and
    // comes back before the window goes, so a procedure of one list can open another.
    auto outer = rev_save();
    start_rev_array(window, first_row, last_row, elements, line);
    rev_disp_scr(subscript, placement);
    const int result = di_get_review(window, buttons, 0, button_width, proc, stop);
    rev_restore(std::move(outer));
    destroy_window(window);
    return result;
}

// Lets the user choose until the caller's procedure ends it.
template <class Choose>
static int review_loop(int current, bool stop, Choose choose) {
    // The procedure's result steers the loop: -1 ends it, and with stop so do 0 and di_key_close.
    // Another result of 0 or more becomes the button to start from next time, while other negative
    // ones leave that button as it was.
    for (;;) {
        const int result = choose(current);
        if (result >= 0) current = result;
        if (result == -1 || (stop && (result == 0 || result == di_key_close))) return result;
    }
}

// Unlike in get_messagebox, the procedure is called without a test and must not be empty: it alone
// can end the loop.
int di_get_review(di_window* window, std::span<menu_button> buttons, int current, int button_width,
                  const choice_proc& proc, bool stop) {
    return review_loop(current, stop, [&](int button) {
        return proc(window, di_get_mode(window, buttons, button, true, button_width));
    });
}

// The same loop with the arrow reader; the procedure is also told how many buttons there are.
int di_get_review_arrow(di_window* window, std::span<menu_button> buttons, int current, int button_width,
                        const arrow_proc& proc, bool stop) {
    return review_loop(current, stop, [&](int button) {
        return proc(window, di_get_mode_arrow(window, buttons, button, true, button_width),
                    static_cast<int>(buttons.size()));
    });
}

int get_mc_review(int height, int width, int row, int col, std::string_view title,
                  std::span<screen_text> prompts, std::span<menu_button> buttons, int button_width,
                  const mc_rev_layout& layout, int page, bool last, const mc_line_proc& line,
                  const arrow_proc& proc, bool stop) {
    di_window* window = open_dialog(0, height, width, row, col, title, prompts);
    if (!window) return -1;
    auto outer = mc_rev_save();
    // The list runs in the host that belongs to the window, while the prompts and buttons use the
    // window itself. As in get_review, the outer list's state is saved before this and restored
    // before the window is destroyed.
    start_mc_rev_array(di_list_host(window), layout, line);
    mc_rev_disp_scr(page, last);
    const int result = di_get_review_arrow(window, buttons, 0, button_width, proc, stop);
    mc_rev_restore(std::move(outer));
    destroy_window(window);
    return result;
}

int get_o2m_review(int height, int width, int row, int col, std::string_view title,
                   std::span<screen_text> prompts, std::span<menu_button> buttons, int button_width,
                   o2m_rev_ctl& review, int element, const arrow_proc& proc, bool stop) {
    di_window* window = open_dialog(di_win_one_to_many, height, width, row, col, title, prompts);
    if (!window) return -1;
    // Only a pointer to the outer list's control is kept here. The control of this list belongs to
    // the caller and must stay alive until the outer one is restored.
    o2m_rev_ctl* outer = save_o2m_array();
    start_o2m_array(review, element);
    const int result = di_get_review_arrow(window, buttons, 0, button_width, proc, stop);
    restore_o2m_array(outer);
    destroy_window(window);
    return result;
}

// The loop over fields and buttons is di_get_form's; its result is passed on once the window is
// gone. -1 also comes back when there was no window.
int get_form(int height, int width, int row, int col, std::string_view title, std::span<screen_text> prompts,
             std::span<screen_field> fields, std::span<menu_button> buttons, int button_width,
             const form_proc& proc, int input_mode) {
    di_window* window = open_dialog(0, height, width, row, col, title, prompts);
    if (!window) return -1;
    const int result = di_get_form(window, fields, buttons, button_width, proc, input_mode);
    destroy_window(window);
    return result;
}

// The procedure runs once, after the popup has been destroyed, and gets the window that is current
// by then. It can therefore open windows of its own, but it can't keep the popup open as a message
// box's procedure can. A negative choice is returned without calling it.
int get_popup(int height, int width, int row, int col, std::string_view title, std::span<screen_text> prompts,
              std::span<menu_button> options, int button_width, const choice_proc& proc, int current) {
    di_window* window =
        open_dialog(title.empty() ? 0 : di_win_popup, height, width, row, col, title, prompts);
    if (!window) return -1;
    int choice;
    do {
        choice = di_get_option(window, options, current, true, button_width);
        // A timeout closes the popup like a cancel instead of asking again.
        if (choice == di_key_timeout) choice = di_key_cancel;
    } while (choice < -1);
    destroy_window(window);
    return choice >= 0 && proc ? proc(_curr_win, choice) : choice;
}
