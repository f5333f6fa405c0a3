// Asks at the end of a paint run whether to save, and how to sort. The cancel key goes back one question.
#include <array>

#include "display/widgets/owned_window.h"
#include "lib/letter_case.h"
#include "lib/text.h"
#include "painter/screen/commands/commands.h"
#include "painter/screen/editors/form.h"

namespace painter::screen {

// Two nested loops share one window: the outer one asks for save, discard or sort, the inner one
// for a sort kind and then an order. A cancelled answer falls back one level, from the order to
// the kind, from the kind to the save question, and from there out with nullopt. The kind leaves
// through the global det_word and the order through the returned paint_result.
word_id det_word;

namespace {

constexpr int window_rows = 4, window_columns = 80, window_row = 19;
constexpr int save_row = 1, sort_row = 2;
// Zero, so that the conditions in ask_for_sort() end on it; the letters to choose from don't
// contain it.
constexpr char cancelled = 0;

struct question {
    int row, column;
    std::string_view letters;
    char usual;
    const char* complaint;  // a format for "Enter", "or" and "only"
};

}  // namespace

static char ask(di_window* window, const question& asked) {
    for (;;) {
        // Built anew each round, so a refused letter isn't left standing as the next answer.
        std::array<char, 2> answer{asked.usual};
        const int entered = di_input(window, 0, asked.row, asked.column, answer, 1);
        if (entered < 0) return cancelled;
        const char letter = entered == 0 ? asked.usual : upper_case({answer.data(), 1}).front();
        if (asked.letters.find(letter) != std::string_view::npos) return letter;
        refuse(text_format(asked.complaint, text_of(screen_text::enter), text_of(screen_text::or_word),
                           text_of(screen_text::only)));
    }
}

static void clear_sort_row(di_window* window) {
    disp_clear_area(window, sort_row, 0, 1, window_columns, di_clear_all);
}

static std::optional<paint_result> ask_for_sort(di_window* window) {
    const bool menu = curr_scr->kind & menu_unit;
    clear_sort_row(window);
    disp_text(window, 0, sort_row, 2,
              text_of(menu ? screen_text::sort_menu_on : screen_text::sort_screen_on));
    disp_text(window, 0, sort_row, 50, text_of(screen_text::sort_by));
    // Menus and screens both accept D, A and O; the kind of unit changes just the letter that an
    // empty answer stands for.
    while (const char kind = ask(window, {sort_row, 48, "DAO", menu ? 'O' : 'A', "%s D %s A %s"})) {
        // Set before the order is asked: if that is cancelled, the kind stays here until the next
        // round overwrites it.
        det_word = kind == 'D' ? kw_display : kind == 'A' ? kw_accept : kw_option;
        if (const char order = ask(window, {sort_row, 74, "CR", 'C', "%s C %s R %s"}))
            return order == 'C' ? paint_result::sorted_by_column : paint_result::sorted_by_row;
    }
    return std::nullopt;
}

std::optional<paint_result> ask_to_save() {
    const window_owner owner = open_owned_window(0, window_rows, window_columns, window_row, 0, {});
    di_window* const window = owner.get();  // without one, the standard window serves
    disp_text(window, 0, save_row, 2, text_of(screen_text::save_unit_question));
    for (;;) {
        clear_sort_row(window);
        disp_text(window, 0, sort_row, 2, text_of(screen_text::sort_hint));
        switch (ask(window, {save_row, 28, "YNS", 'Y', "%s Y, N %s S %s"})) {
            case 'Y': return paint_result::save;
            case 'N': return paint_result::discard;
            case cancelled: return std::nullopt;
            default:
                // Just 'S' gets here, as ask() returns a listed letter or cancelled. Null means
                // that the sort kind was cancelled, and the loop puts the hint back and asks
                // again.
                if (const std::optional<paint_result> sorted = ask_for_sort(window)) return sorted;
        }
    }
}

}  // namespace painter::screen
