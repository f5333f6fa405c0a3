// The where editor: the list of fields above, the nine lines of the condition below. The arrows and page
// keys move in whichever of the two has the focus.
#include "enquiry/builder/where/where_editor.h"

#include <algorithm>
#include <utility>

#include "curses/curses.h"
#include "enquiry/builder/files/files.h"
#include "enquiry/builder/forms/line_editor.h"
#include "enquiry/builder/model/reader.h"
#include "enquiry/builder/program/program.h"
#include "enquiry/builder/where/condition_grid.h"
#include "enquiry/builder/where/grid_screen.h"
#include "enquiry/builder/where/typed_words.h"
#include "enquiry/builder/wizards/screen_parts.h"
#include "lib/character_columns.h"
#include "lib/text.h"

namespace zorenq {

namespace {

// Edits a working copy of the enquiry's condition in a full window, and writes it back when the
// user saves. auto_help() folds the condition into nine lines and starts run(), which draws the
// focus, waits for a key and passes it to obey() until that returns true. The list and the lines
// share one focus flag, in_list, and the current line is where a chosen field name goes. Both
// accepting and the grid end through save(), which refuses a condition that check() finds faulty.
constexpr int heading_row = 12, first_line_row = 13, marker_column = 1, line_column = 2;
constexpr int line_count = most_where_lines, last_line = line_count - 1;

// These values are the positions of the buttons in run(), which obey() receives as keys. A command
// added or moved here needs the same change in that array.
enum command {
    accept,
    correct,
    select_field,
    previous_screen,
    next_screen,
    delete_line,
    other_focus,
    wizard
};

struct where_editor {
    di_window* window;
    text_lines lines;  // always nine
    field_table fields;
    // The nine visible fields take rows 2 to 10 and the title goes on row 1, which leaves row 12
    // for the heading of the condition.
    list_review list{.view = {.row = 2, .column = 10, .lines = 9}, .width = 55, .title_column = 35};
    int line = 0;
    bool in_list = false, changed = false;

