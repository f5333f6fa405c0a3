// What the object browser and the field browser share: one window with a grid above a panel.
#pragma once

#include <functional>
#include <set>
#include <span>
#include <string>

#include "enquiry/builder/browsers/browsers.h"
#include "enquiry/builder/model/model.h"
#include "enquiry/builder/program/windows.h"
#include "enquiry/common/picking/dictionary_lists.h"
#include "enquiry/common/picking/pick_screen.h"

namespace zorenq {

enum class browsed { objects, fields };

enum browser_command {
    find_command = select_command + 1,
    calculation_command,
    next_dictionary_command,
    keys_command,
    doc_command,
    validations_command,
};
constexpr int skip_field_key = ' ';

struct browser_item {
    std::string name;  // in the dictionary
    std::string text;  // of its cell
    bool is_key = false;
};

class browser_screen : public pick_screen {
  public:
    browser_screen(di_window* in, browsed what, const browsed_dictionary& source);

    const browsed_dictionary& dictionary;
    std::string subject;  // follows the title
    std::vector<browser_item> items;
    std::function<bool(int item)> is_marked;

    const browser_item* current() const;  // null when there are none

  private:
    int count() const override { return static_cast<int>(items.size()); }
    void show_title() override;
    void show_cell(int item, bool is_current) override;
    void show_panel(bool informing) override;
    void show_information(int item) override;
    int command_of(int key) const override;

    browsed kind;
};

// The field of an insert's target that gets its value next. The walk is over when it has passed the last.
struct insert_walk {
    field_list::iterator next = enq.fields.end();
    std::set<const enq_field*> read_from_target{};  // whose values need the target in the from list

    void start();
    void go_to(const enq_field& field);
    void skip();
    bool is_over() const;
};

// Runs the field browser in the object browser's window. True when a field of the object is selected
// afterwards.
bool show_object(di_window* window, const browsed_dictionary& dictionary, const std::string& object,
                 insert_walk& walk);

// The panels of the rows below the grid, and the keys in a window over them.
void clear_panel(di_window* window);
void s_comm(di_window* window, browsed kind, const browsed_dictionary& dictionary);
void s_help(di_window* window, browsed kind);
void help_o(di_window* window, browsed kind, int dictionary, std::string_view name);
void show_keys(int dictionary, std::string_view object);

std::string cant_access(browsed kind, std::string_view name);

}  // namespace zorenq
