// Translates chains of expression operations into steps.
#include "runtime/formulas.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/field_addressing.h"
#include "runtime/program/table_access.h"

// Packed numbers longer than `pairs_in_word` allows fall through to `other`, as do all that aren't
// binary. A binary size besides 2, 4 and 6 counts as `binary_8`.
static number_form form_of(field_desc desc) {
    if ((desc & fd_numeric) == fd_packed && bytesize(desc) <= 1 + pairs_in_word) return number_form::packed;
    if (!(desc & fd_binary)) return number_form::other;
    switch (bytesize(desc)) {
        case 2: return number_form::binary_2;
        case 4: return number_form::binary_4;
        case 6: return number_form::binary_6;
        default: return number_form::binary_8;
    }
}

static operand literal_operand(const std::uint8_t* op) {
    operand literal;
    literal.desc = get(op, op_literal_operands::desc);
    literal.type = is_numeric(literal.desc) ? column_type::numeric : column_type::alpha;
    if (get(op, op_record::code) == op_push_typed) literal.type = get(op, op_literal_operands::type);
    // Literals are only read.
    literal.address = const_cast<std::uint8_t*>(table_at(get(op, op_literal_operands::literal)));
    // A number is converted once, here, and not at each run. `constant` shares its storage with
    // `scale`, so `form` must say which of the two is meant; a text keeps only its address.
    if (is_numeric(literal.desc)) {
        double value = 0;
        get_val(literal.address, literal.desc, value);
        literal.constant = value;
        literal.form = number_form::constant;
    }
    return literal;
}

namespace {

struct arithmetic {
    op_code code;
    action with_operand, with_stacked;
};
// Each operator has two steps: one for a right side that is a plain operand, one for a left side
// waiting on the stack. `is_expression` looks here too, so a new row also makes its operation an
// expression.
constexpr arithmetic arithmetic_steps[] = {
    {op_add, action::add, action::add_to_stacked},
    {op_subtract, action::subtract, action::subtract_from_stacked},
    {op_multiply, action::multiply, action::multiply_stacked},
    {op_divide, action::divide, action::divide_stacked},
    {op_remainder, action::remainder, action::remainder_of_stacked},
};

}  // namespace

static const arithmetic* arithmetic_of(int code) {
    const auto found = std::ranges::find(arithmetic_steps, code, &arithmetic::code);
    return found == std::end(arithmetic_steps) ? nullptr : found;
}

// The operation after which a chain of AND and OR goes on once `truth` is known.
static op_link skip_cond_chain(op_link condition, bool truth) {
    op_link last = condition;
    // The truth climbs as long as it settles the consumer as well: true through OR, false through
    // AND. In `a OR b`, a true `a` climbs to the OR and `b` is left out; a false one stops at `a`
    // itself, and `b` comes next.
    for (const auto link : table_list(prg->table, condition, op_condition::consumer)) {
        last = link;
        if (truth != ((table_get(link, op_condition::flags) & op_condition::taken_by_or) != 0)) break;
    }
    return last;
}

namespace {

// Translates one chain and then gives the result away, so each object serves once. `in_hand`
// follows, while steps are added, where the top number will be at run time; every method that adds
// a step has to keep it right.
class translator {
  public:
    explicit translator(field_values of_fields, int outer_chains = 0, op_link stop = 0,
                        std::span<const chain_part> of_condition = {})
        : values(of_fields), depth(outer_chains), end(stop), fulfilled(of_condition) {}

    formula leading(op_link chain) && {
        made.rest = add_leading(chain);
        // Whoever goes on from `rest` finds the value on the stack, so a formula made here doesn't
        // end in hand.
        put_down();
        return finished();
    }

    formula whole(op_link chain) && {
        add_whole(chain);
        return finished();
    }

    operand field_operand(op_link field, op_link subscript, op_link object) const {
        operand place;
        place.field = field;
        place.desc = descriptor(field);
        place.type = type_letter(field);
        place.size = static_cast<std::uint16_t>(element_size(field));
        place.count = static_cast<std::uint16_t>(element_count(field));
        place.form = form_of(place.desc);
        // Relies on the order of `number_form`, where the shorter binary forms stand before
        // `binary_8`. A signed field of two bytes gets 1 << 15, or 32768; eight bytes fill the
        // integer and need no sign bit.
        if (place.form < number_form::binary_8 && (place.desc & fd_signed))
            place.sign_bit = std::int64_t{1} << (8 * bytesize(place.desc) - 1);
        if (is_numeric(place.desc)) place.scale = powers_of_ten[decimals(place.desc)];
        // A field that was translated before already has its entry, and the operand points to that
        // one.
        if (place.form == number_form::packed)
            place.packed = &prg->packed_fields.try_emplace(field, place.desc).first->second;
        // A local has no lasting address, only a range within the frame: 3 elements of 4 bytes
        // from 100 on end at 112. `address` stays null, which also keeps `fixed` false.
        if (is_local(table_at(field))) {
            const std::uint32_t bytes = std::uint32_t{place.size} * place.count;
            place.local_start = table_get(field, field_rec::f_addr);
            place.local_end = place.local_start + std::max<std::uint32_t>(bytes, bytesize(place.desc));
        } else {
            place.address = field_addr(nullptr, field, 0, object);
        }
        // The subscript becomes a formula of its own but inherits the depth, so subscripts within
        // subscripts count towards the same limit as inner chains.
        if (subscript)
            place.subscript = std::make_unique<formula>(translator(values, depth).whole(subscript));
        place.fixed = place.address && !subscript;
        return place;
    }

