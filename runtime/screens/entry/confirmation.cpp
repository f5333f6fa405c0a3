/*
 * Asks the user to confirm a step, or to confirm that an entry is to be given up. get_conf gathers
 * the question from the record and its customisation, settles the cases that need no asking, and
 * then uses either a dialog box or a one-line prompt window. leaves_step decides what becomes of a
 * step whose screens are being left, and calls conf_backout where input would be lost. The global
 * must_backout runs through all of it: once it is set, a CONFIRM is answered with no.
 */
#include "runtime/screens/entry/confirmation.h"

#include <algorithm>
#include <cctype>

#include "curses/curses.h"
#include "display/text_width.h"
#include "display/widgets/dialogs.h"
#include "lib/ascii.h"
#include "lib/program_hooks.h"
#include "lib/values/value_stack.h"
#include "runtime/dispatch.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/program/text_items.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/help/help.h"

namespace {

constexpr char box_title[] = "Confirmation";

// Filled by get_conf in steps, as the later members depend on the earlier ones. Here custom is
// null when there is no customisation.
struct question {
    op_link record;
    const cust_entry* custom;
    char default_answer = 0;  // 'Y', 'N' or none
    bool may_go_back = false;
    std::string text = {};

    bool has(int flags) const { return (table_get(record, confirm_rec::flags) & flags) != 0; }
    // One coordinate is enough for a compiled place, whereas open_prompt wants both from a
    // customised one.
    bool has_place() const {
        return table_get(record, confirm_rec::row) != 0 || table_get(record, confirm_rec::column) != 0;
    }
};

}  // namespace

// The customised title goes before the customised text, and both before the compiled prompt. An
// empty result is allowed: the callers put in a text of their own.
static std::string given_text(const question& asked) {
    if (asked.custom)
        for (const auto& text : {asked.custom->title, asked.custom->text})
            if (text && !text->empty()) return *text;
    const int item = table_get(asked.record, confirm_rec::prompt);
    if (item == 0) return {};
    std::uint16_t length = 0;
    const std::uint8_t* const text = ti_p(item, length);
    return std::string(text_view(text, length));
}

// Both bits of a pair have to be set, so plain tests for nonzero won't do. process with entry
// gives "Confirm Entry?"; with correct added the text is empty and the general question is used.
static std::string text_of_mode(int flags) {
    constexpr int removes = mode_rec::process | mode_rec::remove,
                  enters = mode_rec::process | mode_rec::entry;
    if ((flags & removes) == removes) return "Confirm Remove?";
    return (flags & (enters | mode_rec::correct)) == enters ? "Confirm Entry?" : "";
}

// --- on the workstation client ---

static confirm_answer ask_in_box(const question& asked) {
    // The preselection counts buttons, 0 for yes and 1 for no, while the answer of confirm_box is
    // 1 for yes and 0 for no.
    const int preselected = asked.default_answer == 'Y' ? 0 : asked.default_answer == 'N' ? 1 : -1;
    const bool with_cancel = asked.may_go_back || asked.default_answer == 0;
    const std::string text = asked.text.empty() ? "Confirm?" : asked.text;
    // A negative answer is neither yes nor no. Where going back isn't possible the box simply
    // comes again, until it is answered or must_backout is set.
    while (!must_backout) {
        const int answer = confirm_box(box_title, preselected, text, with_cancel, false);
        if (answer >= 0) return answer == 1 ? confirm_yes : confirm_no;
        if (asked.may_go_back && !must_backout) return confirm_go_back;
    }
    return confirm_no;
}

// --- on a terminal ---

static di_window* open_prompt(const question& asked, int width, int answer_column) {
    const int length = text_width(asked.text);
    // Without any given place the prompt goes to the bottom right of the main window.
    int row = main_win->height - 1, column = main_win->width - length - 6;
    if (asked.custom && asked.custom->row != 0 && asked.custom->col != 0) {
        row = asked.custom->row + scr->row;
        column = asked.custom->col + scr->column;
    } else if (asked.has_place()) {
        row = row_col_int(table_get(asked.record, confirm_rec::row)) + scr->row;
        column = row_col_int(table_get(asked.record, confirm_rec::column)) + scr->column;
    }
    // Keeps the answer position inside the window: with 80 columns and a text of 10, answer_column
    // is 13 and last is 66, so the answer stands at 79 at most, counted from 0.
    const int last = main_win->width - answer_column - 1;  // a place made for a wider terminal
    return define_window(scr->window, di_win_frameless, 1, width, std::max(row - 1, 0),
                         std::max(std::min(column - 2, last), 0));
}

// None when the question must be asked again.
static std::optional<confirm_answer> read_answer(const question& asked, di_window* window, int column) {
    // One character and its terminating zero; the default is shown as if it had been typed.
    char typed[2] = {asked.default_answer != 0 ? asked.default_answer : ' '};
    const int key = di_input(window, 0, 0, column, typed, 1);
    if (key == di_key_cancel || key == di_key_previous) return confirm_no;
    if (key == di_key_close) return confirm_yes;
    // Any other negative key is no answer. The keys that lead backwards count only where there is
    // a field to go back to.
    if (key < 0) {
        if (asked.may_go_back && (key == di_key_up || key == di_key_left || key == di_key_back_tab))
            return confirm_go_back;
        disp_beep();
        return std::nullopt;
    }
    // Enter stands for the default. Without one that is 0, which is neither letter, so the message
    // appears and the question is put again.
    const char answer = key == di_key_enter ? asked.default_answer : upper_letter(typed[0]);
    if (answer == 'Y' || answer == 'N') return answer == 'Y' ? confirm_yes : confirm_no;
    message_str(text_of(runtime_text::yes_or_no_only));
    return std::nullopt;
}

