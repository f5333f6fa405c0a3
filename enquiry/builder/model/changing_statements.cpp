// Reads the statements that change records: delete, update and insert.
#include <algorithm>

#include "enquiry/builder/model/reading.h"

namespace zorenq {

// Takes the name just skipped from `word`. The target of an insert is set by a call of its own,
// while delete and update add an ordinary object.
static bool changed_object(statement_kind kind) {
    enq.kind = kind;
    if (!skip_word(w_name)) return fault(ce_object_name_expected);
    if (kind == statement_kind::insert)
        set_insert_target(word);
    else
        add_object(word);
    return true;
}

// A missing WHERE is a success; one that is there must be read without fault.
static bool optional_where() {
    return !skip_word(kw_where) || do_where();
}

bool do_delete() {
    skip_word(kw_from);
    if (!changed_object(statement_kind::remove)) return false;
    // The fields are loaded before the condition is read.
    loadfields(enq.objects[0].name);
    return optional_where();
}

// --- update ---

static bool assignment(int place) {
    if (!skip_word(w_name)) return fault(ce_field_name_expected);
    // Copied because reading on replaces `word`.
    const std::string written = word;
    const std::size_t dot = written.find('.');
    // Refuses ".x" and "x.". Without a dot, npos + 1 wraps to 0, so the test passes and the substr
    // below takes the whole word as the name; "o.x" gives prefix "o" and name "x".
    if (dot == 0 || dot + 1 == written.size()) return fault(ce_field_name_expected);
    const std::string prefix = written.substr(0, dot == written.npos ? 0 : dot);
    const std::optional<enq_field_ref> ref =
        read_occurrence(add_field(written.substr(dot + 1), prefix, false));
    if (!ref) return false;
    // `selected` marks the fields already assigned. It is set only after the value was read, so an
    // assignment that failed does not count as the first of a duplicate.
    if (ref->field->selected) return fault(ce_clause_duplicate, written);
    if (!skip_word(kw_equal)) return fault(ce_statement_unknown);
    expression_reader value = new_expression();
    if (!value.read()) return false;
    take_value(*ref->field, value);
    ref->field->selected = true;
    ref->field->place = place;
    return true;
}

bool do_update() {
    if (!changed_object(statement_kind::update)) return false;
    skip_word(kw_set);
    for (int place = 1; !(peek_word() & endstat); ++place)
        if (!assignment(place)) nextstat();
    return optional_where();
}

// --- insert ---

// An array without a subscript is all its occurrences.
static bool target_list(std::vector<enq_field*>& targets) {
    while (skip_word(w_name)) {
        const std::string written = word;
        // Drops a prefix; without a dot the search starts at 0 and keeps the whole word.
        enq_field* const first = getfield(written.substr(written.find('.') + 1));
        if (!first) return fault(builder_text::field_not_in_object);
        const std::optional<enq_field_ref> ref = read_occurrence(*first);
        if (!ref) return false;
        // An array of three without a subscript adds three targets, one with a subscript just the
        // occurrence it names.
        for (int more = 0; more < (ref->whole ? first->occurrences : 1); ++more) {
            enq_field* const node = occurrence_of(*first, ref->field->occurrence + more);
            if (std::ranges::count(targets, node) > 0) return fault(ce_clause_duplicate, written);
            targets.push_back(node);
        }
    }
    return skip_word(kw_right_paren) || fault(text_of(builder_text::expecting_matching) + std::string(" )"));
}

static void give_value(enq_field& target, const enq_field& item) {
    // A plain column is kept as its full name. Calculations and inputs hand over their own
    // expression, and inputs also what is needed to ask for them.
    if (!item.is_input() && !item.is_calculation()) {
        target.expression = {full_name(item)};
        return;
    }
    if (!item.is_unnamed()) target.calculation_name = item.name;
    target.expression = item.expression;
    if (!item.is_input()) return;
    target.type = item.type;
    target.prompt = item.prompt;
    target.help = item.help;
    target.input_case = item.input_case;
    target.justify = item.justify;
}

bool do_insert() {
    skip_word(kw_into);
    if (!changed_object(statement_kind::insert)) return false;
    std::vector<enq_field*> targets;
    const bool has_list = skip_word(kw_left_paren);
    if (has_list && !target_list(targets)) return false;
    if (!skip_word(kw_select))
        return wordid == kw_values ? fault(builder_text::values_not_implemented) : fault(ce_syntax);
    if (!do_select()) return false;
    // An insert that has no values yet is written without a list, too.
    if (!has_list && !enq.selfields.empty())
        for (enq_field& field : enq.fields) targets.push_back(&field);
    // Targets and items are paired by position, so the counts must agree before the loop below
    // indexes targets.
    if (targets.size() != enq.selfields.size())
        return fault(builder_text::values_dont_match, enq.objects[0].name);
    for (int place = 0; const enq_field& item : enq.selfields) {
        enq_field& target = *targets[place];
        target.selected = true;
        // Places count from 1 while the index counts from 0: the first item uses targets[0] and
        // gives it place 1.
        target.place = ++place;
        give_value(target, item);
    }
    return true;
}

}  // namespace zorenq
