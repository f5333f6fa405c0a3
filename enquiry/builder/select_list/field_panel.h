// The boxes of the main screen: for each object its selected fields, with a cursor on one of them.
#pragma once

#include <vector>

#include "enquiry/builder/select_list/object_views.h"
#include "enquiry/common/picking/list_window.h"

namespace zorenq {

class field_panel {
  public:
    explicit field_panel(di_window* main) : window(main) {}

    void load();  // from the model; the cursor goes to the first box
    void draw();
    // Serves the arrows, the page keys and a click on a page marker. False for every other key.
    bool steer(int key);

    bool click_on_field();                         // which becomes current
    const obj_fld_entry* clicked_heading() const;  // null when the mouse is on none
    enq_field* current_field() const;              // null when there is none

  private:
    struct field_box {
        obj_fld_entry entry;
        int width = 0;
        list_window list{};
        int count() const { return static_cast<int>(entry.fields.size()); }
    };

    int box_count() const { return static_cast<int>(boxes.size()); }
    int first_that_fits_with(int last) const;
    void draw_frame(const field_box& box) const;
    void draw_list(int index);
    void move_sideways(int step);
    bool turn_page();

    di_window* window;
    std::vector<field_box> boxes;
    int first = 0, shown = 0, current = 0;
};

}  // namespace zorenq
