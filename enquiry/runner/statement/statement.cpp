// The four statements of an enquiry, and its format line.
#include "enquiry/runner/statement/statement.h"

#include <algorithm>
#include <array>

#include "compiler/clauses.h"
#include "compiler/expressions/expressions.h"
#include "enquiry/runner/run.h"
#include "enquiry/runner/selection/authors.h"
#include "enquiry/runner/statement/statement_parts.h"
#include "lib/ascii.h"
#include "lib/scoped_value.h"

// The select being compiled, innermost first. It points to a local of parse_enquiry or put_select
// and is put back when that returns, so the address must not be kept.
select_scope* scope;

static query_object* changed_object() {
    // These statements have no second name for their object, so the dictionary name serves as
    // both.
    if (getword() == w_name) return add_object(std::string(word), std::string(word));
    outerr(ce_object_name_expected);
    return nullptr;
}

static int only_object() {
    query_object* const object = changed_object();
    if (!object) return 1;
    // The same position that from_entry gives to the first object of a FROM.
    object->from_pos = 1;
    scope->head->objects.push_back(object);
    return 0;
}

static int optional_where() {
    return skip_word(kw_where) ? do_where() : 0;
}

// --- UPDATE and DELETE ---

static int do_assignment() {
    // Reads one assignment, such as A[2] = B + 1. The left side comes first because its type
    // decides how the value is compiled.
    if (getword() != w_name) return outerr(ce_field_name_expected);
    field_assignment made{add_field(split_name(word)), 0, 0};
    if (!made.field || field_subscript(*made.field, made.subscript)) return 1;
    if (getword() != kw_equal) return outerr(ce_statement_unknown);
    // An INPUT without a type takes the field's.
    const scoped_value assigned(scope->assigned, made.field);
    if (value_chain(made.value, made.field->type) || check_sub_selects(made.value)) return 1;
    // The value behind an undefined field was still read, so its errors are reported and the next
    // assignment can be found. The assignment itself is dropped.
    if (made.field->is_undefined) return 0;
    // A numeric field refuses a text and a text field a number. Only a clear clash is an error.
    if (is_numeric(made.field->desc) ? shape.alpha() : shape.numeric()) return outerr(ce_mixed_operands);
    check_taken(made.field->type, made.field->name);
    scope->head->assignments.push_back(made);
    return 0;
}

static int do_update() {
    if (only_object()) return 1;
    skip_word(kw_set);
    // At least one assignment is needed. After that a name begins the next one, and any other word
    // ends the list.
    do {
        if (do_assignment()) return 1;
    } while (peek_word() == w_name);
    return optional_where();
}

static int do_delete() {
    skip_word(kw_from);
    return only_object() || optional_where();
}

// --- INSERT ---

static int target_field(query_head& head) {
    const std::string name = split_name(word).name;
    const object_field* const stored = field_named(*head.target, name);
    if (!stored) return outerr_ex(ce_field_not_defined, head.target->name + '.' + name);
    // A copy, since an element's offset is put into it below and the layout of the object must
    // stay as it is.
    object_field field = *stored;
    if (next_is(kw_left_bracket)) {
        const code_link element = subscript(field.occurs);
        if (errflg != 0) return 1;
        // The place in the record is fixed while compiling, so the subscript must be a plain
        // number and not something worked out for each row.
        if (!single_literal(element)) return err_msg("Subscript expression not allowed here", name);
        // Subscripts count from 1. With offset 10 and size 4, element 3 begins at 10 + 2 * 4 = 18,
        // and from then on it is treated as a field that occurs once.
        field.offset = static_cast<std::uint16_t>(field.offset + (literal_value(element) - 1) * field.size);
        field.occurs = 1;
    }
    head.target_fields.push_back(field);
    return 0;
}

static int do_insert() {
    query_head& head = *scope->head;
    skip_word(kw_into);
    if (!(head.target = changed_object())) return 1;
    if (skip_word(kw_left_paren)) {
        while (getword() == w_name)
            if (target_field(head)) return 1;
        if (wordid != kw_right_paren) return err_msg("Expected matching )", word);
    } else {
        // Without a list, all fields of the object are filled, in the order of its layout.
        head.target_fields = head.target->layout.fields;
    }
    for (const object_field& field : head.target_fields) may_use_field(*head.target, field);
    // The target fields must be complete by now, because sel_expr takes the types of its items
    // from them.
    if (skip_word(kw_select)) return do_select();
    return wordid == kw_values ? err_msg("VALUES clause not implemented", word) : outerr(ce_syntax);
}

// Functions only guess how long their texts are; the field that takes one knows better.
static void fit_to_target(query_field& column, const object_field& target) {
    // Only a calculated text shorter than its target is changed: one guessed at 10 characters for
    // a field of 30 becomes 30. A stored field keeps its real length, and a longer text stays as
    // it is.
    if (!column.is_calculated || is_numeric(column.desc) || column.desc >= target.desc) return;
    column.desc = target.desc;
    column.length = target.size;
}

