// How the canvas is shown: the options form, the hint line, wide mode, the translation view; and the help
// page.
#include <algorithm>

#include "enquiry/common/picking/help_page.h"
#include "lib/site/paths.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/commands/commands.h"
#include "painter/screen/editors/editors.h"
#include "painter/screen/editors/form.h"
#include "painter/screen/model/messages.h"

namespace painter::screen {

// Changes how the canvas is shown by flipping shared state: flags such as verbose and
// trans_lang_flag, the bounds last_row and last_col, and the main window itself. Where the canvas
// may shrink, the cursor is pulled back inside the new bounds. The options form builds on the
// other functions here: a change of the hint line first leaves the translation view, then resizes
// the canvas and has the text read as changed.
void toggle_translation_view() {
    trans_lang_flag = !trans_lang_flag;
    translate_scr();
    clrs = true;
}

void leave_translation_view() {
    if (!trans_lang_flag) return;
    toggle_translation_view();
    attr_on = false;
}

void change_verbose() {
    verbose = !verbose;
    // The hint line takes its row from the canvas: with last_row 22, turning hints on leaves 21,
    // and a cursor on row 22 moves up with it.
    last_row += verbose ? -1 : 1;
    cursor.row = std::min(cursor.row, last_row);
}

namespace {
struct yes_no_input : form_input {
    explicit yes_no_input(bool value) : form_input(5, value ? "Y" : "N") { check = yesnoval; }
};
}  // namespace

void change_option() {
    constexpr int rows = 8, columns = 27, input_column = 20;
    yes_no_input attributes(attr_on), pictures(show_pic), hints(verbose), lengths(length_on);
    form options(screen_text::options_title, rows, columns);
    const auto line = [&options](int row, screen_text label, form_input& input) {
        options.label(row, 0, label);
        options.place(row, input_column, input);
    };
    line(1, screen_text::show_attributes_label, attributes);
    line(2, screen_text::show_pictures_label, pictures);
    line(3, screen_text::verbose_label, hints);
    line(4, screen_text::show_length_label, lengths);
    // Set before the form runs, because a cancelled form has covered the canvas too.
    clrs = true;
    if (!options.run_with_buttons()) return;
    // change_verbose() flips the flag and doesn't take a value, so it may run only when the answer
    // differs.
    if (hints.is_yes() != verbose) {
        leave_translation_view();
        change_verbose();
        text_changed();  // the canvas has gained or lost a row
    }
    // Must follow leave_translation_view(), which turns attr_on off and would undo the answer.
    attr_on = attributes.is_yes();
    show_pic = pictures.is_yes();
    length_on = lengths.is_yes();
}

void change_wide() {
    constexpr int last_narrow_column = 79, wide_status_end = 99;
    // Only the way into wide mode can be refused, when the display already has room for the whole
    // canvas.
    if (!wide_mode && DISP_COLS >= canvas_columns) return cmessage(screen_text::no_wide_mode);
    wide_mode = !wide_mode;
    destroy_window(full_win);
    std_win = full_win = define_window(main_win, di_win_dialog, DISP_LINES, display_width(), 0, 0);
    activate_window(full_win, text_of(screen_text::program_title));
    // In wide mode the two bounds differ: the canvas runs to its own last column, while the status
    // line ends at 99.
    last_col = wide_mode ? canvas_columns - 1 : last_narrow_column;
    view_last_col = wide_mode ? wide_status_end : last_narrow_column;
    cursor.col = std::min(cursor.col, last_col);
    read_unit_again();  // a confirm without a position keeps to the right edge
}

int give_help() {
    constexpr int page_lines = 23;
    const std::string path = talvenbin + "zorpaint.hlp";
    if (!show_help_page(path, page_lines))
        message("%s '%s' %s", text_of(screen_text::help_file), path.c_str(),
                text_of(screen_text::help_not_found));
    return 0;
}

}  // namespace painter::screen
