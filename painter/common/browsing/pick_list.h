// The two-column lists of both painters: units, objects of a dictionary, and fields. The help key shows what
// the dictionary says about the entry under the cursor.
//
//     pick_list list(window, style, dictionary, field_entries(...));
//     for (;;) switch (list.next_command()) { case select_command: ... list.current() ... }
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "enquiry/common/picking/dictionary_lists.h"
#include "enquiry/common/picking/pick_screen.h"

namespace painter {

constexpr int no_occurrence = -1;

struct browse_entry {
    std::string name;
    int occurrence = no_occurrence;  // from 1, of a field that has several
    std::string unit{};              // of a local field
    char mark = ' ';                 // stands before it
    bool is_key = false;

    std::string subscripted() const;  // name[occurrence]
};
using browse_entries = std::vector<browse_entry>;

// One entry for each occurrence.
void add_field_entries(browse_entries& entries, std::string_view name, int occurrences,
                       std::string_view unit = {});
// The objects that the user's security level lets him see. None, after the message that says so.
browse_entries object_entries(const browsed_dictionary& dictionary);
bool may_see_object(int dictionary, std::string_view name);
void tell_no_objects();
// In record order, key fields marked. The dictionary is a number, or -1 for any. None without such an object.
std::optional<browse_entries> field_entries(int dictionary, std::string_view object);

enum class listed { units, objects, fields };

// A button. Commands are the caller's numbers from `select_command` on.
struct list_command {
    int command;
    std::string label, help{};
};

struct list_style {
    listed kind;
    std::string title;
    std::string subject{};  // behind a dash; without one there is no dash
    int dash_column = 0, subject_column = 0;
    std::vector<list_command> commands;
    std::string keys_line;  // row 20 of the command panel
    // The screen painter's pages hold 24 entries and are announced by "more"; the report painter's move on by
    // one column, are announced by arrows, and show one line of documentation more.
    bool for_reports = false;
};

class pick_list : public pick_screen {
  public:
    // The window has at least 23 rows and 80 columns.
    pick_list(di_window* in, list_style look, const browsed_dictionary& source, browse_entries all);

    browse_entries entries;

    const browse_entry* current() const;  // null when there are none
    // Moves to the first name that is not below the text, or else to the last. True when it is that name.
    bool go_near(std::string_view text);

  private:
    int count() const override { return static_cast<int>(entries.size()); }
    void show_title() override;
    void show_markers() override;
    void show_cell(int item, bool is_current) override;
    void show_panel(bool informing) override;
    void show_information(int item) override;
    int command_of(int key) const override { return style.commands[key].command; }
    bool steer(int key) override;

    list_style style;
    const browsed_dictionary& dictionary;
};

}  // namespace painter