static int check_insert(const query_head& head) {
    // Goes as far as the shorter list, so a pair that doesn't fit is reported by name before a
    // difference in number is.
    for (std::size_t i = 0; i < std::min(head.selected.size(), head.target_fields.size()); ++i) {
        const object_field& to = head.target_fields[i];
        if (is_numeric(to.desc) != is_numeric(head.selected[i]->desc))
            return err_msg("INSERTed field incompatible with SELECTed value", to.name);
        const char* const fault = moment_fault(to.type, head.selected[i]->type, head.selected[i]->about);
        if (fault) return err_msg(fault, to.name);
        if (to.occurs != head.selected[i]->occurs)
            return err_msg("INSERTed field has different OCCURS than SELECTed field", to.name);
        fit_to_target(*head.selected[i], to);
    }
    return head.selected.size() == head.target_fields.size() ? 0
                                                             : err_msg("Incorrect number of SELECTed fields");
}

// --- the whole text ---

static int end_of_text() {
    return getword() == w_end ? 0 : err_msg("Unknown text after query", word);
}

// A quote in the name would end it, and the spreadsheet program on the user's workstation obey the rest. One
// with a place could lead that to a colleague's machine, and to the macros in his workbook.
static int sheet_name() {
    constexpr std::size_t longest = 198;
    // The name may be left out.
    if (getword() == w_end) return 0;
    const bool is_name = word.find('"') == std::string::npos && std::ranges::none_of(word, is_below_blank) &&
                         (word.find_first_of("/\\:") == std::string::npos || is_users_own_enquiry());
    if (!is_name || (wordid != w_string && !(wordid & special)))
        return err_msg("Invalid Excel sheet name", word);
    // A longer name is cut without a message.
    enquiry.sheet_name = word.substr(0, longest);
    return end_of_text();
}

// Rows for another program come as they are selected.
static void tell_lost_order() {
    const scoped_value parameters(gw_argc, gw_keep_parameters);
    // Reads the rest of the text only to look at it. The word before is kept because UNIQUE
    // matters only when RECORD follows it directly.
    for (word_id last = 0; getword() != w_end; last = wordid) {
        consume();
        if (wordid == kw_sort || (last == kw_unique && wordid == kw_record))
            warn_msg("Options -e and -l leave out what stands behind FORMAT", word);
    }
}

// What follows LST and RPT is for the generators.
static int do_format() {
    // Without FORMAT the text must end here, and the output format keeps its preset value.
    if (!skip_word(kw_format)) return end_of_text();
    take_is();
    switch (getword()) {
        case kw_rpt: enquiry.format = output_format::report; [[fallthrough]];
        case kw_lst:
            // Nothing behind these two words is checked here, so no end of text is asked for.
            if (run.is_filter()) tell_lost_order();
            return 0;
        case kw_lotus:
        case kw_csv: enquiry.format = output_format::commas; return end_of_text();
        case kw_external: enquiry.format = output_format::bars; return end_of_text();
        case kw_excel: enquiry.format = output_format::spreadsheet; return sheet_name();
        default: return err_msg("Unknown report format", word);
    }
}

static int do_statement(query_head& head) {
    // Known statements that can't be run here. They are listed only so that the message can tell
    // them from a mistyped word.
    constexpr std::array<word_id, 19> not_implemented{kw_unload, kw_create,  kw_lock,   kw_unlock,   kw_begin,
                                                      kw_commit, kw_close,   kw_repair, kw_revoke,   kw_start,
                                                      kw_load,   kw_recover, kw_rename, kw_drop,     kw_grant,
                                                      kw_info,   kw_alter,   kw_check,  kw_data_base};
    const word_id first = getword();
    consume();
    switch (first) {
        // The test of errflg is needed because do_select can return 0 after errors. Only a SELECT
        // may have a format line.
        case kw_select: return do_select() || errflg != 0 || do_format();
        // The kind is set before the rest is read, because changes_records and do_order_by ask for
        // it while the statement is compiled.
        case kw_update: head.kind = statement_kind::update; return do_update() || end_of_text();
        case kw_delete: head.kind = statement_kind::remove; return do_delete() || end_of_text();
        case kw_insert: head.kind = statement_kind::insert; return do_insert() || end_of_text();
        default: break;
    }
    return err_msg(std::ranges::count(not_implemented, first) > 0 ? "Statement not implemented"
                                                                  : "SELECT/UPDATE/INSERT/DELETE required",
                   word);
}

// Gives no result: the caller finds the statement in enquiry.heads and any failure in errflg. The
// operands must be installed before the first word is read.
void parse_enquiry() {
    install_operands();
    set_word_classes(enquiry_classes);
    // The first head made is the statement's own, and changes_records relies on that.
    select_scope statement{.head = &enquiry.heads.emplace_back()};
    const scoped_value current(scope, &statement);
    if (do_statement(*statement.head) || errflg != 0) return;
    const reports_behind place;
    // Still needs scope, which is valid until this function returns.
    end_query();
    // Only an INSERT has a target. Its fields are compared last, when the selected ones have their
    // final types and lengths.
    if (errflg == 0 && statement.head->target) check_insert(*statement.head);
}