    void show_lines() const;
    void show_focus() const;
    bool check();
    bool save();
    void correct_lines();
    void append_field();
    bool run_grid();
    void follow_mouse(bool double_click);
    void move(int key);
    bool leave();
    bool obey(int key);
    void run();
};

}  // namespace

void where_editor::show_lines() const {
    for (int at = 0; at < line_count; at++)
        show_input_line(window, first_line_row + at, line_column, line_width, lines[at]);
}

void where_editor::show_focus() const {
    disp_text(window, in_list ? title_look : 0, list.view.row - 1, list.title_column,
              text_of(builder_text::field_list_title));
    disp_text(window, in_list ? 0 : title_look, heading_row, 31, "WHERE CONDITION");
    disp_clear_area(window, first_line_row, marker_column, line_count, 1, di_clear_all);
    disp_text(window, 0, first_line_row + line, marker_column, "*");
}

// Drops blank lines and trailing blanks, but keeps the blanks at the start of a line. The padding
// that makes up the nine lines thus doesn't get into the enquiry.
static text_lines filled(const text_lines& lines) {
    text_lines kept;
    for (const std::string& line : lines)
        if (!trimmed(line).empty()) kept.emplace_back(strip_trail(std::string_view(line)));
    return kept;
}

// Closes the gaps between the lines of a good condition.
bool where_editor::check() {
    text_lines condition = filled(lines);
    // An empty condition is accepted without a check, since an enquiry may do without one. After
    // an error the lines stay as typed, gaps included.
    if (!condition.empty() && !is_condition(condition, error_reports::boxes)) {
        tell_user(builder_text::errors_in_expression);
        return false;
    }
    lines = std::move(condition);
    lines.resize(line_count);
    return true;
}

bool where_editor::save() {
    viewchange = true;
    if (!check()) return false;
    enq.where = filled(lines);
    return true;
}

void where_editor::correct_lines() {
    edit_lines(window, first_line_row, line_column, line_width, lines);
    changed = true;
    show_lines();
}

void where_editor::append_field() {
    std::string text = lines[line];
    // Keeps the name apart from what is typed before it. The blank added after the name below does
    // the same for whatever comes next.
    if (!text.empty() && text.back() != ' ') text += ' ';
    text += fields[list.view.current].name;
    changed = true;
    if (text_columns(text) <= line_width) {
        lines[line] = text + ' ';
        show_lines();
    } else if (line < last_line) {
        // The name isn't added here. The marker moves down instead, so that choosing the field
        // again puts it on the next line.
        tell_user(builder_text::line_is_full);
        line++;
    } else {
        tell_user(builder_text::last_line_reached);
    }
}

// True when the grid's condition is saved.
bool where_editor::run_grid() {
    // The grid starts from the lines as they stand, so they must form a good condition first.
    if (!check()) return false;
    if (wiz_where(lines, fields)) {
        // The grid may hand back fewer lines, while the drawing and editing methods index nine of
        // them.
        lines.resize(line_count);
        if (save()) return true;
    }
    changed = true;
    show_lines();
    rev_listw(window, list, true);
    return false;
}

void where_editor::follow_mouse(bool double_click) {
    // The mouse row counts from the top of the screen. In a window at row 0, a click on row 15
    // gives 15 - 0 - 13 = 2, the third line.
    const int clicked = x_mouse_row - window->row - first_line_row;
    if (clicked >= 0 && clicked < line_count) {
        in_list = false;
        if (double_click)
            correct_lines();
        else
            line = clicked;
    } else if (mouse_select(window, list.view, list.count, list.width)) {
        in_list = true;
        if (double_click) append_field();
    }
}

void where_editor::move(int key) {
    // The scroll bar belongs to the list, so it works there even while the lines have the focus.
    if (in_list || key == di_key_scroll_bar) {
        scroll_list(list.view, list.count, key);
        return;
    }
    switch (key) {
        case di_key_up: line = (line + last_line) % line_count; break;
        case di_key_down: line = (line + 1) % line_count; break;
        case di_key_previous: line = 0; break;
        case di_key_finish: line = last_line; break;
        default: break;
    }
}

bool where_editor::leave() {
    // Without changes there is no question and the editor ends. A yes ends it only if the
    // condition can be saved. Any answer other than yes or no keeps the editor open, unless
    // must_backout is set.
    const int answer = changed ? confirm(text_of(builder_text::save_question), true) : confirm_no;
    return answer == confirm_yes ? save() : answer == confirm_no || must_backout;
}

// True when the editor ends.
bool where_editor::obey(int key) {
    // The two paging buttons become page keys before the focus is set below. As buttons they would
    // take the focus from the list and then move in the wrong part.
    if (key == previous_screen) key = di_key_previous;
    if (key == next_screen) key = di_key_finish;
    // A button or cancel gives the focus back to the lines, except that other_focus switches it.
    // Other keys leave it where it is.
    if (key >= 0 || key == di_key_cancel) in_list = key == other_focus && !in_list;
    switch (key) {
        case accept: return save();
        case wizard: return run_grid();
        case di_key_cancel:
        case di_key_timeout: return leave();
        case correct: correct_lines(); break;
        case select_field: append_field(); break;
        case delete_line:
            lines[line].clear();
            changed = true;
            show_lines();
            break;
        case other_focus: break;
        case di_key_mouse_select:
        case di_key_lookup: follow_mouse(key == di_key_lookup); break;
        default: move(key);
    }
    return false;
}

void where_editor::run() {
    menu_button buttons[] = {
        button(builder_text::accept_label, 22, 5), button(builder_text::correct_label),
        button(builder_text::select_field_choice), button(builder_text::previous_screen_label),
        button(builder_text::next_screen_label),   button(builder_text::delete_line),
        button(builder_text::fields_or_lines),     button(builder_text::wizard_choice)};
    list.count = static_cast<int>(fields.size());
    show_texts_in(window, list, [this](int item) { return fields[item].marked_name(); });
    show_lines();
    do {
        show_focus();
        rev_listw(window, list, false);
    } while (!obey(di_get_mode_arrow(window, buttons, 0, true, 0)));
}

// The lines of a file may be wider than the editor's.
static text_lines fitted(const text_lines& condition) {
    text_lines lines;
    for (const std::string& line : condition)
        for (std::string& piece : folded(line, line_width)) lines.push_back(std::move(piece));
    return lines;
}

void auto_help() {
    text_lines lines = fitted(enq.where);
    // Counted after folding, so a condition of few but wide lines can be too long as well. The
    // enquiry is still untouched here.
    if (lines.size() > most_where_lines) return tell_user(builder_text::too_many_lines);
    lines.resize(line_count);
    const window_owner window = open_full_window();
    if (!window) return;
    where_editor editor{window.get(), std::move(lines), enquiry_fields()};
    if (editor.fields.empty()) return tell_user(builder_text::no_fields_to_offer);
    editor.run();
}

}  // namespace zorenq
