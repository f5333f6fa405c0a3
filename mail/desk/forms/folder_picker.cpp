// The window in which a folder is picked, and the dialogues that make a new one.
#include <algorithm>
#include <utility>

#include "lib/character_columns.h"
#include "lib/scoped_value.h"
#include "mail/desk/forms/folder_forms.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/desk/panes/desk_screen.h"
#include "mail/desk/picking/type_ahead.h"
#include "mail/store/boxes/folders.h"
#include "mail/store/message/mail_text.h"

using namespace oldscreen;

// Shows the folders in a pop-up list, where typing a name moves to it, and returns the name
// picked. show_all_folders prepares window and list, and run_picker handles keys until an entry is
// chosen or Escape is pressed. The mc_rev_ functions work on one current list, so a surrounding
// one is saved first and restored afterwards. The entry for a new folder is only a marker:
// pick_destination recognises it, asks for a name and creates the folder.
constexpr char new_entry[] = "<new folder>";
constexpr int picker_rows = 16, picker_cols = 35;

// The result is a filtered copy, so positions in the picker are not positions in folder_list.
static std::vector<folder_entry> offered_folders(bool with_inbox, std::string_view leave_out,
                                                 bool with_new_entry) {
    std::vector<folder_entry> folders = folder_list;
    std::erase_if(folders, [&](const folder_entry& folder) {
        // The test is for a prefix, so "Inbox-old" is left out together with "Inbox".
        return folder.name == leave_out || (!with_inbox && folder.name.starts_with("Inbox"));
    });
    std::ranges::sort(folders, [](const auto& a, const auto& b) { return strcmp_cis(a.name, b.name) < 0; });
    // Inserted after sorting, so that it stays on top whatever the folders are called.
    if (with_new_entry) folders.insert(folders.begin(), {new_entry});
    return folders;
}

static void show_page_marker(WINDOW* window) {
    constexpr int width = 10;
    // Pages count from 0. With 25 folders and 20 to a page, page 0 gives 20 < 25 and shows "more
    // ->"; page 1 gives 40 < 25, which is false, and shows "<- more".
    const bool precedes = mc_rev_page() > 0;
    const bool follows = (mc_rev_page() + 1) * mc_rev_page_elements() < mc_rev_elements();
    const char* marker = follows ? (precedes ? "<- more ->" : "   more ->") : (precedes ? "<- more" : "");
    wsdisplay(window, label_look, window->beg_row + 2, window->beg_col + picker_cols - 1 - width, marker,
              width);
}

static void move_picker(int key) {
    switch (key) {
        case key_up: mc_rev_prev_line(); break;
        case key_down: mc_rev_next_line(); break;
        case key_left: mc_rev_left_line(); break;
        case key_right: mc_rev_right_line(); break;
        case key_finish: mc_rev_next_scr(false); break;
        case key_back: mc_rev_prev_scr(false); break;
        case key_mouse_pressed:
        // Pressing and releasing only pass the mouse on to the list; run_picker takes a click as
        // the choice.
        case key_mouse_released: mc_rev_mouse(); break;
        default: break;
    }
}

static std::optional<std::string> run_picker(WINDOW* window, const std::vector<folder_entry>& folders) {
    const auto name_of = [&](int index) { return folders[static_cast<std::size_t>(index)].name; };
    type_ahead typed;
    for (;;) {
        // Any key may have turned the page, so the marker is drawn afresh on each round.
        show_page_marker(window);
        wmove(window, mc_rev_row() - 1, mc_rev_col() - 1);
        wrefresh(window);
        helpline = "Type in name to position on entry";
        const scoped_value mouse(x_mouse_allowed, 1);
        const int key = get_char(window);
        // Escape is tested before the empty list, which otherwise could never be left. The test
        // after it keeps the rest from using a subscript into nothing.
        if (key == key_escape) return std::nullopt;
        if (folders.empty()) continue;
        // A click chooses only when mc_rev_mouse finds an entry under it; elsewhere it goes on
        // like any other key.
        if (key == key_enter || (key == key_mouse_click && mc_rev_mouse() >= 0))
            return name_of(mc_rev_subscript());
        // Moving by key ends the name typed so far, and so does a name longer than a folder's can
        // be. The next character then begins a new one.
        if (key < ' ' || typed.size() > longest_folder_name) typed.clear();
        if (key < ' ') {
            move_picker(key);
        } else {
            typed.add(key);
            mc_rev_show_subscript(typed.find(static_cast<int>(folders.size()), name_of));
        }
    }
}

