// CHECK-BOX and RADIO-BUTTON: inputs of form screens whose value is chosen, not typed.
#include "compiler/clauses.h"
#include "compiler/expressions/expressions.h"
#include "compiler/screens/accept/input_clauses.h"
#include "compiler/screens/display_clauses.h"
#include "compiler/statements/statements.h"

namespace {

// Where the two kinds keep what they have in common.
struct control_kind {
    // Holds the keywords and the places in the record, so that open_control and common_clause can
    // serve two record layouts with the same code.
    word_id keyword, end, before, end_before;
    op_code operation;
    int size;
    be24_at previous, field, object, subscript;
    be16_at flags;
    be24_at help, default_value, validations, before_block, when;
};

}  // namespace

template <class Record>
static constexpr control_kind kind_of(word_id keyword, word_id end, word_id before, word_id end_before,
                                      op_code code) {
    // The values go by position and must follow the order of the members. Many have the same type,
    // so two that were swapped would still compile.
    return {keyword,
            end,
            before,
            end_before,
            code,
            Record::size,
            Record::previous,
            Record::field,
            Record::object,
            Record::subscript,
            Record::flags,
            Record::help,
            Record::default_value,
            Record::validations,
            Record::before,
            Record::when};
}

namespace {

constexpr control_kind check_box = kind_of<check_box_rec>(kw_check_box, kw_end_check_box, kw_before_check_box,
                                                          kw_end_before_check_box, op_check_box);
// This describes the record that the buttons share. Place, value and title of a button are in a
// radio_button_rec of its own.
constexpr control_kind radio_group =
    kind_of<radio_group_rec>(kw_radio_button, kw_end_radio_button, kw_before_radio_button,
                             kw_end_before_radio_button, op_radio_button);

// The statement being compiled: its record, which the clauses fill, and the operation that refers
// to it.
struct control {
    const control_kind& kind;
    code_link record, operation;

    code_link field() const { return get_code(record, kind.field); }
    std::uint8_t* at(be24_at place) const { return code_at(record, place); }
};

}  // namespace

static bool has_review_area() {
    return get_code(compiling.scr, screen_rec::s_review) & screen_rec::has_review;
}

// Errors here don't stop the statement, so its clauses are still read and checked. The chain of
// conditions reports the first that applies, while a condition around the statement is reported
// besides.
static void check_context(const control_kind& kind) {
    constexpr int first_version_with_controls = 5;
    if (compiling.in_if != 0) outerr(ce_statement_not_conditional);
    max_opt_ver(first_version_with_controls);
    if (get_code(compiling.scr, screen_rec::s_confirm) != 0)
        outerr(ce_after_confirm);
    else if (kind.operation == op_radio_button && has_review_area())
        outerr(ce_invalid_in_review);
    else if (!in_routine_kind(screen_rec::screen) || compiling.in_detail != detail_section)
        outerr(ce_only_in_screen_detail);
    else if (!(get_code(compiling.scr, screen_rec::s_options) & screen_rec::form_entry))
        outerr(ce_form_entry_required);
    // A review area is an error for radio buttons but just a warning for a check box.
    if (kind.operation == op_check_box && has_review_area()) warning(ce_invalid_in_review);
}

// Reads the field and creates record and operation. It gives up when no usable field is named;
// read_input_target has then skipped the statement.
static std::optional<control> open_control(const control_kind& kind) {
    check_context(kind);
    const std::optional<input_target> target = read_input_target();
    if (!target) return std::nullopt;
    const code_link record = getbss(kind.size);
    genop(op_no_operation);  // RE-ENTER goes on behind the operation before an input
    gendeb(kind.keyword);
    const code_link operation = genop(kind.operation);
    // The record gets the input before, and this one becomes the latest. Statements in its
    // VALIDATIONS and the next input therefore refer to it.
    put_code(record, kind.previous, std::exchange(compiling.procaccept, operation));
    put_code(record, kind.field, target->field);
    put_code(record, kind.object, target->object);
    put_code(record, kind.subscript, target->subscript);
    if (compiling.in_detail != other_section) put_code(record, kind.flags, accept_rec::in_detail);
    return control{kind, record, operation};
}

// A second one ends the statement.
static void value_clause(const control& input, std::initializer_list<be24_at> places) {
    // Looking at the first place is enough, since the places are filled in order.
    if (get_code(input.record, *places.begin()) != 0) {
        statement_fault(ce_clause_duplicate);
        return;
    }
    take_is();
    for (const be24_at place : places) {
        code_link chain = 0;
        // The first value that doesn't compile ends the clause, and the places from there on stay
        // 0. A value of the wrong kind is reported but stored.
        if (!field_value_chain(input.field(), chain, ce_value_not_compatible)) return;
        put_code(input.record, place, chain);
    }
}

