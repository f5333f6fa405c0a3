// Boxes that ask or tell something, forms of input fields, lists in a window of their own, and pop-up menus.
#pragma once

#include <functional>

#include "display/widgets/field_verdict.h"
#include "display/widgets/menus.h"
#include "display/widgets/multi_column_list.h"
#include "display/widgets/one_to_many_list.h"
#include "display/widgets/review_list.h"

// A prompt of a caller's table.
struct screen_text {
    int row = 0, col = 0;
    int height = 1;
    int length = 0;  // 0 or less: the text's
    std::uint32_t flags = 0;
    int text_number = 0;  // message text, used when the text is empty
    std::string text = {};
};

// An input field of a caller's table.
struct screen_field {
    int row = 0, col = 0;
    std::string* value = nullptr;  // stays as it is until the user has typed another text
    int input_length = 0;          // below 1: width - 1, or what a longer value has; a taller field needs it
    int height = 1;
    int width = 0;  // the field is one column narrower
    field_check validate = {};
    int help_number = 0;
    const int* enabled = nullptr;       // none or above 0: editable; 0: only shown; below 0: hidden
    std::function<bool()> lookup = {};  // for the help and lookup keys; true when a value was chosen
    std::string help = {};
};

extern int sc_finished;  // the user finished the form before its last field

void di_show_screen(di_window* window, std::span<screen_field> table);
// 0 when the last field was left, -4 when the form was finished, -1 when cancelled.
int di_get_screen(di_window* window, std::span<screen_field> table, bool entry_mode);
inline bool is_accepted(int form_result) {
    return form_result == 0 || form_result == di_key_finish;
}

void print_screen_text(di_window* window, std::span<screen_text> table);

// The width that a box can have: one wider than the screen would turn that into a wide one.
int on_screen(int width);
// The lines of a text in a box, one at least. They end at newlines and, where one gets too long for its room,
// at a blank.
std::vector<std::string> box_lines(std::string_view text, int room, int most);

using choice_proc = std::function<int(di_window* window, int choice)>;
int get_messagebox(int height, int width, int row, int col, std::string_view title,
                   std::span<screen_text> prompts, std::span<menu_button> buttons, int button_width,
                   const choice_proc& proc, int current);
int message_box(std::string_view title, std::string_view text, bool bell = true);
int yes_no_box(std::string_view title, int default_button,
               std::string_view text);  // 0 Yes, 1 No, -1 cancelled
int retry_cancel_box(std::string_view title, int default_button, std::string_view text);
// 1 Yes, 0 No, -1 Cancel. Without Cancel it insists on an answer, and says No when the user is gone.
int confirm_box(std::string_view title, int default_button, std::string_view text, bool with_cancel,
                bool bottom_right);
int message_proc(di_window* window, int choice);
int yes_no_proc(di_window* window, int choice);
int retry_cancel_proc(di_window* window, int choice);
int confirm_proc(di_window* window, int choice);

// Nothing here calls `get_form`, nor any of the reviews below.
using form_proc = std::function<int(di_window* window, std::span<screen_field> fields, int choice)>;
int get_form(int height, int width, int row, int col, std::string_view title, std::span<screen_text> prompts,
             std::span<screen_field> fields, std::span<menu_button> buttons, int button_width,
             const form_proc& proc, int input_mode);
int di_get_form(di_window* window, std::span<screen_field> fields, std::span<menu_button> buttons,
                int button_width, const form_proc& proc, int input_mode);
int default_form_proc(di_window* window, std::span<screen_field> fields, int choice);

int get_review(int height, int width, int row, int col, std::string_view title,
               std::span<screen_text> prompts, std::span<menu_button> buttons, int button_width,
               int first_row, int last_row, int elements, int subscript, int placement,
               const rev_line_proc& line, const choice_proc& proc, bool stop);
int di_get_review(di_window* window, std::span<menu_button> buttons, int current, int button_width,
                  const choice_proc& proc, bool stop);

using arrow_proc = std::function<int(di_window* window, int choice, int button_count)>;
int get_mc_review(int height, int width, int row, int col, std::string_view title,
                  std::span<screen_text> prompts, std::span<menu_button> buttons, int button_width,
                  const mc_rev_layout& layout, int page, bool last, const mc_line_proc& line,
                  const arrow_proc& proc, bool stop);
int get_o2m_review(int height, int width, int row, int col, std::string_view title,
                   std::span<screen_text> prompts, std::span<menu_button> buttons, int button_width,
                   o2m_rev_ctl& review, int element, const arrow_proc& proc, bool stop);
int di_get_review_arrow(di_window* window, std::span<menu_button> buttons, int current, int button_width,
                        const arrow_proc& proc, bool stop);

int get_popup(int height, int width, int row, int col, std::string_view title, std::span<screen_text> prompts,
              std::span<menu_button> options, int button_width, const choice_proc& proc, int current);
