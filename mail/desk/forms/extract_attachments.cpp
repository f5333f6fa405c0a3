// The screen "Extract Attachments": what is to become of each attachment of a message. The caller does it.
#include <algorithm>

#include "lib/character_columns.h"
#include "lib/text.h"
#include "mail/desk/forms/attachment_forms.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/desk/message/display_lines.h"

using namespace oldscreen;

// Lists a message's attachments with three flags and a file name each, and lets the user correct a
// line or change the directory before choosing Extract. detach_mime_maint gives get_review one
// lambda that draws a line and one that handles choices; the latter leads to enter_attach or
// enter_directory. Both edit copies and write them back only when enter_line succeeds, so the
// caller's attachments and directory change while the screen is still open, and leaving it without
// Extract does not undo that.
constexpr int window_rows = 16, directory_row = 3, directory_col = 13, directory_width = 60;

// On the list's current line.
static void enter_attach(WINDOW* window, found_attachment& attachment, const std::string& directory) {
    // The flags become "Y" or "N" texts because form fields edit strings. Escape in any field
    // drops all four copies.
    std::string extract = yes_or_no(attachment.extract), remove = yes_or_no(attachment.remove);
    std::string convert = yes_or_no(attachment.text_mode), name = attachment.file_name;
    // The argument is `name` itself, the text of the field, so it goes unused. A leading slash
    // doesn't leave the directory: with "/tmp", both "a.txt" and "/a.txt" are checked as
    // "/tmp/a.txt". detachfileval gets that joined copy, so whatever it cuts or clears leaves
    // `name` alone. Without "Y" for extraction no file will be made, and the name isn't checked.
    const auto nameval = [&](std::string&) -> field_verdict {
        std::ranges::replace(name, '\\', '/');
        std::string path = directory + (name.starts_with('/') ? "" : "/") + name;
        return extract == "Y" ? detachfileval(path) : field_verdict::accepted;
    };
    // The same shift as in show_attachment, so that the fields lie exactly over the drawn line.
    const int row = rev_row() - 1;
    form_field fields[] = {
        {row, 2, 1, &extract, yesnoval, "Include this file for extraction"},
        {row, 10, 1, &remove, yesnoval, "Include this attachment for deletion"},
        {row, 17, 1, &convert, yesnoval, "Convert carriage-returns to linefeeds for this attachment"},
        {row, 25, 48, &name, nameval, "Name of the file to create from the attachment"}};
    if (!enter_line(window, fields)) return;
    attachment.extract = extract == "Y";
    attachment.remove = remove == "Y";
    attachment.text_mode = convert == "Y";
    attachment.file_name = name;
}

static void enter_directory(WINDOW* window, std::string& directory) {
    // detachdirval may empty the text it refuses, which must not reach `directory`. The line is
    // redrawn in both cases, so an abandoned entry disappears from the screen.
    std::string edited = directory;
    form_field field[] = {{directory_row, directory_col, directory_width, &edited, detachdirval,
                           "Name of the directory to write the attachments"}};
    if (enter_line(window, field)) directory = edited;
    show_list_line(window, directory_row, directory_col, directory_width, directory);
}

static void show_attachment(WINDOW* window, int row, const found_attachment& attachment) {
    const auto flag = [](bool yes) { return yes ? 'Y' : 'N'; };
    // The format fixes the columns that enter_attach and the borders rely on: from 2, a width of 7
    // and a blank lead to 10, 6 and a blank to 17, 7 and a blank to 25. The name's 48 columns end
    // where these 71 do.
    show_list_line(window, row - 1, 2, 71,
                   text_format("%-7c %-6c %-7c %s", flag(attachment.extract), flag(attachment.remove),
                               flag(attachment.text_mode), attachment.file_name.c_str()),
                   {1, 10, 17, 25});
    // There is one description row for the whole list, so it shows the attachment drawn last.
    show_list_line(window, 12, 15, 58, attachment.description);
}

bool detach_mime_maint(std::vector<found_attachment>& attachments, std::string& directory) {
    // The values are positions in `menu`. steer_review takes next_screen + 1 as the way back, so
    // "Prev-scr" has to follow "Next-scr" directly.
    enum { extract, correct, change_directory, next_screen };
    const form_text texts[] = {
        {1, 1, title_look, "Extract Attachments"},
        {directory_row, 2, label_look, "Directory:"},
        {directory_row, directory_col, 0, std::string(text_in_columns(directory, directory_width))},
        {5, 2, label_look, "Extract Delete Convert File Name"},
        {12, 2, label_look, "Description:"}};
    menu_option menu[] = {{window_rows, 4, "Extract", "Extract the attachments to disk"},
                          {window_rows, 12, "Correct", "Correct the current values"},
                          {window_rows, 20, "Directory", "Change the directory to write to"},
                          {window_rows, 30, "Next-scr", "Next screen"},
                          {window_rows, 39, "Prev-scr", "Previous screen"}};
    const auto line = [&](int index, int row, WINDOW* window) {
        show_attachment(window, row, attachments[static_cast<std::size_t>(index)]);
    };
    const auto handler = [&](int choice) {
        choice = steer_review(choice, next_screen, correct);
        // current_line guards the subscript: with no current entry it shows a message and returns
        // -1, and nothing is edited.
        if (choice == correct && current_line("a record") >= 0)
            enter_attach(top_window(), attachments[static_cast<std::size_t>(rev_subscript())], directory);
        if (choice == change_directory) enter_directory(top_window(), directory);
        rev_refresh_line();
        return choice;
    };
    const review_layout layout = {7, 11, static_cast<int>(attachments.size())};
    return get_review({window_rows, 75}, texts, menu, layout, line, handler, true) == extract;
}
