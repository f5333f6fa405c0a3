// The dialogs that add a print item and change one: its expression, its picture and its attributes.
#include <algorithm>

#include "curses/curses.h"
#include "display/client/client_styles.h"
#include "enquiry/common/picking/answers.h"
#include "lib/character_columns.h"
#include "lib/letter_case.h"
#include "lib/scoped_value.h"
#include "lib/values/pictures.h"
#include "painter/common/picture_text.h"
#include "painter/report/canvas/canvas.h"
#include "painter/report/dialogs/dialogs.h"
#include "painter/report/editing/rows.h"
#include "painter/report/reading/parser.h"

namespace painter::report {

namespace {

// The values index `places`, so both must keep the same order. It is also the order in which the
// user is led through the questions.
enum question { expression_question, picture_question, attributes_question, question_count };

struct question_place {
    pnt_text label;
    int row, width;
};
constexpr question_place places[question_count] = {
    {pnt_text::expression_label, 3, 62},
    {pnt_text::picture_label, 4, 50},
    {pnt_text::attributes_label, 5, 2},
};
constexpr int label_column = 2, answer_column = 15;

struct item_values {
    std::string expression{}, picture{};
    int attributes = 0;
};

struct item_dialog {
    item_dialog(pnt_text title, const item_values& given, field_desc its_desc);

    int ask(question which);
    // A value wider than its field can't be edited in it: an expression of 70 columns doesn't fit
    // into 62.
    bool is_editable(question which) const { return text_columns(shown(which)) <= places[which].width; }
    std::optional<question> under_mouse() const;

    window_owner window;
    item_values values;

  private:
    std::string shown(question which) const;
    int getexpression();
    int getpic();

