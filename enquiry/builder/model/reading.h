// What the parts of the reader share. Strings keep their quotes while it reads. Calls that return false or
// null have reported an error.
#pragma once

#include <optional>
#include <set>
#include <string>

#include "compiler/clauses.h"
#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/model/model.h"
#include "enquiry/common/expression_text.h"
#include "lib/values/column_type.h"

namespace zorenq {

// --- errors, about the current word unless another is given; all return false ---

bool fault(int compile_error, std::string_view about = word);
bool fault(builder_text text, std::string_view about = word);
bool fault(const std::string& text, std::string_view about = word);
bool has_faults();

// --- words ---

inline word_id take_word() {
    getword();
    consume();
    return wordid;
}
std::string unquoted(std::string_view text);
bool is_list_word();  // the current word starts a clause of the list section

// --- expressions ---

struct input_clauses {
    column_type type = column_type::none;  // 0 when none is given
    letter_case input_case = letter_case::as_typed;
    int justify = 0;
    std::string help, prompt;
};

// What the expressions that were read have left behind.
struct expression_notes {
    std::optional<input_clauses> input;                // the latest
    std::set<std::string> bare_names, prefixed_names;  // of fields, by how they were written
    std::set<std::string> names;  // of all fields outside sub-selects, as they are written
};
extern expression_notes notes;

expression_reader new_expression();
// Gives the field what was read: an input that stands alone, or else an expression.
void take_value(enq_field& field, const expression_reader& value);

// --- fields ---

field_list& selected_items();  // `selfields` of an insert, else `fields`
// Reads the subscript behind a field's name, if there is one.
std::optional<enq_field_ref> read_occurrence(enq_field& first);
// Reads the name of a selected field with its subscript.
std::optional<enq_field_ref> read_field();
bool read_fields(field_refs& list);  // one or more, which are appended

// --- clauses; their first word is read ---

bool do_select();
bool do_insert();
bool do_update();
bool do_delete();
bool do_where();
bool dosort(bool descending_follows);
void lst_parse();
// Reads the items of a title or label line up to the end of the text, and checks their pictures against them.
bool check_title_items();
// The text of the next such item; none at the end, and after an error.
std::optional<std::string> next_title_item();

// Reads a union part into the model. Its words are also left in `union_source`, on their own source lines.
void do_union();
extern std::string union_source;

}  // namespace zorenq
