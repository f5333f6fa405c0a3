// Adds and changes the input fields of a screen, which are its ACCEPT statements.
#include <algorithm>
#include <optional>
#include <string>

#include "painter/common/definitions.h"
#include "painter/common/text/items.h"
#include "painter/common/text/splicing.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/editors/editors.h"
#include "painter/screen/editors/literals.h"
#include "painter/screen/editors/value_inputs.h"
#include "painter/screen/reading/parser.h"
#include "painter/screen/rewriting/insertion.h"

namespace painter::screen {

// Serves new and existing fields with one form, field_form, and two ways to write its answers.
// add_field() puts a bare accept statement into the text and write_new() hangs the clauses on it;
// mod_field() fills the form from the field as read and write_changes() replaces what was changed.
// All of this writing happens inside rewrite(), after the form was accepted. The error block that
// belongs to a time-out is settled last, because that step reads the text again with the new
// clauses in it.
constexpr int line_length = 79;

static painter::found_field definition_of(std::string_view name) {
    // A subscript is cut off before the lookup, so "total[3]" is looked up as "total". Without a
    // bracket, find() gives npos and substr() keeps the whole name.
    return painter::getfield(name.substr(0, name.find('[')), curr_scr->locals);
}

static bool timeoutval(form_input& input) {
    // Zero passes; only a negative number is refused.
    return leading_number(input.text()) >= 0 || refuse(screen_text::time_out_negative);
}

// A time-out ends the input with an error, and the compiler wants to be told what happens then. The empty
// block that is added for this goes again with the time-out, unless somebody has filled it.
static void settle_error_block(text_position accept, bool has_time_out) {
    // The block is compared character by character further down, so the line end has to be the one
    // that the text itself uses.
    const std::string line_end(painter::atext.line_end());
    const painter::outline text = painter::walk_text();
    const painter::item field = painter::items_of(text, text.statement_at(accept)).at(0);
    const auto block = std::ranges::find_if(field.clauses, [&](const painter::clause& clause) {
        // A field can have other blocks that begin with "on", so the second word decides. The size
        // is tested first, for there may be no second word.
        const auto words = text.words_in(clause.span);
        return clause.keyword == kw_on && words.size() > 1 && words[1].id == kw_error;
    });
    // Four cases: no block and a time-out adds one, no block and no time-out does nothing, a block
    // with a time-out stays, and a block without one goes only if it is exactly the empty form
    // added here. One more word or other spacing inside is enough to keep it.
    if (block == field.clauses.end()) {
        if (has_time_out) painter::insert_lines_after(field.span.end, "\t\ton error\n\t\tend_on\n");
    } else if (!has_time_out && painter::atext.text(block->span) == "on error" + line_end + "\t\tend_on") {
        painter::remove_words(block->span);
    }
}

namespace {

// Keeps the answers after the dialog is gone: run() builds the form on the stack, while the inputs
// are members that the write functions read later. old_bits holds the flags that the statement
// had, and write_bit() compares them with the chosen ones.
class field_form {
  public:
    // The answers of a new field start empty, and so do its `bits`.
    field_form(const pnt_field& field, std::optional<int> bits);
    bool run(screen_text title);
    void write_new(text_position accept, bool with_case) const;
    void write_changes(text_position accept) const;

  private:
    int chosen_bits() const;
    void write_help(text_position accept) const;

