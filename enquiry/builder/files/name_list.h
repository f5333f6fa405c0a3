// The screen that the file manager and the directory chooser share: a directory in a box, a list of names in
// it, and a row of commands in another box.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/program/windows.h"
#include "enquiry/common/picking/list_window.h"

namespace zorenq {

struct file_entry {
    std::string name;
    std::string description{};
};

// The names in a directory, sorted without regard to case. None, after a message, when it can't be read.
std::vector<std::string> directory_names(const std::string& directory);

struct list_command {
    builder_text label, help;
};

class name_list {
  public:
    static constexpr int rows = 21, screen_row = 2;

    // A name takes `name_width` columns of a line's `width`, its description the rest.
    name_list(di_window* in, int width, int name_width, std::span<const list_command> table);

    std::vector<file_entry> entries;

    void show_directory(builder_text caption, std::string_view directory);
    // Shows the list and serves every move in it. Gives the label of the command that is chosen, which is
    // Select for a double click, or none when the user leaves.
    std::optional<builder_text> next_command();

    file_entry* current();  // null when there is none
    void go_to(int index);  // which becomes the first line

  private:
    void show_line(int row, int item);

    di_window* window;
    int name_columns;
    std::span<const list_command> commands;
    std::vector<menu_button> menu;
    list_review list;
};

}  // namespace zorenq