    // `getexpression` renews it with each accepted expression, so that `getpic` shows the picture
    // that belongs to the current one.
    field_desc desc;  // of the expression
    answer_series series{};
};

}  // namespace

item_dialog::item_dialog(pnt_text title, const item_values& given, field_desc its_desc)
    : window(open_dialog(7, narrow_window, 16, 0, text_of(title))), values(given), desc(its_desc) {
    // The constructor can't report failure; `run_dialog` tests `window` before it asks anything.
    if (!window) return;
    disp_text(window.get(), di_fld_reverse, 1, 30, text_of(title));
    for (const question which : {expression_question, picture_question, attributes_question}) {
        const auto [label, row, width] = places[which];
        disp_text(window.get(), di_fld_dim, row, label_column, text_of(label));
        disp_text_sz(window.get(), di_fld_left, row, answer_column, shown(which), width);
    }
}

std::string item_dialog::shown(question which) const {
    if (which == attributes_question) return scr_attr(values.attributes);
    return which == expression_question ? values.expression : values.picture;
}

// An expression with errors is taken all the same: the user may be about to define what it lacks.
int item_dialog::getexpression() {
    const question_place& place = places[expression_question];
    for (std::string answer;; series.begin_anew()) {
        const int result =
            getanswer(window.get(), place.row, answer_column, place.width, values.expression, answer);
        // A key code leaves the old expression in place. When modifying, an unchanged answer
        // returns before the check, so an old expression with errors brings no new message.
        if (result < 0 || (modify && answer == values.expression)) return result;
        // An expression can't be left empty: the question is simply repeated.
        if (result == 0) continue;
        const typed_expression typed = check_expression(answer);
        if (typed.has_errors) dispmsg("%s", text_of(pnt_text::errors_in_expression));
        // Unlike errors, a plain literal is refused, and neither `values` nor `desc` has been
        // touched yet.
        if (typed.plain_literal) {
            cmessage(pnt_text::must_be_expression);
            continue;
        }
        values.expression = answer;
        desc = typed.desc;
        return result;
    }
}

int item_dialog::getpic() {
    const question_place& place = places[picture_question];
    info_msg(" %s %s", text_of(pnt_text::actual_picture),
             descriptor_picture(desc, picture_style::short_form).c_str());
    for (std::string answer;; series.begin_anew()) {
        const int result =
            getdanswer(window.get(), place.row, answer_column, place.width, values.picture, answer);
        if (result < 0) return result;
        // An answer of blanks only becomes empty: `find_last_not_of` then gives `npos`, and adding
        // 1 wraps round to 0.
        answer.erase(answer.find_last_not_of(' ') + 1);
        picture_form form;
        // An empty picture and the unchanged one are taken without a check. Others are tested in
        // lower case, where a negative result means invalid, but stored as they were typed.
        if (answer.empty() || answer == values.picture || picture(lower_case(answer), form) >= 0) {
            values.picture = answer;
            return result;
        }
        cmessage(pnt_text::invalid_picture);
    }
}

// The answer's length, or a key code; di_key_finish when the user has ended the dialog with this answer.
int item_dialog::ask(question which) {
    const int result = which == expression_question ? getexpression()
                       : which == picture_question
                           ? getpic()
                           : getattr(window.get(), places[which].row, answer_column, values.attributes);
    // Tested after the question has stored its value, so the answer that ends the dialog still
    // counts.
    return answer_finished ? di_key_finish : result;
}

std::optional<question> item_dialog::under_mouse() const {
    // Turns the screen position into a row of the dialog and an offset in the answer field. In a
    // window at row 16, column 0, the mouse at row 20, column 20 gives row 4 and offset 5, which
    // is the picture.
    const int row = x_mouse_row - window->row, offset = x_mouse_col - window->col - answer_column;
    const auto found = std::ranges::find(places, row, &question_place::row);
    if (found == std::end(places) || offset < 0 || offset >= found->width) return std::nullopt;
    return static_cast<question>(found - places);
}

// The three questions in their order. False when the user cancels.
static bool expr_clause(item_dialog& dialog) {
    // The up arrow goes back one question and stays at the first. Other key codes cancel, except
    // the finishing one, which accepts the remaining values as they are.
    for (int at = expression_question; at < question_count;) {
        const int result = dialog.ask(static_cast<question>(at));
        if (result == di_key_finish) break;
        if (result < 0 && result != di_key_up) return false;
        at = result == di_key_up ? std::max(at - 1, 0) : at + 1;
    }
    return true;
}

// The same in any order. A value that is too long for its field is passed over.
static bool modify_clauses(item_dialog& dialog) {
    // `modify` is what `getexpression` looks at to let an unchanged expression pass. Both flags
    // must hold for this dialog only, hence the scoped values.
    const scoped_value free_order(modify, true), with_mouse(sel_mouse, true);
    int step = 1;
    for (question at = expression_question;;) {
        // A value that doesn't fit acts like an arrow key in the direction of the last move, so
        // the user passes it both ways. This can't go on for ever: the attributes are at most "BU"
        // and fit their two columns.
        const int result = dialog.is_editable(at) ? dialog.ask(at) : step > 0 ? di_key_down : di_key_up;
        if (result == di_key_finish || result == di_key_previous) return true;
        if (result >= 0 && at == attributes_question) return true;
        if (result == di_key_mouse_select) {
            // A click outside the three answer fields asks the same question again.
            at = dialog.under_mouse().value_or(at);
            continue;
        }
        if (result < 0 && result != di_key_up && result != di_key_down) return false;
        step = result == di_key_up ? -1 : 1;
        // Goes round in both directions. `question_count` is added so that the remainder can't be
        // negative: up from the first gives (0 + 3 - 1) % 3 = 2, the attributes.
        at = static_cast<question>((at + question_count + step) % question_count);
    }
}

// A window that can't be made and a cancelled dialog both give `nullopt`, so the callers change
// nothing in either case.
static std::optional<item_values> run_dialog(pnt_text title, const item_values& given, field_desc desc,
                                             bool (*questions)(item_dialog&)) {
    item_dialog dialog(title, given, desc);
    if (!dialog.window || !questions(dialog)) return std::nullopt;
    return dialog.values;
}

// The picture "zz9" gives "pic zz9", with a blank and the attributes behind it if there are any.
// Without a picture the attributes stand alone, and that may be an empty string.
static std::string clauses_of(const item_values& values) {
    const std::string attributes = full_attr(values.attributes);
    if (values.picture.empty()) return attributes;
    return "pic " + values.picture + (attributes.empty() ? "" : ' ' + attributes);
}

std::string scr_attr(int attributes) {
    return std::string(attributes & attr_bold ? "B" : "") + (attributes & attr_underline ? "U" : "");
}

int getattr(di_window* window, int row, int column, int& attributes) {
    answer_series series;
    info_str(text_of(pnt_text::attribute_letters));
    for (std::string answer;; series.begin_anew()) {
        const int result =
            getdanswer(window, row, column, places[attributes_question].width, scr_attr(attributes), answer);
        if (result < 0) return result;
        answer = upper_case(answer);
        // Letters may come in any case and order, with blanks between: "u b" sets both. An empty
        // answer passes too and clears both attributes.
        if (answer.find_first_not_of("BU ") == std::string::npos) {
            attributes = (answer.find('B') != std::string::npos ? attr_bold : 0) |
                         (answer.find('U') != std::string::npos ? attr_underline : 0);
            return result;
        }
        cmessage(pnt_text::invalid_attribute);
    }
}

void add_expr(std::string_view offered) {
    // Room for an expression is tested before the dialog opens, so the user doesn't fill it in for
    // nothing. The item itself is added by a second `edit` after the answers.
    if (!edit([] { need_room_for(expression_kind); })) return;
    const auto values =
        run_dialog(pnt_text::addition_title, {.expression = std::string(offered)}, 0, expr_clause);
    if (values) edit([&] { add_item(session.row, session.col, values->expression, clauses_of(*values)); });
}

void mod_expr() {
    const canvas_cell object = cell_at_cursor();
    const item_values old{expression_text(object), picture_text(object), placed(object).attributes};
    // `number` is used as an index into the expressions, so the cursor has to be on one when this
    // is called.
    const field_desc desc = painted.sexpr[static_cast<std::size_t>(object.number)].desc;
    const auto values = run_dialog(pnt_text::modify_title, old, desc, modify_clauses);
    if (!values) return;
    // All three changes go into one `edit`, and a part that is the same as before isn't replaced.
    edit([&] {
        if (values->attributes != old.attributes) rep_attr(object, values->attributes);
        if (values->picture != old.picture) rep_pic(object, values->picture);
        if (values->expression != old.expression) rep_expr(object, values->expression);
    });
}

}  // namespace painter::report
