// The list of the site's news items, and their reader.
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <ctime>
#include <vector>

#include "lib/descriptor.h"
#include "lib/text.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/desk/message/display_lines.h"
#include "mail/desk/message/message_print.h"
#include "mail/desk/message/screen_services.h"
#include "mail/desk/panes/desk_screen.h"
#include "mail/desk/picking/answers.h"
#include "mail/desk/sending/send_screen.h"
#include "mail/desk/tools/tools.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/services/news.h"

using namespace oldscreen;

constexpr int menu_row = 22, first_list_row = 4, last_list_row = 20, page_lines = 18;

namespace {

struct news_board {
    WINDOW* window = nullptr;
    std::vector<mail_msg> items = {};  // oldest first
    timespec read_at = {};

    int size() const { return static_cast<int>(items.size()); }
    mail_msg& item(int index) { return items[static_cast<std::size_t>(index)]; }
};

}  // namespace

static void load_items(news_board& board, bool read_all_news) {
    info_str("Searching - Please wait ...");
    clock_gettime(CLOCK_REALTIME, &board.read_at);
    const mail_list items = read_the_news(read_all_news);
    board.items.assign(items.begin(), items.end());
    info_str("Sorting - Please wait ...");
    std::ranges::stable_sort(board.items, {}, &mail_msg::time);
    clrmsg();
}

// The stamp gets the time of the last look at the board, so that what was posted since is still new.
static void touch_stamp(const news_board& board) {
    const file_descriptor stamp(news_stamp_path(), O_WRONLY | O_CREAT);
    const timespec times[] = {board.read_at, board.read_at};
    if (stamp) futimens(stamp.get(), times);
}

// Pages through one item. Gives 1 or -1 for the item after or before it, 0 to close.
static int read_item(WINDOW* window, const std::vector<std::string>& lines, int& position) {
    enum { next, previous, next_item, previous_item };
    menu_option menu[] = {{menu_row, 1, "Ne&xt", "Show next screen"},
                          {menu_row, 6, "Pre&v", "Show previous screen"},
                          {menu_row, 11, "Next-S&ubj", "Show next subject"},
                          {menu_row, 21, "Prev-Su&bj", "Show previous subject"}};
    const int count = static_cast<int>(lines.size());
    for (int top = 0;;) {
        display_heading(window);
        display_subject(window, lines, static_cast<std::size_t>(top));
        const int choice = wget_mode(window, menu, position, true);
        if (choice >= 0) position = choice;
        switch (choice) {
            case next:
            case key_finish: top += page_lines; break;
            case previous:
            case key_back: top -= page_lines; break;
            case next_item: return 1;
            case previous_item: return -1;
            case key_down: top + page_lines < count ? void(top++) : void(info_str("At end")); break;
            case key_up: top > 0 ? void(top--) : void(info_str("At start")); break;
            case key_escape: return 0;
            default: break;
        }
        if (top < 0 || top >= count) return top < 0 ? -1 : 1;
    }
}

// Gives the item that was read last.
static int do_read_newsfile(news_board& board, int index) {
    const popup_window window(no_border, full_screen);
    for (int position = 0; window.get();) {
        const std::optional<shown_message> shown = do_read_one_subject(nullptr, board.item(index));
        if (!shown) break;
        clrmsg();
        const int step = read_item(window.get(), shown->lines, position);
        if (step == 0 || index + step < 0 || index + step >= board.size()) break;
        index += step;
    }
    return index;
}

static void delete_old_items(WINDOW* window) {
    constexpr int answer_col = 22;
    clr_mail(window, question_row, question_row);
    for (;; beep()) {
        wdisplay(window, A_DIM, question_row, 1, "How many months old? 3");
        std::string answer = "3";
        if (get_input(window, question_row, answer_col, answer, 1, false) < 0) break;
        if (leading_number(answer) <= 0) continue;
        delete_news(leading_number(answer));
        break;
    }
    clr_mail(window, question_row, question_row);
}

static int news_review_proc(news_board& board, int choice) {
    enum { read, enter, print, old, remove };
    choice = steer_review(choice, -1, read);
    if ((choice == read || choice == print) && current_line("a news item") < 0) return choice;
    switch (choice) {
        case read: rev_disp_scr(do_read_newsfile(board, rev_subscript()), 0); break;
        case enter:
            enter_news();
            load_items(board, false);
            reload_review(board.size(), board.size() - 1, -1);
            break;
        case print: print_the_mail(type_news, board.item(rev_subscript())); break;
        case old:
            load_items(board, true);
            reload_review(board.size(), 0, 1);
            break;
        case remove: delete_old_items(board.window); break;
        default: break;
    }
    return choice;
}

void do_news() {
    if (news_stamp_path().empty()) {
        message_box("HOME environment not set");
        return;
    }
    news_board board;
    load_items(board, false);
    const outer_review outer;
    const popup_window window(no_border, full_screen);
    board.window = window.get();
    if (!board.window) return;
    display_heading(board.window);
    wdisplay(board.window, A_DIM, first_list_row - 1, 2, "Date  Time  From     Subject");
    start_rev_array(
        board.window, first_list_row, last_list_row, board.size(), [&](int index, int row, WINDOW*) {
            const mail_msg& item = board.item(index);
            show_list_line(
                board.window, row - 1, 1, 79,
                subject_columns(item.separator, get_mail_field(item.text(), "subject", arpa_subject)),
                {1, 7, 13, 22});
        });
    rev_disp_scr(0, 1);
    menu_option menu[] = {{menu_row, 1, "Read", "Read a news item"},
                          {menu_row, 6, "Enter", "Enter a news item"},
                          {menu_row, 12, "Print", "Print a news item"},
                          {menu_row, 18, "Old", "Read a previously read news"},
                          {menu_row, 22, "Delete", "Delete old news items"}};
    wget_review(
        board.window, menu, [&](int choice) { return news_review_proc(board, choice); }, false);
    touch_stamp(board);
}
