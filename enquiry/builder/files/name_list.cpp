// Draws the list of files or directories, and reads its keys.
#include "enquiry/builder/files/name_list.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "display/widgets/letter_menu.h"
#include "lib/character_columns.h"
#include "lib/letter_case.h"
#include "lib/site/paths.h"

namespace zorenq {

// Draws two boxes with a scrolling list between them and turns keys into commands. The owner fills
// the entries and calls next_command, which handles moves itself and returns when a command is
// chosen or the user leaves. The index of a menu button is also the index of its command, and the
// list's view holds the current line that drawing, scrolling and current() share.
constexpr int box_rows = 3, list_column = 3, description_gap = 2;

std::vector<std::string> directory_names(const std::string& directory) {
    std::vector<std::string> names;
    if (set_search(directory, "") != 0) {
        // The reason is fetched at once, because later calls may change errno.
        const char* const reason = std::strerror(errno);
        message("%s '%s': %s", text_of(builder_text::cant_read_directory), directory.c_str(), reason);
        return names;
    }
    while (auto name = nxt_match()) names.push_back(std::move(*name));
    fin_search();
    // The name itself is the second key, so names that differ just in case have a fixed order:
    // "b", "a", "A" become "A", "a", "b".
    std::ranges::sort(names, {}, [](const std::string& name) { return std::pair(lower_case(name), name); });
    return names;
}

name_list::name_list(di_window* in, int width, int name_width, std::span<const list_command> table)
    : window(in), name_columns(name_width), commands(table) {
    // The list gets what the two boxes leave: 21 - 2 * 3 = 15 lines.
    list.view = {.row = box_rows, .column = list_column, .lines = rows - 2 * box_rows};
    list.width = width;
    // The callback holds this object's address, so a name_list has to stay where it was
    // constructed.
    list.line = [this](int row, int item) { show_line(row, item); };
    for (const list_command& command : commands)
        menu.push_back(
            {.label_number = static_cast<int>(command.label), .help_number = static_cast<int>(command.help)});
    // The first button is placed by hand, in the middle of the lower box, so the command table
    // must have at least one entry.
    menu[0].row = rows - 2;
    menu[0].col = 2;
    for (const int row : {0, rows - box_rows}) disp_box(window, 0, row, 0, box_rows, window->width);
}

void name_list::show_directory(builder_text caption, std::string_view directory) {
    const std::string_view text = text_of(caption);
    const int column = 2 + static_cast<int>(text.size());
    const int width = window->width - column - 1;
    disp_text(window, 0, 1, 2, text);
    // The end of a long path tells more than its start.
    disp_text_sz(window, di_fld_left, 1, column, end_in_columns(directory, width), width);
}

void name_list::show_line(int row, int item) {
    // A row past the end is drawn with an empty entry, which overwrites what stood there.
    const file_entry entry = item == no_item ? file_entry() : entries[item];
    const std::uint32_t look = item == list.view.current ? current_item_look : di_fld_left;
    const int description_at = name_columns + description_gap;
    disp_text_sz(window, look, row, list_column, entry.name, name_columns);
    disp_text_sz(window, look, row, list_column + description_at, entry.description,
                 list.width - description_at);
}

file_entry* name_list::current() {
    return entries.empty() ? nullptr : &entries[list.view.current];
}

void name_list::go_to(int index) {
    // The index isn't checked here; it has to lie within entries, because current() uses it as it
    // is.
    list.view.top = list.view.current = index;
}

std::optional<builder_text> name_list::next_command() {
    // The owner may have changed entries since the last call, so the count is taken anew.
    list.count = static_cast<int>(entries.size());
    for (bool first = true;; first = false) {
        rev_listw(window, list, first);
        int key = di_get_mode_or_scroll(window, menu, first ? 0 : current_menu_opt);
        if (key >= 0) {
            const builder_text command = commands[key].label;
            if (command != builder_text::next_screen_label && command != builder_text::previous_screen_label)
                return command;
            // The two paging buttons are turned into the keys for paging, so that scroll_list
            // serves both.
            key = command == builder_text::next_screen_label ? di_key_finish : di_key_previous;
        }
        if (key == di_key_cancel || key == di_key_timeout) return std::nullopt;
        if (scroll_list(list.view, list.count, key)) continue;
        if (mouse_select(window, list.view, list.count, list.width) && key == di_key_lookup)
            return builder_text::select_label;
    }
}

}  // namespace zorenq
