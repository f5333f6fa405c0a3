// The list of the enquiries in the query directory, with the commands that open, make, remove, edit and run
// them.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <utility>

#include "enquiry/builder/files/files.h"
#include "enquiry/builder/files/name_list.h"
#include "enquiry/builder/program/program.h"
#include "lib/descriptor.h"
#include "lib/letter_case.h"
#include "lib/rightful_names.h"

namespace zorenq {

using enum builder_text;

// Lists the enquiry files of `builder.query_directory`, each with the comment it begins with, and
// carries out commands on them. `file_manager` loads the list and passes each command to `serve`;
// the loop ends when that gives a path, from a selected entry or a newly named file, or when the
// list is left. `load` reads the directory afresh, so it follows the commands that remove a file
// or may change the directory. Entries hold bare names, which `path_of` completes at the moment of
// use.
constexpr list_command commands[] = {
    {select_label, select_file_help},
    {execute_file, execute_file_help},
    {add_file, add_file_help},
    {remove_label, remove_file_help},
    {edit_command, edit_file_help},
    {directory_label, directory_help},
    {batch_file, batch_file_help},
    {next_screen_label, next_screen_help},
    {previous_screen_label, previous_screen_help},
    {find_label, find_file_help},
    {others_command, others_help},
};
constexpr int name_width = 35, line_width = 72;

static std::string just_created;  // the list opens on it next time

static std::string path_of(std::string_view name) {
    return make_absolute_file(builder.query_directory, name);
}

// The comment that a file begins with. None, with `errno`, when it can't be opened.
static std::optional<std::string> description_of(const std::string& path) {
    const file_descriptor file(open_rightly_named(path, O_RDONLY));  // waits at no colleague's pipe
    if (!file) return std::nullopt;
    // A first line longer than this is cut off, as nothing more is read.
    std::array<char, 99> start;
    // A failed read returns -1, which becomes a length of 0, so the file gets an empty description
    // and is still listed.
    const std::string_view bytes(start.data(),
                                 std::max<ssize_t>(read(file.get(), start.data(), start.size()), 0));
    const std::string_view line = strip_trail(bytes.substr(0, bytes.find('\n')));
    // "// Open orders" gives " Open orders", with the blank kept. A first line that is no comment
    // gives an empty text, which differs from the missing value of a file that can't be opened.
    return std::string(line.starts_with("//") ? line.substr(2) : "");
}

static std::vector<file_entry> get_enqfile() {
    std::vector<file_entry> files;
    bool has_told = false;  // a box for each would keep the user from his list
    for (const std::string& name : directory_names(builder.query_directory)) {
        // The extension may stand anywhere in the name, not just at its end.
        if (name.find(enquiry_extension) == std::string::npos) continue;
        const std::string path = path_of(name);
        std::error_code error;
        // Directories, pipes and the like are passed over. A file whose status can't be had goes
        // on, and the attempt to open it decides.
        if (const auto kind = std::filesystem::status(path, error); exists(kind) && !is_regular_file(kind))
            continue;
        // `errno` is tested straight after the call, before anything else can change it. A file
        // refused with EACCES is left out silently and does not use up the one message.
        if (const auto description = description_of(path))
            files.push_back({name, *description});
        else if (errno != EACCES && !std::exchange(has_told, true))  // not of a colleague's private one
            message("%s %s", text_of(error_opening_file), path.c_str());
    }
    return files;
}

static void load(name_list& list) {
    list.show_directory(queries_in, builder.query_directory);
    // The old entries are replaced, so a pointer or reference to one of them is no longer valid
    // after this call.
    list.entries = get_enqfile();
}

template <class Test>
static void go_to_first(name_list& list, Test test) {
    const auto found = std::ranges::find_if(list.entries, test, &file_entry::name);
    // Without a match the cursor stays where it is.
    if (found != list.entries.end()) list.go_to(static_cast<int>(found - list.entries.begin()));
}

static void find(name_list& list) {
    const auto typed = ask_name_to_find(text_of(find_name_prompt));
    if (!typed) return;
    // Finds the first name that is not below the typed one, whatever the case: "m" goes to
    // "orders" when "items" stands before it.
    go_to_first(list, [&](const std::string& name) { return lower_case(name) >= lower_case(*typed); });
}

static void do_remove(name_list& list, const std::string& name) {
    if (confirm(text_format("%s %s ?", text_of(remove_file), name.c_str()), false) != confirm_yes) return;
    if (unlink_rightly_named(path_of(name)) != 0)
        message("%s '%s': %s", text_of(cant_remove_file), name.c_str(), std::strerror(errno));
    // Loaded again even when the removal failed, so the list agrees with the directory.
    load(list);
}

static void edit(file_entry& entry) {
    const std::string path = path_of(entry.name);
    run_editor(path);
    // Just this entry is refreshed, so the list and the cursor stay. If the file can't be opened
    // any more, the old description remains.
    if (const auto description = description_of(path))
        entry.description = *description;
    else
        message("%s %s", text_of(cant_reload), path.c_str());
}

// Gives the enquiry that is to be opened, if any.
static std::optional<std::string> serve(name_list& list, builder_text command) {
    file_entry* const entry = list.current();
    // These three commands need no entry. For the others this test is what makes the uses of
    // `entry` below valid.
    if (!entry && command != add_file && command != directory_label && command != others_command) {
        message_str(text_of(no_enquiry_files));
        return std::nullopt;
    }
    switch (command) {
        case select_label: return path_of(entry->name);
        case add_file: return askfile("");
        case execute_file: enq_do_child({builder.runner, "-dn", path_of(entry->name)}); break;
        case batch_file: enq_do_child({builder.runner, path_of(entry->name)}); break;
        // The name is copied because `do_remove` loads the list again, and the entry it came from
        // goes with the old list.
        case remove_label: do_remove(list, std::string(entry->name)); break;
        case edit_command: edit(*entry); break;
        case find_label: find(list); break;
        case directory_label:
            // With false the process stays in its working directory and just the query directory
            // changes.
            if (!do_chdir(builder.query_directory, false)) break;
            load(list);
            list.go_to(0);
            break;
        default: do_others(); load(list);  // a relative query directory goes with the data directory
    }
    return std::nullopt;
}

std::optional<std::string> file_manager() {
    const window_owner window = open_builder_window(name_list::rows, DISP_COLS, name_list::screen_row, 0,
                                                    text_of(file_manager_title));
    if (!window) return std::nullopt;
    name_list list(window.get(), line_width, name_width, commands);
    load(list);
    go_to_first(list, [](const std::string& name) { return name == just_created; });
    while (const auto command = list.next_command()) {
        const auto path = serve(list, *command);
        // No path means that the command is finished, or was given up, and the list stays open.
        if (!path) continue;
        // An opened file clears the name, so the next list does not go to an earlier new one.
        just_created = *command == add_file ? base_name(*path) : "";
        return path;
    }
    return std::nullopt;
}

}  // namespace zorenq