  private:
    // A comparison, AND or OR, and the step that it became.
    struct condition {
        op_link link;
        std::uint32_t step;
    };

    formula finished() {
        made.ends_in_hand = in_hand.has_value();
        // Two steps that end so are a load with its comparison, or the two halves of a comparison
        // of texts.
        made.only_compares = made.steps.size() == 2 && (made.steps[1].what == action::compare ||
                                                        made.steps[1].what == action::compared_text);
        made.steps.shrink_to_fit();
        return std::move(made);
    }

    // The reference is good only until the next step is added, which may move the vector.
    formula_step& add(action what, op_link source = 0) {
        return made.steps.emplace_back(formula_step{.what = what, .source = source});
    }

    void put_down() {
        if (in_hand) add(action::put_down).with.type = *std::exchange(in_hand, std::nullopt);
    }

    // Whether the last step loads a right side whose left side was in hand just before.
    bool has_both_sides() const {
        const std::size_t count = made.steps.size();
        return count >= 2 && made.steps[count - 1].what == action::load &&
               made.steps[count - 2].what == action::put_down;
    }

    bool has_two_texts() const {
        const std::size_t count = made.steps.size();
        return count >= 2 && made.steps[count - 1].what == action::push_text &&
               made.steps[count - 2].what == action::push_text;
    }

    // Then the left side stays in hand, and one step does it all.
    formula_step& join_sides(action what) {
        // With the `put_down` gone, the left side is still in hand when the former load runs as
        // `what`, and its operand is the right side.
        made.steps.erase(made.steps.end() - 2);
        made.steps.back().what = what;
        return made.steps.back();
    }

    void add_operand(operand value) {
        // Makes room first: the hand holds one number, and an earlier one would be lost. It also
        // clears `in_hand`, so that the choice of step below depends on this value alone.
        put_down();
        if (is_numeric(value.desc)) in_hand = value.type;
        add(in_hand ? action::load : action::push_text).with = std::move(value);
    }

    void add_field(const std::uint8_t* op) {
        const op_link field = get(op, op_push_field_operands::field),
                      object = get(op, op_push_field_operands::object);
        if (values == field_values::with_entered && field == lu_fld && object == lu_ob) {
            // The entered value goes straight onto the stack, whatever its type, so nothing is in
            // hand afterwards.
            put_down();
            add(action::push_looked_up);
        } else {
            add_operand(field_operand(field, get(op, op_push_field_operands::subscript), object));
        }
    }

    void add_arithmetic(const arithmetic& kind) {
        // `A + B * C` arrives as A B C * +. The multiplication finds B put down and C loaded, and
        // joins them; the addition then finds a multiplication as the last step, so it adds the
        // hand to the stacked A.
        if (has_both_sides()) {
            join_sides(kind.with_operand);
        } else {
            // The right side was left on the stack, for instance by an `operation` step.
            if (!in_hand) add(action::pick_up);
            add(kind.with_stacked);
        }
        in_hand = column_type::numeric;
    }

    condition add_condition(op_link link, int code) {
        const std::uint16_t flags = table_get(link, op_condition::flags);
        // Only such comparisons can do without the stack; the others take both sides from it.
        const bool leaves_truth = code == op_compare && !(flags & cmp_decides);
        if (leaves_truth && has_both_sides() && !(flags & cmp_is_like)) {
            join_sides(action::compare).flags = flags;
            in_hand.reset();
        } else if (leaves_truth && has_two_texts()) {
            // The pair runs as one: the first step holds the left text, the second the right one,
            // the flags and the distances. That is why the index returned below is the second
            // step's.
            made.steps.end()[-2].what = action::compare_texts;
            made.steps.back().what = action::compared_text;
            made.steps.back().flags = flags;
        } else {
            put_down();
            add(code == op_compare ? action::compare_stacked : action::jump).flags = flags;
        }
        // The index stays right while steps are added, because nothing is in hand behind a
        // condition and `join_sides` therefore removes only later steps.
        return {link, static_cast<std::uint32_t>(made.steps.size() - 1)};
    }

