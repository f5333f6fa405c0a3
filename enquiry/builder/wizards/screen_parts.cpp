// Buttons, input lines and the key loop of a list.
#include "enquiry/builder/wizards/screen_parts.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "display/widgets/dialogs.h"
#include "lib/text.h"

namespace zorenq {

static menu_button numbered_button(int label, int row, int column) {
    return {static_cast<std::int16_t>(row), static_cast<std::int16_t>(column), label};
}

menu_button button(builder_text label, int row, int column) {
    return numbered_button(static_cast<int>(label), row, column);
}

menu_button button(common_label label, int row, int column) {
    constexpr int label_to_help = 1000;
    menu_button entry = numbered_button(static_cast<int>(label), row, column);
    if (label == common_label::accept || label == common_label::correct)
        entry.help_number = entry.label_number + label_to_help;
    return entry;
}

void tell(builder_text text) {
    message_str(text_of(text));
}

window_owner open_full_window() {
    window_owner window = open_owned_window(di_win_one_to_many, DISP_LINES - 1, DISP_COLS, 0, 0, {});
    if (!window) info_str(text_of(builder_text::cant_define_window));
    return window;
}

void show_input_line(di_window* window, int row, int column, int width, std::string_view text) {
    disp_clear_area(window, row, column, 1, width, di_clear_all);
    activate_field(define_field(di_input_field, window, 0, 0, 1, width, row, column), std::string(text));
}

bool edit_lines(di_window* window, int row, int column, text_lines& lines) {
    const auto visible = [](const std::string& line) { return line.substr(0, line_width); };
    std::vector<std::string> buffers;
    for (const std::string& line : lines) buffers.emplace_back(visible(line)).resize(line_width + 1);
    std::vector<screen_field> fields;
    for (std::string& buffer : buffers)
        fields.push_back({.row = row++, .col = column, .value = buffer, .width = line_width + 1});
    if (di_get_screen(window, fields, false) == di_key_cancel) return false;
    for (std::size_t at = 0; at < lines.size(); at++) {
        const std::string_view typed = strip_trail(std::string_view(buffers[at].c_str()));
        if (std::string shown = visible(lines[at]); typed != strip_trail(shown)) lines[at] = typed;
    }
    return true;
}

void show_texts_in(di_window* window, list_review& list, std::function<std::string(int)> item) {
    list.line = [window, &list, item = std::move(item)](int row, int index) {
        show_review_text(window, list, row, index == no_item ? std::string() : item(index));
    };
}

int pick_from_list(di_window* window, list_review& list, std::span<menu_button> buttons) {
    if (!list.title.empty()) disp_text(window, title_look, list.view.row - 1, list.title_column, list.title);
    for (bool first = true;; first = false) {
        rev_listw(window, list, first);
        const int key = di_get_mode_arrow(window, buttons, 0, first, 0);
        if (key >= 0 || key == di_key_cancel) return key;
        if (key == di_key_timeout) return di_key_cancel;
        if (key == di_key_close) return 0;
        if (key == di_key_mouse_select || key == di_key_lookup) {
            if (mouse_select(window, list.view, list.count, list.width) && key == di_key_lookup) return key;
        } else {
            scroll_list(list.view, list.count, key);
        }
    }
}

}  // namespace zorenq
