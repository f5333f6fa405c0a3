// What the statements that draw have in common. Rows and columns "of the screen" count from 1, those "of the
// window" from 0.
#pragma once

#include <optional>

#include "display/client/client_styles.h"
#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"
#include "runtime/program/table_access.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/screen_state.h"
#include "runtime/screens/showing/show.h"

// While a data grid is exported its values go to the export, and nothing is drawn.
inline bool exporting() {
    return (scr->flags & frame_exporting) != 0;
}
void refresh_window();  // also sends what is waiting, while the user is at this screen

// --- places ---

// Says for a scope whether positions refer to the current review line.
class on_review_line {
  public:
    explicit on_review_line(bool on) { set(on); }
    ~on_review_line() { set(before); }
    on_review_line(const on_review_line&) = delete;
    on_review_line& operator=(const on_review_line&) = delete;

  private:
    void set(bool on) {
        frame.flags = on ? frame.flags | frame_review_line : frame.flags & ~frame_review_line;
    }
    scr_frame& frame = *scr;
    const bool before = (frame.flags & frame_review_line) != 0;
};

struct window_place {
    double row, column;
};
double screen_row(std::uint32_t operand);
double screen_column(std::uint32_t operand);
// Of a list's headings, for a row of its lines; none for others.
std::optional<double> heading_row(double screen_row);
window_place in_window(double screen_row, double screen_column);
bool fits_window(const di_window* window, window_place place);

struct window_area {
    double row, column, height, width;
};
window_area between_corners(window_place one, window_place other);  // both belong to it

// The field at a place that shows a value. One that is only shown may stand in an input field's stead.
di_field* data_field_at(window_place place, di_field_type type);

// --- titles ---

struct accept_desc;
struct display_item;
// As the field is shown: its title may have another text or place by now, or another field's may stand there.
void renew_title(const accept_desc& input);
void renew_title(const display_item& item, op_link link);

// --- looks ---

struct colours {
    std::uint16_t foreground = 0, background = 0;
};
std::uint16_t colour_operand(std::uint32_t operand);
colours first_colours(std::uint32_t field_flags);  // those of the review area for a field of its lines
void set_colours(di_field* field, colours wanted);
void set_field_flags(di_field* field, std::uint32_t which,
                     std::uint32_t wanted);  // only what changes is sent
// Whether the workstation client has the field, and must be told changes instead of being given it anew.
inline bool is_on_client(const di_field* field) {
    return field->client_id != 0;
}

std::uint32_t data_frame();
// The flags of a field at a row of the current screen.
std::uint32_t field_flags(int attributes, bool for_accept, double screen_row);
std::uint32_t number_alignment(column_type type);  // dates and times are centred, all others stand right
bool is_label(std::uint32_t flags, std::uint32_t alignment);  // a plain background text, so aligned

// --- data grids ---

inline bool in_grid(double screen_row) {
    return is_data_grid(scr->routine) && in_rev_area(screen_row);
}
di_field* find_grid_column(double column);
// In the current line. `field` is the field_rec whose filters may colour the cell, or 0.
void show_grid_cell(double column, std::string_view text, colours look = {}, op_link field = 0);

struct column_form {
    di_key key = 0;
    double column = 0;
    column_type type = column_type::alpha;
    std::uint32_t flags = 0;
    field_desc desc = 0;
    int width = 0;
    di_text help = {};
};
di_field* grid_column(di_text heading, const column_form& form);  // finds it or makes it

// --- what a customisation adds ---

enum added_part { added_review_marks = -2, added_blanks = -1, added_data = 0, added_prompts = 1 };
void show_added_fields(scr_cust* screen, added_part part);

// --- boxes and bitmaps ---

std::string bitmap_name(op_link chain);  // empty for one that a record may not give

struct box_form {
    std::string title = {};
    double top = 0, bottom = 0, left = 0, right = 0;  // of the screen; top 0: around the window
    int flags = 0;                                    // as box_rec's
    colours look = {};
    bool even_if_suppressed = false;
};
void do_draw_box(di_window* window, const box_form& box);