// Takes a copy, because an empty text is filled in here.
static confirm_answer ask_on_line(question asked) {
    constexpr int room_for_help = 60;
    // Nobody can answer in a batched program, so getting here is an error unless the step is being
    // given up anyway.
    if (_batched && !must_backout) miscerror("CONFIRM in batched program");
    if (must_backout) return confirm_no;
    helpline = DISP_COLS < room_for_help ? ""
                                         : text_of(asked.may_go_back ? runtime_text::confirm_or_go_back
                                                                     : runtime_text::confirm_or_not);
    helpfield = 0;
    help_start = 1;
    if (asked.text.empty()) asked.text = text_of(runtime_text::confirm_question);
    const bool with_text = !asked.has(confirm_rec::no_prompt);
    const int length = text_width(asked.text);
    // A text of 10 columns puts the answer at column 13 of a window 17 wide; without a prompt
    // there is only the answer, at column 2 of 3.
    const int answer_column = with_text ? length + 3 : 2;
    di_window* const window =
        main_win ? open_prompt(asked, with_text ? length + 7 : 3, answer_column) : nullptr;
    if (!window) miscerror("Can't allocate window for CONFIRM - aborting");
    std::optional<confirm_answer> answer;
    if (activate_window(window) < 0) answer = confirm_go_back;
    while (!answer) {
        if (with_text) disp_text(window, di_fld_right | di_fld_dim, 0, 2, asked.text);
        answer = read_answer(asked, window, answer_column);
    }
    destroy_window(window);
    return *answer;
}

// A customised default replaces the compiled one even when it is of no use: "yes" gives 'Y', while
// "x" gives no default at all.
static char confirm_default(op_link record, const cust_entry* custom) {
    if (!custom || !custom->default_text)
        return static_cast<char>(table_get(record, confirm_rec::default_answer));
    const char letter = upper_letter((*custom->default_text)[0]);
    return letter == 'Y' || letter == 'N' ? letter : 0;
}

confirm_answer get_conf(op_link record, int mode_flags) {
    // -1 has every bit set and would pass all the mode tests below, so it is turned into 0 first.
    const bool in_menu = mode_flags == -1;
    if (in_menu) mode_flags = 0;
    question asked{record,
                   find_confirm_override(scr->customisation, !in_menu && scr->mode ? scr->mode->name : "")};
    asked.default_answer = confirm_default(record, asked.custom);
    // An automatic or hidden CONFIRM counts as yes, except in a mode that removes: there the
    // question goes on with yes as the default.
    if (asked.has(confirm_rec::is_auto) || is_suppressed(asked.custom)) {
        if (!(mode_flags & mode_rec::remove)) return confirm_yes;
        asked.default_answer = 'Y';  // nothing is removed unasked
    }
    // A condition that doesn't hold means there is nothing to ask, which counts as yes.
    if (!condition_holds(table_get(record, confirm_rec::when))) return confirm_yes;
    asked.may_go_back =
        table_get(record, confirm_rec::input) != 0 && (mode_flags & (mode_rec::entry | mode_rec::correct));
    asked.text = given_text(asked);
    // A CONFIRM with a place of its own is asked there unless it demands a window. Only the client
    // has the box; elsewhere the prompt line serves, with the text of the mode already filled in.
    const bool in_window = _conf_window && !asked.has(confirm_rec::no_window) &&
                           (asked.has(confirm_rec::window) || !asked.has_place());
    if (in_window && asked.text.empty()) asked.text = text_of_mode(mode_flags);
    return in_window && zorclient_mode ? ask_in_box(asked) : ask_on_line(asked);
}

bool conf_backout() {
    constexpr int too_narrow = 30;
    // Where the question can't be put, or must_backout is already positive, the entry is cancelled
    // unasked.
    if (_batched || must_backout > 0 || DISP_COLS <= too_narrow) return true;
    stop_exit_all();
    // Only a plain no keeps the entry; a negative answer, which is neither button, cancels it too.
    return confirm_box(box_title, 0, text_of(runtime_text::really_cancel), false, false) != confirm_no;
}

leave_answer leaves_step(int mode_flags) {
    constexpr int enters = mode_rec::process | mode_rec::entry;
    if (must_backout == 0) return leave_answer::not_asked;
    const bool loses_input = (mode_flags & enters) == enters;
    // The order counts: conf_backout can change must_backout, so it is looked at again only after
    // the question. A no with must_backout at 0 stays; a no with it set still leaves.
    const bool stays = loses_input && !conf_backout() && must_backout == 0;  // not lost at the question
    return stays ? leave_answer::stays : leave_answer::leaves;
}
