// The answer fields. All of them show the default, let the user type over it, and show the outcome as a text.
#include "enquiry/common/picking/answers.h"

#include <algorithm>
#include <utility>

#include "curses/curses.h"
#include "display/backend.h"
#include "display/client/client_styles.h"
#include "display/text_width.h"
#include "lib/letter_case.h"
#include "lib/scoped_value.h"
#include "lib/site/message_texts.h"

// Asks for one answer at a time and returns its length, or a negative key when the user left the
// field another way. `edit` runs a single input, `ask` repeats it until a key has a meaning for
// the caller, and the public functions shape the outcome. `sel_mouse` and `modify` steer the
// fields from outside. `do_def` lasts from call to call until `begin_anew`, so later fields take
// their defaults without any input.
bool sel_mouse, modify, answer_finished;
static bool do_def;  // the rest of the series takes its defaults

void answer_series::begin_anew() {
    do_def = false;
}

namespace {

// A field without a given width reaches to here: at column 60 it is 17 wide. The width is at least
// 1.
constexpr int last_answer_column = 77;

struct answer_field {
    di_window* window;
    int row, column, width;
    std::string text;  // the default, and then the answer
    // Down and right then leave the field; otherwise the input starts again.
    bool arrows_lead_on;
    // Makes close and finish reach the caller as `di_key_close`, in place of accepting the
    // defaults.
    bool finish_is_returned = false;
    std::uint32_t alignment = di_fld_left;

    answer_field(di_window* in, int at_row, int at_column, int columns, std::string_view default_answer,
                 bool with_down)
        : window(in),
          row(at_row),
          column(at_column),
          width(std::max(columns > 0 ? columns : last_answer_column - at_column, 1)),
          text(default_answer),
          arrows_lead_on(with_down) {}

    int edit();
    int ask();
    void show() const {
        // Clears first, so that a shorter answer leaves nothing of a longer one behind.
        disp_clear_area(window, row, column, 1, width, di_clear_all);
        disp_text_sz(window, di_fld_left, row, column, text, width);
    }
};

}  // namespace

// One input: 0 when `text` is the answer, else the key that has ended it.
int answer_field::edit() {
    constexpr std::size_t longest_letter = 4;
    const int length = std::max(width, text_width(text));
    std::string buffer = text;
    // Lengths count columns but the buffer counts bytes: 10 columns get 40. It is never smaller
    // than the default, which would otherwise be cut.
    buffer.resize(std::max(static_cast<std::size_t>(length) * longest_letter, text.size()));
    const scoped_value<std::uint8_t> mouse(x_mouse_allowed, sel_mouse);
    const int result = di_input_ex(window, alignment | di_fld_underline, row, column, buffer, length,
                                   di_in_row_arrows | di_in_by_columns, 1, width);
    answer_finished =
        result > 0 ? have_pending_key & di_pending_close : result == di_key_finish || result == di_key_close;
    // A positive result is the answer's length in bytes. Otherwise `text` stays as it was.
    if (result > 0) text = buffer.substr(0, static_cast<std::size_t>(result));
    return std::min(result, 0);
}

int answer_field::ask() {
    // Without a default there is nothing to take, so the user is asked again from this field on.
    if (text.empty()) do_def = false;
    answer_finished = false;
    while (!do_def) {
        switch (const int key = edit()) {
            case di_key_enter:
            case di_key_cancel:
            case di_key_previous: return key;
            case di_key_timeout: return di_key_cancel;
            case di_key_close:
            case di_key_finish:
                if (finish_is_returned) return di_key_close;
                // With an empty text the series goes on asking.
                do_def = !text.empty();
                return 0;
            case di_key_up:
            case di_key_left: return di_key_up;
            case di_key_down:
            case di_key_right:
                if (arrows_lead_on) return di_key_down;
                break;
            case di_key_mouse_select:
                if (sel_mouse) return key;
                break;
            default: break;
        }
    }
    return 0;
}

static int give_answer(answer_field& field, int key, std::string& answer) {
    field.show();
    // With a key the caller's `answer` stays untouched.
    if (key < 0) return key;
    answer = std::move(field.text);
    return static_cast<int>(answer.size());
}

static int answer_of_form(answer_field field, bool insist, std::string& answer) {
    field.finish_is_returned = modify;
    int key;
    do key = field.ask();
    while (insist && key == 0 && field.text.empty());
    // While modifying, a single blank empties the field. This comes after the loop, so even an
    // insisting caller can get an empty answer this way.
    if (modify ? field.text == " " : key == di_key_up) field.text.clear();
    return give_answer(field, key, answer);
}

int getanswer(di_window* window, int row, int column, int width, std::string_view default_answer,
              std::string& answer) {
    return answer_of_form({window, row, column, width, default_answer, modify}, true, answer);
}

int getdanswer1(di_window* window, int row, int column, int width, std::string_view default_answer,
                std::string& answer) {
    // Holds for this call only; `edit` passes it on to the display.
    const scoped_value no_mouse(sel_mouse, false);
    answer_field field(window, row, column, width, default_answer, modify);
    field.alignment = di_fld_right;
    return answer_of_form(std::move(field), false, answer);
}

int getdanswer(di_window* window, int row, int column, int width, std::string_view default_answer,
               std::string& answer) {
    answer_field field(window, row, column, width, default_answer, true);
    const int key = field.ask();
    // An answer of blanks counts as empty and returns 0.
    if (field.text.find_first_not_of(' ') == std::string::npos) field.text.clear();
    return give_answer(field, key, answer);
}

int getyn(di_window* window, int row, int column, bool default_yes) {
    for (;;) {
        // Made anew for each try, so a refused letter gives way to the default. A key that leaves
        // the text at its default passes the test below and is returned.
        answer_field field(window, row, column, 1, default_yes ? "Y" : "N", true);
        const int key = field.ask();
        field.text = upper_case(field.text);
        if (field.text == "Y" || field.text == "N") {
            field.show();
            return key < 0 ? key : field.text == "Y";
        }
        message_str(lang_trans(yes_or_no_text));
    }
}