// Tells whether the word was a clause that both kinds have. On false the word is still the current
// one, and the caller tries its own clauses or, for radio buttons, a value.
static bool common_clause(const control& input) {
    const control_kind& kind = input.kind;
    // The keyword depends on the kind and so can't be a case of the switch.
    if (wordid == kind.before) {
        // The block runs ahead of this input, so the one before counts as the latest in it. For
        // the validations below it is this input itself, which lets RE-ENTER there come back to
        // it.
        input_block(input.at(kind.before_block), kind.end_before, "END missing",
                    get_code(input.record, kind.previous));
        return true;
    }
    switch (wordid) {
        case kw_default: value_clause(input, {kind.default_value}); return true;
        case kw_when: when_clause(input.at(kind.when)); return true;
        case kw_help: text_clause(input.at(kind.help), text_help, ce_alpha_expression_required); return true;
        case kw_read_only: add_bits(input.record, kind.flags, accept_rec::read_only); return true;
        case kw_validation:
            input_block(input.at(kind.validations), kw_end_validation, "END missing", compiling.procaccept);
            return true;
        default: return false;
    }
}

// A zero in either place means that no coordinates were given.
static bool has_place(const std::uint8_t* record) {
    return get(record, coord_rec::row) != 0 && get(record, coord_rec::column) != 0;
}

static void check_box_clause(const control& box) {
    if (common_clause(box)) return;
    switch (wordid) {
        // The first value is for the checked box, the second for the unchecked one. Both must fit
        // the field: VALUES 1 "n" draws an error for zip because of the 1.
        case kw_value: value_clause(box, {check_box_rec::checked, check_box_rec::unchecked}); break;
        case kw_title:
            text_clause(box.at(check_box_rec::title), text_display, ce_alpha_expression_required);
            break;
        case kw_at_sign:
            conflict_if(get_code(box.record, check_box_rec::row) != 0 ||
                        get_code(box.record, check_box_rec::column) != 0);
            get_coords(box.at(check_box_rec::row), true);
            check_review_coords(box.at(check_box_rec::row), true);
            break;
        default: statement_fault(ce_clause_invalid);
    }
}

using place = std::array<std::uint8_t, coord_rec::size>;

// The value starts with the next word. The first button has the group's own operation.
static void radio_value(const control& group, const place& where, bool first) {
    code_link value = 0;
    // Without a value there is no button, so the rest of the statement is skipped.
    if (!field_value_chain(group.field(), value, ce_value_not_compatible)) {
        nextstat();
        return;
    }
    // Later buttons may leave their coordinates out; their record then keeps 0,0.
    if (first && !has_place(where.data())) outerr(ce_coordinates_mandatory);
    const code_link button = getbss(radio_button_rec::size);
    std::ranges::copy(where, code_at(button, radio_button_rec::row));
    put_code(button, radio_button_rec::value, value);
    // The operation that open_control made already stands in the chain and is what the next input
    // links to. Further buttons add operations behind it.
    const code_link operation = first ? group.operation : genop(op_radio_button);
    put_code(operation, op_radio_button_operands::button, button);
    // Each button's operation also leads to the shared record, where field, default and
    // validations are.
    put_code(operation, op_radio_button_operands::group, group.record);
    // A missing title is reported without ending the statement. In 1 2 TITLE "b" the first value
    // draws the message, and the loop goes on with 2 as the next button.
    if (skip_word(kw_title) || skip_word(kw_value_title))
        text_clause(code_at(button, radio_button_rec::title), text_display, ce_alpha_expression_required);
    else
        err_msg("TITLE expected", word);
}

void do_check_box() {
    const std::optional<control> box = open_control(check_box);
    if (!box) return;
    put_code(box->operation, op_check_box_operands::record, box->record);
    // A clause has to leave its last word as the current one, because the loop reads on from
    // there.
    for (getword(); !ends_statement(); getword()) check_box_clause(*box);
    // Coordinates may come anywhere among the clauses, so their absence shows only now.
    if (!has_place(box->at(check_box_rec::row))) {
        const reports_behind statement;
        outerr(ce_coordinates_mandatory);
    }
    // The closing keyword may be left out.
    skip_word(check_box.end);
}

void do_radio_button() {
    const std::optional<control> group = open_control(radio_group);
    if (!group) return;
    put_code(group->record, radio_group_rec::first, group->operation);
    // The group is entered here already, so the operation has it even when no value follows.
    put_code(group->operation, op_radio_button_operands::group, group->record);
    bool first = true;
    for (getword(); !ends_statement(); getword()) {
        if (common_clause(*group)) continue;
        // Starts from zero for each button, so that one without coordinates doesn't take over
        // those of the button before.
        place where{};
        if (wordid == kw_at_sign) {
            get_coords(where.data(), true);
            check_review_coords(where.data(), false);
        } else {
            // The word already belongs to the value, which radio_value reads from the next word
            // on.
            put_back();
        }
        radio_value(*group, where, std::exchange(first, false));
    }
    // Still set when no value was reached, as in a statement with nothing but HELP.
    if (first) {
        const reports_behind statement;
        err_msg("No values specified for RADIO-BUTTON");
    }
    skip_word(radio_group.end);
}
