// Choosing a directory: from the list of those in the present one, or by typing its path.
#include <unistd.h>

#include <filesystem>

#include "display/widgets/dialogs.h"
#include "enquiry/builder/files/files.h"
#include "enquiry/builder/files/name_list.h"
#include "enquiry/builder/program/program.h"
#include "lib/rightful_names.h"
#include "lib/site/paths.h"
#include "lib/text.h"

namespace zorenq {

using enum builder_text;

// Lets the user walk through directories in a list and settle on one. `do_chdir` shows a directory
// through `load_dir` and turns each command into a path, from the current entry or from what was
// typed in `jump_dir`, which `plain_path` then tidies. Going to a directory just lists it;
// selecting or jumping ends the dialog with the result in `directory`.
constexpr list_command commands[] = {
    {select_label, select_directory_help},         {goto_directory, goto_directory_help},
    {jump_directory, jump_directory_help},         {next_screen_label, next_screen_hint},
    {previous_screen_label, previous_screen_hint},
};
constexpr int window_columns = 50, window_column = 15, name_width = 45;

static bool is_directory(const std::string& path) {
    // With the error argument a path that can't be examined gives false instead of an exception.
    std::error_code error;
    return std::filesystem::is_directory(path, error);
}

static bool may_enter(const std::string& path) {
    // Reading is needed to list the directory, and the execute right to enter it.
    return ::access(path.c_str(), R_OK | X_OK) == 0;
}

// From the root, without "." and ".." and without a separator at its end.
static std::string plain_path(const std::string& path) {
    const bool is_absolute = path.starts_with('/');
    const std::filesystem::path whole = is_absolute ? path : make_absolute_file(current_directory(), path);
    // This works on the text alone: "/data/q/.." becomes "/data/" without a look at the disk, so a
    // symbolic link before ".." is not followed.
    std::string plain = whole.lexically_normal();
    // The root keeps its separator, which is its whole name.
    if (plain.size() > 1 && plain.ends_with('/')) plain.pop_back();
    return plain;
}

static std::vector<file_entry> load_dir(const std::string& directory) {
    // The parent entry also keeps the list from being empty, and `do_chdir` relies on that when it
    // uses the current entry untested.
    std::vector<file_entry> entries{{".."}};
    for (const std::string& name : directory_names(directory))
        if (name != "." && name != ".." && is_directory(make_absolute_file(directory, name)))
            entries.push_back({name});
    return entries;
}

static field_verdict jump_dir_field(const std::string& path) {
    if (is_directory(path) && may_enter(path)) return field_verdict::accepted;
    message_str(text_of(is_directory(path) ? invalid_path : not_a_directory));
    return field_verdict::refused;
}

static std::optional<std::string> jump_dir() {
    std::string path;
    screen_text prompt[] = {{.row = 1, .col = 1, .text_number = static_cast<int>(new_path_prompt)}};
    screen_field field[] = {{.row = 3, .col = 1, .value = &path, .width = 78, .validate = jump_dir_field}};
    const window_owner window = open_wide_window(7, 16);
    if (!window) return std::nullopt;
    print_screen_text(window.get(), prompt);
    auto buttons = accept_menu(window.get(), 5);
    for (;;) {
        const int result = di_get_form(window.get(), field, buttons, 0, default_form_proc, 1);
        // Any other way out of the form counts as giving up.
        if (result != accept_button && result != di_key_finish) return std::nullopt;
        if (jump_dir_field(path) == field_verdict::accepted)
            return path;  // the form can be finished before the field is checked
    }
}

bool do_chdir(std::string& directory, bool change) {
    const window_owner window =
        open_builder_window(name_list::rows, window_columns, name_list::screen_row, window_column);
    if (!window) return false;
    name_list list(window.get(), name_width, name_width, commands);
    std::string shown;
    const auto show = [&](const std::string& path) {
        list.show_directory(directory_caption, shown = path);
        list.entries = load_dir(path);
        // The old position may lie beyond the end of the new list.
        list.go_to(0);
    };
    show(plain_path(directory));
    while (const auto command = list.next_command()) {
        const auto named =
            *command == jump_directory ? jump_dir() : make_absolute_file(shown, list.current()->name);
        // A jump that was given up returns to the list.
        if (!named) continue;
        const std::string path = plain_path(*named);
        // The process changes its directory just for a final choice with `change` set, and before
        // `directory` is assigned. A failure therefore leaves the caller's value alone and the
        // list open.
        if (!may_enter(path) || (change && *command != goto_directory && chdir_rightly_named(path) != 0)) {
            message_str(text_of(access_denied));
        } else if (*command == goto_directory) {
            show(path);
        } else {
            directory = change ? current_directory() : path;
            return true;
        }
    }
    return false;
}

}  // namespace zorenq