    int old_bits;
    // The name is for display: neither write_new() nor write_changes() writes it, and so it can be
    // cut to the width of its input.
    form_input name, help, allow, disallow, default_value, when, look_up, time_out;
    bit_input optional, auto_return, upper_case, lower_case;
    // Gets a fixed type, unlike the look of an expression, because the form can't turn the field
    // into another one.
    value_inputs look;
};

}  // namespace

field_form::field_form(const pnt_field& field, std::optional<int> bits)
    : old_bits(field.clauses.bits),
      name(value_length, (field.name + field.subscript_text).substr(0, value_length)),
      help(line_length, field.clauses.help),
      allow(value_length, field.clauses.allow),
      disallow(value_length, field.clauses.disallow),
      default_value(value_length, field.clauses.default_value),
      when(line_length, field.clauses.when),
      look_up(47, field.clauses.look_up),
      time_out(answer_length, field.clauses.time_out),
      optional(answer_length, clause_optional, bits),
      auto_return(answer_length, clause_auto_return, bits),
      upper_case(answer_length, clause_upper_case, bits),
      lower_case(answer_length, clause_lower_case, bits),
      look(field, bits, [value = shown_value{field.desc, field.type}] { return value; }) {
    help.check = is_text_or_function;
    time_out.check = timeoutval;
    look.attributes.help_line = text_of(screen_text::attribute_help);
}

bool field_form::run(screen_text title) {
    form dialog(title, 21, 80);
    dialog.line(0, screen_text::field_name_label, value_column, name);
    // Help and the condition have inputs of 79 characters in a form 80 wide, which leaves no room
    // for a label beside them. Each label takes the row above.
    dialog.label(1, 1, screen_text::help_label);
    dialog.place(2, 0, help);
    dialog.line(3, screen_text::attributes_label, value_column, look.attributes);
    dialog.line(4, screen_text::picture_label, value_column, look.picture);
    dialog.line(5, screen_text::allowed_label, value_column, allow);
    dialog.line(6, screen_text::disallowed_label, value_column, disallow);
    dialog.line(7, screen_text::default_value_label, value_column, default_value);
    dialog.label(8, 1, screen_text::when_label);
    dialog.place(9, 0, when);
    dialog.line(10, screen_text::look_up_label, value_column, look_up);
    dialog.line(11, screen_text::optional_label, value_column, optional);
    dialog.line(12, screen_text::auto_return_label, value_column, auto_return);
    dialog.line(13, screen_text::blank_when_zero_label, value_column, look.blank_when_zero);
    dialog.line(14, screen_text::blank_decimals_label, value_column, look.blank_decimals);
    dialog.line(15, screen_text::time_out_label, value_column, time_out);
    dialog.line(16, screen_text::upper_case_label, value_column, upper_case);
    dialog.line(17, screen_text::lower_case_label, value_column, lower_case);
    return dialog.run();
}

// Upper case wins over lower case.
int field_form::chosen_bits() const {
    int bits = old_bits;
    for (const bit_input* answer : {&optional, &auto_return, &upper_case, &lower_case})
        bits = answer->applied_to(bits);
    // The conflict is settled only if one of the two answers was changed. A lower-case field whose
    // upper-case answer turns to yes loses the lower-case bit, and write_bit() then sees that it
    // went; a statement that already had both keeps both when something else is edited.
    if ((bits & clause_upper_case) && (upper_case.changed() || lower_case.changed()))
        bits &= ~clause_lower_case;
    return bits;
}

static void write_clause(text_position accept, word_id keyword, const form_input& input) {
    // An unchanged clause keeps its wording in the source, and an emptied one is removed. In a new
    // field the inputs start empty, so just those that were filled in are written.
    if (input.changed()) replace(accept, keyword, input.text());
}

void field_form::write_help(text_position accept) const {
    // The result of fmt_expr_lit() is used without a test, which relies on is_text_or_function()
    // having checked the input in the form.
    if (help.changed()) replace_as_typed(accept, kw_help, *fmt_expr_lit(help.text()));
}

void field_form::write_new(text_position accept, bool with_case) const {
    // Without case, both case bits are masked out even if they were answered with yes; otherwise
    // ~0 lets all bits through.
    const int bits = chosen_bits() & (with_case ? ~0 : ~(clause_upper_case | clause_lower_case));
    look.write_picture(accept);
    look.write_attributes(accept);
    write_help(accept);
    write_clause(accept, kw_allow, allow);
    write_clause(accept, kw_time_out, time_out);
    write_clause(accept, kw_disallow, disallow);
    write_bit(accept, kw_upper_case, clause_upper_case, old_bits, bits);
    write_bit(accept, kw_lower_case, clause_lower_case, old_bits, bits);
    write_clause(accept, kw_default, default_value);
    write_clause(accept, kw_look_up, look_up);
    write_clause(accept, kw_when, when);
    write_bit(accept, kw_optional, clause_optional, old_bits, bits);
    write_bit(accept, kw_auto_return, clause_auto_return, old_bits, bits);
    look.write_blanks(accept);
    // In a new field the time-out started empty, so changed means filled, and true can be passed
    // as it is.
    if (time_out.changed()) settle_error_block(accept, true);
}

void field_form::write_changes(text_position accept) const {
    const int bits = chosen_bits();
    write_help(accept);
    write_clause(accept, kw_allow, allow);
    write_clause(accept, kw_disallow, disallow);
    write_clause(accept, kw_time_out, time_out);
    write_clause(accept, kw_default, default_value);
    write_clause(accept, kw_look_up, look_up);
    write_clause(accept, kw_when, when);
    look.write_attributes(accept);
    look.write_picture(accept);
    write_bit(accept, kw_upper_case, clause_upper_case, old_bits, bits);
    write_bit(accept, kw_lower_case, clause_lower_case, old_bits, bits);
    write_bit(accept, kw_optional, clause_optional, old_bits, bits);
    write_bit(accept, kw_auto_return, clause_auto_return, old_bits, bits);
    look.write_blanks(accept);
    // Here the time-out may also have been emptied, which passes false and lets an unused error
    // block go. An unchanged time-out leaves the error block alone.
    if (time_out.changed()) settle_error_block(accept, !time_out.text().empty());
}

void add_field(std::string_view name) {
    const painter::found_field definition = definition_of(name);
    // Just the name and type are known, so the clause inputs start empty; the nullopt below does
    // the same for the yes-or-no questions.
    pnt_field field;
    field.name = name;
    field.desc = definition.desc;
    field.type = definition.type;
    field_form answers(field, std::nullopt);
    if (!answers.run(screen_text::field_addition)) return;
    rewrite([&] {
        // The plain statement must be in the text first: write_new() needs its position to attach
        // the clauses.
        const text_position accept =
            end_detail("\taccept " + field.name + " " + coord_of(cursor_position()) + "\n");
        // Case clauses are dropped only for a field that was found and is numeric. If the
        // definition is missing, the answers are written as given.
        answers.write_new(accept, !(definition && is_numeric(definition.desc)));
    });
}

void mod_field() {
    const canvas_cell object = cell_at_cursor();
    const pnt_item* const field = find(object);
    if (!field) return;
    // The cast takes the object at the cursor to be a field; the caller must see to that. Passing
    // the bits makes the questions start from the statement's own clauses.
    field_form answers(static_cast<const pnt_field&>(*field), field->clauses.bits);
    if (answers.run(screen_text::field_modify)) rewrite([&] { answers.write_changes(place_of(object)); });
}

bool valid_input_fld(std::string_view name) {
    // The name may carry a subscript, which definition_of() cuts off.
    const column_type type = definition_of(name).type;
    return type != column_type::blob && type != column_type::date_time;
}

}  // namespace painter::screen
