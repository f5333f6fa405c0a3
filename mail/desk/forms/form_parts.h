// What the desk's forms and lists have in common. Places count from 0 inside the window.
#pragma once

#include <functional>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>

#include "display/widgets/field_verdict.h"
#include "mail/oldscreen/oldscreen.h"

inline constexpr cell title_look = A_UNDERLINE, label_look = A_DIM;
inline constexpr oldscreen::window_place full_screen = {0, 0, 0, 0};

// --- validators ---

bool is_blank(std::string_view text);
// Both give `field_verdict::refused`.
field_verdict refuse(const std::string& reason);  // on the message line
field_verdict refuse_in_box(const std::string& reason);
field_verdict yesnoval(std::string& text);    // leaves it in upper case
bool confirmed(const std::string& question);  // a box in which No is the default

inline std::string yes_or_no(bool yes) {
    return yes ? "Y" : "N";
}

// --- forms ---

struct form_field {
    int row = 0, col = 0, width = 0;
    std::string* text = nullptr;
    field_check validate = {};
    std::string help = {};
    std::function<bool()> pick = {};  // for F2 and the mouse; true has the field validated
    bool mandatory = false;           // `enter_line`: Enter alone won't do until something has been given
};

// A centred form with the menu Accept and Correct; true when it was accepted, and then every field is valid.
bool run_form(int rows, int cols, oldscreen::text_table texts, std::span<const form_field> fields,
              oldscreen::form_mode mode);

// Edits the fields in turn, without a menu; Up and Left go back one. False when the user cancelled.
bool enter_line(WINDOW* window, std::span<form_field> fields);

// --- lists ---

// Cut or padded to the width; control characters show as blanks. `borders`: where columns begin, for
// terminals that draw data borders.
void show_list_line(WINDOW* window, int row, int col, int width, std::string_view text,
                    std::initializer_list<int> borders = {});

// The columns Date, Time, From and Subject for a message's "From " and "Subject:" lines.
std::string subject_columns(std::string_view from_line, std::string_view subject_line);

// Moves the single-column list for a key, or for the options `next_screen` and the one after it. Gives the
// choice, and `on_click` for a click on a line.
int steer_review(int choice, int next_screen, int on_click);
// The subscript of its current line; -1 after saying in a box that there is no such thing.
int current_line(const char* thing);
// Starts it anew in the same rows, after its array has changed.
void reload_review(int elements, int current, int placement);
// The same for an array that has just got a new last element, which becomes the current one.
void open_last_line(int elements);

// Keeps the single-column list that lies beneath for the length of a scope.
class outer_review {
  public:
    outer_review() : saved(rev_save()) {}
    ~outer_review() { rev_restore(std::move(saved)); }
    outer_review(const outer_review&) = delete;
    outer_review& operator=(const outer_review&) = delete;

  private:
    std::unique_ptr<rev_array_ctl> saved;
};