std::optional<std::string> show_all_folders(bool with_inbox, std::string_view leave_out,
                                            bool with_new_entry) {
    const popup_window popup(single_border, {picker_rows, picker_cols, centred, COLS - picker_cols});
    WINDOW* const window = popup.get();
    // Without a window the caller sees the same result as after a cancel.
    if (!window) return std::nullopt;
    const form_text texts[] = {{1, 2, title_look, "Folders"},
                               {14, 2, label_look, with_inbox ? "" : "<RETURN> to select folder"}};
    print_screen_text(window, texts);

    const std::vector<folder_entry> folders = offered_folders(with_inbox, leave_out, with_new_entry);
    const auto line = [&](bool current, int index, int row, int col, di_window*) {
        // A negative index stands for a place without a folder and is drawn with an empty name.
        const folder_entry folder = index < 0 ? folder_entry{} : folders[static_cast<std::size_t>(index)];
        show_folder_name(window, row, col, current, folder.name, folder.kind != kind_other);
    };
    // The outer list must be put away before the new one starts. `line` refers to `folders`, which
    // therefore has to live until the outer list is back.
    std::unique_ptr<mc_rev_array_ctl> outer = mc_rev_save();
    start_mc_rev_array(window_list_host(window), {4, 2, 15, 10, 2, static_cast<int>(folders.size())}, line);
    mc_rev_disp_scr(0, false);
    const std::optional<std::string> chosen = run_picker(window, folders);
    mc_rev_restore(std::move(outer));
    return chosen;
}

static std::optional<std::string> pick_destination(std::string_view leave_out) {
    std::optional<std::string> name = show_all_folders(false, leave_out, true);
    // A cancelled pick holds no value, so it differs from the marker too and is returned
    // unchanged.
    if (name != new_entry) return name;
    name = new_folder_subject_maint();
    // A creation that fails looks like a cancel to the caller, and folder_added is told only of a
    // folder that was really made.
    if (!name || !create_new_folder(*name, true)) return std::nullopt;
    folder_added(*name);
    return name;
}

std::optional<std::string> show_copy_folders() {
    return pick_destination("");
}

std::optional<std::string> show_current_folders() {
    return pick_destination(current_folder_name());
}

new_thing new_folder_or_subject() {
    enum { folder, subject };
    constexpr int rows = 6;
    const form_text texts[] = {{1, 2, label_look, "Create a new folder or subject"},
                               {2, 2, label_look, "within the " + current_folder_name() + " folder ?"}};
    menu_option buttons[] = {{rows, 3, "Folder", "Create a new folder"},
                             {rows, 10, "Subject", "Create a new subject within the current folder"}};
    // Four columns more than the longer text, but no more than the screen has: for "Sent" the
    // lines take 30 and 24 columns, so the box is 34 wide.
    const int cols = std::min(std::max(text_columns(texts[0].text), text_columns(texts[1].text)) + 4, COLS);
    const int choice = get_messagebox({rows, cols}, texts, buttons, {}, subject);
    // Leaving the box without pressing a button gives `none`.
    return choice == folder ? new_thing::folder : choice == subject ? new_thing::subject : new_thing::none;
}

static field_verdict newfolderval(std::string& text) {
    // The field is emptied first, so each refusal below leaves it blank; only an accepted name is
    // put back.
    const std::string name = std::exchange(text, "");
    if (is_blank(name)) return refuse_in_box("A folder name is mandatory");
    const auto known = std::ranges::find(folder_list, name, &folder_entry::name);
    // This comes before the general test because an inbox is in folder_list as well and deserves
    // the more exact message.
    if (known != folder_list.end() && known->kind == kind_inbox)
        return refuse_in_box("'" + name + "' is defined as your in-mail folder");
    // access_folder is asked only about names that folder_list lacks.
    if (known != folder_list.end() || access_folder(name, false))
        return refuse_in_box("Folder '" + name + "' already exists");
    text = name;
    return field_verdict::accepted;
}

bool pick_folder_into(std::string& text, bool with_inbox) {
    // After a cancel the field keeps its text.
    if (const std::optional<std::string> name = show_all_folders(with_inbox, "", false)) text = *name;
    return true;
}

// Yields a checked name only; creating the folder is left to the caller, as in pick_destination.
std::optional<std::string> new_folder_subject_maint() {
    std::string name;
    const form_text texts[] = {{1, 1, title_look, "Create a new folder"},
                               {3, 1, label_look, "Folder Name :"}};
    const form_field fields[] = {{3, 15, longest_folder_name, &name, newfolderval, "New folder name",
                                  [&] { return pick_folder_into(name, true); }}};
    if (!run_form(7, 35, texts, fields, form_input_first)) return std::nullopt;
    return name;
}
