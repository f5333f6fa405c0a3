// The status window: how much mail, news, appointments and things to do wait for the user.
#include <vector>

#include "lib/text.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/desk/panes/desk_screen.h"
#include "mail/desk/tools/tools.h"
#include "mail/store/services/news.h"
#include "mail/store/session.h"

using namespace oldscreen;

void show_status() {
    const std::optional<diary_counts> diary = get_diary_counts();
    if (!diary) return;
    std::vector<form_text> texts;
    const auto add = [&](int count, const char* what) {
        texts.push_back(
            {2 + 2 * static_cast<int>(texts.size()), 3, label_look, text_format("%3d %s", count, what)});
    };
    add(inbox_count(true), "Mail messages");
    if (!is_user_home) add(inbox_count(false), "Mail messages (LOCAL)");
    add(count_news(), "News items");
    add(diary->appointments, "Diary appointments");
    add(diary->todo_entries, "Todo list entries");

    const int rows = texts.back().row + 4;
    menu_option menu[] = {{rows, 1, "Close", "Close this window"}};
    const auto handler = [](WINDOW*, field_table, int choice) { return choice < key_escape ? stay : choice; };
    get_form({rows, 30}, texts, {}, menu, handler, form_menu_first);
}
