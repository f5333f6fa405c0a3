// The screen "Include Attachments": the files that go with a message, and how they are encoded.
#include <fcntl.h>

#include <algorithm>

#include "lib/descriptor.h"
#include "lib/text.h"
#include "mail/desk/forms/attachment_forms.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/oldscreen/file_browser.h"

using namespace oldscreen;

constexpr int window_rows = 15, text_col = 2, text_width = 70, description_row = 11;
// The subscript must be in range, which `attach_mime_maint` sees to before the screen opens.
constexpr const char* encoding_names[] = {"M.I.M.E", "Unix-to-Unix", "None"};  // by `attach_encoding`

// The request is static, so what the browser leaves in it is there at the next call. A slash is
// added where the directory lacks one: `/tmp` and `a` give `/tmp/a`, `/` and `a` give `/a`.
static bool browse_for(std::string& path) {
    static const file_type types[] = {{"^[~.]?*", "All Files (*)"},
                                      {"^.?*", "Hidden Files (.*)"},
                                      {"#P*", "Spool Files (#P*)"},
                                      {"?*.enq", "Enquiry Files (*.enq)"},
                                      {"?*.spl", "4GL Program Files (*.spl)"},
                                      {"?*.op4", "Operations Files (*.op4)"},
                                      {"?*.hlp", "Help Files (*.hlp)"}};
    static browse_request last_visit = {.types = types};
    if (file_browser(last_visit) != 0) return false;
    path = last_visit.directory + (last_visit.directory.ends_with('/') ? "" : "/") + last_visit.file;
    return true;
}

// On the list's current line. False, with the file as it was, when the user cancelled.
static bool enter_s_attach(outgoing_file& file, bool is_new) {
    WINDOW* const window = top_window();
    outgoing_file edited = file;
    std::string chosen = file.path;  // on the list, where a colleague may have given a file its name
    // A typed `docs\a.txt` becomes `docs/a.txt`. The path as it came in, or as picked in the
    // browser, keeps its backslashes, which may belong to the name of an existing file.
    const auto pathval = [&](std::string& path) {
        if (path != chosen) std::ranges::replace(path, '\\', '/');
        return attachfileval(path);
    };
    // The pick becomes `chosen` before the field is validated, or `pathval` would turn its
    // backslashes too.
    const auto browse = [&] { return browse_for(edited.path) && (chosen = edited.path, true); };
    // `rev_row` counts from 1, a field's row from 0. With `is_new` the path is mandatory, so Enter
    // alone does not take over the path copied from the line before.
    form_field fields[] = {{rev_row() - 1, text_col, text_width, &edited.path, pathval,
                            "Name of the file to attach (F2 to browse the file system)", browse, is_new},
                           {description_row,
                            text_col,
                            text_width,
                            &edited.description,
                            {},
                            "A description of the file to attach"}};
    if (!enter_line(window, fields)) return false;
    // `O_PATH` needs no permission to read the file. The identity is taken after the editing, so
    // that it belongs to the path that was accepted.
    edited.chosen = file_identity(file_descriptor(edited.path, O_PATH).get());
    file = edited;
    return true;
}

// Each new line starts with the texts of the one before.
static void add_files(std::vector<outgoing_file>& files) {
    // The first new line starts empty, the later ones as copies. The loop ends when the user
    // cancels, which leaves an unfinished element to drop: from 2 files, with one accepted and the
    // next cancelled, the vector grows to 4 and ends with 3.
    for (files.emplace_back();; files.push_back(files.back())) {
        // The new element must be the list's current line first, as `enter_s_attach` places its
        // path field by `rev_row`.
        open_last_line(static_cast<int>(files.size()));
        if (!enter_s_attach(files.back(), true)) break;
    }
    files.pop_back();
    open_last_line(static_cast<int>(files.size()));
}

static void encoding_type_menu(int& encoding) {
    const form_text title[] = {{1, 2, title_look, "Encoding Type"}};
    menu_option options[] = {{4, 3, "M.I.M.E      ", "Use M.I.M.E encoding for the attachments"},
                             {5, 3, "Unix-to-Unix ", "Use Unix-To-Unix encoding for the attachments"},
                             {6, 3, "None         ", "Do not encode the attachments"}};
    // The options stand in the order of `encoding_names`, so the choice is the encoding itself; a
    // negative one leaves it as it was.
    const int choice = get_popup({7, 17, LINES - 11, COLS - 19}, title, options, {}, encoding);
    if (choice >= 0) encoding = choice;
}

static int serve_choice(int choice, std::vector<outgoing_file>& files, int& encoding) {
    // These follow the order of the menu in `attach_mime_maint`, and a change there needs one
    // here. `steer_review` deals with the two screen options and turns a click on a line into
    // `correct`.
    enum { add, correct, remove, next_screen, previous_screen, change_encoding };
    choice = steer_review(choice, next_screen, correct);
    if (choice == add) add_files(files);
    if (choice == correct && current_line("a record") >= 0)
        enter_s_attach(files[static_cast<std::size_t>(rev_subscript())], false);
    if (choice == remove && current_line("a record") >= 0) {
        files.erase(files.begin() + rev_subscript());
        rev_remove();
    }
    if (choice == change_encoding) {
        encoding_type_menu(encoding);
        // Padding to 12 lets a short name cover a long one: `None` with eight blanks overwrites
        // `Unix-to-Unix`.
        const form_text name[] = {{1, 61, 0, text_format("%-12s", encoding_names[encoding])}};
        print_screen_text(top_window(), name);
    }
    // Blanked first, so that no description stays behind when the last file has gone.
    show_list_line(top_window(), description_row, text_col, text_width + 1, "");
    rev_refresh_line();
    return choice;
}

void attach_mime_maint(std::vector<outgoing_file>& files, int& encoding) {
    if (encoding < attach_as_mime || encoding > attach_as_text) encoding = attach_as_text;
    const form_text texts[] = {{1, 1, title_look, "Include Attachments"},
                               {1, 51, label_look, "Encoding:"},
                               {1, 61, 0, encoding_names[encoding]},
                               {3, 2, label_look, "File Name"},
                               {10, 2, label_look, "Description"}};
    menu_option menu[] = {
        {window_rows, 4, "Add", "Add a file to the attachment list"},
        {window_rows, 8, "Correct", "Correct the current values"},
        {window_rows, 16, "Remove", "Remove a file from the attachment list"},
        {window_rows, 23, "Next-scr", "Next screen"},
        {window_rows, 32, "Prev-scr", "Previous screen"},
        {window_rows, 41, "Encoding", "Change the Encoding Type - M.I.M.E/Unix-to-Unix/None"}};
    const auto line = [&](int index, int row, WINDOW* window) {
        const outgoing_file& file = files[static_cast<std::size_t>(index)];
        show_list_line(window, row - 1, text_col, text_width + 1, file.path);
        show_list_line(window, description_row, text_col, text_width + 1, file.description);
    };
    get_review(
        {window_rows, 75}, texts, menu, {5, 9, static_cast<int>(files.size())}, line,
        [&](int choice) { return serve_choice(choice, files, encoding); }, false);
    std::erase_if(files, [](const outgoing_file& file) { return file.path.empty(); });
}
