// Adds and changes the confirm of a screen. An automatic one asks nothing, so it has no position, prompt or
// default; and one without prompt has no text.
#include <algorithm>
#include <string>

#include "painter/common/text/splicing.h"
#include "painter/common/text/walker.h"
#include "painter/screen/editors/editors.h"
#include "painter/screen/editors/literals.h"
#include "painter/screen/editors/value_inputs.h"
#include "painter/screen/reading/parser.h"
#include "painter/screen/rewriting/insertion.h"

namespace painter::screen {

// Edits a copy of the confirm in a form and turns the answers into source text. Without a confirm,
// the form starts from a standard one and add_confirm() writes a whole statement; otherwise
// mod_conf_text() replaces single clauses of the statement that is there. Both ask confirm_form
// which clauses may stand together, so those rules are kept in one place. The text is changed
// inside rewrite(), once the form has been accepted.
constexpr int bottom_row = 23, input_length = 37;

static bool rowval(form_input& input) {
    const int row = leading_number(input.text());
    return (row >= 1 && row <= bottom_row) || refuse(screen_text::row_out_of_range);
}

static bool colval(form_input& input) {
    // last_col counts from 0 and the input from 1: with last_col 79, columns 1 to 80 pass.
    const int column = leading_number(input.text());
    return (column >= 1 && column <= last_col + 1) || refuse(screen_text::column_out_of_range);
}

static pnt_confirm standard_confirm() {
    pnt_confirm confirm;
    confirm.text = text_of(screen_text::standard_confirm);
    // Worked out from the text, so the text has to be set first.
    confirm.at = usual_confirm_place(confirm.text);
    return confirm;
}

static std::string coordinate_text(int written) {
    // A number below 1 is raised to 1, the least that rowval() and colval() accept.
    return std::to_string(std::max(written, 1));
}

namespace {

struct confirm_form {
    // Must stay the first member: the inputs below are initialised from it, and members are
    // initialised in the order of their declaration.
    const pnt_confirm old;
    form_input prompt, row, column, when, default_answer;
    bit_input automatic, no_prompt;

    explicit confirm_form(const pnt_confirm& confirm)
        : old(confirm),
          prompt(input_length, old.text),
          row(input_length, coordinate_text(curr_scr->as_written(old.at).row)),
          column(input_length, coordinate_text(curr_scr->as_written(old.at).column)),
          when(input_length, old.clauses.when),
          default_answer(input_length, old.default_answer ? yes_no(old.default_answer == 'Y') : ""),
          automatic(1, clause_auto, old.clauses.bits),
          no_prompt(1, clause_no_prompt, old.clauses.bits) {
        prompt.check = fits_in_quotes;
        row.check = rowval;
        column.check = colval;
        default_answer.check = yesnoval;
    }

    bool paint_conf_maint() {
        constexpr int input_column = 18;
        form dialog(screen_text::confirm_title, 10, 57);
        dialog.line(1, screen_text::prompt_label, input_column, prompt);
        dialog.line(2, screen_text::row_label, input_column, row);
        dialog.line(3, screen_text::column_label, input_column, column);
        dialog.line(4, screen_text::auto_label, input_column, automatic);
        dialog.line(5, screen_text::when_label, input_column, when);
        dialog.line(6, screen_text::default_label, input_column, default_answer);
        dialog.line(7, screen_text::no_prompt_label, input_column, no_prompt);
        return dialog.run();
    }