    // Conditions jump forward, behind others of their chain.
    void link_conditions(const std::vector<condition>& conditions) {
        for (auto from = conditions.begin(); from != conditions.end(); ++from) {
            const auto distance = [&](bool truth) {
                const op_link target = skip_cond_chain(from->link, truth);
                // The search starts at the condition itself, so a distance is never negative, and
                // 0 means to go on with the next step. In `a AND b`, with comparisons at steps 1
                // and 3 and the AND at 4, a false `a` leaves out 3 steps and continues behind the
                // AND.
                const auto to = std::ranges::find(from, conditions.end(), target, &condition::link);
                if (to == conditions.end()) throw bad_table_link(target);
                return to->step - from->step;
            };
            const int code = table_get(from->link, op_record::code);
            // A comparison gets both ways. An AND is itself run only after a true right side,
            // since a false one lands behind it, so both its distances are those for true; for OR
            // both are those for false.
            made.steps[from->step].if_true = distance(code != op_or);
            made.steps[from->step].if_false = distance(code == op_and);
        }
    }

    // The comparison that begins with this operation, if it needs no test. Then that is where the chain goes
    // on.
    op_link add_fulfilled(op_link link, std::vector<condition>& conditions) {
        const auto found = std::ranges::find(fulfilled, link, &chain_part::first);
        if (found == fulfilled.end()) return 0;
        put_down();
        operand truth;
        truth.constant = 1;
        truth.form = number_form::constant;
        // Stands for the comparison's result: a 1 on the stack and a jump that takes the way for
        // true. `in_hand` stays empty, as the number is put down at once.
        add(action::load).with = std::move(truth);
        add(action::put_down);
        add(action::jump);
        conditions.push_back({found->end, static_cast<std::uint32_t>(made.steps.size() - 1)});
        return found->end;
    }

    void add_operation(op_link link, int code, std::vector<condition>& conditions) {
        const std::uint8_t* const op = table_at(link);
        if (const arithmetic* const kind = arithmetic_of(code)) return add_arithmetic(*kind);
        switch (code) {
            case op_push_field: return add_field(op);
            case op_push_literal:
            case op_push_typed:
            case op_push_field_ref:
            case op_push_mode:
            case op_push_object_ref: return add_operand(literal_operand(op));
            // The inner chain's steps go in line, and its number may stay in hand until the next
            // operand or operation puts it down.
            case op_argument: return add_whole(get(op, op_argument_operands::chain));
            case op_compare:
            case op_and:
            case op_or: return conditions.push_back(add_condition(link, code));
            // Operations run from the table know only the stack, so the hand must be empty before
            // them; their results are left there too.
            default: put_down(); add(action::operation, link);
        }
    }

    // Returns the first operation that is no expression or not wanted, 0 at the chain's end.
    op_link add_leading(op_link chain) {
        constexpr int deepest = 500;
        // Inner chains and subscripts raise the depth, so a chain that contains itself ends here
        // and not in endless recursion.
        if (++depth > deepest) throw bad_table_link(chain);
        std::vector<condition> conditions;
        op_link link = chain;
        for (std::uint32_t room = head_length; link != 0 && link != end;
             link = table_get(link, op_record::next)) {
            const int code = table_get(link, op_record::code);
            if (!is_expression(code)) break;
            if (room < op_kinds[code].length) throw bad_table_link(link);  // longer than its table: a circle
            room -= op_kinds[code].length;
            if (const op_link comparison = add_fulfilled(link, conditions))
                link = comparison;
            else
                add_operation(link, code, conditions);
        }
        // Has to wait for the end of the chain, since the targets lie behind the conditions that
        // jump to them.
        link_conditions(conditions);
        --depth;
        return link;
    }

    void add_whole(op_link chain) {
        if (const op_link rest = add_leading(chain)) {
            // The walked operations expect the value on the stack, and the translator can't follow
            // what they leave in a hand.
            put_down();
            add(action::walk, rest);
        }
    }

    const field_values values;
    int depth;
    const op_link end;  // 0: all of the chain
    const std::span<const chain_part> fulfilled;
    formula made;
    std::optional<column_type> in_hand;  // the type of the number that is
};

}  // namespace

formula translate_chain(op_link chain) {
    return translator(field_values::stored).whole(chain);
}

formula translate_leading(op_link chain, field_values values) {
    return translator(values).leading(chain);
}

formula translate_part(op_link first, op_link end) {
    // Uses `leading`, so the result is on the stack, and `rest` is `end` unless another operation
    // stopped the translation earlier.
    return translator(field_values::stored, 0, end).leading(first);
}

formula translate_fulfilled(op_link condition, std::span<const chain_part> fulfilled) {
    return translator(field_values::stored, 0, 0, fulfilled).whole(condition);
}

operand translate_field(op_link field, op_link subscript, op_link object) {
    return translator(field_values::stored).field_operand(field, subscript, object);
}

// An operation missing here ends the translation of its chain, even if `add_operation` could
// handle it.
bool is_expression(int code) {
    switch (code) {
        case op_push_field:
        case op_push_literal:
        case op_push_typed:
        case op_push_field_ref:
        case op_push_mode:
        case op_push_object_ref:
        case op_argument:
        case op_compare:
        case op_and:
        case op_or:
        case op_negate:
        case op_push_text:
        case op_push_field_part:
        case op_function:
        case op_choose:
        case op_push_aggregate:
        case op_push_column: return true;
        default: return arithmetic_of(code) != nullptr;
    }
}
