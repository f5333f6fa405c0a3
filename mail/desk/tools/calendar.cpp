// A month at a glance; the arrow keys turn the pages.
#include <chrono>
#include <ctime>

#include "lib/site/settings.h"
#include "lib/text.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/desk/panes/desk_screen.h"
#include "mail/desk/tools/tools.h"

using namespace oldscreen;
namespace chrono = std::chrono;

constexpr int title_row = 4, weekday_row = 5, last_row = 12, first_col = 7, day_width = 3, week = 7;

// Day 0 marks none.
static void draw_month(WINDOW* window, chrono::year_month month, unsigned marked_day) {
    for (int row = title_row; row <= last_row; row++)
        wsdisplay(window, 0, row, first_col, row == weekday_row ? "Su Mo Tu We Th Fr Sa" : "",
                  week * day_width);
    const std::string title = eng_months[static_cast<unsigned>(month.month()) - 1] + ' ' +
                              std::to_string(static_cast<int>(month.year()));
    wdisplay(window, 0, title_row, first_col + week * day_width / 2 - static_cast<int>(title.size()) / 2,
             title);
    int place = static_cast<int>(chrono::weekday(chrono::sys_days(month / 1)).c_encoding());
    for (unsigned day = 1; day <= static_cast<unsigned>((month / chrono::last).day()); day++, place++)
        wdisplay(window, day == marked_day ? A_REVERSE : 0, weekday_row + 1 + place / week,
                 first_col + place % week * day_width, text_format("%2u", day));
}

void show_cal() {
    const popup_window popup(no_border, full_screen);
    WINDOW* const window = popup.get();
    if (!window) return;
    const std::time_t now = std::time(nullptr);
    const std::tm local = *std::localtime(&now);
    display_heading(window);
    draw_box(window, 3, 14, 3, 30);
    wdisplay(window, 0, 13, 5, strip_trail(std::string_view(std::ctime(&now))));
    chrono::year_month month = chrono::year(local.tm_year + 1900) / (local.tm_mon + 1);
    for (auto marked_day = static_cast<unsigned>(local.tm_mday);; marked_day = 0) {
        draw_month(window, month, marked_day);
        helpline = "Use left and right arrow keys to change months";
        wdisplay(window, 0, 1, 8, "");
        const int key = get_char(window);
        if (key != key_left && key != key_right) return;
        month += chrono::months(key == key_left ? -1 : 1);
    }
}