    int bits() const {
        // The answers are laid over the old bits, so clauses that the form doesn't ask about keep
        // theirs. If both automatic and no_prompt are chosen, only automatic remains.
        const int chosen = no_prompt.applied_to(automatic.applied_to(old.clauses.bits));
        return chosen & clause_auto ? chosen & ~clause_no_prompt : chosen;
    }
    bool asks() const { return !(bits() & clause_auto); }
    // An emptied prompt counts as none, even if the no_prompt question was not answered with yes.
    bool has_prompt() const { return asks() && !(bits() & clause_no_prompt) && !prompt.text().empty(); }
    bool has_default() const { return asks() && !default_answer.text().empty(); }
    std::string default_word() const { return default_answer.is_yes() ? "YES" : "NO"; }
    position place() const {
        // The inputs hold the numbers of the source, as the constructor filled them through
        // as_written(); this is the way back to the canvas.
        return curr_scr->on_canvas({leading_number(row.text()), leading_number(column.text())});
    }
};

}  // namespace

// The canvas doesn't show a confirm of the AFTER section, and no input may follow a confirm.
static bool is_last_input(text_position confirm) {
    const painter::outline text = painter::walk_text();
    // A second confirm fails the test wherever it stands, an accept or option only if it starts
    // after this one. Inputs before the confirm are fine.
    return std::ranges::none_of(text.statements, [&](const painter::statement& other) {
        if (other.keyword == kw_confirm) return other.span.start != confirm;
        return (other.keyword == kw_accept || other.keyword == kw_option) && other.span.start > confirm;
    });
}

static void add_confirm(const confirm_form& answers) {
    std::string lines = "\tconfirm\n";
    const auto add = [&lines](const std::string& clause) { lines += "\t\t" + clause + "\n"; };
    // A confirm gets either a position or the word auto, not both.
    add(answers.asks() ? coord_of(answers.place()) : "auto");
    if (answers.has_prompt()) add("prompt " + in_quotes(answers.prompt.text()));
    if (!answers.when.text().empty()) add("when " + painter::with_comment_closed(answers.when.text()));
    if (answers.has_default()) add("default " + answers.default_word());
    if (answers.bits() & clause_no_prompt) add("no_prompt");
    // The statement goes into the text first, because is_last_input() compares its position with
    // those of the others there.
    if (!is_last_input(end_detail(lines + "\tend_confirm\n"))) refuse_change(screen_text::invalid_position);
}

static void mod_conf_text(text_position confirm, const confirm_form& answers) {
    const int old_bits = answers.old.clauses.bits;
    // First, because an automatic confirm takes no position.
    write_bit(confirm, kw_auto, clause_auto, old_bits, answers.bits());
    // Replacing a clause with an empty text removes it.
    if (!answers.asks())
        replace(confirm, kw_at_sign, "");
    else if (answers.row.changed() || answers.column.changed())
        rep_coord(confirm, answers.place());
    if (answers.when.changed()) replace(confirm, kw_when, answers.when.text());

    const std::string prompt = answers.prompt.text();  // it keeps the source's quotes where it can
    // Covers three cases: the confirm became automatic, no_prompt was chosen, or the prompt was
    // emptied. A prompt that merely stayed the same is left untouched in the source.
    if (!answers.has_prompt())
        replace(confirm, kw_prompt, "");
    else if (answers.prompt.changed())
        replace(confirm, kw_prompt, starts_with_quote(prompt) ? in_quotes(prompt) : prompt);

    // The default goes when the confirm turns automatic. Otherwise it is written only if it was
    // changed and has an answer, as YES or NO.
    if (!answers.asks())
        replace(confirm, kw_default, "");
    else if (answers.has_default() && answers.default_answer.changed())
        replace(confirm, kw_default, answers.default_word());
    write_bit(confirm, kw_no_prompt, clause_no_prompt, old_bits, answers.bits());
}

void paint_conf() {
    // A screen has one confirm at most, so its number is 0.
    const canvas_cell object{confirm_object, 0};
    const bool exists = painted.sconf.exists;
    const pnt_item* const found = exists ? find(object) : nullptr;
    // A confirm that is known to exist but can't be found ends the command, for the form would
    // have nothing to start from and a second confirm must not be added.
    if (exists && !found) return;
    // The cast relies on the kind in object: what find() returns for it is a confirm. The form
    // keeps its own copy.
    confirm_form answers(exists ? static_cast<const pnt_confirm&>(*found) : standard_confirm());
    if (!answers.paint_conf_maint()) return;
    rewrite([&] { exists ? mod_conf_text(place_of(object), answers) : add_confirm(answers); });
}

}  // namespace painter::screen
